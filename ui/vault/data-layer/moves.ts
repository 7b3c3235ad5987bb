import { findMoveConflicts, moveFiles } from "./batch-moves";
import type { DataLayerInternals } from "./internals";
import { finishInterruptedMoves } from "./interrupted-moves";
import { moveFileCore, moveNote, renameAndMoveNote, renameNote, withReferenceChange } from "./note-moves";
import type { MoveOperations } from "./operations/moves";
import { referenceMoves } from "./reference-moves";
import { moveVaultFile, renameVaultFile } from "./vault-file-moves";

export function moveOperations(data: DataLayerInternals): MoveOperations {
  data.phases.onChange((phase) => (phase === "active" ? finishInterruptedMoves(data) : undefined));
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
