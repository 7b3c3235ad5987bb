/*
 * Opens a vault for a plain browser, either in a folder the person granted or in the browser's
 * private storage. `open` and `connect` choose between the two by asking the browser vault port,
 * and only `connect` may ask for a folder. Both ways end in a configuration that pairs a file
 * system with a watcher on the same folder handle. Private storage is seeded with notes first,
 * before its watcher exists.
 */
import { DirectoryWatcher } from "../adapters/directory-watcher";
import { FsAccessFs } from "../adapters/fs-access-fs";
import { OpfsFs } from "../adapters/opfs-fs";
import { compileVaultGlob } from "../adapters/vault-glob";
import { folderMaintenancePolicy, managedStorageMaintenancePolicy } from "./maintenance-policies";
import type { BrowserVaultPort, StorageKind, StorageKindPorts, StorageOpening } from "./ports";
import { privateStorageSeedNotes } from "./private-storage-notes";
import type { VaultStorageConfig } from "./storage-config";

/** Where nothing changes that a note's reader waits for, and much does otherwise. */
const UNWATCHED = [".git/", "node_modules/", "/.quimbel/state/", "/.quimbel/versions/", "/.quimbel/trash/"].map(
  compileVaultGlob,
);

/** A vault in a folder that a plain browser was given, or in the browser's own storage. */
export const browserStorage: StorageKind = {
  // A private storage that was only requested counts here too; in `connect` it must already be
  // active.
  async open(ports) {
    const vault = await browserVaultOf(ports);
    return vault.isPrivateStorageActive() || vault.isPrivateStorageRequested()
      ? openPrivateStorage(vault, ports)
      : openFolder(vault);
  },
  async connect(ports) {
    const vault = await browserVaultOf(ports);
    if (vault.isPrivateStorageActive()) return openPrivateStorage(vault, ports);
    const opening = await openFolder(vault);
    // The person is asked only if no granted folder can be opened. After the request there is one
    // more try, which may still end in "no-vault".
    if (opening.status === "ready") return opening;
    await ports.requestVaultFolder();
    return openFolder(vault);
  },
};

async function openFolder(vault: BrowserVaultPort): Promise<StorageOpening> {
  const folder = await vault.getGrantedVaultFolder();
  return folder ? { status: "ready", config: browserFolderStorageConfig(folder, vault) } : { status: "no-vault" };
}

async function openPrivateStorage(vault: BrowserVaultPort, ports: StorageKindPorts): Promise<StorageOpening> {
  // An active private storage already has its folder; one that was merely requested has to be
  // opened first.
  const folder = vault.isPrivateStorageActive()
    ? await vault.getGrantedVaultFolder()
    : await vault.openPrivateStorageVaultFolder();
  if (!folder) return { status: "no-vault" };
  ports.reportStage("seed");
  await seedPrivateStorageVault(folder);
  return { status: "ready", config: privateStorageConfig(folder) };
}

function browserFolderStorageConfig(folder: FileSystemDirectoryHandle, vault: BrowserVaultPort): VaultStorageConfig {
  const fs = new FsAccessFs(folder, vault.onUnreachable, () => vault.isAllowed(folder));
  // One matching pattern is enough to leave a path out of the watching.
  const isIgnored = (path: string) => UNWATCHED.some((glob) => glob.test(path));
  return {
    fs,
    watcher: new DirectoryWatcher(folder, fs, { isIgnored }),
    vaultRoot: "",
    maintenancePolicy: folderMaintenancePolicy,
    fileSyncBackgroundReconcile: true,
    personalVaultIdentity: vault.getActiveVaultKey() ?? "",
    storageAdapter: "fsa",
  };
}

function privateStorageConfig(folder: FileSystemDirectoryHandle): VaultStorageConfig {
  const fs = new OpfsFs(folder);
  return {
    fs,
    watcher: new DirectoryWatcher(folder, fs),
    vaultRoot: "",
    maintenancePolicy: managedStorageMaintenancePolicy,
    fileSyncBackgroundReconcile: false,
    trustPersistedReferenceFreshness: true,
    personalVaultIdentity: "browser-opfs:default",
    storageAdapter: "opfs",
  };
}

/** Puts some notes into a private storage that has none, since nobody can put files there otherwise. */
async function seedPrivateStorageVault(folder: FileSystemDirectoryHandle): Promise<void> {
  const fs = new FsAccessFs(folder);
  // Only the first entry is read, and any entry at all stops the seeding, so a storage in use
  // isn't written to. If the person deletes some of the notes, they stay deleted; if "notes"
  // becomes empty, the next start puts the whole set back.
  if ((await fs.stat("notes")) && !(await fs.list("notes").next()).done) return;
  for (const { subdir, filename, content } of privateStorageSeedNotes) {
    await fs.write(`${subdir}/${filename}`, new TextEncoder().encode(content));
  }
}

async function browserVaultOf(ports: StorageKindPorts): Promise<BrowserVaultPort> {
  // The loader is optional in the ports, so its absence rejects the opening rather than passing
  // for a missing vault.
  if (!ports.loadBrowserVault) throw new Error("This build can't open a folder of the browser.");
  return ports.loadBrowserVault();
}
