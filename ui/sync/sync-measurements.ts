import { metrics } from "../vault/fs/metrics";

/** Failures that support wants to know of; older ones are forgotten. */
const MAX_FAILURES = 20;
const failures: SyncFailure[] = [];

export interface SyncFailure {
  readonly at: string;
  readonly operation: string;
  /** The error's name: its message may hold paths. */
  readonly error: string;
}

/** Every counter and gauge by its name. */
export function getSyncPerformanceCounters(): Record<string, number> {
  return metrics.all();
}

export function recordSyncFailure(operation: string, error: unknown): void {
  const name = error instanceof Error ? error.name : "unknown";
  failures.push({ at: new Date().toISOString(), operation, error: name });
  if (failures.length > MAX_FAILURES) failures.shift();
}

export function recentSyncFailures(): readonly SyncFailure[] {
  return [...failures];
}
