import type {
  ARROW_HEAD_STYLES,
  ARROW_PATH_STYLES,
  ARROW_STROKE_STYLES,
  ARROW_STROKE_WIDTHS,
  CANVAS_LAYOUT_STAMP_FIELD,
} from "./constants";

export interface CanvasPoint {
  readonly x: number;
  readonly y: number;
}

export interface CanvasRect extends CanvasPoint {
  readonly width: number;
  readonly height: number;
}

/** The stored view: pan offset in screen pixels and zoom factor. */
export interface CanvasViewport extends CanvasPoint {
  readonly zoom: number;
}

/** Orders concurrent layout edits of one node between devices: by counter, then by actor. */
export interface CanvasLayoutStamp {
  readonly counter: number;
  readonly actor: string;
}

/** Everything on the board is a node, connectors included. Later nodes lie above earlier ones. */
export interface CanvasNode extends CanvasRect {
  readonly id: string;
  readonly type: string;
  /** What the node shows, by type. */
  readonly props: CanvasProps;
  readonly [CANVAS_LAYOUT_STAMP_FIELD]?: CanvasLayoutStamp;
}

export type CanvasProps = Readonly<Record<string, unknown>>;

export interface CanvasDocument {
  readonly version: number;
  readonly nodes: readonly CanvasNode[];
  /** Kept as found. Our connectors are nodes. */
  readonly edges: readonly Readonly<Record<string, unknown>>[];
  readonly viewport: CanvasViewport;
}

export type ArrowSide = "top" | "right" | "bottom" | "left";
export type ArrowEnd = "start" | "end";

/** A place on a node's edge: `ratio` runs from left to right, or from top to bottom. */
export interface ArrowAnchor {
  readonly nodeId: string;
  readonly side: ArrowSide;
  readonly ratio: number;
}

/** The nodes that hold the ends of an arrow. A free end has none. */
export interface ArrowBindings {
  readonly start: ArrowAnchor | null;
  readonly end: ArrowAnchor | null;
  readonly [member: string]: unknown;
}

export interface ArrowStyle {
  readonly strokeColor: string;
  readonly strokeWidth: (typeof ARROW_STROKE_WIDTHS)[number];
  readonly strokeStyle: (typeof ARROW_STROKE_STYLES)[number];
  readonly pathStyle: (typeof ARROW_PATH_STYLES)[number];
  readonly startArrowhead: (typeof ARROW_HEAD_STYLES)[number];
  readonly endArrowhead: (typeof ARROW_HEAD_STYLES)[number];
}

export interface ArrowProps extends ArrowStyle {
  /** At least two, from the node's top-left corner. */
  readonly points: readonly CanvasPoint[];
  readonly bindings: ArrowBindings;
  readonly label: string;
  readonly labelFontSize: number;
  /** Empty follows the theme. */
  readonly labelTextColor: string;
  /** Empty follows the canvas. */
  readonly labelBackgroundColor: string;
  readonly [member: string]: unknown;
}

/** What drawing an arrow takes, in the arrow node's own coordinates. */
export interface ArrowGeometry {
  /** SVG path data. */
  readonly path: string;
  readonly start: CanvasPoint;
  readonly end: CanvasPoint;
  /** The point towards which the path leaves its start; the start's arrowhead points away from it. */
  readonly startAdjacent: CanvasPoint;
  readonly endAdjacent: CanvasPoint;
  /** Where the label sits. */
  readonly midpoint: CanvasPoint;
}
