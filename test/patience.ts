/** How long a test waits for a sign. Many run at once, on machines that may be small: only what hangs is late. */
export const PATIENCE_MS = 30_000;
