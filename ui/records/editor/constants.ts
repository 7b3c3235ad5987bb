// The blocks file of a note. It stands in people's vaults: no text here ever changes.

export const NOTE_BLOCKS_VERSION = 1;

export const REGION_BLOCK = "region";
export const SEARCH_BLOCK = "search-widget";
export const AGGREGATE_BLOCK = "aggregate-widget";

export const IMAGE_WIDGET = "asset-image";
export const AGGREGATE_WIDGET = "aggregate";
/** What a slot of a region can show. */
export const REGION_WIDGET_TYPES = [IMAGE_WIDGET, "drawing", "video", "link", "search", AGGREGATE_WIDGET] as const;
export type RegionWidgetType = (typeof REGION_WIDGET_TYPES)[number];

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
