/** Matches that a session holds. The export of a search ends here. */
export const SESSION_MAX_MATCHES = 100_000;
export const SESSION_DEFAULT_PAGE_SIZE = 100;
export const SESSION_MAX_PAGE_SIZE = 1_000;
export const SESSION_TTL_MS = 30 * 60_000;
export const SESSION_MAX_COUNT = 24;
/** How long a session waits after a change before it searches again. */
export const SESSION_REFRESH_DELAY_MS = 300;
