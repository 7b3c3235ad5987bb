import type { DesktopVaultPlatform } from "../platform/desktop/desktop-vault-platform";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { requestDesktopVaultFolder } from "../vault/startup/desktop-vault-folder";
import { activeVaultKey } from "../vault/startup/page-vault";

/** The vaults that were open on this device. */
export type RecentVaults = Pick<
  DesktopVaultPlatform,
  "status" | "select" | "listRecent" | "activateRecent" | "forgetRecent" | "renameRecent"
> &
  // A browser neither shows a folder nor says where it is, and Android doesn't tell whether one is there.
  Partial<Pick<DesktopVaultPlatform, "revealRecent" | "copyRecentPath" | "hasRecent">>;

/** Those of a device without the desktop's host, once they are loaded. */
let ofDevice: RecentVaults | null = null;

/** What stands in for the desktop in a plain browser; loaded only there. */
export async function loadBrowserVault() {
  const module = await import("./browser-vault");
  ofDevice = module.browserVaults;
  return module;
}

/** What stands in for the desktop on Android; loaded only there. */
export async function loadAndroidVault() {
  const module = await import("./android-vault");
  ofDevice = module.androidVaults;
  return module;
}

export function getRecentVaults(): RecentVaults | null {
  return getDesktopPlatform()?.vault ?? ofDevice;
}

/**
 * Whether another vault of this device lies where it was: then what is kept for it is its own, and the open one may be a
 * copy.
 */
export async function isOtherVaultThere(vaultKey: string): Promise<boolean> {
  return vaultKey !== activeVaultKey() && ((await getRecentVaults()?.hasRecent?.(vaultKey)) ?? false);
}

/** Whether this platform can ask for a folder. */
export function canChooseVaultFolder(): boolean {
  return getDesktopPlatform() !== null || getMobileShell()?.platform === "android" || "showDirectoryPicker" in window;
}

/** Lets the person choose the vault's folder; fails with an abort error when they cancel. */
export async function requestVaultFolder(): Promise<void> {
  const desktop = getDesktopPlatform();
  if (desktop) await requestDesktopVaultFolder(desktop.vault, window);
  else if (getMobileShell()?.platform === "android") await (await loadAndroidVault()).requestAndroidVaultFolder();
  else await (await loadBrowserVault()).browserVaultFolder.requestVaultFolder();
}
