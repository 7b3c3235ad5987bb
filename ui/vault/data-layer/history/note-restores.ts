import { splitPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { inSlices } from "../../../../shared/slices";
import { recordFrom } from "../../../note/properties/plain-data";
import { patchNoteFile } from "../../../note/text/note-file";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import type { FrontmatterValue } from "../../../note/text/records";
import { noteTypeOf } from "../../../note/types/type-names";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { buildNoteMeta } from "../../index/build-records";
import { createIndexChangeBatch, recordNoteCreated, recordPathChange } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { addFolders } from "../notes/note-creation";
import { parseNoteFile } from "../notes/note-files";
import { indexWrittenNote } from "../notes/note-store";
import type { NoteStep } from "../operations/file-operations";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { sameBytes } from "../writing/file-comparison";

export const INK_RESTORE_REFUSAL = "Ink restoration requires its complete owned Trash bundle.";
const TITLE_OF_NOTES_WITHOUT = "Restored note";

/** Where a note comes from that was deleted here. */
export interface TrashedNote {
  readonly path: string;
  readonly deletedAt: number | undefined;
  /** Files that come back by themselves, by their endings. */
  readonly othersBeside: readonly string[];
  /** Called with the note's path once it is back, before others hear of it. */
  bringDrawing(path: string): Promise<void>;
  /** Takes all of it out of the trash. */
  leave(): Promise<void>;
}

/** Brings back a note that the vault no longer has. The caller has the note's turn. */
export async function restoreNoteBytes(
  data: DataLayerInternals,
  noteId: string,
  bytes: Uint8Array,
  changeSet?: IndexChangeBatch,
  originalPath?: string,
  sidecars: ReadonlyMap<string, Uint8Array> = new Map(),
  trashed?: TrashedNote,
): Promise<string> {
  data._assertLockedForNote(noteId);
  const note = restoredNote(data, noteId, bytes);
  const { frontmatter, content, title } = note;
  const present = data.index.getNoteMeta(noteId);
  const isWholeInk = sidecars.has(COMPANION_ENDINGS.ink);
  if ((noteTypeOf(frontmatter) === "ink" && !isWholeInk) || present?.type === "ink") {
    throw new Error(INK_RESTORE_REFUSAL);
  }
  if (present) throw new NoteStillThereError(data, noteId);

  const batch = changeSet ?? createIndexChangeBatch("restore");
  const write = async (path: string, files: readonly RestoredFile[]) => {
    const { subdir, filename } = splitPath(path);
    const goneSince = path === originalPath ? (trashed?.deletedAt ?? data.now()) : undefined;
    const keepLinkTargets = await data._prepareCreateDisambiguation(title, goneSince);
    const written = await writeAll(data, noteId, files);
    const meta = buildNoteMeta(frontmatter, filename, subdir, written.lastModified, content, note.inner);
    addFolders(data, batch, subdir);
    indexWrittenNote(data, batch, meta, content, { ...written, hash: await hashOf(note.bytes) });
    if (content !== "") await data._reconcileLinkBindingsForBodyChange(noteId, "", content);
    await inSlices(data.index.links.refreshLinksForTitleInSteps(noteId, null, meta.title));
    for (const file of files.slice(1)) recordPathChange(batch, file.path, "created");
    recordNoteCreated(batch, meta, { origin: "restore" });
    if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    if (keepLinkTargets) data._afterLockedWrite(noteId, () => keepLinkTargets());
    if (frontmatter["private"] !== true) data.deps.onNoteChanged?.(noteId, meta.title, content);
    await trashed?.bringDrawing(path);
    await trashed?.leave();
    return path;
  };
  const restore = async (path: string) => {
    data.workspace.policy.assertCanMutate(path, "restore");
    const files = [
      { path, bytes: note.bytes },
      ...[...sidecars].map(([suffix, content]) => ({ path: pathBesideNote(path, suffix), bytes: content })),
    ];
    const restored = files.map((file, index) => ({ path: file.path, ...(index === 0 && { noteId }) }));
    const steps = trashed ? await stepsOf(data, noteId, trashed, path) : [];
    try {
      return await data._runTrashChange({ noteId, restored, steps }, () => write(path, files));
    } catch (error) {
      // Once it is back with all that belongs to it, it is restored. The next start takes what is left out of the trash.
      if (!(await isWholeAt(data, path, note.bytes, steps).catch(() => false))) throw error;
      console.warn("A restored note could not be taken out of the trash at once", path, error);
      if (!data.index.getNoteMeta(noteId)) {
        await data.index.reindexVaultPath(data.fs, path, "created", batch, { authoritative: true });
        if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
      }
      return path;
    }
  };
  const { subdir, filename } =
    originalPath === undefined
      ? { subdir: data.getSubdirForType(noteTypeOf(frontmatter)), filename: noteFilenameForTitle(title) }
      : splitPath(originalPath);
  // Where another file has its name by now, it gets one beside it.
  return data._withFreeFilename(subdir, filename, {}, ({ path }) => restore(path));
}

/** A crash must leave a note neither in both places nor without its other files. */
async function stepsOf(
  { fs }: DataLayerInternals,
  noteId: string,
  { path: from, othersBeside }: TrashedNote,
  to: string,
): Promise<NoteStep[]> {
  const copied = (await fs.stat(from)) ?? undefined;
  const others = othersBeside.map((suffix) => ({ from: pathBesideNote(from, suffix), to: pathBesideNote(to, suffix) }));
  return [{ noteId, from, to, copied, others }];
}

/** Whether a note is there, and nothing that belongs to it only in the trash. */
async function isWholeAt(
  { fs }: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  steps: readonly NoteStep[],
): Promise<boolean> {
  const beside = steps.flatMap(({ from, to, others = [] }) => [
    ...ATTACHED_SIDECAR_SUFFIXES.map((suffix) => ({
      from: pathBesideNote(from, suffix),
      to: pathBesideNote(to, suffix),
    })),
    ...others,
  ]);
  for (const file of beside) if ((await fs.stat(file.from)) && !(await fs.stat(file.to))) return false;
  return (await fs.stat(path)) !== null && sameBytes(await fs.read(path), bytes);
}

/** Whether a note is what an earlier try has made of this file of the trash, all of which could not be finished. */
export async function isRestoredFrom(
  data: DataLayerInternals,
  note: NoteMeta,
  bytes: Uint8Array,
  originalPath: string | undefined,
): Promise<boolean> {
  const path = notePath(note);
  // Another file may have had its name.
  const isBeside =
    originalPath !== undefined &&
    path.replace(/-\d+(?=\.md$)/, "") === originalPath &&
    (await data.fs.stat(originalPath));
  if (originalPath !== undefined && path !== originalPath && !isBeside) return false;
  return sameBytes(await data.fs.read(path), restoredNote(data, note.id, bytes).bytes);
}

/** The vault has this note already, so there is nothing to bring back. */
export class NoteStillThereError extends WorkspacePolicyError {
  constructor({ index }: DataLayerInternals, noteId: string) {
    const note = index.getNoteMeta(noteId);
    const path = note ? notePath(note) : noteId;
    super("duplicate-note-identity", "restore", path);
    this.message = `This note is still in the vault: ${path}`;
  }
}

/** The file as it was, but for what a note can't be without. */
function restoredNote(data: DataLayerInternals, noteId: string, bytes: Uint8Array) {
  const { frontmatter: before, inner, content: text, rawText, isUtf8 } = parseNoteFile(bytes);
  const title =
    typeof before["title"] === "string" && before["title"] !== "" ? before["title"] : TITLE_OF_NOTES_WITHOUT;
  const content = isLockedNoteHeader(before) ? text : data._normalizeBlockIdsForWrite(text);
  // A title that is no text means something to another program.
  const keepsTitle = before["title"] === title || (before["title"] !== "" && Object.hasOwn(before, "title"));
  const isWhole = before["id"] === noteId && keepsTitle && content === text;
  if (isWhole || !isUtf8) return { bytes, frontmatter: before, inner, content: text, title };
  const frontmatter = recordFrom<FrontmatterValue | undefined>([
    ...Object.entries(before),
    ["id", noteId],
    ...(keepsTitle ? [] : [["title", title] as const]),
  ]);
  const patched = new TextEncoder().encode(patchNoteFile(rawText, frontmatter, content));
  return { bytes: patched, frontmatter, inner, content, title };
}

interface RestoredFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}

/** Creates the files, or none of them. */
async function writeAll(
  data: DataLayerInternals,
  noteId: string,
  files: readonly RestoredFile[],
): Promise<{ readonly lastModified: number; readonly size: number }> {
  const { fs, index } = data;
  const paths = files.map(({ path }) => path);
  index.markNoteWriteStarted(noteId);
  try {
    await data._mutateSynced(paths, async () => {
      const written: string[] = [];
      try {
        for (const { path, bytes } of files) {
          await fs.writeNew(path, bytes);
          written.unshift(path);
        }
      } catch (error) {
        for (const path of written) await fs.delete(path).catch(() => {});
        throw error;
      }
    });
  } catch (error) {
    index.markNoteWriteFailed(noteId);
    throw error;
  }
  const [note] = files;
  const stat = await fs.stat(note!.path).catch(() => null);
  return { lastModified: stat?.modifiedAt ?? data.now(), size: stat?.size ?? note!.bytes.length };
}
