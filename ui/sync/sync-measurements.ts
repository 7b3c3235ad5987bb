const counters = new Map<string, number>();

/** Failures that support wants to know of; older ones are forgotten. */
const MAX_FAILURES = 20;
const failures: SyncFailure[] = [];

export interface SyncFailure {
  readonly at: string;
  readonly operation: string;
  /** The error's name: its message may hold paths. */
  readonly error: string;
}

export function addToSyncCounter(name: string, amount = 1): void {
  counters.set(name, (counters.get(name) ?? 0) + amount);
}

export function setSyncGauge(name: string, value: number): void {
  counters.set(name, value);
}

/** Every counter and gauge by its name. */
export function getSyncPerformanceCounters(): Record<string, number> {
  return Object.fromEntries(counters);
}

export function recordSyncFailure(operation: string, error: unknown): void {
  const name = error instanceof Error ? error.name : "unknown";
  failures.push({ at: new Date().toISOString(), operation, error: name });
  if (failures.length > MAX_FAILURES) failures.shift();
}

export function recentSyncFailures(): readonly SyncFailure[] {
  return [...failures];
}
