import type { CanvasNode, CanvasProps, CanvasRect } from "../../../ui/records/canvas/types";

/** What changes of one node. What is absent stays; `props` replaces the node's props whole. */
export interface CanvasNodeChange extends Partial<CanvasRect> {
  readonly props?: CanvasProps;
}

/** A change of the board that is made in one step: nodes go, others change, and new ones come last. */
export interface CanvasPatch {
  readonly add: readonly CanvasNode[];
  /** By node id. */
  readonly set: Readonly<Record<string, CanvasNodeChange>>;
  readonly remove: readonly string[];
}

/** What working out a change gives: the change, or why there is none. */
export type CanvasPlan<Reason extends string, More extends object = object> =
  | ({ readonly status: "ok"; readonly patch: CanvasPatch } & More)
  | { readonly status: "blocked"; readonly reason: Reason };

export type PileReason =
  "too-few" | "spans-frames" | "missing" | "locked-pile" | "already-expanded" | "already-collapsed" | "nothing-to-add";
