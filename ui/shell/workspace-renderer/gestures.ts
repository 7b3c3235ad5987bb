import type { LayoutTabGroup, SplitDirection } from "../../records/workspace/layout";
import type { SplitPosition } from "../../records/workspace/layout-operations";

/** What a person does to the drawn workspace. The workspace answers with a new layout. */
export interface WorkspaceGestures {
  activateTab(groupId: string, index: number): void;
  /** Activates a tab and goes on in its page. */
  enterTab(groupId: string, index: number): void;
  /** The pointer or the focus went into a pane. */
  enterPane(leafId: string): void;
  closeTabs(leafIds: readonly string[]): void;
  togglePin(leafId: string): void;
  openTabMenu(at: { readonly x: number; readonly y: number }, leafId: string, groupId: string): void;
  toggleMaximize(groupId: string): void;
  stepHistory(leafId: string, step: -1 | 1): void;
  /** Stores the weights that a border drag left. */
  resizeSplit(splitId: string, sizes: readonly number[]): void;
  revealFolder(path: string): void;
  moveTab(leafId: string, target: TabTarget): void;
  moveGroup(groupId: string, target: PaneTarget): void;
}

/** One of a pane's edges. */
export interface PaneEdge {
  readonly direction: SplitDirection;
  readonly position: SplitPosition;
}

/** Into a group, or into a new pane at its edge. */
export interface PaneTarget {
  readonly groupId: string;
  readonly place: "center" | PaneEdge;
}

/** For a tab also between two tabs: the index counts without the moved one. */
export interface TabTarget {
  readonly groupId: string;
  readonly place: PaneTarget["place"] | number;
}

/** The maximise button of a group's bar. */
export type MaximizeButton =
  { readonly kind: "maximize" } | { readonly kind: "restore"; readonly hidden: readonly LayoutTabGroup[] };
