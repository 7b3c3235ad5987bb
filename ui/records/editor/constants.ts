// The blocks file of a note, and the fences by which the note's text names its blocks. Both stand in people's
// vaults: no text here ever changes.

export const NOTE_BLOCKS_VERSION = 1;

export const REGION_BLOCK = "region";
export const SEARCH_BLOCK = "search-widget";
export const AGGREGATE_BLOCK = "aggregate-widget";

/** The info strings of anchor fences, with the type of block that each names. A plug-in's blocks have their own types. */
export const ANCHOR_FENCES: ReadonlyMap<string, string | null> = new Map([
  ["quimbel-region", REGION_BLOCK],
  ["quimbel-search", SEARCH_BLOCK],
  ["quimbel-aggregate", AGGREGATE_BLOCK],
  ["quimbel-plugin", null],
]);

const SEARCH_WIDGET = "search";
export const AGGREGATE_WIDGET = "aggregate";
/** What a slot of a region can show. References to files find images by this type. */
export const REGION_WIDGET_TYPES = [
  "asset-image",
  "drawing",
  "video",
  "link",
  SEARCH_WIDGET,
  AGGREGATE_WIDGET,
] as const;

export const MAX_REGION_COLUMNS = 4;
export const DEFAULT_REGION_COLUMNS = 2;
/** In pixels. */
export const MIN_REGION_HEIGHT = 120;
export const MAX_REGION_HEIGHT = 4000;
export const MIN_TITLE_FONT_SIZE = 8;
export const MAX_TITLE_FONT_SIZE = 72;

/** The limits of a blocks file. */
export const NOTE_BLOCKS_BOUNDS = { maxBytes: 32 * 1024 * 1024, maxDepth: 100 } as const;
/** The limits of the JSON between an anchor's fence lines. */
export const ANCHOR_BODY_BOUNDS = { maxBytes: 4096, maxDepth: 8 } as const;
