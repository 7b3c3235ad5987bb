/*
 * Gives a note a new title by moving its file within the folder it is in, along with what belongs
 * to it, and then records the difference for the index. The caller must already hold the note's
 * lock. Permission checks come before any file is touched; then ink notes go through their own
 * mover and the rest through the move with companions. Both ways end in the same closing step,
 * which compares the old record with the one the index holds by then.
 */
import { joinPath } from "../../../../shared/fs/paths";
import { inSlices } from "../../../../shared/slices";
import { createIndexChangeBatch, recordNoteUpdate } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { renamedFilename } from "../notes/note-names";
import { requireNote } from "../notes/note-store";
import type { RenameContext, RenameOptions } from "../operations/renames";
import { moveWithCompanions } from "./note-companions";

/** Renames a note with all its files, in its turn. Links of other notes follow once that is over. */
export async function renameCore(
  data: DataLayerInternals,
  noteId: string,
  newTitle: string,
  _options: RenameOptions = {},
  context: RenameContext = {},
): Promise<void> {
  data._assertLockedForNote(noteId);
  const before = requireNote(data, noteId);
  data._assertNoteMutation(before, "rename");
  const path = joinPath(before.subdir, renamedFilename(before, newTitle));
  data.workspace.policy.assertCanMove(notePath(before), path, "rename");
  const ink = before.type === "ink" ? data.ink : undefined;
  // This comes after the checks, so a forbidden rename throws even if the title stays the same. An
  // ink note goes on regardless, and its pair mover gets the unchanged title.
  if (before.title === newTitle && !ink) return;

  const batch = context.changeSet ?? createIndexChangeBatch(context.origin);
  if (ink) await ink.movePair(noteId, newTitle, before.subdir);
  else {
    try {
      await moveWithCompanions(data, before, path, batch, async () => {
        await data._renameFile(noteId, before, newTitle);
        await inSlices(data.index.links.refreshLinksForTitleInSteps(noteId, before.title, newTitle));
      });
    } catch (error) {
      // The records are compared as objects: another one in the index means that the note did
      // change before something later failed, such as refreshing links. That much is recorded
      // before the error goes on to the caller.
      if (data.index.getNoteMeta(noteId) !== before) await finishNoteMove(data, before, batch, context);
      throw error;
    }
  }
  await finishNoteMove(data, before, batch, context);
}

/** Tells of a note that has another title or place now. */
export async function finishNoteMove(
  data: DataLayerInternals,
  before: NoteMeta,
  batch: IndexChangeBatch,
  context: RenameContext,
): Promise<void> {
  const { bodyChanged = false, recordVaultChange, changedKeys, origin } = context;
  const after = data.index.getNoteMeta(before.id);
  if (after) {
    recordNoteUpdate(batch, before, after, {
      bodyChanged,
      ...(recordVaultChange !== undefined && { recordVaultChange }),
      ...(changedKeys && { changedKeys }),
      ...(origin !== undefined && { origin }),
    });
  }
  // A change set from the context belongs to the caller, who has to commit it. Only a batch made
  // here is saved here, even if the note was gone from the index and nothing was recorded.
  if (!context.changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}
