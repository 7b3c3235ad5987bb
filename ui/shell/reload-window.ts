import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import { quiesceForVaultSwitch } from "../sync/vault-switch-quiesce";

/** Loads the window anew once everything in it is saved. */
export async function reloadWindow(): Promise<void> {
  try {
    await quiesceForVaultSwitch();
    location.reload();
  } catch (error) {
    showToast({ message: `The window stays open, since a note could not be saved: ${messageOf(error)}` });
  }
}
