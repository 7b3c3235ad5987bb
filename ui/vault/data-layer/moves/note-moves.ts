/*
 * Renames and moves single notes, in two layers. The outer functions work out the new place, check
 * that the note may go there, and give `_runReferenceMove` a plan along with the move, which takes
 * the note's lock. `moveFileCore` is the inner layer: it expects that lock, moves the file with
 * its companions, updates the index and finishes with `finishNoteMove`. The index is the shared
 * state, and since a note can change while a move waits for its turn, its entry is read again at
 * each stage.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { asTitle } from "../../../../shared/fs/note-title";
import { joinPath } from "../../../../shared/fs/paths";
import { inSlices } from "../../../../shared/slices";
import { isLinkableTitle } from "../../../note/links/link-text";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { addFolders } from "../notes/note-creation";
import { knownFolder, renamedFilename } from "../notes/note-names";
import { requireNote } from "../notes/note-store";
import type { FileOperationOptions } from "../operations/file-operations";
import type { MoveOptions } from "../operations/moves";
import type { RenameContext, RenameOptions } from "../operations/renames";
import { plannedNoteMoves } from "../references/reference-follower";
import { folderPathOf } from "./folder-listings";
import { moveWithCompanions } from "./note-companions";
import { moveFileByCopy } from "./note-renames";
import { finishNoteMove } from "./rename-core";

export async function renameNote(
  data: DataLayerInternals,
  noteId: string,
  newTitle: string,
  options?: RenameOptions,
): Promise<void> {
  await renameAndMoveNote(data, noteId, newTitle, null, options);
}

export async function moveNote(
  data: DataLayerInternals,
  noteId: string,
  folder: string,
  options?: MoveOptions,
): Promise<void> {
  const target = knownFolder(data, folderPathOf(folder));
  // A function and not a path, because the note's filename may be another one by the time the move
  // is planned.
  const placeOf = (meta: NoteMeta) => joinPath(target, meta.filename);
  // Skipping sets `links` to false. Otherwise it stays undefined, and the choice is left to
  // `_runReferenceMove`.
  const links = options?.skipRefactor ? false : undefined;
  await runMove(data, requireNote(data, noteId), placeOf, { links }, () => data._moveFileCore(noteId, target));
}

/** Without a folder the note stays where it is by then. */
export async function renameAndMoveNote(
  data: DataLayerInternals,
  noteId: string,
  givenTitle: string,
  folder: string | null,
  options?: RenameOptions,
): Promise<void> {
  const meta = requireNote(data, noteId);
  // A title that the note has already is taken as it is, so that `asTitle` can't turn a mere move
  // into a rename.
  const newTitle = givenTitle === meta.title ? givenTitle : asTitle(givenTitle);
  const target = folder === null ? null : knownFolder(data, folderPathOf(folder));
  // With an unchanged title the filename stays too, even if it doesn't follow from the title:
  // `Plan-2.md` with the title `Plan`, moved to `b`, is planned at `b/Plan-2.md`.
  const placeOf = (note: NoteMeta) =>
    joinPath(target ?? note.subdir, newTitle === note.title ? note.filename : renamedFilename(note, newTitle));
  await runMove(data, meta, placeOf, { title: newTitle, links: options }, async () => {
    // Read inside the note's turn, as title and folder may have changed since the call.
    const { title, subdir } = requireNote(data, noteId);
    if (newTitle !== title) assertLinkable(data, noteId, newTitle);
    // The rename happens in the present folder. The move comes second and reads the note again, so
    // it takes the new filename along.
    await data._renameCore(noteId, newTitle);
    if (target !== null && target !== subdir) await data._moveFileCore(noteId, target);
  });
}

/** The links to a note would all lead nowhere if it took a title that no link can hold. */
function assertLinkable({ index }: DataLayerInternals, noteId: string, title: string): void {
  // A title without square brackets passes at once. One with them is refused only if
  // `isLinkableTitle` rejects it and at least one other note links here.
  if (!/[[\]]/.test(title) || isLinkableTitle(title) || index.links.getBacklinkSources(noteId).size === 0) return;
  throw new Error("Other notes link to this one, and a link can't hold the square brackets of this title.");
}

/** Runs a move in the note's turn. What names its file by path follows to where `placeOf` says that it will be. */
async function runMove(
  data: DataLayerInternals,
  meta: NoteMeta,
  placeOf: (note: NoteMeta) => string,
  { title, links }: Pick<FileOperationOptions, "links"> & { readonly title?: string },
  move: () => Promise<void>,
): Promise<void> {
  // Checked before anything is planned, so that a forbidden move fails early. `moveFileCore`
  // checks again under the lock.
  assertMovable(data, meta, placeOf(meta));
  // Computed when `_runReferenceMove` asks for it, from the note as it is then. If the note is
  // gone by that time, `requireNote` fails.
  const plan = () => {
    const present = requireNote(data, meta.id);
    return plannedNoteMoves(data, present, placeOf(present), title);
  };
  await data._runReferenceMove(plan, () => data._lockedWrite(meta.id, move), { links });
}

