import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { GENERAL_SETTINGS_PATH, STYLE_SETTINGS_PATH } from "../vault/data-layer/vault-files";
import { appSettings } from "../vault/settings/settings";
import { type SettingsVault, VaultSettingsSync } from "../vault/settings/vault-sync";
import { activeVaultKey } from "../vault/startup/page-vault";
import { tellOfUnusableFile } from "./unusable-file-notice";

let vault: SettingsVault | null = null;

/** Keeps the settings of this window and those that its vault carries to other devices alike. */
export const vaultSettings = new VaultSettingsSync({
  settings: appSettings,
  openVault: async () => {
    if (!vault) throw new Error("No vault is open.");
    return vault;
  },
  store: localStorage,
  vaultKey: activeVaultKey,
  generalPath: GENERAL_SETTINGS_PATH,
  stylePath: STYLE_SETTINGS_PATH,
  onUnsaved: (error) =>
    showToast({
      message: `What you set could not be saved in the vault yet. It is tried again until it works. ${messageOf(error)}`,
    }),
});

/** To be called for each vault that is opened. Settings that can't be read or written stop nothing. */
export async function followVaultSettings(data: VaultDataLayer): Promise<void> {
  vault = data;
  // Whoever is in a folder of somebody else goes on with their own settings: its vault is its owner's to set up.
  if (data.workspacePolicy.kind === "shared-workspace") return;
  const files = [
    { path: GENERAL_SETTINGS_PATH, follow: () => vaultSettings.initVaultGeneralSync() },
    { path: STYLE_SETTINGS_PATH, follow: () => vaultSettings.initVaultStyleSync() },
  ];
  await Promise.all(
    files.map(async ({ path, follow }) => {
      try {
        await follow();
      } catch (error) {
        if (vault !== data) return;
        tellOfUnusableFile({ path, consequence: "settings stay on this device", error, retry: follow });
      }
    }),
  );
}
