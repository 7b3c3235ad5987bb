import { messageOf } from "../../shared/error-message";
import { quiesceForVaultSwitch } from "../sync/vault-switch-quiesce";
import { checkBuildVersion } from "./build-version";
import { showToast } from "./kit/toast";

/** Which build runs; the bundler writes it here and into `build-version.json`. */
declare const __QUIMBEL_BUILD__: string;

let isShown = false;

/**
 * Parts of the interface are loaded when somebody first needs them. After an update they are no longer on the disk,
 * and only a new start of the window finds the new ones: this says so, where a missing part has that reason.
 */
export async function tellOfUpdate(): Promise<void> {
  const running = typeof __QUIMBEL_BUILD__ === "string" ? __QUIMBEL_BUILD__ : "";
  const { kind } = await checkBuildVersion(running);
  if (kind !== "stale" || isShown) return;
  isShown = true;
  showToast({
    message: "Quimbel was updated. Reload the window to go on with the new version.",
    action: { label: "Reload", onClick: () => void reload() },
    duration: 0,
    onDismiss: () => {
      isShown = false;
    },
  });
}

async function reload(): Promise<void> {
  try {
    await quiesceForVaultSwitch();
    location.reload();
  } catch (error) {
    showToast({ message: `The window stays open, since a note could not be saved: ${messageOf(error)}` });
  }
}
