/** The most entries that a map's history keeps, those undone included. */
export const MAX_MAP_HISTORY_ENTRIES = 200;

/** Commands that change how the map is looked at, and that nobody expects undo to bring back. */
export const NEVER_RECORDED_KINDS: readonly string[] = ["viewport", "selection", "focus", "fold"];
