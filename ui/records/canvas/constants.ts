// What every reader of a canvas leans on. The texts and numbers that reach the file are fixed for ever.

/** Version of the canvas document. */
export const CANVAS_VERSION = 1;

export const ITEM_CARD_NODE = "item-card";
/** A note card of early canvases. It is read as an item card. */
export const NOTE_CARD_NODE = "note-card";
export const LINK_CARD_NODE = "link-card";
export const BLOCK_CARD_NODE = "block-card";
export const FRAME_NODE = "frame";
export const PILE_NODE = "pile";
export const ARROW_NODE = "arrow";
export const ANNOTATION_NODE = "annotation";
export const MINDMAP_NODE = "mindmap";
export const SEARCH_WIDGET_NODE = "search-widget";
export const AGGREGATE_WIDGET_NODE = "aggregate-widget";

/** Every node type of this version. Only their layout merges apart from their content. */
export const CANVAS_NODE_TYPES: readonly string[] = [
  ITEM_CARD_NODE,
  NOTE_CARD_NODE,
  LINK_CARD_NODE,
  BLOCK_CARD_NODE,
  FRAME_NODE,
  PILE_NODE,
  ARROW_NODE,
  ANNOTATION_NODE,
  MINDMAP_NODE,
  SEARCH_WIDGET_NODE,
  AGGREGATE_WIDGET_NODE,
];

/** Cards that may join a pile. */
export const PILEABLE_TYPES: readonly string[] = [ITEM_CARD_NODE, NOTE_CARD_NODE, LINK_CARD_NODE, BLOCK_CARD_NODE];

/** The members of a node that say where it lies and how large it is. */
export const CANVAS_LAYOUT_FIELDS = ["x", "y", "width", "height"] as const;

/** The member of a node that holds its layout stamp. */
export const CANVAS_LAYOUT_STAMP_FIELD = "layoutStamp";

/** The longest actor of a layout stamp, in UTF-16 code units. */
export const MAX_CANVAS_LAYOUT_ACTOR_LENGTH = 128;

/** How two versions of a canvas with a common ancestor relate. */
export const CANVAS_SEMANTIC_CLASSIFICATIONS = [
  "identical",
  "one-sided",
  "overlapping-content",
  "mixed-legacy",
  "disjoint-content",
  "layout-only",
  "malformed-unsupported",
] as const;

/** How a mind map may draw the lines between its nodes. */
export const MINDMAP_CONNECTOR_STYLES = ["curved", "straight", "elbow", "rounded"] as const;

/** Which way a mind map grows from its centre. */
export const MINDMAP_DIRECTIONS = ["right", "left", "up", "down", "balanced"] as const;

export interface CanvasSize {
  readonly width: number;
  readonly height: number;
}

export const DEFAULT_ITEM_CARD_SIZE: CanvasSize = { width: 320, height: 220 };
export const DEFAULT_NOTE_CARD_SIZE: CanvasSize = { width: 320, height: 220 };
export const DEFAULT_LINK_CARD_SIZE: CanvasSize = { width: 320, height: 220 };
export const DEFAULT_BLOCK_CARD_SIZE: CanvasSize = { width: 320, height: 180 };
export const DEFAULT_FRAME_SIZE: CanvasSize = { width: 560, height: 400 };
export const DEFAULT_PILE_SIZE: CanvasSize = { width: 260, height: 180 };
export const DEFAULT_ARROW_SIZE: CanvasSize = { width: 160, height: 1 };
export const DEFAULT_ANNOTATION_SIZE: CanvasSize = { width: 240, height: 48 };
export const DEFAULT_MINDMAP_SIZE: CanvasSize = { width: 560, height: 380 };
export const DEFAULT_SEARCH_WIDGET_SIZE: CanvasSize = { width: 560, height: 380 };
export const DEFAULT_AGGREGATE_WIDGET_SIZE: CanvasSize = { width: 240, height: 140 };

interface SizeRule {
  readonly default: CanvasSize;
  readonly minimum: CanvasSize;
}

const CARD_MINIMUM: CanvasSize = { width: 160, height: 100 };

