/** The most entries that a map's history keeps, those undone included. */
export const MAX_MAP_HISTORY_ENTRIES = 200;

/** Commands that change how the map is looked at, and that nobody expects undo to bring back. */
export const NEVER_RECORDED_KINDS: readonly string[] = ["viewport", "selection", "focus", "fold"];

/** The most places that can be gone back and forth between, the present one included. */
export const MAX_SNAPSHOTS = 50;
/** Changes that follow each other faster count as one. */
export const SNAPSHOT_COALESCE_MS = 500;
