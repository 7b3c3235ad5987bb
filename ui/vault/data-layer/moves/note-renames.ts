/*
 * Writes notes under new titles and moves the files that belong to them, without losing what
 * another program writes meanwhile. A rename finds a free name, reads and retitles the text, keeps
 * the old text in History, puts the new file in place and only then updates the index. Writes and
 * deletions of a source are tied to the content that was read, and a rename starts over through
 * `untilReplaced` when that content has changed. Sidecars and drawings take a simpler road: a
 * plain rename, or a copy followed by a deletion where that fails. Renaming a note's file needs
 * the note's lock.
 */
import { fileChangedError, isErrorNamed } from "../../../../shared/fs/errors";
import { joinPath } from "../../../../shared/fs/paths";
import type { VaultCondition, VaultFsStat } from "../../../../shared/fs/types";
import { hashOf } from "../../../../shared/json/digest";
import { recordFrom } from "../../../note/properties/plain-data";
import { patchNoteFile } from "../../../note/text/note-file";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import { createIndexChangeBatch, recordPathRename } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { retitledBytes } from "../../locked/locked-note-service";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile, readNoteFile } from "../notes/note-files";
import { isSameEntry, probeNoteFile, renamedFilename } from "../notes/note-names";
import { assertWritable, UNKNOWN_WRITE } from "../notes/note-store";
import type { FreeFilename } from "../operations/notes";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { assertNotEmptied, ifStill, untilReplaced } from "../writing/replacing";

/** A file at the new place holds the same note in a newer state, as after a half-finished sync. */
export class NewerSameIdNoteError extends Error {
  override readonly name = "NewerSameIdNoteError";

  constructor(
    readonly noteId: string,
    readonly path: string,
    readonly updated: string,
    readonly ownUpdated: string,
  ) {
    super(`A newer copy of this note is at ${path}.`);
  }
}

/** Writes a note under its new title and at the name that goes with it. Sidecars and links are the caller's. */
export async function renameNoteFile(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  newTitle: string,
): Promise<boolean> {
  // Gives true if a file with the same note id was replaced at the new name.
  data._assertLockedForNote(noteId);
  return data._withFreeFilename(meta.subdir, renamedFilename(meta, newTitle), { noteId }, (name) =>
    renameTo(data, noteId, meta, newTitle, name),
  );
}

export interface RenamedNote {
  readonly bytes: Uint8Array;
  readonly oldText: string;
  /** The old file, as it was when its text was read. */
  readonly kept: Pick<VaultFsStat, "size" | "modifiedAt">;
  /**
   * Holds for the old content, not for `bytes`: the old file may only be replaced or deleted while
   * it is still what was read.
   */
  readonly condition: Required<VaultCondition>;
  readonly body: string;
  readonly oldBody: string;
  /**
   * Undefined for a locked note, whose entry in the index then keeps the time that it has.
   */
  readonly updated: string | undefined;
}

async function renameTo(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  newTitle: string,
  { path: newPath, filename }: FreeFilename,
): Promise<boolean> {
  const { fs, index } = data;
  const oldPath = notePath(meta);
  let replaces = false;
  let isKept = true;
  // Each round reads and retitles the file again, so a change by another program ends up in the
  // renamed note. Only the first round keeps a version. Later ones check that the file wasn't
  // emptied in between.
  const note = await untilReplaced(oldPath, async (isFirst) => {
    const renamed = await retitle(data, noteId, meta, newTitle);
    // What another program adds meanwhile stays in the file.
    if (isFirst) await data._snapshotNote(noteId, meta, "rename", renamed.oldText);
    else assertNotEmptied(renamed.oldText.length);
    // True only if the first round succeeds, which means that the file didn't change during the
    // rename.
    isKept = isFirst;
    // A file at the new name matters only if it is a different one. Another spelling of the old
    // name is the note itself and must not count as its own rival.
    const collides =
      newPath !== oldPath &&
      !isSameEntry(oldPath, newPath) &&
      (await data._reconcileSameIdCollider(noteId, newPath, meta.updated ?? ""));
    // Once true it stays true: a later round may find nothing in the way any more, though an
    // earlier one did.
    replaces ||= collides;
    index.markNoteWriteStarted(noteId);
    await moveWritten(data, { noteId, from: oldPath, to: newPath }, renamed, collides).catch((error) => {
      index.markNoteWriteFailed(noteId);
      throw error;
    });
    return renamed;
  });

  // From here on the note is renamed. A time that can't be told is found by the next look at the vault.
  const stat = await fs.stat(newPath).catch(() => null);
  const lastModified = stat?.modifiedAt ?? data.now();
  const size = note.bytes.length;
  // Tells whether the index had read exactly the content that was replaced. If not, the
  // fingerprint is set to null below, so that the file doesn't pass for one already read.
  const isIndexed = index.getSourceFingerprint(oldPath)?.hash === note.condition.replaces.sha256;
  if (newPath !== oldPath) data._recordFileMove(oldPath, newPath);
  const { updated, body, oldBody } = note;
  index.patchNoteMeta(noteId, { title: newTitle, filename, lastModified, ...(updated !== undefined && { updated }) });
  // After a second round the file holds something that this program didn't write alone, so it
  // isn't recorded as an own write of known time and size.
  data.ownWrites.set(noteId, isKept ? { lastModified, size } : UNKNOWN_WRITE);
  // What another program wrote just before is still to be read, at the file's own event.
  index.setSourceFingerprint(
    newPath,
    isIndexed ? { size, modifiedAt: lastModified, hash: await hashOf(note.bytes) } : null,
  );
  index.recordNoteWriteTime(noteId, lastModified);
  // The body differs only if block ids were normalized on the way. A locked note has two empty
  // bodies here and never gets this far.
  if (body !== oldBody) {
    await data._reconcileLinkBindingsForBodyChange(noteId, oldBody, body);
    index.links.indexNoteLinks(noteId, body);
    data.deps.onNoteChanged?.(noteId, newTitle, body);
  }
  return replaces;
}

