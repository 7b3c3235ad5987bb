import { isFileChangedError } from "../../../../shared/fs/errors";
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { patchNoteFile } from "../../../note/text/note-file";
import { UNSAVED_BASE_SOURCE, type UnsavedSource } from "../../../records/history/version-name";
import type { DataLayerInternals } from "../internals";
import { readOrNull } from "../writing/vault-documents";
import { parseNoteFile } from "./note-files";

interface CopyOutside {
  readonly path: string;
  /** What it held when it was written here last. Anything else is somebody's work. */
  bytes: Uint8Array;
}

/** Where notes lie by now that others no longer share, while an editor may still have them open. */
const copies = new WeakMap<DataLayerInternals, Map<string, CopyOutside>>();

/** Sync has put the file of a note beside the shared folder: for the note it is deleted, for whoever wrote in it not. */
export async function noteCopyOutside(data: DataLayerInternals, from: string, path: string): Promise<void> {
  if (!isMarkdownPath(from)) return;
  const bytes = await readOrNull(data.fs, path);
  if (!bytes) return;
  // The watcher may have seen first that the file is gone.
  const noteId = data.index.getFileKey(from) ?? parseNoteFile(bytes).frontmatter["id"];
  if (typeof noteId !== "string") return;
  const known = copies.get(data) ?? new Map<string, CopyOutside>();
  copies.set(data, known.set(noteId, { path, bytes }));
}

/** Notes that have gone from here since others no longer share them. */
const unshared = new WeakMap<DataLayerInternals, Set<string>>();

/** Sync takes the file of a note away, which its owner may have only moved. */
export function noteGone(data: DataLayerInternals, path: string, isMoved: boolean): void {
  const noteId = data.index.getFileKey(path);
  const known = unshared.get(data) ?? new Set();
  if (noteId === null) return;
  if (isMoved) unshared.set(data, known.add(noteId));
  else known.delete(noteId);
}

/** Whether a note that is gone was only moved by its owner, to where others don't have it. */
export function isUnshared(data: DataLayerInternals, noteId: string): boolean {
  return !data.index.getFile(noteId) && unshared.get(data)?.has(noteId) === true;
}

/** Where the copy of a note lies that others no longer share. */
export function copyOutsideOf(data: DataLayerInternals, noteId: string): string | null {
  return data.index.getFile(noteId) ? null : (copies.get(data)?.get(noteId)?.path ?? null);
}

/**
 * History has the words in any case. Nobody looks there for a note that is gone, so its copy gets them as well. True
 * once that has them.
 */
export async function keepUnsavedText(
  data: DataLayerInternals,
  noteId: string,
  text: string,
  run: object,
  source?: UnsavedSource,
): Promise<boolean> {
  await data.history.keepUnsavedText(noteId, text, run, source);
  const copy = copies.get(data)?.get(noteId);
  if (!copy || source === UNSAVED_BASE_SOURCE) return false;
  try {
    if (!data.index.getFile(noteId)) return await writeCopy(data, copy, text);
    // Once the note is back, its words are for everybody who has it.
    copies.get(data)!.delete(noteId);
  } catch (error) {
    if (isFileChangedError(error)) copies.get(data)!.delete(noteId);
    else console.warn("What was typed in a note that is no longer shared is only in its History:", error);
  }
  return false;
}

async function writeCopy({ fs }: DataLayerInternals, copy: CopyOutside, text: string): Promise<boolean> {
  const { rawText, frontmatter, isUtf8 } = parseNoteFile(copy.bytes);
  if (!isUtf8) return false;
  const { content } = parseNoteFile(new TextEncoder().encode(text));
  const bytes = new TextEncoder().encode(patchNoteFile(rawText, frontmatter, content));
  await fs.write(copy.path, bytes, { replaces: { size: copy.bytes.length, sha256: await hashOf(copy.bytes) } });
  copy.bytes = bytes;
  return true;
}
