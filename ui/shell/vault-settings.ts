import { VAULT_CONFIG_FOLDER } from "../note/registry-files";
import type { DataLayerInternals, VaultDataLayer } from "../vault/data-layer/internals";
import { appSettings } from "../vault/settings/settings";
import type { FlatSettings } from "../vault/settings/vault-flat";
import { type SettingsVault, VaultSettingsSync } from "../vault/settings/vault-sync";

const GENERAL_PATH = `${VAULT_CONFIG_FOLDER}/general-settings.json`;
const STYLE_PATH = `${VAULT_CONFIG_FOLDER}/style-settings.json`;

let vault: SettingsVault | null = null;

/** Keeps the settings of this window and those that its vault carries to other devices alike. */
export const vaultSettings = new VaultSettingsSync({
  settings: appSettings,
  openVault: async () => {
    if (!vault) throw new Error("No vault is open.");
    return vault;
  },
  store: localStorage,
  generalPath: GENERAL_PATH,
  stylePath: STYLE_PATH,
});

/** To be called for each vault that is opened. Settings that can't be read or written stop nothing. */
export async function followVaultSettings(data: VaultDataLayer): Promise<void> {
  vault = settingsVault(data);
  await Promise.all([
    vaultSettings
      .initVaultStyleSync()
      .catch((error: unknown) => console.warn("[shell] vault style sync unavailable:", error)),
    vaultSettings
      .initVaultGeneralSync()
      .catch((error: unknown) => console.warn("[shell] vault general settings sync unavailable:", error)),
  ]);
}

function settingsVault(data: VaultDataLayer): SettingsVault {
  // Both documents belong to the settings alone, so the data layer has no operations of its own for them.
  const { _readJson, _updateSettings, index } = data as VaultDataLayer &
    Pick<DataLayerInternals, "_readJson" | "_updateSettings" | "index">;
  const write = (path: string, flat: FlatSettings) => {
    const bytes = new TextEncoder().encode(`${JSON.stringify(flat, null, 2)}\n`);
    return _updateSettings(path, () => ({ bytes, value: undefined }));
  };
  return {
    getVaultGeneralSettings: () => _readJson<FlatSettings | null>(GENERAL_PATH, null),
    putVaultGeneralSettings: (flat) => write(GENERAL_PATH, flat),
    getVaultStyleSettings: () => _readJson<FlatSettings | null>(STYLE_PATH, null),
    putVaultStyleSettings: (flat) => write(STYLE_PATH, flat),
    onVaultFileChange: (path, listener) => index.subscribeVaultFile(path, listener),
  };
}