export function assertMovable(data: DataLayerInternals, meta: NoteMeta, to: string): void {
  data.workspace.policy.assertCanMove(notePath(meta), to, "move");
  // A copy beside a note, as sync programs leave them, stays where it is. Who shares can't tell which one is meant.
  if (!data.workspace.isPersonal) data._assertNoDuplicateNoteId(meta.id, "move");
}

/** Moves a note with all its files, in its turn. Links of other notes follow once that is over. */
export async function moveFileCore(
  data: DataLayerInternals,
  noteId: string,
  folder: string,
  _options: MoveOptions = {},
  context: RenameContext = {},
): Promise<void> {
  data._assertLockedForNote(noteId);
  const before = requireNote(data, noteId);
  assertMovable(data, before, joinPath(folder, before.filename));
  // An ink note is moved by the ink service, which gets the call even when the folder stays the
  // same. Any other note is done at that point.
  const ink = before.type === "ink" ? data.ink : undefined;
  if (before.subdir === folder && !ink) return;
  // With a change set from the caller, several changes gather in one batch. Without one, this move
  // has its own.
  const batch = context.changeSet ?? createIndexChangeBatch(context.origin);
  if (ink) await ink.movePair(noteId, before.title, folder);
  else {
    try {
      await moveWithCompanions(data, before, joinPath(folder, before.filename), batch, async () => {
        await moveNoteFile(data, before, folder, batch);
      });
    } catch (error) {
      // A changed entry in the index means that the note's file has moved already and only a later
      // step failed, such as a companion's move. The move is then finished for the note before the
      // error goes on. This relies on the index replacing the entry object when it patches it.
      if (data.index.getNoteMeta(noteId) !== before) await finishNoteMove(data, before, batch, context);
      throw error;
    }
  }
  await finishNoteMove(data, before, batch, context);
}

async function moveNoteFile(
  data: DataLayerInternals,
  meta: NoteMeta,
  folder: string,
  batch: IndexChangeBatch,
): Promise<void> {
  const { index } = data;
  const { id: noteId, lastModified } = meta;
  // The name may differ from the wanted one if that is taken in the folder, so `path` and
  // `filename` count from here on.
  await data._withFreeFilename(folder, meta.filename, { noteId }, async ({ path, filename, isOwnFile }) => {
    // The file in the way claims the same note id. It must be dealt with before the rename below
    // replaces it.
    if (isOwnFile) await data._reconcileSameIdCollider(noteId, path, meta.updated ?? "");
    // Each started write has to end in a failure mark or a recorded time, so the catch below must
    // cover all that can fail in between.
    index.markNoteWriteStarted(noteId);
    try {
      await moveSynced(data, notePath(meta), path, isOwnFile);
      data._recordFileMove(notePath(meta), path);
      index.patchNoteMeta(noteId, { subdir: folder, filename });
      // The title is the same before and after, but the note lies elsewhere now, so links by that
      // title are refreshed.
      await inSlices(index.links.refreshLinksForTitleInSteps(noteId, meta.title, meta.title));
    } catch (error) {
      index.markNoteWriteFailed(noteId);
      throw error;
    }
    // The file is in place by now, so a failing `stat` must not fail the move. The former time is
    // used instead.
    index.recordNoteWriteTime(noteId, (await data.fs.stat(path).catch(() => null))?.modifiedAt ?? lastModified);
    addFolders(data, batch, folder);
  });
}

/** Moves a file; where the storage can't rename it, by a copy. */
export async function moveSynced(data: DataLayerInternals, from: string, to: string, replaces = false): Promise<void> {
  const { fs } = data;
  await data._mutateSynced([from, to], async () => {
    try {
      await fs.rename(from, to, { isNew: !replaces });
    } catch (error) {
      // A file at the target isn't a storage that can't rename, so no copy is tried. Other errors
      // lead to the copy, and only then is the file read.
      if (isErrorNamed(error, "AlreadyExistsError")) throw error;
      await moveFileByCopy(fs, from, to, await fs.read(from), replaces);
    }
  });
}

/** Wraps a change of a note's title or folder, so that what names its file by path follows. */
export function withReferenceChange<T>(
  data: DataLayerInternals,
  meta: NoteMeta,
  title: string | undefined,
  folder: string | undefined,
  run: () => Promise<T>,
): Promise<T> {
  const placeOf = (note: NoteMeta) => {
    const filename = title === undefined || title === note.title ? note.filename : renamedFilename(note, title);
    return joinPath(folder ?? note.subdir, filename);
  };
  // Where neither title nor path would change, nothing has to follow, and the change runs without
  // a plan. This is so for a note in `b` with the folder `b` and no title.
  if ((title ?? meta.title) === meta.title && placeOf(meta) === notePath(meta)) return run();
  const plan = () => {
    // A note that has left the index is planned from the entry that the caller gave, where
    // `runMove` would fail.
    const present = data.index.getNoteMeta(meta.id) ?? meta;
    return plannedNoteMoves(data, present, placeOf(present), title);
  };
  return data._runReferenceMove(plan, run);
}
