import { isErrorNamed } from "../../../shared/fs/errors";
import { sha256Hex } from "../../../shared/json/digest";
import type { PrivateFolderName } from "../../platform/device-stores";

/** Where the stored indexes lie: a folder for each vault of this device, in it one for each workspace. */
const SEARCH_FOLDER: PrivateFolderName = ".quimbel-search";
const CLEAR_LIMIT_MS = 30_000;
const MOST_ATTEMPTS = 50;
const RETRY_MS = 100;

export function searchStorageFolder(localIdentity: string, workspace: string): string {
  return `${SEARCH_FOLDER}/${sha256Hex(localIdentity)}/${sha256Hex(workspace)}`;
}

/** Workers share this lock while their store is open. Who deletes stores takes it alone. */
export function searchStorageLock(localIdentity: string): string {
  return storageLock(sha256Hex(localIdentity));
}

const storageLock = (vault: string) => `quimbel-search:${vault}`;
/** Windows share it as long as they search a vault. Their workers end whenever there is nothing to do. */
const windowLock = (vault: string) => `quimbel-search-window:${vault}`;

/** Keeps other windows from deleting the index that this one searches. The answer ends that. */
export function keepSearchIndex(localIdentity: string): () => void {
  let letGo = () => {};
  const released = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  void globalThis.navigator?.locks?.request(windowLock(sha256Hex(localIdentity)), { mode: "shared" }, () => released);
  return letGo;
}

/** Deletes the stored index of a workspace, or of all workspaces of a vault. */
export async function clearSearchIndexStorage(localIdentity: string, workspace?: string): Promise<void> {
  const { locks, storage } = globalThis.navigator ?? {};
  if (!locks || typeof storage?.getDirectory !== "function") return;
  const signal = AbortSignal.timeout(CLEAR_LIMIT_MS);
  await locks.request(searchStorageLock(localIdentity), { mode: "exclusive", signal }, async () => {
    try {
      const root = await storage.getDirectory();
      const stores = await root.getDirectoryHandle(SEARCH_FOLDER);
      const vault = sha256Hex(localIdentity);
      if (workspace === undefined) return await removeOnceFree(stores, vault);
      const workspaces = await stores.getDirectoryHandle(vault);
      await removeOnceFree(workspaces, sha256Hex(workspace));
    } catch (error) {
      if (!isErrorNamed(error, "NotFoundError")) throw error;
    }
  });
}

/**
 * Deletes the stored indexes of all vaults of this device but these, and those that are searched in another window. A
 * vault that was moved has left its texts under its old place, and nobody knows which that was.
 */
export async function clearOtherSearchIndexes(localIdentities: readonly string[]): Promise<void> {
  const { locks, storage } = globalThis.navigator ?? {};
  if (!locks || typeof storage?.getDirectory !== "function") return;
  const kept = new Set(localIdentities.map(sha256Hex));
  try {
    const stores = await (await storage.getDirectory()).getDirectoryHandle(SEARCH_FOLDER);
    const others: string[] = [];
    for await (const { name } of stores.values()) if (!kept.has(name)) others.push(name);
    for (const vault of others) {
      await locks.request(windowLock(vault), { ifAvailable: true }, async (lock) => {
        if (!lock) return;
        const signal = AbortSignal.timeout(CLEAR_LIMIT_MS);
        await locks.request(storageLock(vault), { signal }, () => removeOnceFree(stores, vault));
      });
    }
  } catch (error) {
    if (!isErrorNamed(error, "NotFoundError")) throw error;
  }
}

/** A worker that was ended may hold its files for a moment longer. */
async function removeOnceFree(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await folder.removeEntry(name, { recursive: true });
    } catch (error) {
      if (!isErrorNamed(error, "NoModificationAllowedError") || attempt === MOST_ATTEMPTS) throw error;
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
