/*
 * Renames one note while its lock is held: the move is checked, the links to the note are
 * remembered, its file and companions move, and the change goes into an index batch. An ink note
 * takes another way and is handed to data.ink as a pair. Links in other notes are rewritten by a
 * callback queued for after the locked write, from what was remembered before the move. A caller
 * that passes its own batch has to commit it itself.
 */
import { noteFilenameForTitle } from "../../note/text/note-filename";
import { createIndexChangeBatch, recordNoteUpdate } from "../index/change-batch";
import type { IndexChangeBatch } from "../index/changes";
import { joinPath, notePath } from "../index/path-rules";
import type { NoteMeta } from "../index/records";
import type { DataLayerInternals } from "./internals";
import { type RememberedLinks, rememberLinks, rewriteRemembered } from "./link-upkeep";
import { moveWithCompanions } from "./note-companions";
import { requireNote } from "./note-store";
import type { RenameContext, RenameOptions } from "./operations/renames";

/** Renames a note with all its files, in its turn. Links of other notes follow once that is over. */
export async function renameCore(
  data: DataLayerInternals,
  noteId: string,
  newTitle: string,
  options: RenameOptions = {},
  context: RenameContext = {},
): Promise<void> {
  data._assertLockedForNote(noteId);
  const before = requireNote(data, noteId);
  data._assertNoteMutation(before, "rename");
  const path = joinPath(before.subdir, noteFilenameForTitle(newTitle));
  data.workspace.policy.assertCanMove(notePath(before), path, "rename");
  const ink = before.type === "ink" ? data.ink : undefined;
  // An unchanged title ends the work here, except for an ink note, which still goes through
  // movePair.
  if (before.title === newTitle && !ink) return;

  const batch = context.changeSet ?? createIndexChangeBatch(context.origin);
  // Has to come before the move, because refreshLinksForTitle below changes what the index holds
  // for the old title.
  const links = ink ? null : await rememberLinks(data, [before], [newTitle]);
  if (ink) await ink.movePair(noteId, newTitle, before.subdir);
  else {
    try {
      await moveWithCompanions(data, before, path, batch, async () => {
        await data._renameFile(noteId, before, newTitle);
        // The note is renamed, whatever becomes of the files beside it.
        if (links) data._afterLockedWrite(noteId, () => followRename(data, before, newTitle, links, options));
        data.index.links.refreshLinksForTitle(noteId, before.title, newTitle);
      });
    } catch (error) {
      // Compared by identity: another object means that the index took the rename before the
      // failure, so the change still has to be recorded. The error reaches the caller either way.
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
  // A note that has left the index adds nothing to the batch, but a batch made here is committed
  // all the same.
  if (after) {
    recordNoteUpdate(batch, before, after, {
      bodyChanged,
      ...(recordVaultChange !== undefined && { recordVaultChange }),
      ...(changedKeys && { changedKeys }),
      ...(origin !== undefined && { origin }),
    });
  }
  if (!context.changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

async function followRename(
  data: DataLayerInternals,
  { id, title }: NoteMeta,
  newTitle: string,
  links: RememberedLinks,
  { progress, skipSources }: RenameOptions,
): Promise<void> {
  const sourceIds = links.sourceIds.filter((sourceId) => !skipSources?.has(sourceId));
  try {
    await rewriteRemembered(
      data,
      { ...links, sourceIds },
      {
        isTouched: (targetId) => targetId === id,
        rewrite: (maintenance, port, rewriting) =>
          maintenance.rewriteLinksForRename(id, title, newTitle, port, rewriting),
        progress,
      },
    );
  } catch (error) {
    // The file already has its new name, so a failure here is logged and not thrown.
    console.warn("rename refactor failed; rename itself succeeded", error);
  }
}
