/*
 * Turns the startup state of sync into a label, two counts and a line of detail, and falls back to
 * general words or null for whatever is absent or makes no sense.
 */
import type { StartPhase, SyncStartup } from "../records/sync/sync-status";

const PHASES: Readonly<Record<StartPhase, string>> = {
  "loading-key": "Opening the vault…",
  "loading-manifest": "Reading what was synced…",
  "recovering-changes": "Finishing earlier changes…",
  "restoring-queue": "Looking for unsent changes…",
  "checking-local": "Looking for changes on this device…",
  "preparing-uploads": "Preparing uploads…",
  connecting: "Connecting…",
};

export interface SyncStartProgress {
  readonly label: string;
  readonly completed: number | null;
  readonly total: number | null;
  /** How far it is, in words; empty when nobody can tell. */
  readonly detail: string;
}

/** Tells what sync does while it starts. */
export function describeSyncStartProgress(startup?: SyncStartup | null, now = Date.now()): SyncStartProgress {
  // Only the table's own keys count: a phase such as "toString" would otherwise find an inherited
  // function.
  const label = (startup && Object.hasOwn(PHASES, startup.phase) && PHASES[startup.phase]) || "Starting sync…";
  const { completed, total, startedAt } = startup ?? {};
  // Both counts are given or neither: 5 of 3, or 0 of 0, gives null twice.
  const isCounted =
    Number.isSafeInteger(total) &&
    total! > 0 &&
    Number.isSafeInteger(completed) &&
    completed! >= 0 &&
    completed! <= total!;
  const counts = isCounted ? { completed: completed!, total: total! } : { completed: null, total: null };
  // Started at 1000 and asked at 4500, it says "3s elapsed". A start that lies ahead of the clock
  // gives 0, and parts that are false drop out.
  const detail = [
    isCounted && `${completed!.toLocaleString()} of ${total!.toLocaleString()} records loaded`,
    Number.isFinite(startedAt) && `${Math.max(0, Math.floor((now - startedAt!) / 1000))}s elapsed`,
  ];
  return { label, ...counts, detail: detail.filter(Boolean).join(" · ") };
}
