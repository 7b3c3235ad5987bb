import { isErrorNamed } from "../../shared/fs/errors";
import { openAndroidDeviceStore } from "../vault/android/android-device-store";
import { type DirectStoragePlugin, getDirectStoragePlugin } from "../vault/android/direct-plugin";
import { getSafPlugin } from "../vault/android/saf-plugin";
import { AndroidStorageRuntime } from "../vault/android/storage-runtime-state";
import { AndroidVaultBindings } from "../vault/android/vault-bindings";
import type { AndroidVaultPort } from "../vault/startup/ports";
import { VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
import { showToast } from "./kit/toast";
import { createUnreachableFilesNotice } from "./unreachable-files-notice";
import type { RecentVaults } from "./vault-folder";

const store = openAndroidDeviceStore();

/** What the phone's shell offers for the files of a vault. */
export const androidPlugins = {
  saf: getSafPlugin,
  /** Not every shell has direct access. */
  direct(): DirectStoragePlugin | null {
    try {
      return getDirectStoragePlugin();
    } catch {
      return null;
    }
  },
};

const bindings = new AndroidVaultBindings({ store, strings: localStorage, ...androidPlugins });

/** Where the vault of an Android device is. */
export const androidVault: AndroidVaultPort = {
  store,
  bindings,
  runtime: new AndroidStorageRuntime(),
  onUnreachable: createUnreachableFilesNotice({ store: localStorage, showToast }),
};

/** Lets the person grant a folder; fails with an abort error when they cancel. */
export async function requestAndroidVaultFolder(): Promise<void> {
  const { uri } = await getSafPlugin().pickTree();
  if (!uri) throw new DOMException("Folder selection cancelled.", "AbortError");
  await bindings.createAndroidVaultBindingForTree(uri);
  window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED, { detail: { handle: null } }));
}

/** The folders that were open on this device. */
export const androidVaults: RecentVaults = {
  async status() {
    const binding = await bindings.peekAndroidVaultBinding();
    const recent = binding && (await bindings.findRecentAndroidVaultKey(binding.vaultKey));
    return recent === null ? null : selectionOf(recent);
  },
  async select() {
    try {
      await requestAndroidVaultFolder();
    } catch (error) {
      if (isErrorNamed(error, "AbortError")) return null;
      throw error;
    }
    return androidVaults.status();
  },
  listRecent: async () =>
    (await bindings.listRecentAndroidVaults()).map(({ key, ...vault }) => ({ identity: key, ...vault })),
  async activateRecent(identity) {
    await bindings.activateRecentAndroidVault(identity);
    return selectionOf(identity);
  },
  forgetRecent: (identity) => bindings.forgetRecentAndroidVault(identity),
  renameRecent: (identity, name) => bindings.renameRecentAndroidVault(identity, name),
};

async function selectionOf(identity: string) {
  const vault = (await bindings.listRecentAndroidVaults()).find(({ key }) => key === identity);
  return { identity, displayName: vault?.displayName ?? "" };
}
