/** Earlier versions of notes: one folder for each note. */
export const HISTORY_FOLDER = ".quimbel/versions";
/** Copies of files that a synced change replaced or removed. */
export const SYNC_TRASH_FOLDER = ".quimbel/trash/sync";

export const DAY_MS = 86_400_000;
/** Within this time, a text that an older version already holds isn't written again. */
export const HISTORY_DEDUP_INTERVAL_MS = 10 * 60_000;
/** How long expired versions wait to be cleared after a write, so that a burst of writes clears once. */
export const HISTORY_PRUNE_DELAY_MS = 5_000;

export const VERSION_HISTORY_RETENTION_DAYS_MIN = 1;
export const VERSION_HISTORY_RETENTION_DAYS_MAX = 3650;
export const VERSION_HISTORY_RETENTION_DAYS_DEFAULT = 90;

/** A usable number of days, whatever a settings file says. */
export function normalizeVersionHistoryRetentionDays(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return VERSION_HISTORY_RETENTION_DAYS_DEFAULT;
  return Math.min(VERSION_HISTORY_RETENTION_DAYS_MAX, Math.max(VERSION_HISTORY_RETENTION_DAYS_MIN, Math.round(value)));
}