/** The note's text under its new title. */
export async function retitle(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  newTitle: string,
): Promise<RenamedNote> {
  const path = notePath(meta);
  if (meta.locked) {
    // Taken before the content is read. If the file changes in between, `kept` describes the older
    // state and won't pass for the newer one.
    const kept = await statOf(data, path);
    const bytes = await data.fs.read(path);
    const oldText = parseNoteFile(bytes).rawText;
    // Only the title of a locked note is changed. Its bodies are left empty and equal, so nothing
    // of it is indexed for links.
    return {
      oldText,
      kept,
      condition: await ifStill(bytes),
      bytes: retitledBytes(oldText, newTitle),
      body: "",
      oldBody: "",
      updated: undefined,
    };
  }
  const file = await readNoteFile(data.fs, path);
  assertWritable(file, noteId, path);
  const kept = { size: file.size, modifiedAt: file.lastModified };
  const updated = new Date(data.now()).toISOString();
  const frontmatter = recordFrom([...Object.entries(file.frontmatter), ["title", newTitle], ["updated", updated]]);
  const body = data._normalizeBlockIdsForWrite(file.content);
  const bytes = new TextEncoder().encode(patchNoteFile(file.rawText, frontmatter, body));
  // Made from the text as it was on disk, before title, time and block ids were changed.
  const condition = await ifStill(file.rawText);
  return { bytes, oldText: file.rawText, kept, condition, body, oldBody: file.content, updated };
}

async function statOf(data: DataLayerInternals, path: string): Promise<RenamedNote["kept"]> {
  // No file has a size of -1, so these values match none.
  return (await data.fs.stat(path)) ?? { size: -1, modifiedAt: -1 };
}

async function moveWritten(
  data: DataLayerInternals,
  rename: { readonly noteId: string; readonly from: string; readonly to: string },
  { bytes, kept, condition }: RenamedNote,
  replaces: boolean,
): Promise<void> {
  const { fs } = data;
  const { from, to } = rename;
  // The name can stay the same under a new title. Then there is no second file, and one
  // conditional write is enough.
  if (from === to) {
    await data._mutateSynced([to], () => fs.write(to, bytes, condition));
    return;
  }
  await data._mutateSynced([from, to], async () => {
    // Both names lead to one file. Writing the new one and deleting the old one would delete the
    // note, so the content is written first and the name changed after.
    if (isSameEntry(from, to)) {
      await fs.write(from, bytes, condition);
      await fs.rename(from, to);
      return;
    }
    const { size, modifiedAt } = kept;
    // Recorded before the copy is written, as a crash between the write and the deletion leaves
    // two files with one id. Size and time describe the old file, the hash describes the new one.
    await data._keepNoteStep({ ...rename, copied: { size, modifiedAt }, copy: await hashOf(bytes) });
    // Without a known file to replace, `writeNew` is used, so that a file put there in the
    // meantime isn't overwritten.
    if (replaces) await fs.write(to, bytes);
    else await fs.writeNew(to, bytes);
    try {
      // Another program has moved or deleted the note: the new file would be a second one.
      if (!(await fs.stat(from))) throw fileChangedError();
      await fs.delete(from, condition);
    } catch (error) {
      // The copy is taken back only while it still holds what was written here. A failure of this
      // cleanup is ignored, so that the caller gets the first error.
      await fs.delete(to, await ifStill(bytes)).catch(() => {});
      throw error;
    }
  });
}

/**
 * Decides whether the file at `path` may be overwritten by the note with this id. False means that
 * there is no file or that it has another id, and true that it is the same note and no newer. In a
 * shared workspace a second file with the id is an error.
 */
