import { isErrorNamed } from "../../shared/fs/errors";
import type { IVaultFs } from "../../shared/fs/types";
import { showToast } from "../kit/toast";
import { openAndroidDeviceStore } from "../vault/android/android-device-store";
import { type DirectStoragePlugin, getDirectStoragePlugin } from "../vault/android/direct-plugin";
import { getSafPlugin } from "../vault/android/saf-plugin";
import { AndroidStorageRuntime } from "../vault/android/storage-runtime-state";
import { AndroidVaultBindings } from "../vault/android/vault-bindings";
import { chooseAndroidVaultFolder } from "../vault/android/vault-folder-choice";
import { activeVaultKey } from "../vault/startup/page-vault";
import type { AndroidVaultPort } from "../vault/startup/ports";
import { type EstablishedWorkspace, VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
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
  onUnreachable: createUnreachableFilesNotice({ store: localStorage, vaultKey: activeVaultKey, showToast }),
  async onOpening(binding) {
    try {
      const { bindAndroidExternalFileOpen } = await import("../viewers/android-external-open");
      bindAndroidExternalFileOpen(binding, { saf: getSafPlugin, direct: getDirectStoragePlugin });
    } catch (error) {
      console.warn("Open in default app is unavailable for this session", error);
    }
  },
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
    return binding && selectionOf(binding.vaultKey);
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
    (await bindings.listRecentAndroidVaults()).map(({ vaultKey, ...vault }) => ({ ...vault, identity: vaultKey })),
  async activateRecent(identity) {
    await bindings.activateRecentAndroidVault(await entryOf(identity));
    return selectionOf(identity);
  },
  forgetRecent: async (identity) => bindings.forgetRecentAndroidVault(await entryOf(identity)),
  renameRecent: async (identity, name) => bindings.renameRecentAndroidVault(await entryOf(identity), name),
};

/** A vault goes by the key under which this device keeps what it knows of it. */
async function entryOf(vaultKey: string): Promise<string> {
  return (await bindings.findRecentAndroidVaultKey(vaultKey)) ?? "";
}

async function selectionOf(identity: string) {
  return { identity, displayName: (await bindings.findRecentAndroidVaultName(identity)) ?? "" };
}

/** What somebody shares goes into a folder that the person grants for it. */
export function chooseAndroidShareFolder<T extends EstablishedWorkspace>(establish: (fs: IVaultFs) => Promise<T>) {
  return chooseAndroidVaultFolder(establish, { plugin: getSafPlugin(), bindings });
}
