/*
 * Puts a status of sync into the sentences that people read, and tells from a status or an error
 * code what the person has to do about it. For the sentence, conditions that cut across the kinds
 * are asked first, and the switch on the kind speaks when none of them holds. Nothing is kept
 * between calls.
 */
import { holdsFile } from "../records/sync/held-files";
import type { SyncBindingErrorCode } from "../records/sync/sync-binding";
import { hasShareBehind, type SyncStatus } from "../records/sync/sync-status";
import { describeSyncStartProgress } from "../sync/start-progress";
import { hasHeldFiles, hasShareToSettle, isOutOfRoom, isReadingFiles, syncStatusProgress } from "../sync/sync-status";

/** How sync goes, in a sentence or two. */
export function describeSyncStatus(status: SyncStatus): string {
  // The first condition that holds wins. A full disk therefore hides a share that waits, and
  // either hides what the kind would say.
  if (isOutOfRoom(status)) return "This device’s disk is full. Make room, and sync goes on by itself.";
  if (hasShareToSettle(status)) return "A folder that you share waits for you. Settings → Sharing says why.";
  if (hasShareBehind(status)) {
    return "A folder that you share isn’t connected just now. What you change there waits; all other files are in sync.";
  }
  switch (status.kind) {
    case "idle":
      return status.reason === "missing-key"
        ? "Enter the vault’s passphrase to sync on this device."
        : "Sync rests. What you write stays on this device.";
    case "initializing": {
      const { label, detail } = describeSyncStartProgress(status.startup);
      // A missing total and one of 0 both leave the detail out.
      return status.startup?.total ? `${label} ${detail}` : label;
    }
    case "scanning":
      return "Looking for changes…";
    case "syncing":
      return isReadingFiles(status)
        ? `Reading your files…${progressIn(status, "files")}`
        : `Syncing…${progressIn(status, "changes")}`;
    case "online":
      return hasHeldFiles(status) || status.conflicts?.some(holdsFile)
        ? "All other files are in sync."
        : "Everything is in sync.";
    case "offline":
      return "The account server can’t be reached. Quimbel keeps trying; what you write stays on this device.";
    case "storage-unavailable":
      return "The vault’s folder can’t be reached. Sync goes on once it is back.";
    case "observer":
      // A label of spaces alone counts as none.
      return `This vault is being edited in ${status.ownerLabel.trim() || "another window"}.`;
    case "error":
      return status.error;
  }
}

/** In few steps: screen readers say each. */
function progressIn(status: SyncStatus, what: string): string {
  const { completed, total } = syncStatusProgress(status) ?? { completed: 0, total: 0 };
  // With 257 of 1000, 10 * 257 / 1000 is 2.57, which floors to 2 and reads as 20%. Below 100 there
  // is no number at all, which also keeps a total of 0 from being the divisor.
  return total < 100 ? "" : ` ${10 * Math.floor((10 * completed) / total)}% of ${total.toLocaleString()} ${what}`;
}

/** The folder has a vault, but this device can't open it. */
export function needsPassphrase(status: SyncStatus): boolean {
  if (status.kind === "idle") return status.reason === "missing-key";
  // An error without a code becomes "", which is neither of the two.
  return status.kind === "error" && ["forbidden", "other-server"].includes(status.errorCode ?? "");
}

/** Why the open vault can only be read. */
export function describeBindingError(code: SyncBindingErrorCode): string {
  if (code === "future-version" || code === "unsupported-kind") {
    return "This vault was connected by a newer version of Quimbel. Update Quimbel to write in it.";
  }
  // Whatever other code there is ends up here, as damage.
  return "Its file “.quimbel/sync-binding.json”, which says whose vault it is, is damaged.";
}
