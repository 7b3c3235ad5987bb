import { isVaultFolderGoneError } from "../../../shared/fs/errors";
import { showConfirmDialog } from "../../kit/dialogs";
import { quiesceForVaultSwitch } from "../../sync/vault-switch-quiesce";
import { ONBOARDING_CHOICE_KEY, writeDeviceKey } from "../../vault/startup/device-keys";
import { openSwitchVaultModal } from "../../vault/startup/switch-vault-modal";
import { SWITCHED_KEY } from "../switched-vault-notice";
import type { RecentVaults } from "../vault-folder";
import { vaultSettings } from "../vault-settings";
import { openVaultData } from "../workspace-vault";

/** Lists the vaults of this device. Choosing one brings everything typed to disk and starts the window anew with it. */
export async function switchVault(
  vaults: RecentVaults,
  rename: (key: string, name: string) => Promise<void>,
): Promise<void> {
  const active = await vaults.status();
  openSwitchVaultModal({
    activeKey: active?.identity ?? null,
    listEntries: async () => (await vaults.listRecent()).map((vault) => ({ ...vault, key: vault.identity })),
    onActivate: (key) => leaveForVault(() => vaults.activateRecent(key)),
    onPickNew: () =>
      leaveForVault(async () => {
        if (!(await vaults.select())) throw new DOMException("No folder was chosen.", "AbortError");
        return true;
      }),
    onForget: async (key) => {
      await vaults.forgetRecent(key);
      await (await import("../kept-on-device")).forgetOnDevice(key);
    },
    holdsOnlyCopy: async (key) => (await import("../kept-on-device")).holdsOnlyCopy(key),
    ...(vaults.revealRecent && { onReveal: vaults.revealRecent }),
    onRename: rename,
  });
}

/** Starts the window anew with another vault. A dialog that was dismissed leaves everything as it was. */
export async function leaveForVault(activate: () => Promise<unknown>): Promise<void> {
  try {
    await leaveSaved(activate);
  } catch (error) {
    if (!isVaultFolderGoneError(error)) throw error;
    const isSure = await showConfirmDialog({
      heading: "Switch without saving?",
      // A process may outlast the silence of a network drive, but nobody waits for a drive that was pulled out.
      message: "This vault's folder can't be found. What you typed last may be lost, like all that isn't saved yet.",
      confirmText: "Switch",
      cancelText: "Stay",
      danger: true,
    });
    if (!isSure) throw new DOMException("The vault stays open.", "AbortError");
    if (!(await activate())) return;
    const { letPageGoUnsaved } = await import("../../platform/desktop/desktop-platform");
    await letPageGoUnsaved();
    startAnew();
  }
}

async function leaveSaved(activate: () => Promise<unknown>): Promise<void> {
  const pause = await quiesceForVaultSwitch();
  const data = openVaultData();
  const stay = async () => {
    await data?.resumeFromAppBackground();
    await pause.resume();
  };
  try {
    await vaultSettings.settled();
    // Once another vault is open, nothing can be written to this one.
    await data?.suspendForAppBackground();
    if (!(await activate())) return await stay();
  } catch (error) {
    await stay();
    throw error;
  }
  startAnew();
}

function startAnew(): void {
  writeDeviceKey(localStorage, ONBOARDING_CHOICE_KEY, null);
  writeDeviceKey(sessionStorage, SWITCHED_KEY, "1");
  location.reload();
}
