import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { requestDesktopVaultFolder } from "../vault/startup/desktop-vault-folder";

/** Lets the person choose the vault's folder; fails with an abort error when they cancel. */
export async function requestVaultFolder(): Promise<void> {
  const desktop = getDesktopPlatform();
  if (desktop) await requestDesktopVaultFolder(desktop.vault, window);
  else await (await import("./browser-vault")).browserVaultFolder.requestVaultFolder();
}