export async function reconcileSameIdCollider(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  ownUpdated: string,
): Promise<boolean> {
  const { exists, id, rawText, updated } = await probeNoteFile(data.fs, path);
  if (!exists || id !== noteId) return false;
  if (!data.workspace.isPersonal) throw new WorkspacePolicyError("duplicate-note-identity", "move", path);
  // The times are compared as text, which puts ISO times of one format in order. Equal times don't
  // count as newer, and if either is missing, the comparison is skipped.
  if (updated && ownUpdated && updated > ownUpdated) {
    throw new NewerSameIdNoteError(noteId, path, updated, ownUpdated);
  }
  // The content about to be replaced goes into the note's history first.
  if (rawText !== undefined) {
    await data.history.writeHistorySnapshot(noteId, rawText, "collider-overwrite", {
      retentionDays: data._versionRetentionDays(),
    });
  }
  return true;
}

/**
 * Reads whole files into memory, keyed by suffix. Missing sidecars are left out, so a note without
 * any gives an empty map.
 */
export async function readAttachedSidecars(data: DataLayerInternals, meta: NoteMeta): Promise<Map<string, Uint8Array>> {
  const paths = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => [suffix, pathBesideNote(notePath(meta), suffix)] as const);
  const present = await data.fs.statMany(paths.map(([, path]) => path));
  const sidecars = new Map<string, Uint8Array>();
  for (const [suffix, path] of paths) {
    const stat = present.get(path);
    if (!stat) continue;
    if (stat.kind !== "file") throw new Error(`Note sidecar is not a file: ${path}`);
    sidecars.set(suffix, await data.fs.read(path));
  }
  return sidecars;
}

export async function moveSidecarTo(
  data: DataLayerInternals,
  meta: NoteMeta,
  folder: string,
  filename: string,
  suffix: string,
  bytes: Uint8Array,
  changeSet?: IndexChangeBatch,
): Promise<void> {
  // `meta` has to be the entry from before the move, because the sidecar still lies beside the old
  // name.
  const from = pathBesideNote(notePath(meta), suffix);
  await moveBeside(data, from, pathBesideNote(joinPath(folder, filename), suffix), bytes, changeSet);
}

export async function moveDrawingFile(
  data: DataLayerInternals,
  meta: NoteMeta,
  folder: string,
  filename: string,
  bytes: Uint8Array,
  changeSet?: IndexChangeBatch,
): Promise<string> {
  const from = await data._findDrawingPath(meta);
  const wanted = pathBesideNote(joinPath(folder, filename), DRAWING_FILE_SUFFIX);
  if (wanted === from) return from;
  let to = wanted;
  // Numbers are added until a name is free. If the wanted `Map` is taken, `Map-2` is tried and
  // then `Map-3`, each built from the wanted name and with the suffix kept at the end. The
  // drawing's own file doesn't count as taken.
  for (let number = 2; !isSameEntry(from, to) && (await data.fs.stat(to)); number += 1) {
    to = `${wanted.slice(0, -DRAWING_FILE_SUFFIX.length)}-${number}${DRAWING_FILE_SUFFIX}`;
  }
  await moveBeside(data, from, to, bytes, changeSet);
  return to;
}

async function moveBeside(
  data: DataLayerInternals,
  from: string,
  to: string,
  bytes: Uint8Array,
  changeSet?: IndexChangeBatch,
): Promise<void> {
  if (from === to) return;
  await data._mutateSynced([from, to], () => moveFileByRenameOrCopy(data.fs, from, to, bytes));
  // Recorded only once the file has moved. Without a change set from the caller, the new path is
  // committed to the index at once.
  data._recordFileMove(from, to);
  const batch = changeSet ?? createIndexChangeBatch();
  recordPathRename(batch, from, to);
  if (!changeSet) data.index.commitIndexChanges(batch);
}

/**
 * Moves a file; where the storage can't rename it, by a copy. The source stays until the copy is there. Fails where
 * another program has just put a file, unless that is to be replaced.
 */
export async function moveFileByRenameOrCopy(
  fs: Pick<DataLayerInternals["fs"], "rename" | "write" | "writeNew" | "delete">,
  from: string,
  to: string,
  bytes: Uint8Array,
  replaces = false,
): Promise<{ readonly method: "rename" | "copy-delete" }> {
  try {
    await fs.rename(from, to, { isNew: !replaces });
    return { method: "rename" };
  } catch (error) {
    // Something is at the target already. A copy must not get around that, so the error goes to
    // the caller.
    if (isErrorNamed(error, "AlreadyExistsError")) throw error;
    await moveFileByCopy(fs, from, to, bytes, replaces);
    return { method: "copy-delete" };
  }
}

/** The copy goes again where the source can't be deleted. */
export async function moveFileByCopy(
  fs: Pick<DataLayerInternals["fs"], "write" | "writeNew" | "delete">,
  from: string,
  to: string,
  bytes: Uint8Array,
  replaces = false,
): Promise<void> {
  await (replaces ? fs.write(to, bytes) : fs.writeNew(to, bytes));
  try {
    // If the source has changed since `bytes` was read, the deletion fails and the newer content
    // stays where it is. The copy is then removed, unless it has been changed too.
    await fs.delete(from, await ifStill(bytes));
  } catch (error) {
    await fs.delete(to, await ifStill(bytes)).catch(() => {});
    throw error;
  }
}
