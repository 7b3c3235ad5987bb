/*
 * Connects the switch between the two kinds of Android file access to the running application, and
 * deals with its outcome after a restart. The switch is handed callbacks that pause work, close
 * the vault and reload the page. A message for the user crosses the reload in session storage,
 * where the next start picks it up. If the vault still can't open, the user is asked which access
 * to use, and the answer leads back into the switch.
 */
import { messageOf } from "../../shared/error-message";
import { showConfirmDialog } from "../kit/dialogs";
import { showToast } from "../kit/toast";
import { quiesceForVaultSwitch } from "../sync/vault-switch-quiesce";
import { AndroidBackendSwitch } from "../vault/android/backend-switch";
import type { AndroidStorageAccessState } from "../vault/android/vault-bindings";
import { readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";
import { androidPlugins, androidVault, androidVaults } from "./android-vault";
import { showMissingVaultNotice } from "./missing-vault-notice";
import { vaultSettings } from "./vault-settings";
import { windowVault } from "./window-vault";

/** What is to be said once the interface has started anew. */
const NOTICE_KEY = "quimbel-storage-notice";
const { bindings, runtime } = androidVault;

/** The two ways to the files of this device's vault, and the change from one to the other. */
export const androidAccess = new AndroidBackendSwitch({
  bindings,
  runtime,
  ...androidPlugins,
  async pauseWork() {
    const pause = await quiesceForVaultSwitch();
    // Settings still being written must land before the vault they belong to is closed.
    await vaultSettings.settled();
    return pause;
  },
  async closeVault() {
    const { unbindAndroidExternalFileOpen } = await import("../viewers/android-external-open");
    unbindAndroidExternalFileOpen();
    await windowVault.closeVault();
  },
  restart(message) {
    if (message !== undefined) writeDeviceKey(sessionStorage, NOTICE_KEY, message);
    location.reload();
  },
  onForeground(listener) {
    const look = () => {
      // The event also fires when the page goes into the background, which is of no interest to
      // the listener.
      if (!document.hidden) listener();
    };
    document.addEventListener("visibilitychange", look);
    return () => document.removeEventListener("visibilitychange", look);
  },
});

/** After a start: what became of a change of access, and a question where the vault can't open without an answer. */
export async function followAndroidAccess(isVaultOpen: boolean): Promise<void> {
  const notice = readDeviceKey(sessionStorage, NOTICE_KEY);
  // Cleared as soon as it is read, so that a later reload doesn't show the same notice again.
  writeDeviceKey(sessionStorage, NOTICE_KEY, null);
  const state = await bindings.getAndroidStorageAccessState();
  const isStuck = state.manualChoiceRequired || state.binding?.backend === "direct-shared";
  if (!isVaultOpen && state.binding && isStuck) await askForAccess(state);
  else if (notice !== null) showToast({ message: notice, duration: 0 });
  else if (!isVaultOpen && state.binding) {
    const ports = { vaults: androidVaults, vaultKey: state.binding.vaultKey, window };
    // Lost permission gets its own wording; other causes keep the default text of the notice.
    const isRefused = runtime.state.health?.kind === "permission-lost";
    await showMissingVaultNotice(isRefused ? { ...ports, message: notAllowed } : ports);
  }
}

function notAllowed(displayName: string): string {
  return `Android no longer lets Quimbel use the folder “${displayName}”. “Connect Vault” asks for it again.`;
}

async function askForAccess(state: AndroidStorageAccessState): Promise<void> {
  const { manualChoiceRequired, canEnableDirect, permissionGranted, pendingMessage } = state;
  // If direct access can be enabled, no manual choice is required and permission is already
  // granted, there is nothing to retry: the button reads "Try again" and merely reloads the page.
  const canRetry = canEnableDirect && (manualChoiceRequired || !permissionGranted);
  const answer = await showConfirmDialog({
    heading: "How should this vault be opened?",
    message:
      pendingMessage ??
      "Direct access to the selected vault is unavailable. Restore Android’s permission or switch back to compatible folder access.",
    confirmText: canRetry ? (manualChoiceRequired ? "Retry direct access" : "Restore direct access") : "Try again",
    extraChoices: [{ text: "Use compatible access", value: "saf" as const }],
    cancelText: "Not now",
  });
  // The answer is "saf", another truthy value for the confirm button, or falsy for "Not now". As
  // "saf" is truthy too, it has to be tested first.
  if (answer === "saf") await changeAccess(() => androidAccess.switchAndroidStorageBackend("saf"));
  else if (answer && canRetry && manualChoiceRequired)
    await changeAccess(() => androidAccess.enableAndroidDirectStorage());
  else if (answer && canRetry) await changeAccess(() => androidAccess.openAndroidDirectStoragePermissionSettings());
  else if (answer) location.reload();
}

/** Runs a change of access, and says why it failed if the window stays. */
export async function changeAccess(change: () => Promise<unknown>): Promise<void> {
  // The error ends here as a toast, so callers can't tell from the promise whether the change
  // succeeded.
  try {
    await change();
  } catch (error) {
    showToast({ message: `The access to the vault's files stays as it was: ${messageOf(error)}` });
  }
}
