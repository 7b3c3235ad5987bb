/** Rows that one request of a paged search asks for. */
export const LIVE_PAGE_SIZE = 500;
/** How long a live query waits after a change before it runs again. */
export const LIVE_DEBOUNCE_MS = 150;
/** The longest that further changes put a search off. */
export const MAX_POSTPONED_MS = 3_000;
/** How often a query with relative dates looks whether the day has changed. */
export const RELATIVE_DATE_INTERVAL_MS = 60_000;
/** While the vault keeps changing under a query, it runs at ever longer distances. */
export const OVERTAKEN_DELAY_MS = 100;
export const MAX_OVERTAKEN_DELAY_MS = 3_000;
/** So many results in a row may be dropped for a newer one before people see an older one. */
export const MAX_DROPPED_RESULTS = 2;
