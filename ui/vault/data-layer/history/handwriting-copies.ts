import { withoutMarkdownEnding } from "../../../../shared/fs/paths";
import { noteTypeOf } from "../../../note/types/type-names";
import { SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { INK_SIDECAR_SUFFIX } from "../../../records/ink/constants";
import { isInkSidecarPath } from "../../../records/ink/note-paths";
import { isNotePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type { TrashEntry } from "../operations/history";
import { INK_RESTORE_REFUSAL } from "./note-restores";
import { deleteTrashFile } from "./trash-names";

/** Where the handwriting lies that belongs to a note, and the other way round. Null for files of neither. */
export function otherFileOfInk(path: string): string | null {
  if (isInkSidecarPath(path)) return `${path.slice(0, -INK_SIDECAR_SUFFIX.length)}.md`;
  return isNotePath(path) ? withoutMarkdownEnding(path) + INK_SIDECAR_SUFFIX : null;
}

/** The copy of a deleted note's other file: of several, the one that was made at the same time. */
export function otherHalfOf(
  copies: readonly TrashEntry[],
  { originalPath = "", cause, deletedAt = 0 }: TrashEntry,
): TrashEntry | undefined {
  const path = cause === "replaced" ? null : otherFileOfInk(originalPath);
  const distance = (copy: TrashEntry) => Math.abs((copy.deletedAt ?? 0) - deletedAt);
  return copies
    .filter((copy) => copy.originalPath === path && copy.cause !== "replaced")
    .sort((a, b) => distance(a) - distance(b))[0];
}

/** Whether a copy is one of handwriting, or of the note that it belongs to. */
export function isOfInk(path: string, bytes: Uint8Array): boolean {
  return isInkSidecarPath(path) || (isNotePath(path) && noteTypeOf(parseNoteFile(bytes).frontmatter) === "ink");
}

/** Brings back handwriting of which the trash has a copy, in its note or with it. Gives the note's path. */
export async function restoreInkCopy(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  other: TrashEntry | undefined,
): Promise<string> {
  const otherName = other?.trashFilename;
  const otherBytes = otherName === undefined ? null : await data.fs.read(`${SYNC_TRASH_FOLDER}/${otherName}`);
  const isPage = isInkSidecarPath(path);
  const [page, wrapper] = isPage ? [bytes, otherBytes] : [otherBytes, bytes];
  if (!page || !data.ink) throw new Error(INK_RESTORE_REFUSAL);
  const restored = await data.ink.restoreCopy(isPage ? otherFileOfInk(path)! : path, page, wrapper);
  if (otherName !== undefined) await deleteTrashFile(data.fs, SYNC_TRASH_FOLDER, otherName);
  return restored;
}
