/** Records by their id. */
export type InkTable<Item> = Readonly<Record<string, Item>>;

/**
 * A page of handwriting: strokes grouped into words that flow over ruled rows like typed text, and drawings. A sheet
 * never changes; an edit makes a new one that shares the untouched records, so equal identity means equal content.
 *
 * Lengths and positions are in sheet units with the vertical axis pointing down. Ids are unique in the whole sheet,
 * but for placements, which carry the id of their stroke. Siblings stand in the order of their `orderKey`, then `id`.
 */
export interface InkSheet {
  readonly version: 1;
  /** The id of the note that owns the sheet. */
  readonly id: string;
  readonly page: InkPage;
  /** At least one. */
  readonly paragraphs: InkTable<InkParagraph>;
  readonly items: InkTable<InkItem>;
  readonly figures: InkTable<InkFigure>;
  readonly strokes: InkTable<InkStroke>;
  readonly placements: InkTable<InkPlacement>;
  readonly styles: InkTable<InkStyle>;
  /** Absent when there is none, as are the bookmarks. */
  readonly links?: InkTable<InkLink>;
  readonly bookmarks?: InkTable<InkBookmark>;
}

/** The tables of a sheet in the one order in which they are walked. */
export const INK_TABLES = [
  "paragraphs",
  "items",
  "figures",
  "strokes",
  "placements",
  "styles",
  "links",
  "bookmarks",
] as const;
export type InkTableName = (typeof INK_TABLES)[number];

export interface InkPage {
  readonly width: number;
  /** The height of one ruled row. */
  readonly lineHeight: number;
  readonly marginLeft: number;
  readonly marginRight: number;
  readonly ruling: "lined" | "grid" | "blank";
}

export interface InkParagraph {
  readonly id: string;
  readonly orderKey: string;
  /** How far the first row is set in from the margin. */
  readonly indent: number;
  /** How much further the rows that wrap are set in. Never 0. */
  readonly hang?: number;
}

export type InkItem = InkWord | InkSpace | InkRowBreak;

interface InkItemPlace {
  readonly id: string;
  readonly paragraphId: string;
  readonly orderKey: string;
}

export interface InkWord extends InkItemPlace {
  readonly kind: "word";
  /** The gap to the item before it on the same row. */
  readonly gapBefore: number;
  /** How far the word reaches to both sides of its origin; `start` may be negative. */
  readonly box: { readonly start: number; readonly end: number };
  /** How far its origin lies below the row's baseline. */
  readonly baselineOffset: number;
  /** Set once the person said which strokes make up the word. */
  readonly grouping?: "locked";
}

export interface InkSpace extends InkItemPlace {
  readonly kind: "space";
  readonly gapBefore: number;
  readonly width: number;
}

export interface InkRowBreak extends InkItemPlace {
  readonly kind: "rowBreak";
  /** Empty rows that follow the break. */
  readonly blankRowsAfter: number;
  readonly indent: number;
  readonly hang?: number;
  /** The break was concluded from where the person wrote. */
  readonly inferred?: true;
  readonly wrap?: number;
}

/** A drawing that stands beside or over the text. */
export interface InkFigure {
  readonly id: string;
  readonly orderKey: string;
  readonly anchor: InkAnchor;
}

export type InkAnchor =
  | { readonly kind: "sheet"; readonly x: number; readonly y: number }
  /** Moves with an item or a paragraph. */
  | {
      readonly kind: "flow";
      readonly target: { readonly kind: "item" | "paragraph"; readonly id: string };
      readonly dx: number;
      readonly dy: number;
    };

export type InkChannels = "xypt" | "xypt-tilt";

/** Captured ink. A stroke never changes; erasing removes it. */
export interface InkStroke {
  readonly id: string;
  readonly channels: InkChannels;
  /** One tuple of whole numbers for each sample; see `decodeInkPoints`. */
  readonly points: readonly number[];
  readonly capture: InkCapture;
}

/** How a stroke came to be. Members that only the capture knows are carried along unchanged. */
export interface InkCapture {
  readonly sessionId: string;
  readonly gestureId: string;
  readonly [member: string]: unknown;
}

/** Where and how a stroke is drawn. It has the id of the stroke. */
export interface InkPlacement {
  readonly id: string;
  readonly orderKey: string;
  readonly owner: { readonly kind: "word" | "figure"; readonly id: string };
  readonly styleId: string;
  readonly tool: InkTool;
  /** The stroke's first sample, seen from the origin of its owner. */
  readonly translation: { readonly x: number; readonly y: number };
  /** "manual" once the person gave the stroke to its owner. */
  readonly classification?: string;
}

export type InkTool = "pen" | "highlighter";

export interface InkStyle {
  readonly id: string;
  /** A brush that this version doesn't know is drawn as its `base` and can't be edited. */
  readonly brush: { readonly id: string; readonly version: number; readonly base: InkTool };
  readonly width: number;
  readonly opacity: number;
  readonly color: InkColor;
}

export type InkColor =
  { readonly kind: "palette"; readonly key: string } | { readonly kind: "custom"; readonly value: string };

export interface InkLink {
  readonly id: string;
  /** In code-unit order. A stroke belongs to one link at most. */
  readonly strokeIds: readonly string[];
  readonly target: InkLinkTarget;
}

export type InkLinkTarget =
  | { readonly kind: "note"; readonly id: string; readonly bookmarkId?: string }
  | { readonly kind: "bookmark"; readonly id: string }
  | { readonly kind: "url"; readonly url: string };

export interface InkBookmark {
  readonly id: string;
  readonly name: string;
  readonly orderKey: string;
  readonly strokeIds: readonly string[];
}

/** One captured position of the pen. */
export interface InkPointSample {
  readonly x: number;
  readonly y: number;
  /** 0 to 1. */
  readonly pressure: number;
  readonly timeMs: number;
  /** 0 to π/2. */
  readonly altitude?: number;
  /** 0 to 2π. */
  readonly azimuth?: number;
  /** The system guessed it to hide the delay of the screen. It may be drawn, never stored. */
  readonly predicted?: boolean;
}
