import { heldPaths } from "../records/sync/held-files";
import {
  hasShareBehind,
  keepSyncStatus,
  READING_PHASE,
  type ShareHealth,
  type SyncConflictSummary,
  type SyncStartup,
  type SyncStatus,
} from "../records/sync/sync-status";

/** The state of sync in a word, as buttons and badges tell it. */
export type SyncStatusWord =
  | "needs-passphrase"
  | "off"
  | "connecting"
  | "syncing"
  | "attention"
  | "synced"
  | "reconnecting"
  | "storage-unavailable"
  | "locked"
  | "disconnected";

export interface SyncProgress {
  readonly completed: number;
  readonly total: number;
}

/** The detail of the window event "quimbel:sync-state". */
export interface SyncStateSummary {
  readonly status: SyncStatusWord;
  readonly startup?: SyncStartup;
  readonly progress?: SyncProgress;
  /** The progress is that of reading the files, before any leaves. */
  readonly isReading?: boolean;
  /** Private files in somebody else's folder are on this device alone. */
  readonly keepsFilesHere?: boolean;
  readonly conflictCount: number;
  readonly conflicts: readonly SyncConflictSummary[];
}

/** Why a folder that is to sync doesn't. */
const AT_REST: Readonly<Record<string, SyncStatusWord>> = {
  // A new password signs all devices out, and nobody is at this one then.
  "signed-out": "disconnected",
  "account-mismatch": "disconnected",
  "authorization-error": "disconnected",
  "stale-generation": "disconnected",
  // It goes on by itself once the owner's device has given the shared folder its new key.
  "rotation-pending": "reconnecting",
};

export function syncStatusWord(status: SyncStatus): SyncStatusWord {
  if (isOutOfRoom(status) || hasShareToSettle(status)) return "attention";
  if (hasShareBehind(status)) return "syncing";
  switch (status.kind) {
    case "idle":
      if (status.reason === "missing-key") return "needs-passphrase";
      return AT_REST[status.reason ?? ""] ?? "off";
    case "initializing":
    case "scanning":
      return "connecting";
    case "syncing":
      return "syncing";
    case "online":
      return status.safetyCopyWarning || hasHeldFiles(status) ? "attention" : "synced";
    case "offline":
      return "reconnecting";
    case "storage-unavailable":
      return "storage-unavailable";
    case "observer":
      return "locked";
    case "error":
      return "disconnected";
  }
}

/** Whether something waits for a person, while all else goes on. */
export function hasHeldFiles(status: SyncStatus): boolean {
  const { undecidedDeletions = 0, undecidedLeftovers = 0 } = status;
  return undecidedDeletions + undecidedLeftovers > 0 || heldPaths(status).length > 0;
}

/** Sync could go on, if this device had any room left. */
export function isOutOfRoom({ kind, isOutOfRoom }: SyncStatus): boolean {
  return isOutOfRoom === true && (kind === "syncing" || kind === "online");
}

const TO_SETTLE: readonly ShareHealth[] = [
  "needs-password",
  "paused",
  "no-room",
  "key-refused",
  "around-another",
  "folder-gone",
];

/** A folder that others have, too, waits for its owner. Settings → Sharing says for what. */
export function hasShareToSettle({ kind, shares = {} }: SyncStatus): boolean {
  const isConnected = kind === "syncing" || kind === "online";
  return isConnected && Object.values(shares).some((health) => TO_SETTLE.includes(health));
}

/** The account has the folder's vault no more: somebody deleted it. */
export function isVaultGone(status: SyncStatus): boolean {
  return status.kind === "error" && status.errorCode === "not_found";
}

/** Sync reads the files to find out which of them have to leave. */
export function isReadingFiles(status: SyncStatus): boolean {
  return status.kind === "syncing" && status.progress?.phase === READING_PHASE;
}

/** How far sync has come; null where that can't be told. */
export function syncStatusProgress(status: SyncStatus): SyncProgress | null {
  if (status.kind === "initializing") {
    const { completed, total } = status.startup ?? {};
    return completed !== undefined && total !== undefined && total > 0 ? { completed, total } : null;
  }
  if (status.kind !== "syncing" || !status.progress) return null;
  const { remote, local } = status.progress;
  const parts = [remote, local].filter((part) => part !== undefined && part.total > 0);
  const total = parts.reduce((sum, part) => sum + part!.total, 0);
  const completed = parts.reduce((sum, part) => sum + part!.completed, 0);
  return total > 0 ? { completed: Math.min(completed, total), total } : null;
}

export function summarizeSyncState(status: SyncStatus): SyncStateSummary {
  const progress = syncStatusProgress(status);
  return {
    status: syncStatusWord(status),
    ...(status.kind === "initializing" && status.startup && { startup: status.startup }),
    ...(progress && { progress }),
    ...(isReadingFiles(status) && { isReading: true }),
    ...(status.isOthersFolder && status.withheldFiles?.length && { keepsFilesHere: true }),
    conflictCount: status.conflictCount ?? 0,
    conflicts: status.conflicts ?? [],
  };
}

/** Tells the window what sync does, and keeps it for whoever asks later. */
export function publishSyncState(status: SyncStatus): void {
  window.dispatchEvent(new CustomEvent("quimbel:sync-state", { detail: summarizeSyncState(status) }));
  keepSyncStatus(status);
  window.dispatchEvent(new CustomEvent("quimbel:sync-state-detail", { detail: status }));
}
