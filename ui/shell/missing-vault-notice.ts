import type { DesktopVaultPlatform } from "../platform/desktop/desktop-vault-platform";
import { VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
import { offerLastVault } from "./last-vault-offer";

export interface MissingVaultPorts {
  readonly vaults: Pick<DesktopVaultPlatform, "listRecent" | "activateRecent">;
  /** The vault that was open last. */
  readonly vaultKey: string;
  readonly window: EventTarget;
  /** What the notice says, where the folder isn't missing but out of reach. */
  readonly message?: (displayName: string) => string;
}

/**
 * Says that the vault of the last time isn't where it was: on a drive that isn't connected, or moved. Nothing is lost,
 * and whoever connects the drive can go on at once.
 */
export async function showMissingVaultNotice(ports: MissingVaultPorts): Promise<void> {
  const { vaults, vaultKey, window, message = notFound } = ports;
  const missing = (await vaults.listRecent()).find(({ identity }) => identity === vaultKey);
  if (!missing) return;
  offerLastVault({ message: message(missing.displayName), label: "Try again", open });

  async function open(): Promise<void> {
    try {
      await vaults.activateRecent(vaultKey);
    } catch {
      await showMissingVaultNotice(ports);
      return;
    }
    window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED, { detail: { handle: null } }));
  }
}

function notFound(displayName: string): string {
  return `The folder of “${displayName}” can't be found. Is its drive connected?`;
}
