import { showConfirmDialog } from "../kit/dialogs";
import { showToast } from "../kit/toast";
import type { SyncConflictSummary } from "../records/sync/sync-status";
import { resolveAllConflicts, summarizeConflictResolutions } from "../sync/runner/resolve-all";
import type { SyncController } from "../sync/runner/sync-controller";

/** Ends the conflicts that are listed now with the versions of the other devices, if the person means it. */
export async function keepAllIncoming(
  sync: Pick<SyncController, "review">,
  conflicts: readonly SyncConflictSummary[],
): Promise<void> {
  const isMeant = await showConfirmDialog({
    heading: "Keep all incoming versions?",
    message: "Use the incoming version for every conflict? Your own versions are kept in History and in the trash.",
    confirmText: "Keep incoming versions",
    cancelText: "Cancel",
  });
  if (isMeant !== true) return;
  const review = sync.review();
  if (!review) throw new Error("Conflict resolution is unavailable. Please retry after sync reconnects.");
  const requests = conflicts.flatMap(({ path, conflictId }) =>
    conflictId === undefined ? [] : [{ path, conflictId, resolution: "keep-incoming" } as const],
  );
  showToast({ message: summarizeConflictResolutions(await resolveAllConflicts(review, requests)) });
}
