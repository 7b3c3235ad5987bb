import { showToast } from "../kit/toast";
import type { SyncStatus } from "../records/sync/sync-status";
import { shellActions } from "../records/workspace/shell-actions";
import { isVaultGone } from "./sync-status";

let dismiss: (() => void) | null = null;

/** Says once that the account has the open folder's vault no more. To be called with every status of sync. */
export function showVaultGone(status: SyncStatus): void {
  if (isVaultGone(status) === (dismiss !== null)) return;
  dismiss?.();
  dismiss = isVaultGone(status)
    ? showToast({
        message:
          "This folder’s vault was deleted from your account. All files are still here, but they no longer sync.",
        action: {
          label: "Open sync settings",
          onClick: () => shellActions.shellNavigate?.("settings", { section: "sync" }),
        },
        duration: 0,
      })
    : null;
}
