/*
 * Builds the sync section for a folder whose vault no longer exists on the account. It offers a
 * new vault, going on without sync, and the account row. Choosing again first disconnects the
 * folder and then opens the picker from the other sync views.
 */
import { createButton } from "../kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../kit/settings/controls";
import { describeSyncStatus } from "./status-text";
import { chooseVault } from "./sync-views";
import type { SyncViewContext } from "./view-context";
import { accountRow, disconnectButton, run } from "./view-parts";

/** The account has the folder's vault no more. */
export function vaultGoneView(context: SyncViewContext): HTMLElement {
  const { controller, record } = context;
  const error = createSettingsStatus();
  const again = createButton({
    label: "Choose or create a vault",
    kind: "primary",
    onClick: () =>
      run(again, error, async () => {
        // There is nothing left to be linked to.
        await controller.disconnect();
        // Reached only if disconnecting worked. If it throws, the picker stays shut, so no vault
        // is chosen while the old link may still be there.
        chooseVault(context);
      }),
  });
  return createSettingsSection(
    "Sync",
    createSettingsRow(
      controller.syncMeta()?.vaultName ?? "This vault",
      `${describeSyncStatus(controller.status())} All files are still in this folder. To sync them again, put them into a new vault.`,
      again,
      { id: "sync-vault", keywords: "status deleted" },
    ),
    error,
    createSettingsRow("Go on without sync", "The files stay as they are.", disconnectButton(context), {
      id: "disconnect",
    }),
    accountRow(context, () => record()?.email ?? ""),
  );
}
