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
    vouchesFor: (path, contentHash) => data.vouchesForPlugin(path, contentHash),
    isOwnWrite: (noteId, modifiedAt) => data.isOwnWrite(noteId, modifiedAt),
    async placeOf(noteId) {
      const note = data.getFile(noteId);
      return note && notePath(note);
    },
    async retitle(noteId, title, skipSources) {
      // Right after a start, not all links may be known. Whoever else waits for them tells if they can't be.
      await data.reconcileStartupSources().catch(() => {});
      await data.rename(noteId, title, skipSources && { skipSources });
    },
    changed: (...args) => data.applySyncedPathChanges(...args),
    renamedOutside: (moves) => data.followFilesRenamedOutside(moves),
    planMove: (move, sources, _, others) => data.planMoveIn([move], sources, others),
  };
}
