// What the stored views of the search leave open, and the limits of their files.

/** The query of a view that stores none. */
export const DEFAULT_SEARCH_QUERY = "type:note";

/** The limits of a configuration given as text. */
export const SEARCH_CONFIG_BOUNDS = { maxBytes: 4 * 1024 * 1024, maxDepth: 64 } as const;

/** The title's width in a view that nobody has arranged yet. */
export const NEW_VIEW_TITLE_WIDTH = 260;

/** The widths a board's columns and cards may have, in pixels, and the step of their inputs. */
export const BOARD_WIDTH_BOUNDS = { min: 160, max: 960, step: 10 } as const;
export const DEFAULT_BOARD_WIDTHS = { minCardWidth: 220, maxCardWidth: 420, cardWidth: 280 } as const;

export const LIST_DENSITIES = ["compact", "standard", "comfortable"] as const;
export type ListDensity = (typeof LIST_DENSITIES)[number];
export const DEFAULT_LIST_DENSITY: ListDensity = "standard";
/** The preview lines that a density starts with, and the most that a list shows. */
export const DEFAULT_LIST_PREVIEW_LINES: Readonly<Record<ListDensity, number>> = {
  compact: 0,
  standard: 1,
  comfortable: 3,
};
export const MAX_LIST_PREVIEW_LINES = 6;

/** Where a vault keeps its Saved Views. */
export const SAVED_VIEWS_PATH = ".quimbel/saved-views.json";
/** The member of that file that is no record: it tells the file's format. */
export const SAVED_VIEWS_MARKER_KEY = "__schema";
export const SAVED_VIEWS_MARKER_VALUE = 1;
export const MAX_SAVED_VIEWS = 1000;
export const MAX_SAVED_VIEW_NAME_LENGTH = 200;
export const MAX_SAVED_VIEW_ID_LENGTH = 128;
export const MAX_COLLECTION_ID_LENGTH = 200;
/** The most bytes of one Saved View's configuration. */
export const MAX_SAVED_VIEW_CONFIG_BYTES = 256 * 1024;

export const TASKS_VIEW_VERSION = 2;
export const DEFAULT_TASKS_QUERY = "type:task";
export const MAX_TASKS_VIEWS = 1000;
export const MAX_TASKS_VIEW_ID_LENGTH = 1024;
export const TASKS_VIEW_BOUNDS = { maxBytes: 8 * 1024 * 1024, maxDepth: 64 } as const;
