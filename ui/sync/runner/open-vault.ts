import type { IVaultFs } from "../../../shared/fs/types";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { notePath } from "../../vault/index/path-rules";

/** The open vault of this window, as the engine and the shares work on it. */
export function createSyncedVault(
  fs: IVaultFs,
  data: VaultDataLayer,
  writtenAt: (path: string) => number = () => 0,
): SyncedVault {
  return {
    fs,
    inTurn: (paths, work) => data.inFileTurns(paths, work),
    keep: (file) => data.preserveSyncPreimage(file),
    writtenAt,
    isOwnWrite: (noteId, modifiedAt) => data.isOwnWrite(noteId, modifiedAt),
    async placeOf(noteId) {
      const note = data.getFile(noteId);
      return note && notePath(note);
    },
    changed: (...args) => data.applySyncedPathChanges(...args),
  };
}
