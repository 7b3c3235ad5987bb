/** What one vault's references may take of memory. */
export const MAX_REFERENCE_SOURCES = 200_000;
export const MAX_REFERENCE_ENTRIES = 2_000_000;
/** So many references of one source are looked at in one go. */
export const REFERENCES_PER_STEP = 500;
/** Sources with more of them are taken by themselves at a start, beside all else. */
export const MANY_REFERENCES = 5_000;
/** Larger files are not searched for references. */
export const MAX_SOURCE_BYTES = 16 * 1024 * 1024;

export const DEFAULT_PAGE_SIZE = 50;
export const MAX_PAGE_SIZE = 100;
export const MAX_OCCURRENCES = 50;
export const MAX_OCCURRENCE_TEXT = 240;

export const BACKGROUND_DELAY_MS = 100;
export const PROGRESS_SAVE_DELAY_MS = 1000;

/** Limits of a stored list of unfinished sources. */
export const MAX_PENDING_PATHS = 200_000;
export const MAX_PENDING_PATH_LENGTH = 8192;
export const MAX_PENDING_JSON_LENGTH = 8 * 1024 * 1024;
/** Of a stored file, in bytes. */
export const MAX_CACHE_FILE_BYTES = 16 * 1024 * 1024;

/** Limits of a stored repair. */
export const MAX_MOVES = 100_000;
export const MAX_REPAIR_PLANS = 200_000;
export const MAX_INK_OPERATIONS = 1000;
export const MAX_INK_OPERATION_MOVES = 5;

/** What reading a source that is too large fails with, so that a preview can say so. */
export const SOURCE_TOO_LARGE_MESSAGE = "Reference source exceeds analysis limit";
