import type { DataLayerInternals } from "../internals";
import { followInterruptedLinks, listInterruptedLinks } from "../links/link-journal";
import { inLinkTurn } from "../links/link-turns";
import { followInterrupted } from "../links/moved-links";
import type { MoveOperations } from "../operations/moves";
import { referenceMoves } from "../references/reference-moves";
import { findMoveConflicts, moveFiles } from "./batch-moves";
import { finishInterruptedMoves } from "./interrupted-moves";
import { moveFileCore, moveNote, renameAndMoveNote, renameNote, withReferenceChange } from "./note-moves";
import { moveVaultFile, renameVaultFile } from "./vault-file-moves";

export function moveOperations(data: DataLayerInternals): MoveOperations {
  const leave = data.phases.onChange(async (phase) => {
    if (phase !== "active") return;
    leave();
    await finishInterruptedMoves(data);
    const records = await listInterruptedLinks(data);
    // Links can wait for the vault to be open.
    if (records.length > 0) setTimeout(() => followLinks(data, records));
  });
  return {
    ...referenceMoves(data),
    rename: (...args) => renameNote(data, ...args),
    moveFile: (...args) => moveNote(data, ...args),
    renameAndMove: (...args) => renameAndMoveNote(data, ...args),
    moveFiles: (...args) => moveFiles(data, ...args),
    findMoveConflicts: (...args) => findMoveConflicts(data, ...args),
    moveVaultFile: (...args) => moveVaultFile(data, ...args),
    renameVaultFile: (...args) => renameVaultFile(data, ...args),
    _moveFileCore: (...args) => moveFileCore(data, ...args),
    _withInkReferenceChange: (...args) => withReferenceChange(data, ...args),
  };
}

function followLinks(data: DataLayerInternals, records: readonly string[]): void {
  const follow = () => followInterruptedLinks(data, records, (interrupted) => followInterrupted(data, interrupted));
  inLinkTurn(data, follow).catch((error) => {
    console.warn("Some links could not follow renamed notes yet", error);
  });
}
