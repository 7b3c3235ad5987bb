import { isMarkdownPath } from "../../../../shared/fs/paths";
import { listSafetyTrashEntries } from "../../history/safety-trash";
import { notePath } from "../../index/path-rules";
import { orderMoves, pathAfterMoves } from "../../references/repair-plan";
import { parseNoteTrashName } from "../history/trash-names";
import type { DataLayerInternals } from "../internals";
import type { FileMove, FileOperation, TrashedFile } from "../operations/file-operations";
import { TRASH_FOLDER } from "../vault-files";

/** The notes among files that are about to move, by the files' paths. */
export function notesAmong({ index }: DataLayerInternals, moves: readonly FileMove[]): Record<string, string> {
  const notes = moves.flatMap(({ from }) => {
    const note = index.getNoteMetaByPath(from);
    return note ? [[from, note.id] as const] : [];
  });
  return Object.fromEntries(notes);
}

/**
 * What became of a move in which the application ended: the move as it was made, null when it wasn't, and "unknown" when
 * the file is in neither place. The index has to be current: a note may have got another name than was planned. One that
 * was deleted since was last where the trash says.
 */
export async function outcomeOf(
  { fs, index }: DataLayerInternals,
  { from, to }: FileMove,
  notes: Readonly<Record<string, string>>,
): Promise<FileMove | null | "unknown"> {
  const noteId = Object.hasOwn(notes, from) ? notes[from]! : null;
  const note = noteId === null ? null : index.getNoteMeta(noteId);
  if (note) return notePath(note) === from ? null : { from, to: notePath(note) };
  if (await fs.stat(from)) return null;
  if (await fs.stat(to)) return { from, to };
  if (!(await fs.stat(TRASH_FOLDER))) return "unknown";
  for await (const { name } of listSafetyTrashEntries(fs, TRASH_FOLDER)) {
    const trashed = isMarkdownPath(name) ? parseNoteTrashName(name) : null;
    if (!trashed) continue;
    const last = trashed.originalPath ?? trashed.filename;
    // A note that was deleted before the moves were written down isn't named among them.
    if (noteId === null ? last === from : trashed.id === noteId) return last === from ? null : { from, to: last };
  }
  return "unknown";
}

/** Of the files that were to be deleted or restored, those that are gone or back. */
export async function trashOutcomeOf(
  { fs }: Pick<DataLayerInternals, "fs">,
  { deleted, restored }: Pick<FileOperation, "deleted" | "restored">,
): Promise<Pick<FileOperation, "deleted" | "restored">> {
  const present = await fs.statMany([...deleted, ...restored].map(({ path }) => path));
  const isThere = ({ path }: TrashedFile) => present.has(path);
  return { deleted: deleted.filter((file) => !isThere(file)), restored: restored.filter(isThere) };
}

/** A file that moved several times is where the last of them has put it. */
export function joinMoves(made: readonly FileMove[]): FileMove[] {
  const byPlace = new Map<string, FileMove>();
  for (const { from, to } of made) {
    const before = byPlace.get(from);
    byPlace.delete(from);
    byPlace.set(to, { from: before?.from ?? from, to });
  }
  return [...byPlace.values()].filter(({ from, to }) => from !== to);
}

/** The moves of two operations as one, told by where the files were before both. */
export function composeMoves(first: readonly FileMove[], then: readonly FileMove[]): FileMove[] {
  const places = new Set(first.map(({ to }) => to));
  const back = orderMoves(first.map(({ from, to }) => ({ from: to, to: from })));
  const all = [
    ...first.map(({ from, to }) => ({ from, to: pathAfterMoves(to, then) })),
    // A file may have left a folder that had moved with it.
    ...then.filter(({ from }) => !places.has(from)).map(({ from, to }) => ({ from: pathAfterMoves(from, back), to })),
  ];
  // Back in its old place, it is an exception to the move of its folder.
  const isException = (path: string) => all.some(({ from }) => path.startsWith(`${from}/`));
  return orderMoves(all.filter(({ from, to }) => from !== to || isException(from)));
}
