import { isErrorNamed } from "../../../shared/fs/errors";
import { sha256Hex } from "../../../shared/json/digest";

/** Where the stored indexes lie: a folder for each vault of this device, in it one for each workspace. */
const SEARCH_FOLDER = ".quimbel-search";
const CLEAR_LIMIT_MS = 30_000;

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
      if (workspace === undefined) return await stores.removeEntry(vault, { recursive: true });
      const workspaces = await stores.getDirectoryHandle(vault);
      await workspaces.removeEntry(sha256Hex(workspace), { recursive: true });
    } catch (error) {
      if (!isErrorNamed(error, "NotFoundError")) throw error;
    }
  });
}
