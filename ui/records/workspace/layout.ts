import type { PageId } from "./core-pages";

/** What a page was asked to show. Open-ended: each page reads its own keys and ignores the rest. */
export type PageParams = Readonly<Record<string, unknown>>;

/** A page request: which page, and what it should show. */
export interface PageRequest {
  readonly pageId: PageId;
  readonly params: PageParams;
}

/** One open page: a tab. */
export interface LayoutLeaf {
  readonly type: "leaf";
  readonly id: string;
  readonly pageId: PageId;
  readonly params: PageParams;
  /** The text of the tab; pages change it through their context. */
  readonly label: string;
  readonly pinned?: boolean;
}

/** Tabs that share one place of the workspace; one of them is visible. */
export interface LayoutTabGroup {
  readonly type: "tabs";
  readonly id: string;
  readonly children: readonly LayoutLeaf[];
  readonly activeIndex: number;
}

/** "horizontal" lays the children side by side, "vertical" one above the other. */
export type SplitDirection = "horizontal" | "vertical";

/** A part of the workspace divided among two or more neighbours. */
export interface LayoutSplit {
  readonly type: "split";
  readonly id: string;
  readonly direction: SplitDirection;
  readonly children: readonly LayoutRegion[];
  /** Weights: a child's length is its weight divided by their sum. */
  readonly sizes: readonly number[];
}

/** What fills a place of the workspace. */
export type LayoutRegion = LayoutTabGroup | LayoutSplit;
export type LayoutNode = LayoutLeaf | LayoutRegion;

/** A rectangle in pixels of the window. */
export interface PaneRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A pane that floats above the workspace. */
export interface FloatingPaneRecord {
  readonly id: string;
  readonly pageId: PageId;
  readonly params: PageParams;
  readonly title: string;
  readonly position: PaneRect | null;
  /** Present while the pane is maximised: where it returns to. */
  readonly restorePosition?: PaneRect;
  readonly maximized: boolean;
  /** False only for a hover preview that nobody has pinned. */
  readonly pinned: boolean;
  readonly hover: boolean;
}

/** The whole arrangement of the workspace as one value. Changes make a new one. */
export interface WorkspaceLayout {
  readonly root: LayoutRegion;
  /** The tab that has the focus; always one of `root`. */
  readonly activeLeafId: string;
  readonly floats: readonly FloatingPaneRecord[];
  /**
   * The node that fills the workspace while the rest is hidden. `null` means none; absent means that whoever
   * made this value did not decide, and `reconcileMaximizedNode` does.
   */
  readonly maximizedNodeId?: string | null;
}
