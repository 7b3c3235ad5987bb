import { isDiskFullError } from "../../../../shared/fs/errors";
import { splitPath } from "../../../../shared/fs/paths";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { createIndexChangeBatch, recordNoteDeleted, recordPathChange } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { isPreferred } from "../../index/reindex";
import { keepTrashTime } from "../history/trash-listing";
import type { DataLayerInternals, InkNotes } from "../internals";
import { requireNote } from "../notes/note-store";
import type { NoteStep } from "../operations/file-operations";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote, TRASH_FOLDER } from "../vault-files";
import { sameBytes } from "../writing/file-comparison";
import { assertNotEmptied, ifStill, untilReplaced } from "../writing/replacing";

/** Its origin tells open editors that the note wasn't deleted by another program. */
export async function deleteNote(data: DataLayerInternals, noteId: string, origin = "delete"): Promise<void> {
  const path = pathOfFileKey(noteId);
  if (path !== null) return data.deleteVaultFile(path);
  data._assertNoteMutation(requireNote(data, noteId), "trash");
  data.triggerDeferredScan();
  // Ink that is still on its way into its file belongs to the deleted note.
  await data.ink?.settleEditors(noteId);
  await data._text(noteId).pause(() => data._lockedWrite(noteId, () => deleteInTurn(data, noteId, origin)));
}

export async function deleteInTurn(
  data: DataLayerInternals,
  noteId: string,
  origin: string,
  changeSet?: IndexChangeBatch,
): Promise<void> {
  await saveOpenBody(data, noteId);
  const meta = requireNote(data, noteId);
  const batch = changeSet ?? createIndexChangeBatch(origin);
  // An ink note's files are kept together by its own trash. A locked note's sealed text is kept as it is.
  if (meta.type !== "ink") await data._snapshotNote(noteId, meta, "trash").catch(unlessDiskIsFull);
  await data._trashNote(meta, batch);
  data.index.removeNoteMeta(noteId);
  data.ownWrites.delete(noteId);
  data.index.links.removeNoteLinks(noteId);
  data.index.links.refreshLinksForTitle(noteId, meta.title, null);
  batch.indexedDocuments.set(noteId, { kind: "delete", id: noteId });
  recordNoteDeleted(batch, meta, { origin });
  if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  data.deps.onNoteDeleted?.(noteId);
  if (data.index.isDuplicateNoteId(noteId)) await showCopy(data, noteId, notePath(meta));
}

/** What goes to the trash is safe there, and takes no more room than before. */
function unlessDiskIsFull(error: unknown): void {
  if (!isDiskFullError(error)) throw error;
}