const SIZE_RULES: ReadonlyMap<string, SizeRule> = new Map([
  [ITEM_CARD_NODE, { default: DEFAULT_ITEM_CARD_SIZE, minimum: CARD_MINIMUM }],
  [NOTE_CARD_NODE, { default: DEFAULT_NOTE_CARD_SIZE, minimum: CARD_MINIMUM }],
  [LINK_CARD_NODE, { default: DEFAULT_LINK_CARD_SIZE, minimum: CARD_MINIMUM }],
  [BLOCK_CARD_NODE, { default: DEFAULT_BLOCK_CARD_SIZE, minimum: CARD_MINIMUM }],
  [FRAME_NODE, { default: DEFAULT_FRAME_SIZE, minimum: { width: 200, height: 140 } }],
  // An expanded pile is a pill above its cards.
  [PILE_NODE, { default: DEFAULT_PILE_SIZE, minimum: { width: 120, height: 40 } }],
  // An arrow is as large as its points lie apart; a straight line has no height of its own.
  [ARROW_NODE, { default: DEFAULT_ARROW_SIZE, minimum: { width: 1, height: 1 } }],
  [ANNOTATION_NODE, { default: DEFAULT_ANNOTATION_SIZE, minimum: { width: 40, height: 24 } }],
  [MINDMAP_NODE, { default: DEFAULT_MINDMAP_SIZE, minimum: { width: 240, height: 160 } }],
  [SEARCH_WIDGET_NODE, { default: DEFAULT_SEARCH_WIDGET_SIZE, minimum: { width: 240, height: 160 } }],
  [AGGREGATE_WIDGET_NODE, { default: DEFAULT_AGGREGATE_WIDGET_SIZE, minimum: { width: 120, height: 80 } }],
]);

/** A type of a later version: its cards stay as they are, with a size at which a placeholder can be read. */
const UNKNOWN_TYPE: SizeRule = { default: DEFAULT_ITEM_CARD_SIZE, minimum: CARD_MINIMUM };

export function defaultSizeForType(type: string): CanvasSize {
  return (SIZE_RULES.get(type) ?? UNKNOWN_TYPE).default;
}

export function minimumSizeForType(type: string): CanvasSize {
  return (SIZE_RULES.get(type) ?? UNKNOWN_TYPE).minimum;
}

/** In canvas units. Nothing that anybody drew lies farther away or is larger, and browsers can't draw there. */
export const FARTHEST_PLACE = 10_000_000;

export const DEFAULT_VIEWPORT = { x: 0, y: 0, zoom: 1 } as const;

export const DEFAULT_FRAME_BACKGROUND_COLOR = "#e8edf5";
export const DEFAULT_FRAME_TITLE = "Frame";

/** The room that a frame keeps around its children when it grows to hold them, in canvas units. */
export const FRAME_CONTENT_PADDING = 24;

export const ANNOTATION_FONT_FAMILIES = ["handwriting", "sans"] as const;
export const MIN_ANNOTATION_FONT_SIZE = 8;
export const MAX_ANNOTATION_FONT_SIZE = 96;
export const DEFAULT_ANNOTATION_FONT_SIZE = 24;

export const ARROW_STROKE_WIDTHS = [2, 4, 8] as const;
export const ARROW_STROKE_STYLES = ["solid", "dashed", "dotted"] as const;
export const ARROW_PATH_STYLES = ["straight", "curved"] as const;
export const ARROW_HEAD_STYLES = ["none", "arrow"] as const;
export const MIN_ARROW_LABEL_FONT_SIZE = 8;
export const MAX_ARROW_LABEL_FONT_SIZE = 96;
export const DEFAULT_ARROW_LABEL_FONT_SIZE = 16;
/** The label sizes that the arrow menu offers. */
export const ARROW_LABEL_FONT_SIZES = [12, 16, 20, 28, 40] as const;

/** The limits of a canvas file. A larger or deeper one is refused and left as it is. */
export const CANVAS_FILE_BOUNDS = { maxBytes: 64 * 1024 * 1024, maxDepth: 100 } as const;
