import type { ArrowAnchor, ArrowEnd, CanvasPoint, CanvasRect, CanvasViewport } from "../../../ui/records/canvas/types";

/** "pan" drags the board; the others put something on it. */
export type CanvasTool = "select" | "pan" | "arrow" | "annotation" | "frame";

/** What a frame tells while a node is dragged over it or out of it. */
export interface FrameDropFeedback {
  readonly frameId: string;
  readonly mode: "add" | "transfer" | "remove" | "grow" | "suppressed";
  readonly label: string;
  readonly targetFrameId: string | null;
  readonly suppressed: boolean;
}

export interface CanvasMenuRequest {
  readonly kind: "add" | "annotation" | "card";
  /** In pixels of the window. */
  readonly x: number;
  readonly y: number;
  readonly flowPosition: CanvasPoint;
  readonly nodeId?: string;
}

/** How the board is looked at and worked on. Nothing here is part of the document. */
export interface CanvasBoardView {
  readonly status: "loading" | "ready" | "read-only" | "failed";
  /** Why the board can't be changed, or can't be shown. */
  readonly problem: string;
  readonly tool: CanvasTool;
  /** A finger selects in place of panning. */
  readonly selectionMode: boolean;
  readonly viewport: CanvasViewport;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly showLinkConnections: boolean;
  /** "limited": there are more than are drawn. */
  readonly linkConnections: "ready" | "loading" | "limited";
  readonly snapToGrid: boolean;
  /** The node that is being dragged. */
  readonly draggedId: string | null;
  readonly frameDrop: FrameDropFeedback | null;
  /** The node that the end of an arrow would hold on to. */
  readonly hoverTargetId: string | null;
  readonly arrowPreview: {
    readonly start: CanvasPoint;
    readonly end: CanvasPoint;
    readonly startBinding: ArrowAnchor | null;
  } | null;
  readonly activeEndpoint: { readonly nodeId: string; readonly endpoint: ArrowEnd } | null;
  /** In pixels from the corner of the board's element. */
  readonly marquee: CanvasRect | null;
  /** The card whose text is being edited. */
  readonly editingId: string | null;
  readonly fannedPileId: string | null;
  /** The card whose connections are shown. */
  readonly connectionsOf: string | null;
  readonly isFinderOpen: boolean;
  readonly menu: CanvasMenuRequest | null;
  /** Cards that something outside the board points at. */
  readonly highlightedIds: readonly string[];
  readonly blockDropPreview: {
    readonly position: CanvasPoint;
    readonly mode: "paragraph" | "section";
    readonly text: string;
  } | null;
}

/** Holds the view and tells who shows it. */
export interface CanvasBoardViewStore {
  get(): CanvasBoardView;
  /** Members that are the same change nothing. */
  set(patch: Partial<CanvasBoardView>): void;
  subscribe(listener: () => void): () => void;
}
