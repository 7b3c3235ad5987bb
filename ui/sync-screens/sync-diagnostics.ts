/*
 * Gathers a snapshot of one window's sync: where it runs, how it started, which storage it uses,
 * and how sync stands. The status isn't copied but rebuilt from fields that are named one by one:
 * summarizeSyncStatus takes what all kinds share and summarizeKind adds what belongs to the one at
 * hand. A field added to the status therefore stays out until it is named here. The startup, the
 * counters and the recent failures are taken over as their sources give them.
 */
import { getStartupSnapshot } from "../kit/startup/startup-progress";
import type { StartupSnapshot } from "../kit/startup/startup-tracker";
import { heldPaths } from "../records/sync/held-files";
import type { SyncStatus } from "../records/sync/sync-status";
import { windowVault } from "../shell/window-vault";
import { getRuntimeTabSessionId, runtimePlatformLabel } from "../sync/runtime-identity";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { getSyncPerformanceCounters, recentSyncFailures, type SyncFailure } from "../sync/sync-measurements";
import { syncStatusWord } from "../sync/sync-status";

/** What support needs to see of a window's sync, and nothing that tells what the person writes. */
export interface SyncDiagnosticsSnapshot {
  readonly schemaVersion: 1;
  readonly generatedAt: string;
  readonly runtime: { readonly label: string; readonly sessionId: string; readonly userAgent: string };
  /**
   * Null means that the platform doesn't say, which is not the same as false.
   */
  readonly online: boolean | null;
  readonly visibility: string | null;
  readonly startup: StartupSnapshot;
  readonly storage: { readonly adapter: string | null; readonly android: null };
  readonly sync: {
    readonly status: Readonly<Record<string, unknown>> | null;
    readonly counters: Readonly<Record<string, number>>;
    readonly recentFailures: readonly SyncFailure[];
  };
}

/**
 * Nothing inside is awaited, so the parts are read in one run and describe the same moment. An
 * error in one of them still reaches the caller as a rejected promise.
 */
export async function getSyncDiagnostics(): Promise<SyncDiagnosticsSnapshot> {
  return {
    schemaVersion: 1,
    generatedAt: new Date().toISOString(),
    runtime: {
      label: runtimePlatformLabel(),
      sessionId: getRuntimeTabSessionId(),
      userAgent: globalThis.navigator?.userAgent ?? "",
    },
    online: globalThis.navigator?.onLine ?? null,
    visibility: globalThis.document?.visibilityState ?? null,
    startup: getStartupSnapshot(),
    storage: { adapter: windowVault.storage.getVaultAdapters()?.storageAdapter ?? null, android: null },
    sync: {
      status: summarizeSyncStatus(getGlobalSyncHandle().status()),
      counters: getSyncPerformanceCounters(),
      recentFailures: recentSyncFailures(),
    },
  };
}

/** Counts and states alone: no paths, no conflicts by name, nobody's label. */
export function summarizeSyncStatus(status: SyncStatus | null | undefined): Record<string, unknown> | null {
  // No status gives null, so that it can't be taken for one with nothing to report.
  if (!status) return null;
  const { repair, rewriteWarning } = status;
  return {
    kind: status.kind,
    // What the window's frame says of it.
    word: syncStatusWord(status),
    heldFileCount: heldPaths(status).length,
    conflictCount: typeof status.conflictCount === "number" ? status.conflictCount : 0,
    repair: repair
      ? { needed: repair.needed === true, running: repair.running === true, hasError: Boolean(repair.lastError) }
      : null,
    recoveryRequired: status.recovery?.required === true,
    quarantinedRevisionCount: status.quarantinedRevisions?.length ?? 0,
    safetyCopyNameTooLongCount: status.safetyCopyWarning?.count ?? 0,
    rewriteWarning: rewriteWarning
      ? pick(rewriteWarning, "revisionCount", "uniquePathCount", "uniqueSourceCount")
      : null,
    ...summarizeKind(status),
  };
}

/**
 * These fields are spread last into the summary, so one that is named like a shared field would
 * replace it.
 */
function summarizeKind(status: SyncStatus): Record<string, unknown> {
  switch (status.kind) {
    case "idle":
      // Null stays visible when the snapshot becomes JSON, where undefined would drop out.
      return { reason: status.reason ?? null };
    case "initializing":
      return status.startup ? { startup: pick(status.startup, "phase", "startedAt", "completed", "total") } : {};
    case "scanning":
      return { scanned: status.scanned };
    case "syncing": {
      const { pendingLocal, pendingRemote, progress } = status;
      // With "as const" the names stay literal types, so a name that the progress doesn't have
      // fails to compile.
      const remote = ["total", "completed", "remaining", "applied", "skipped", "conflicts"] as const;
      const local = ["total", "completed", "remaining", "queued", "inFlight", "retrying"] as const;
      return {
        pendingLocal,
        pendingRemote,
        progress: progress
          ? {
              phase: progress.phase,
              remote: progress.remote ? pick(progress.remote, ...remote) : null,
              local: progress.local ? pick(progress.local, ...local) : null,
            }
          : null,
      };
    }
    case "offline":
      return { since: status.since };
    case "storage-unavailable":
      return pick(status, "reason", "since", "pendingLocal");
    case "observer":
      return { readOnly: true };
    case "error":
      // Its sentence may name files.
      return { errorCode: status.errorCode ?? null };
    case "online":
      return {};
  }
}

/**
 * Takes the named keys and leaves the rest: from { phase: "a", path: "b" } with "phase" comes {
 * phase: "a" }. A key that isn't there is still set, to undefined. Values aren't cloned, so an
 * object among them stays shared.
 */
function pick<T extends object, K extends keyof T>(from: T, ...keys: K[]): Pick<T, K> {
  return Object.fromEntries(keys.map((key) => [key, from[key]])) as Pick<T, K>;
}
