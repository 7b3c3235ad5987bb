/*
 * Keeps at most one toast in step with the rewrite warning of the sync status. `notice` remembers
 * the last text even after the person closes the toast, so equal text isn't shown again until the
 * warning changes or goes away.
 */
import { showToast } from "../kit/toast";
import type { SyncStatus } from "../records/sync/sync-status";

let notice: { readonly text: string; readonly dismiss: () => void } | null = null;

/** Says once that devices keep undoing each other's changes. To be called with every status of sync. */
export function showRewriteWarning({ rewriteWarning }: SyncStatus, dismissWarning: () => void): void {
  const text = rewriteWarning ? describe(rewriteWarning) : null;
  if (text === (notice?.text ?? null)) return;
  notice?.dismiss();
  notice = null;
  if (text === null) return;
  const dismiss = showToast({
    message: text,
    duration: 0,
    onDismiss: ({ reason }) => {
      // Replacing or withdrawing the toast from code must not pass for the person's own dismissal
      // of the warning.
      if (reason !== "programmatic") dismissWarning();
    },
  });
  notice = { text, dismiss };
}

function describe({ uniquePathCount: files, uniqueSourceCount: devices }: NonNullable<SyncStatus["rewriteWarning"]>) {
  const what = files === 1 ? "the same file" : `the same ${files.toLocaleString()} files`;
  return `${devices.toLocaleString()} of your devices keep undoing each other’s changes to ${what}. This is usually a program or a plug-in that runs on each of them: let it run on only one.`;
}
