/*
 * Puts together the move operations of the data layer around one `data` object. The general file
 * operations come from `fileOperations`, which gets a list of followers: each brings along
 * something else that depends on where files are. The other members put `data` in front of the
 * caller's arguments and leave the work to the functions that they name.
 */
import { pathOfFileKey } from "../../index/path-rules";
import { fileOperations } from "../file-operations/file-operations";
import { formerNamesFollower } from "../history/former-names";
import { trashFollower } from "../history/trash-moves";
import type { DataLayerInternals } from "../internals";
import { linkFollower } from "../links/link-follower";
import { lockedNoteFollower } from "../locked/locked-notes";
import { mealFollower } from "../notes/meals";
import type { MoveOperations } from "../operations/moves";
import { referenceFollower } from "../references/reference-follower";
import { audienceFollower } from "../workspace/coming-along";
import { renamedFilesFollower } from "../workspace/named-by-others";
import { findMoveConflicts, findNotesTelling, moveFiles } from "./batch-moves";
import { keptHereFollower } from "./kept-here-follower";
import { makingWayFollower } from "./making-way";
import { newNoteFolderFollower } from "./new-note-folders";
import { moveFileCore, moveNote, renameAndMoveNote, renameNote, withReferenceChange } from "./note-moves";
import { drawingFollower, inkFollower, navigationFollower, placeFollower } from "./place-followers";
import { searchFollower } from "./search-follower";
import { moveVaultFile, renameVaultFile } from "./vault-file-moves";

export function moveOperations(data: DataLayerInternals): MoveOperations {
  return {
    ...fileOperations(data, [
      drawingFollower(data),
      inkFollower(data),
      linkFollower(data),
      referenceFollower(data),
      placeFollower(data),
      searchFollower(data),
      navigationFollower(data),
      newNoteFolderFollower(data),
      lockedNoteFollower(data),
      trashFollower(data),
      mealFollower(data),
      formerNamesFollower(data),
      audienceFollower(data),
      renamedFilesFollower(data),
      makingWayFollower(data),
      keptHereFollower(data),
    ]),
    // These members come after the spread, so one of them takes the place of a general operation
    // with the same name.
    rename: (...args) => renameNote(data, ...args),
    // A key stands for a note or for another file of the vault. Only where `pathOfFileKey` finds
    // no path in it is it taken as a note id, and only then do `options` count.
    async moveFile(key, folder, options) {
      const path = pathOfFileKey(key);
      if (path === null) await moveNote(data, key, folder, options);
      else await moveVaultFile(data, path, folder);
    },
    renameAndMove: (...args) => renameAndMoveNote(data, ...args),
    moveFiles: (...args) => moveFiles(data, ...args),
    findMoveConflicts: (...args) => findMoveConflicts(data, ...args),
    findNotesTelling: (...args) => findNotesTelling(data, ...args),
    moveVaultFile: (...args) => moveVaultFile(data, ...args),
    renameVaultFile: (...args) => renameVaultFile(data, ...args),
    // For callers that are in the middle of a change already. `moveFileCore` takes no lock itself
    // and fails unless the note's lock is held.
    _moveFileCore: (...args) => moveFileCore(data, ...args),
    _withReferenceChange: (...args) => withReferenceChange(data, ...args),
  };
}
