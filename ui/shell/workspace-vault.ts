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

/**
 * Calls for the open vault, and for each that is opened after it. What the listener returns ends what it has begun with a
 * vault, and is called before the next one. The answer ends all of it.
 */
export function whenVaultOpens(listener: (data: VaultDataLayer) => (() => void) | undefined): () => void {
  let stopWaiting = () => {};
  let leave: (() => void) | undefined;
  const leaveVault = () => {
    const left = leave;
    leave = undefined;
    left?.();
  };
  const enter = (data: VaultDataLayer) => {
    leaveVault();
    leave = listener(data);
  };
  const wait = () => {
    stopWaiting = whenDataLayerInstalled((data) => {
      wait();
      enter(data);
    });
  };
  wait();
  const open = openVaultData();
  if (open) enter(open);
  return () => {
    stopWaiting();
    leaveVault();
  };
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
  whenDataLayerReady: (callback) => whenVaultOpens(() => void callback()),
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
export async function lastingKeyOf(data: VaultDataLayer | null, key: FileKey): Promise<FileKey> {
  return (await data?.openFile(key).catch(() => key)) ?? key;
}
