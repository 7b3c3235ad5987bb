import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { getWorkspaceScope, requireVaultData, whenDataLayerInstalled } from "../vault/data-layer/workspace-scope";
import { newKeysOf } from "../vault/index/file-changes";
import { pathOfFileKey } from "../vault/index/path-rules";
import type { FileKey } from "../vault/index/records";
import type { WorkspaceVault } from "./workspace-renderer/ports";

/** The data of the open vault, or null before one is open. */
export function openVaultData(): VaultDataLayer | null {
  return getWorkspaceScope().dataLayer;
}

/** Calls for the open vault, and for each that is opened after it. The answer ends that. */
export function whenVaultOpens(listener: (data: VaultDataLayer) => void): () => void {
  let stopWaiting = () => {};
  const wait = () => {
    stopWaiting = whenDataLayerInstalled((data) => {
      wait();
      listener(data);
    });
  };
  wait();
  const open = openVaultData();
  if (open) listener(open);
  return () => stopWaiting();
}

/** The open vault as the workspace sees it. */
export const workspaceVault: WorkspaceVault = {
  getMetaById: (id) => openVaultData()?.getFile(id),
  listFiles: () => openVaultData()?.listFiles() ?? [],
  resolveTitle: (title) => openVaultData()?.resolveTitle(title),
  resolveBlock: async (noteId, blockId) => openVaultData()?.resolveBlock(noteId, blockId),
  resolveWikilinkTarget: async (target, { targetNoteId, sourceNoteId }) =>
    openVaultData()?.resolveWikilinkTarget(target, { targetNoteId, ...(sourceNoteId && { sourceNoteId }) }),
  resolveAssetPath: async (reference, options) => openVaultData()?.resolveAssetPath(reference, options),
  whenDataLayerReady: (callback) => whenVaultOpens(() => callback()),
  vaultChangeFeed() {
    const data = requireVaultData();
    return { subscribe: (listener) => data.onVaultChange(listener) };
  },
  openFile: (key) => (pathOfFileKey(key) === null ? null : (openVaultData()?.openFile(key) ?? null)),
  subscribeFileKeys: (listener) =>
    openVaultData()?.onVaultChange((event) => {
      const keys = newKeysOf(event);
      if (keys.size > 0) listener(keys);
    }) ?? (() => {}),
  subscribeFilePathMoves: (listener) => openVaultData()?.onFilePathMoves(listener) ?? (() => {}),
};

/** The key by which a setting keeps a note. A file of another program gets its id for that, if its disk takes one. */
export async function lastingKeyOf(key: FileKey): Promise<FileKey> {
  return (
    (await openVaultData()
      ?.openFile(key)
      .catch(() => key)) ?? key
  );
}
