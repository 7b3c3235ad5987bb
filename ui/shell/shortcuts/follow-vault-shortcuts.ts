import { showToast } from "../../kit/toast";
import type { DataLayerInternals } from "../../vault/data-layer/internals";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { SHORTCUTS_PATH } from "../../vault/data-layer/vault-files";
import { type ShortcutDocument, vaultShortcutOverrideStore } from "../../vault/settings/shortcut-overrides";
import type { DeviceStore } from "../../vault/startup/device-keys";
import { tellOfUnusableFile } from "../unusable-file-notice";
import { keepOverridesOnDevice, ShortcutOverrideStore } from "./shortcut-override-store";
import type { ShortcutRegistry } from "./shortcut-registry";

/**
 * Keeps the shortcuts that the user changed: with each vault that is opened, and on this device while none is open
 * or its file can't be used. The answer is to be called for every vault.
 */
export function keepShortcuts(
  registry: ShortcutRegistry,
  device: DeviceStore,
): (data: VaultDataLayer) => Promise<void> {
  let stop = keepOverridesOnDevice(registry, device);
  let starts = 0;
  const follow = async (data: VaultDataLayer) => {
    const start = ++starts;
    stop();
    stop = () => {};
    try {
      const end = await ShortcutOverrideStore(registry, vaultShortcutOverrideStore(shortcutDocument(data)), {
        device,
        onSaveFailed: () =>
          showToast({ message: "Could not save shortcut changes. They are kept on this device and will be retried." }),
      });
      // Another vault was opened meanwhile, whose shortcuts count.
      if (start === starts) stop = end;
      else end();
    } catch (error) {
      if (start !== starts) return;
      stop = keepOverridesOnDevice(registry, device);
      throw error;
    }
  };
  return async function startShortcutOverrideSync(data) {
    const consequence = "shortcuts that you changed may be missing";
    await follow(data).catch((error: unknown) =>
      tellOfUnusableFile({ path: SHORTCUTS_PATH, consequence, error, retry: () => follow(data) }),
    );
  };
}

function shortcutDocument(data: VaultDataLayer): ShortcutDocument {
  // The document belongs to the shell alone, so the data layer has no operations of its own for it.
  const { _updateSettings, index } = data as VaultDataLayer & Pick<DataLayerInternals, "_updateSettings" | "index">;
  return {
    read: () => _updateSettings(SHORTCUTS_PATH, (current) => ({ bytes: null, value: current })),
    update: (mutate) => _updateSettings(SHORTCUTS_PATH, mutate),
    onChange: (listener) => index.subscribeVaultFile(SHORTCUTS_PATH, listener),
  };
}
