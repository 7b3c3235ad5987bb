import { baseNameOf } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { probeNoteFile } from "../notes/note-names";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote, STATE_FOLDER } from "../vault-files";
import { listStateRecords } from "../writing/state-records";

const MOVES_FOLDER = `${STATE_FOLDER}/moves`;

/** A note that is being moved with the files beside it, which takes several steps. */
interface RunningMove {
  readonly noteId: string;
  readonly from: string;
  /** Where it is to go. A taken name gets a number. */
  readonly to: string;
}

/** Runs a move so that a crash, or a failure in the middle of it, doesn't part a note from the files beside it. */
export async function withMoveRecord<T>(
  { fs }: DataLayerInternals,
  move: RunningMove,
  run: () => Promise<T>,
): Promise<T> {
  const path = `${MOVES_FOLDER}/${crypto.randomUUID()}.json`;
  await fs.writeNew(path, new TextEncoder().encode(JSON.stringify(move)));
  const result = await run();
  // One that stays does no harm: nothing is left to move.
  await fs.delete(path).catch(() => {});
  return result;
}

/** Brings the files that interrupted moves left behind to their notes. */
export async function finishInterruptedMoves(data: DataLayerInternals): Promise<void> {
  for (const path of await listStateRecords(data, MOVES_FOLDER)) {
    const move = await readRecord(data, path);
    const to = move && (await findMovedNote(data, move));
    if (to) await bringCompanions(data, move.from, to);
    await data.fs.delete(path);
  }
}

/** Names with a higher number are not looked for. */
const MAX_NUMBER = 50;

async function findMovedNote({ fs }: DataLayerInternals, { noteId, from, to }: RunningMove): Promise<string | null> {
  if ((await probeNoteFile(fs, from)).id === noteId) return null;
  for (let number = 1; number <= MAX_NUMBER; number += 1) {
    const path = number === 1 ? to : `${baseNameOf(to)}-${number}.md`;
    const { exists, id } = await probeNoteFile(fs, path);
    if (id === noteId) return path;
    if (!exists) return null;
  }
  return null;
}

async function bringCompanions({ fs }: DataLayerInternals, from: string, to: string): Promise<void> {
  for (const suffix of ATTACHED_SIDECAR_SUFFIXES) {
    const [old, current] = [pathBesideNote(from, suffix), pathBesideNote(to, suffix)];
    if ((await fs.stat(old)) && !(await fs.stat(current))) await fs.rename(old, current);
  }
}

async function readRecord({ fs }: DataLayerInternals, path: string): Promise<RunningMove | null> {
  try {
    const { noteId, from, to }: Partial<RunningMove> = JSON.parse(new TextDecoder().decode(await fs.read(path)));
    const isWhole = [noteId, from, to].every((text) => typeof text === "string" && text !== "");
    return isWhole ? ({ noteId, from, to } as RunningMove) : null;
  } catch {
    return null;
  }
}
