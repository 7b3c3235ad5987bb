import { noteTypeOf } from "../../../note/types/type-names";
import { SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { INK_SIDECAR_SUFFIX } from "../../../records/ink/constants";
import { isInkSidecarPath } from "../../../records/ink/note-paths";
import { isNotePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type { TrashEntry } from "../operations/history";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../vault-files";
import { INK_RESTORE_REFUSAL } from "./note-restores";
import { deleteTrashFile } from "./trash-names";

const SUFFIXES = [...NOTE_COMPANION_SUFFIXES, INK_SIDECAR_SUFFIX];

/** The note to which a file belongs that lies beside it, such as its canvas. Null for all other files. */
export function noteOfCompanion(path: string): string | null {
  const suffix = SUFFIXES.find((ending) => path.endsWith(ending) && !`/${path}`.endsWith(`/${ending}`));
  return suffix === undefined ? null : `${path.slice(0, -suffix.length)}.md`;
}

/** Copies of the files that went with a note, by their endings: of several, those that were made at the same time. */
export function companionsOf(
  copies: readonly TrashEntry[],
  { kind, originalPath = "", cause, deletedAt = 0 }: TrashEntry,
): ReadonlyMap<string, TrashEntry> {
  const found = new Map<string, TrashEntry>();
  if (kind !== "sync-trash" || cause === "replaced" || !isNotePath(originalPath)) return found;
  const distance = (copy: TrashEntry) => Math.abs((copy.deletedAt ?? 0) - deletedAt);
  for (const suffix of SUFFIXES) {
    const path = pathBesideNote(originalPath, suffix);
    const [nearest] = copies
      .filter((copy) => copy.originalPath === path && copy.cause !== "replaced")
      .sort((a, b) => distance(a) - distance(b));
    if (nearest) found.set(suffix, nearest);
  }
  return found;
}

export async function readCopies(
  { fs }: DataLayerInternals,
  copies: ReadonlyMap<string, TrashEntry>,
): Promise<ReadonlyMap<string, Uint8Array>> {
  const read = [...copies].map(async ([suffix, { trashFilename }]) => {
    return [suffix, await fs.read(`${SYNC_TRASH_FOLDER}/${trashFilename}`)] as const;
  });
  return new Map(await Promise.all(read));
}

/** They are back. */
export async function forgetCopies({ fs }: DataLayerInternals, copies: ReadonlyMap<string, TrashEntry>): Promise<void> {
  for (const { trashFilename = "" } of copies.values()) await deleteTrashFile(fs, SYNC_TRASH_FOLDER, trashFilename);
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
  beside: ReadonlyMap<string, Uint8Array>,
): Promise<string> {
  const isPage = isInkSidecarPath(path);
  const page = isPage ? bytes : beside.get(INK_SIDECAR_SUFFIX);
  if (!page || !data.ink) throw new Error(INK_RESTORE_REFUSAL);
  const files = new Map([...beside, [INK_SIDECAR_SUFFIX, page]]);
  return data.ink.restoreCopy(isPage ? noteOfCompanion(path)! : path, isPage ? null : bytes, files);
}
