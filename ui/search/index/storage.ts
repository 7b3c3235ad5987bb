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
  return `quimbel-search:${sha256Hex(localIdentity)}`;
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