/** Another file that claims the id of a deleted note was kept out of sight by it, and is the note now. */
async function showCopy({ index, fs }: DataLayerInternals, noteId: string, deleted: string): Promise<void> {
  const claims = index.listDuplicateNoteIds().find(({ id }) => id === noteId)?.candidates ?? [];
  // The first one that is read is the note.
  const copies = claims
    .map(({ path, title }) => ({ path, title, ...splitPath(path) }))
    .sort((a, b) => (isPreferred(a, b) ? -1 : 1));
  const batch = createIndexChangeBatch();
  try {
    await index.reindexVaultPath(fs, deleted, "deleted", batch);
    for (const { path } of copies) {
      if (path !== deleted) await index.reindexVaultPath(fs, path, "modified", batch, { authoritative: true });
    }
  } catch (error) {
    // The note is deleted. The next start finds its copy.
    console.warn("The copy of a deleted note could not be read", noteId, error);
  }
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** The trash gets the note as it stands in its editor. */
async function saveOpenBody(data: DataLayerInternals, noteId: string): Promise<void> {
  const text = data._text(noteId);
  if (!text.isOpen) return;
  try {
    let body = "";
    await data._doUpdate(noteId, {
      source: "delete",
      origin: "delete",
      revise({ content }) {
        body = text.join(content);
        return body === content.replaceAll("\r\n", "\n") ? null : { body };
      },
    });
    text.written(body, body);
  } catch (error) {
    // A full disk must not keep anybody from deleting. The editor puts the rest into History.
    console.warn("The last words of a deleted note are not in the trash", noteId, error);
  }
}

interface FileWithCopy {
  readonly path: string;
  readonly trashPath: string;
  readonly bytes: Uint8Array;
}

export async function trashNote(
  data: DataLayerInternals,
  meta: NoteMeta,
  changeSet?: IndexChangeBatch,
  bytes?: Uint8Array,
): Promise<void> {
  data._assertLockedForNote(meta.id);
  const extraPaths =
    meta.type === "ink" && data.ink
      ? await trashInkNote(data, data.ink, meta)
      : await untilReplaced(notePath(meta), async (isFirst) => {
          const content = (isFirst ? bytes : undefined) ?? (await data.fs.read(notePath(meta)));
          if (!isFirst) assertNotEmptied(content.length);
          return trashPlainNote(data, meta, content);
        });
  for (const path of extraPaths) {
    if (changeSet) recordPathChange(changeSet, path, "deleted");
    else data.index.notifyVaultFileChanged(path, "deleted");
  }
}

/** Its files only change together, and have a record of their own. */
function trashInkNote(data: DataLayerInternals, ink: InkNotes, meta: NoteMeta): Promise<readonly string[]> {
  const deleted = [{ path: notePath(meta), noteId: meta.id }];
  return data._runTrashChange({ noteId: meta.id, deleted }, () => ink.trashPair(meta.id));
}

/** Copies a note with what belongs to it into the trash, then removes it. Gives the paths of the other files. */
async function trashPlainNote(data: DataLayerInternals, meta: NoteMeta, bytes: Uint8Array): Promise<string[]> {
  const { fs } = data;
  const path = notePath(meta);
  const trashPath = `${TRASH_FOLDER}/${data._noteTrashFilename(meta, path)}`;
  const note: FileWithCopy = { path, trashPath, bytes };
  const extras: FileWithCopy[] = [];
  for (const [suffix, content] of await data._readAttachedSidecars(meta)) {
    extras.push({
      path: pathBesideNote(path, suffix),
      trashPath: pathBesideNote(trashPath, suffix),
      bytes: content,
    });
  }
  const drawing = await readDrawing(data, meta);
  if (drawing) extras.push({ ...drawing, trashPath: pathBesideNote(trashPath, DRAWING_FILE_SUFFIX) });

  await keepEarlierCopies(data, meta.id, note, extras);
  const files = [...extras, note];
  const removeAll = async () => {
    const gone: FileWithCopy[] = [];
    try {
      for (const file of files) {
        await fs.delete(file.path, await ifStill(file.bytes));
        gone.unshift(file);
      }
    } catch (error) {
      for (const file of gone) await putBack(data, file);
      throw error;
    }
  };
  const deleted = [{ path, noteId: meta.id }, ...extras.map((file) => ({ path: file.path }))];
  const steps = await stepsOf(data, meta.id, note, extras);
  await data._runTrashChange({ noteId: meta.id, deleted, steps }, async () => {
    try {
      for (const file of files) await fs.write(file.trashPath, file.bytes);
      await data._mutateSynced(
        files.map((file) => file.path),
        removeAll,
      );
    } catch (error) {
      await removeCopies(data, files);
      unlessDiskIsFull(error);
      await data._mutateSynced(
        files.map((file) => file.path),
        () => moveAll(data, files),
      );
      keepTrashTime(data, trashPath);
    }
  });
  return extras.map((file) => file.path);
}

/** Moves the files into the trash, or none of them. The note goes first: what a crash leaves beside it waits there. */
async function moveAll({ fs }: DataLayerInternals, files: readonly FileWithCopy[]): Promise<void> {
  const moved: FileWithCopy[] = [];
  try {
    for (const file of files.toReversed()) {
      await fs.rename(file.path, file.trashPath, { isNew: true });
      moved.unshift(file);
    }
  } catch (error) {
    for (const { path, trashPath } of moved) {
      await fs.rename(trashPath, path, { isNew: true }).catch((failure) => {
        console.warn("A file is only in the trash now", path, failure);
      });
    }
    throw error;
  }
}

/** On a full disk nothing can be written, but the copy can be moved. */
async function putBack({ fs }: DataLayerInternals, { path, trashPath, bytes }: FileWithCopy): Promise<void> {
  await fs
    .writeNew(path, bytes)
    .catch(() => fs.rename(trashPath, path, { isNew: true }))
    .catch((error) => console.warn("A file is only in the trash now", path, error));
}

/** What wasn't deleted isn't in the trash either. A file that could not be put back stays there. */
async function removeCopies({ fs }: DataLayerInternals, files: readonly FileWithCopy[]): Promise<void> {
  for (const { path, trashPath, bytes } of files) {
    const isThere = await fs.stat(path).catch(() => null);
    if (isThere) await fs.delete(trashPath, await ifStill(bytes)).catch(() => {});
  }
}

/** A crash must leave a note neither in both places nor without the files beside it. */
async function stepsOf(
  data: DataLayerInternals,
  noteId: string,
  note: FileWithCopy,
  extras: readonly FileWithCopy[],
): Promise<NoteStep[]> {
  const stat = await data.fs.stat(note.path);
  // What another program wrote since the note was read isn't in the copy, and must stay.
  const copied = stat && sameBytes(await data.fs.read(note.path), note.bytes) ? stat : undefined;
  const others = extras.map(({ path, trashPath }) => ({ from: path, to: trashPath }));
  return [{ noteId, from: note.path, to: note.trashPath, copied, others }];
}

/**
 * A note that was deleted here before, and came back by another road than the trash, left copies of these names. All
 * of them make room: an old file beside the new note would come back with it.
 */
async function keepEarlierCopies(
  data: DataLayerInternals,
  noteId: string,
  note: FileWithCopy,
  extras: readonly FileWithCopy[],
): Promise<void> {
  const { fs } = data;
  const present = await fs.statMany([
    note.trashPath,
    ...NOTE_COMPANION_SUFFIXES.map((suffix) => pathBesideNote(note.trashPath, suffix)),
  ]);
  for (const trashPath of present.keys()) {
    const bytes = await fs.read(trashPath);
    const next = [note, ...extras].find((file) => file.trashPath === trashPath);
    // As after a removal that failed halfway.
    if (next && sameBytes(next.bytes, bytes)) continue;
    const suffix = NOTE_COMPANION_SUFFIXES.find((ending) => trashPath.endsWith(ending));
    if (suffix) {
      const path = pathBesideNote(note.path, suffix);
      const reason = "replaced in the trash";
      await data.preserveSyncPreimage({ path, bytes, source: "trash", reason, retention: "safety-trash" });
      await fs.delete(trashPath);
    } else {
      const retentionDays = data._versionRetentionDays();
      await data.history.writeHistorySnapshot(noteId, decodeNoteText(bytes), "trash", { retentionDays });
      // After a crash, what is here counts as the deleted note.
      await fs.delete(trashPath);
    }
  }
}

async function readDrawing(
  data: DataLayerInternals,
  meta: NoteMeta,
): Promise<Pick<FileWithCopy, "path" | "bytes"> | null> {
  if (meta.type !== "drawing") return null;
  const path = await data._findDrawingPath(meta);
  const stat = await data.fs.stat(path);
  if (!stat) return null;
  if (stat.kind !== "file") throw new Error(`Drawing path is not a file: ${path}`);
  return { path, bytes: await data.fs.read(path) };
}
