import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { VAULT_STORAGE_RECOVERED } from "../vault/startup/vault-folder";
import { isOutOfReach } from "./storage-notice";
import { whenVaultOpens } from "./workspace-vault";

/** A file of the vault without which something is missing. */
export interface UnusableFile {
  readonly path: string;
  /** What its damage leaves out, such as "favourites aren't shown". */
  readonly consequence: string;
  readonly error: unknown;
  /** Tries the file once more after a change. Fails while it can't be used. */
  readonly retry: () => Promise<unknown>;
}

const told = new Set<string>();

/** Says once what a file leaves out that can't be read, for as long as that is true. */
export function tellOfUnusableFile(file: UnusableFile): void {
  const { path, consequence, error, retry } = file;
  console.warn(`[shell] ${path} can't be used:`, error);
  // Nobody has to repair a file that is on a drive which was pulled out.
  if (isOutOfReach(error)) {
    const tryAgain = () => void retry().catch((failure: unknown) => tellOfUnusableFile({ ...file, error: failure }));
    window.addEventListener(VAULT_STORAGE_RECOVERED, tryAgain, { once: true });
    return;
  }
  if (told.has(path)) return;
  told.add(path);
  const message = `“${path}” can't be used. Until it is repaired, ${consequence}.`;
  const dismiss = showToast({ message, detail: { label: "Why?", text: messageOf(error) }, duration: 0 });
  let vault: VaultDataLayer | null = null;
  const stopVault = whenVaultOpens((data) => {
    // Another vault has a file of its own there.
    if (vault && vault !== data) {
      end();
      return;
    }
    vault = data;
    return data.onVaultFileChange(path, () => void retry().then(end, () => {}));
  });
  function end(): void {
    told.delete(path);
    dismiss();
    stopVault();
  }
}
