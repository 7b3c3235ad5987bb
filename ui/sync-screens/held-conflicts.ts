import { showConfirmDialog } from "../kit/dialogs";
import { showToast } from "../kit/toast";
import type { ConflictResolutionRequest } from "../records/sync/conflict-resolution";
import { syncedFileKind } from "../records/sync/path-kinds";
import type { SyncConflictSummary } from "../records/sync/sync-status";
import { resolveAllConflicts, summarizeConflictResolutions } from "../sync/runner/resolve-all";
import type { SyncController } from "../sync/runner/sync-controller";
import type { SyncReview } from "../sync/runner/sync-runner";
import { isLockedInOne } from "./keep-both";

/**
 * Ends the conflicts that are listed now with the versions of the other devices, if the person means it. Notes that are
 * locked in one version are left out: of these, the other version is kept nowhere.
 */
export async function keepAllIncoming(
  sync: Pick<SyncController, "review">,
  conflicts: readonly SyncConflictSummary[],
): Promise<void> {
  const review = sync.review();
  if (!review) throw new Error("Conflict resolution is unavailable. Please retry after sync reconnects.");
  const { locked, requests } = await partByLocks(review, conflicts);
  const excludedByName = locked.length > 0 ? ` ${leftOutText(locked)}` : "";
  if (requests.length === 0) throw new Error(excludedByName.trim());
  const isMeant = await showConfirmDialog({
    heading: "Keep all incoming versions?",
    message: `Use the incoming version for every conflict? Your own versions are kept in History and in the trash.${excludedByName}`,
    confirmText: "Keep incoming versions",
    cancelText: "Cancel",
  });
  if (isMeant !== true) return;
  const results = await resolveAllConflicts(review, requests);
  showToast({ message: `${summarizeConflictResolutions(results)}${excludedByName}` });
}

/** The notes that are locked in one version, and what to ask for of all else. */
export async function partByLocks(
  review: Pick<SyncReview, "inspectConflict">,
  conflicts: readonly SyncConflictSummary[],
): Promise<{ readonly locked: readonly string[]; readonly requests: readonly ConflictResolutionRequest[] }> {
  const locked: string[] = [];
  const requests: ConflictResolutionRequest[] = [];
  for (const { path, conflictId = "" } of conflicts) {
    const versions = await review.inspectConflict(path, conflictId);
    if (versions.state === "active" && isLockedInOne(path, versions)) {
      locked.push(path);
      continue;
    }
    // Somebody may lock a note before they answer.
    const reviewToken = versions.state === "active" && syncedFileKind(path) === "note" && versions.reviewToken;
    requests.push({ path, conflictId, resolution: "keep-incoming", ...(reviewToken && { reviewToken }) });
  }
  return { locked, requests };
}

const MAX_NAMED = 5;

function leftOutText(locked: readonly string[]): string {
  const names = locked.slice(0, MAX_NAMED).map((path) => `“${path}”`);
  const more = locked.length > MAX_NAMED ? ` and ${(locked.length - MAX_NAMED).toLocaleString()} more` : "";
  const isOne = locked.length === 1;
  return `${names.join(", ")}${more} ${isOne ? "is" : "are"} left out: of a locked note, no copy of the other version would stay. Review ${isOne ? "it" : "each"} by itself.`;
}
