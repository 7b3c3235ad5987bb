/** Entries in one message of the search worker, and the most notes that a search itself brings up to date first. */
export const SEARCH_BATCH_SIZE = 500;
/** Text written to the index in one go. Short enough that a search never waits long behind it. */
export const SEARCH_BATCH_BYTES = 2 * 1024 * 1024;
/** Text in one message to the worker. The window waits while it is copied, and far longer for a large one. */
export const MESSAGE_BYTES = 128 * 1024;
/** Longer notes stay out of the index. Searches read them one by one. */
export const SEARCH_DOCUMENT_MAX_BYTES = 8 * 1024 * 1024;
/** After this a wait for the index is given up. */
export const SEARCH_TIME_LIMIT_MS = 15_000;

/** How long changes are gathered before the index follows them. */
export const REFRESH_DELAY_MS = 100;
/** The pause after a failure, doubled each time up to the longest. */
export const RETRY_DELAY_MS = 2_000;
export const MAX_RETRY_DELAY_MS = 60_000;
/** Notes read at the same time while the index is built. */
export const READ_AHEAD = 24;
/** So many notes in a row that can't be read in time mean that the storage itself hangs. */
export const MAX_TIMEOUTS_IN_A_ROW = 3;

/** The best hits come with their snippets. Those of others are cut when they are shown. */
export const HITS_WITH_SNIPPET = 50;
/** Hits in one message, so that taking it in never holds up the window. */
export const HITS_PER_MESSAGE = 4_000;

export const PREVIEW_LENGTH = 240;
/** How much of a note's text is looked at for its preview. */
export const PREVIEW_SCAN_CHARS = 4_000;
export const PREVIEW_READ_CONCURRENCY = 6;
export const MAX_CACHED_PREVIEWS = 5_000;
