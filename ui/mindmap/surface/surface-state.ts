import type { MindmapPlacement } from "../contracts/controller";
import type { MindmapLayoutNode } from "../contracts/layout";
import type { FrameSize } from "../minimap/viewport";
import type { Point } from "../routing/geometry";
import type { BranchColorPreview } from "./branch-regions";
import type { LabelEdit } from "./label-edit";
import type { ScreenRect } from "./place-palette";

/** A place in the outline that something dragged could take. */
export interface DropCandidate {
  readonly target: MindmapLayoutNode;
  readonly placement: MindmapPlacement;
  readonly rect: ScreenRect;
  /** The target's id and the placement: the same place is checked once. */
  readonly key: string;
  readonly allowed: boolean;
  readonly reason: string | null;
}

/** Nodes on their way to another place in the outline. */
export interface HierarchyDrag {
  readonly pointerId: number;
  readonly source: MindmapLayoutNode;
  /** All that is dragged, when the node is one of several selected. */
  readonly group: readonly string[] | null;
  /** What the note was when the drag began. */
  readonly revision: number;
  readonly point: Point;
  readonly candidate: DropCandidate | null;
}

/** What the surface shows besides the map itself. */
export interface SurfaceState {
  readonly frame: FrameSize;
  /** A press selects, and a drag draws a lasso, also on touch. */
  readonly selectMode: boolean;
  /** The next node pressed is where the selection moves to. */
  readonly picking: boolean;
  readonly lasso: { readonly points: readonly Point[]; readonly hits: ReadonlySet<string> } | null;
  readonly drag: HierarchyDrag | null;
  readonly edit: LabelEdit | null;
  readonly colorPreview: BranchColorPreview | null;
  /** The person asked for the selected node's actions. Otherwise they wait until the pointer rests on it. */
  readonly wantsPalette: boolean;
  readonly notice: string;
}

export const FIRST_STATE: SurfaceState = {
  frame: { width: 0, height: 0 },
  selectMode: false,
  picking: false,
  lasso: null,
  drag: null,
  edit: null,
  colorPreview: null,
  wantsPalette: false,
  notice: "",
};
