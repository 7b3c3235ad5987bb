// What a surface of handwriting leaves free to choose. Lengths are in layout pixels, times in milliseconds.

export const MIN_EDIT_HEIGHT = 160;
export const MAX_EDIT_HEIGHT = 4096;
export const DEFAULT_EDIT_HEIGHT = 420;
export const DEFAULT_PREVIEW_ROWS = 8;

/** How far the last row can be moved up while writing, as a part of the page's height. */
export const OVERSCROLL = 0.7;
export const SCROLL_MS = 260;

/** After a stroke ends this low, the page moves up: long enough after it that no letter is torn apart. */
export const FOLLOW_DELAY_MS = 900;
export const FOLLOW_BELOW = 0.8;
export const FOLLOW_TARGET = 0.45;

/** From this part of the rows that a page can have, it says that it is nearly full. */
export const NEARLY_FULL = 0.95;
/** The same holds when no more strokes than these fit on it. */
export const FEW_STROKES = 400;
/** The warning comes again once the page was this much emptier. */
export const NEARLY_FULL_REARM = 0.95;

/** What is shown stands so far from the left edge if it was beside the view. */
export const REVEAL_MARGIN = 80;
export const FLASH_MS = 1800;
export const NOTICE_MS = 5000;

/** How far a link's box reaches beyond its ink, in rows. */
export const LINK_PADDING = 0.06;

/** What the pixels of a surface may take, at this many bytes for each. */
export const BACKING_BYTES = 16 * 1024 * 1024;
export const BYTES_PER_PIXEL = 12;

export const MIN_ZOOM = 0.5;
export const MAX_ZOOM = 3;
