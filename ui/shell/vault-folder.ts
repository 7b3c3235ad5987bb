import type { DesktopVaultPlatform } from "../platform/desktop/desktop-vault-platform";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { requestDesktopVaultFolder } from "../vault/startup/desktop-vault-folder";

/** The vaults that were open on this device. */
export type RecentVaults = Pick<
  DesktopVaultPlatform,
  "status" | "select" | "listRecent" | "activateRecent" | "forgetRecent" | "renameRecent"
> &
  // A browser can't show a folder.
  Partial<Pick<DesktopVaultPlatform, "revealRecent">>;

let ofBrowser: RecentVaults | null = null;

/** What stands in for the desktop in a plain browser; loaded only there. */
export async function loadBrowserVault() {
  const module = await import("./browser-vault");
  ofBrowser = module.browserVaults;
  return module;
}

export function getRecentVaults(): RecentVaults | null {
  return getDesktopPlatform()?.vault ?? ofBrowser;
}

/** Lets the person choose the vault's folder; fails with an abort error when they cancel. */
export async function requestVaultFolder(): Promise<void> {
  const desktop = getDesktopPlatform();
  if (desktop) await requestDesktopVaultFolder(desktop.vault, window);
  else await (await loadBrowserVault()).browserVaultFolder.requestVaultFolder();
}
