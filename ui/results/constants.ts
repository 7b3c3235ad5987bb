// What the search view leaves to choose: names, limits and delays, once for all its modules.

/** The list of a hand-made order that stands for a view without groups, in `manualOrder` and on a table's body. */
export const ALL_ROWS_KEY = "__all__";
/** The group of the rows that have no value, under every grouping. */
export const EMPTY_GROUP_KEY = "__empty__";

/** What views write into notes is known by this name in History and to other views. */
export const INLINE_EDIT_SOURCE = "search-node-inline";

/** How long the view's toast stays, in milliseconds. */
export const TOAST_MS = 2000;
export const TOAST_FAILURE_MS = 3000;
export const TOAST_REORDER_FAILURE_MS = 4000;
export const TOAST_EXPORT_MS = 5000;

/** The pause after a key before the quick search looks. */
export const QUICK_SEARCH_DELAY_MS = 180;

/** Live views: how long a burst of changes is gathered, how often dates are looked at, and what counts as slow. */
export const VIEW_DEBOUNCE_MS = 300;
export const VIEW_DATE_INTERVAL_MS = 60_000;
export const SLOW_SEARCH_MS = 2000;

export const COLUMN_WIDTH_BOUNDS = { min: 48, max: 1024 } as const;
export const DEFAULT_COLUMN_WIDTH = 160;

/** The most paragraphs of a note that a card shows. */
export const MAX_PREVIEW_PARAGRAPHS = 12;

/** Notes whose properties are written side by side in a bulk edit. */
export const BULK_WRITE_LIMIT = 32;

export const MAX_COLLAPSED_GROUPINGS = 16;

/** The type under which a dragged card carries its row's id. */
export const CARD_DRAG_TYPE = "application/x-quimbel-card-id";
