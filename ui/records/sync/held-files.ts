import { SHARE_REFUSALS } from "./share-refusals";
import type { SyncConflictSummary, SyncStatus } from "./sync-status";

/** The files that don't reach the other devices, or this one, until somebody does something about it. */
export function heldPaths(status: SyncStatus): readonly string[] {
  const { nonPortablePaths = [], unrepresentablePaths = [], takenNames = [], unreadablePaths = [] } = status;
  const { heldBack = [], stuckUploads = [], changedHere = [] } = status;
  const { blockedUploads = [], quarantinedRevisions = [], withheldFiles = [] } = status;
  // Others look for these in vain. What its owner keeps to themselves, nobody misses.
  const missed = withheldFiles.filter(({ reason }) => !SHARE_REFUSALS[reason].isWanted);
  return [
    ...[nonPortablePaths, unrepresentablePaths, takenNames, unreadablePaths, heldBack, stuckUploads, changedHere],
    ...[blockedUploads, quarantinedRevisions, missed].map((files) => files.map(({ path }) => path)),
  ].flat();
}

/** Whether a file waits as a whole until somebody chooses. All else goes on syncing. */
export function holdsFile({ values, isInText }: SyncConflictSummary): boolean {
  return !values && !isInText;
}

/**
 * Why a file is on this device alone, or in an older version, whatever else goes on. "alone" stands for one that is to stay
 * here, such as a private note in somebody else's folder.
 */
export function whyApart(status: SyncStatus, path: string): "conflict" | "held" | "alone" | null {
  if (status.conflicts?.some((conflict) => conflict.path === path && holdsFile(conflict))) return "conflict";
  // Whoever goes on writing there is to know that nobody gets it, though its owner wants it so.
  const isTakenBack = status.withheldFiles?.some((file) => file.path === path && file.reason === "withdrawn");
  // Whatever isn't here because of its name is another file than the one that has it.
  if (isTakenBack || heldPaths({ ...status, takenNames: [] }).includes(path)) return "held";
  return status.isOthersFolder && status.withheldFiles?.some((file) => file.path === path) ? "alone" : null;
}
