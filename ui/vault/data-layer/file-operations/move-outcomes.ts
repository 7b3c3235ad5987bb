import { notePath } from "../../index/path-rules";
import { orderMoves, pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove, FileOperation, TrashedFile } from "../operations/file-operations";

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
 * the file is in neither place. The index has to be current: a note may have got another name than was planned.
 */
export async function outcomeOf(
  { fs, index }: DataLayerInternals,
  { from, to }: FileMove,
  notes: Readonly<Record<string, string>>,
): Promise<FileMove | null | "unknown"> {
  const note = Object.hasOwn(notes, from) ? index.getNoteMeta(notes[from]!) : null;
  if (note) return notePath(note) === from ? null : { from, to: notePath(note) };
  if (await fs.stat(from)) return null;
  return (await fs.stat(to)) ? { from, to } : "unknown";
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
