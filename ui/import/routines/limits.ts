// Every bound of import routines that is free to choose. Lengths are UTF-16 code units unless named bytes.

// Routines, as they are stored

export const MAX_IMPORT_ROUTINES = 500;
export const MAX_ROUTINE_DOCUMENT_BYTES = 8 * 1024 * 1024;
export const MAX_PASTED_ROUTINE_BYTES = 1024 * 1024;
export const MAX_ROUTINE_JSON_NODES = 200_000;
export const MAX_ROUTINE_JSON_DEPTH = 32;
export const MAX_RUNNER_HINT_DOCUMENT_BYTES = 512 * 1024;

export const MAX_ROUTINE_NAME = 200;
export const MAX_PROPERTY_NAME = 128;
/** The answers to a form stand below its whole questions. */
export const MAX_COLUMN_NAME = 1000;
/** One change of a note can't record more. */
export const MAX_ROUTINE_MAPPINGS = 128;
export const MAX_SCOPE_QUERY = 8000;
export const MAX_TITLE_TEMPLATE = 1000;
export const MAX_HEADER_ROW = 1000;

// Previews

/** As many as a CSV file has rows. */
export const MAX_IMPORT_PREVIEW_OPERATIONS = 10_000;
/** Whoever is to confirm changes must be able to see each of them. */
export const MAX_IMPORT_PREVIEW_ROWS = MAX_IMPORT_PREVIEW_OPERATIONS;
export const MAX_IMPORT_DIAGNOSTICS = MAX_IMPORT_PREVIEW_ROWS;
export const MAX_IMPORT_SOURCE_LABEL_CODE_UNITS = 1024;
export const MAX_IMPORT_CREATE_TITLE_CODE_UNITS = 200;
export const MAX_IMPORT_CREATE_BODY_CODE_UNITS = 1_000_000;
export const IMPORT_PLANNER_LOOKUP_CHUNK_SIZE = 1000;
export const IMPORT_PLANNER_LOOKUP_PAGE_SIZE = 250;
export const IMPORT_PLANNER_AUDIT_BATCH_SIZE = 250;

// Finding notes by what identifies them

export const MAX_LOOKUP_VALUES = IMPORT_PLANNER_LOOKUP_CHUNK_SIZE;
export const MAX_LOOKUP_PAGE_SIZE = 1000;
export const MAX_LOOKUP_PAGE_BYTES = 8 * 1024 * 1024;
export const MAX_LOOKUP_SESSIONS = 8;
export const LOOKUP_LIFETIME_MS = 5 * 60_000;

// Runs

export const IMPORT_APPLY_BATCH_SIZE = 100;
export const MAX_IMPORT_APPLY_RETAINED_STATUSES = MAX_IMPORT_PREVIEW_OPERATIONS;
/** A row can make a note, and later change it or another one. */
export const MAX_IMPORT_APPLY_CHECKPOINT_OPERATIONS = 3 * MAX_IMPORT_PREVIEW_OPERATIONS;
export const MAX_IMPORT_APPLY_SAFE_LABEL_CODE_UNITS = 256;
export const MAX_IMPORT_APPLY_CHANGED_PROPERTIES = 128;
/** A checkpoint is written after each batch, so it keeps only some of what the run tells in the end. */
export const CHECKPOINTED_STATUSES = 200;
export const MAX_CHECKPOINT_BYTES = 4 * 1024 * 1024;
/** Older ones of runs that are over go first. */
export const MAX_CHECKPOINTS = 64;
