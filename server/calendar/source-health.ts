import type { CalendarError, CalendarHealth, CalendarVaultHealth } from "../../shared/calendar/service-records";

/** How the reading of one calendar goes. It is kept in memory: a server that starts asks for everything anyway. */
export interface SourceStatus {
  readonly isReading: boolean;
  /** When it is read the next time. */
  readonly nextAt: number;
  /** Readings in a row that failed. */
  readonly failures: number;
  readonly error: CalendarError | null;
  readonly lastAttemptAt: number | null;
  readonly lastSuccessAt: number | null;
}

export interface HealthContext {
  readonly now: number;
  readonly isPaused: boolean;
  /** Whoever has disconnected a provider knows that nothing is read, and misses nothing. */
  readonly isConnected: boolean;
  /** Why nothing of the calendar's provider can be read. */
  readonly obstacle: CalendarError | null;
}

type ImportHealth = Omit<CalendarHealth, "provider" | "calendarId">;
type Phase = ImportHealth["phase"];

export function healthOfSource(
  status: SourceStatus,
  { now, isPaused, isConnected, obstacle }: HealthContext,
): ImportHealth {
  const error = isConnected ? (obstacle ?? status.error) : null;
  const isStill = (isPaused || !isConnected) && !status.isReading;
  const phase = isStill ? "idle" : phaseOf(status, error, now);
  return {
    version: 1,
    state: isStill ? (isPaused ? "paused" : "idle") : stateOf(status, error),
    phase,
    lastAttemptAt: toInstant(status.lastAttemptAt),
    lastSuccessAt: toInstant(status.lastSuccessAt),
    pendingJobCount: phase === "reconciling" || phase === "queued" ? 1 : 0,
    retryingJobCount: phase === "retry-wait" ? 1 : 0,
    failedJobCount: phase === "failed" ? 1 : 0,
    nextRetryAt: phase === "retry-wait" ? toInstant(status.nextAt) : null,
    error,
  };
}

function phaseOf({ isReading, nextAt }: SourceStatus, error: CalendarError | null, now: number): Phase {
  if (isReading) return "reconciling";
  if (error) return error.retryable ? "retry-wait" : "failed";
  return nextAt <= now ? "queued" : "idle";
}

function stateOf({ isReading, lastSuccessAt }: SourceStatus, error: CalendarError | null): ImportHealth["state"] {
  if (isReading) return "syncing";
  if (error) return "error";
  return lastSuccessAt === null ? "idle" : "healthy";
}

/** What says most about a whole vault comes first. */
const STATES = ["syncing", "error", "healthy", "paused", "idle"] as const;
const PHASES = ["reconciling", "queued", "retry-wait", "failed", "idle"] as const;

/** How the import into a vault goes, by that of its calendars. */
export function healthOfVault(
  calendars: readonly ImportHealth[],
  { highWaterVersion, isPaused }: { readonly highWaterVersion: number; readonly isPaused: boolean },
): CalendarVaultHealth {
  const sum = (count: (health: ImportHealth) => number) => calendars.reduce((total, one) => total + count(one), 0);
  // The order of instants is that of their texts.
  const times = (time: (health: ImportHealth) => string | null) => calendars.flatMap((one) => time(one) ?? []).sort();
  const errors = calendars.flatMap(({ error }) => error ?? []);
  return {
    version: 1,
    state: STATES.find((state) => calendars.some((one) => one.state === state)) ?? (isPaused ? "paused" : "idle"),
    phase: PHASES.find((phase) => calendars.some((one) => one.phase === phase)) ?? "idle",
    highWaterVersion,
    lastAttemptAt: times((one) => one.lastAttemptAt).at(-1) ?? null,
    lastSuccessAt: times((one) => one.lastSuccessAt).at(-1) ?? null,
    pendingJobCount: sum((one) => one.pendingJobCount),
    retryingJobCount: sum((one) => one.retryingJobCount),
    failedJobCount: sum((one) => one.failedJobCount),
    nextRetryAt: times((one) => one.nextRetryAt).at(0) ?? null,
    reauthorizationRequired: errors.some(({ code }) => code === "reauthorization-required"),
    // Providers are asked from time to time, and never call by themselves.
    subscriptionState: "not-configured",
    error: errors.find(({ retryable }) => !retryable) ?? errors[0] ?? null,
  };
}

function toInstant(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString();
}
