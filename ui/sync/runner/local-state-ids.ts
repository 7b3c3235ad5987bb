import type { SyncStateStore } from "../../records/sync/state-store";

/** Where this device notes which folders' records are its own. */
const SCOPE = "local-state-ids";

export type ResolvedLocalStateId =
  | { readonly localStateId: string; readonly source: "folder" }
  /** The folder came from another device, with that one's id: here it has another. */
  | { readonly localStateId: string; readonly source: "private"; readonly created: boolean };

/** Makes an id under which this device keeps what it knows of a folder's sync. */
export async function createLocalStateId(state: SyncStateStore): Promise<string> {
  const id = crypto.randomUUID();
  await markFolderBacked(state, id);
  return id;
}

/** Under which id this device keeps what it knows of a folder whose binding names `folderId`. */
export async function resolveLocalStateId(
  state: SyncStateStore,
  vaultId: string,
  folderId: string,
): Promise<ResolvedLocalStateId> {
  if ((await state.get(SCOPE, folderKey(folderId))) === true) return { localStateId: folderId, source: "folder" };
  const mapping = `private:${vaultId}:${folderId}`;
  const known = await state.get(SCOPE, mapping);
  if (typeof known === "string" && known !== "") return { localStateId: known, source: "private", created: false };
  if (await hasRecords(state, folderId)) {
    await markFolderBacked(state, folderId);
    return { localStateId: folderId, source: "folder" };
  }
  const localStateId = crypto.randomUUID();
  await state.write(SCOPE, new Map([[mapping, localStateId]]));
  return { localStateId, source: "private", created: true };
}

/** Forgets everything under an id, and tells how much that was. Many records go in several steps. */
export async function purgeStateScope(
  state: SyncStateStore,
  localStateId: string,
  {
    batchSize = 50,
    pause = () => new Promise<void>((resolve) => setTimeout(resolve)),
  }: { readonly batchSize?: number; readonly pause?: () => Promise<void> } = {},
): Promise<number> {
  const keys: string[] = [];
  for await (const [key] of state.entries(localStateId, "")) keys.push(key);
  for (let at = 0; at < keys.length; at += batchSize) {
    await state.write(localStateId, new Map(keys.slice(at, at + batchSize).map((key) => [key, undefined])));
    await pause();
  }
  return keys.length;
}

async function hasRecords(state: SyncStateStore, scope: string): Promise<boolean> {
  for await (const _ of state.entries(scope, "")) return true;
  return false;
}

function markFolderBacked(state: SyncStateStore, id: string): Promise<void> {
  return state.write(SCOPE, new Map([[folderKey(id), true]]));
}

const folderKey = (id: string) => `folder:${id}`;
