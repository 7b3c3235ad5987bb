import { isErrorNamed, isVaultFolderGoneError } from "../../shared/fs/errors";
import type { StorageAvailability } from "../../shared/fs/types";
import { showToast } from "../kit/toast";
import { VAULT_STORAGE_RECOVERED } from "../vault/startup/vault-folder";
import { openVaultData } from "./workspace-vault";

let dismiss = () => {};

/** Says that the open vault's folder is out of reach, for as long as it is. */
export function tellOfStorage({ kind }: StorageAvailability): void {
  dismiss();
  dismiss = () => {};
  if (kind === "available") {
    window.dispatchEvent(new CustomEvent(VAULT_STORAGE_RECOVERED));
  } else if (kind === "permission-lost") {
    dismiss = showToast({
      message: "The browser no longer lets Quimbel use the vault's folder. What you write is kept here until it does.",
      // Whatever needs the folder after a press has the browser ask.
      action: { label: "Ask again", onClick: () => void openVaultData()?.takesFiles() },
      duration: 0,
    });
  } else {
    dismiss = showToast({
      message:
        "The vault's folder can't be found. Is its drive connected? What you write is kept here until it is back.",
      duration: 0,
    });
  }
}

/** Whether something failed only because the whole folder is out of reach. */
export function isOutOfReach(error: unknown): boolean {
  return (
    isVaultFolderGoneError(error) ||
    isErrorNamed(error, "VaultStorageUnavailableError") ||
    isErrorNamed(error, "NotAllowedError")
  );
}
