// What the layouts leave to choose: sizes, limits and distances, once for all of them.

/** Cards and items this far outside of what is in view are built, in pixels. */
export const BUILD_MARGIN = 800;
/** What builds them works this long in a row, in milliseconds: the window stays free to scroll. */
export const BUILD_SLICE_MS = 8;
/** Rows that are laid out together. Cards in a grid need more, in a number that fills its columns. */
export const ROWS_IN_PART = 24;
export const CARDS_IN_PART = 60;
/** What is built at once, before anybody has looked: about a screen of each column, and of all columns together. */
export const FIRST_IN_COLUMN = 12;
export const FIRST_IN_LAYOUT = 72;

/** Lists show the first words of notes this far outside of what is in view. */
export const PREVIEW_TEXT_MARGIN = 300;

/** Near its edges a list scrolls while one of its items is being moved. */
export const REORDER_EDGE_PX = 48;
export const REORDER_MAX_STEP_PX = 18;

/** The section of the files that stay at the top, and that of the rest. */
export const AT_TOP_KEY = "__top__";
export const REST_KEY = "__rest__";

/** Card sizes, smallest first. */
export const CARD_SIZES = ["sm", "md", "lg", "xl"] as const;
export type CardSize = (typeof CARD_SIZES)[number];
/** From how many characters a card has the next size. */
export const CARD_SIZE_BUDGETS: readonly number[] = [120, 320, 720];

/** What the parts of a card count in characters. */
export const CARD_BUDGET = { row: 24, cover: 180, previewBlock: 72, minimumBlock: 24, media: 220 } as const;
