import { isPlainObject } from "../../../../shared/json/values";
import type { DataLayerInternals } from "../internals";
import type { NoteStep, PlannedMove, TrashedFile } from "../operations/file-operations";
import { STATE_FOLDER } from "../vault-files";
import { listStateRecords } from "../writing/state-records";
import { readOrNull } from "../writing/vault-documents";

const RECORDS_FOLDER = `${STATE_FOLDER}/file-operations`;

/** What a crash must not let anybody forget of an operation on files. */
export interface OperationRecord {
  /** Its own file. */
  readonly path: string;
  readonly moves: readonly PlannedMove[];
  readonly deleted: readonly TrashedFile[];
  readonly restored: readonly TrashedFile[];
  /** Whether this tells what has happened to the files, and not only what was about to. */
  readonly isMade: boolean;
  /** The ids of the notes among the files, by their old paths. */
  readonly notes: Readonly<Record<string, string>>;
  readonly steps: readonly NoteStep[];
  /** What the followers have still to do, by their names. */
  readonly plans: Readonly<Record<string, unknown>>;
}

let count = 0;

/** Names tell the order of the operations. */
export function nextRecordPath({ now }: Pick<DataLayerInternals, "now">): string {
  count += 1;
  return `${RECORDS_FOLDER}/${`${now()}`.padStart(15, "0")}${`${count}`.padStart(6, "0")}.json`;
}

export function encodeRecord({ path: _, ...record }: OperationRecord): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify({ version: 1, ...record }));
}

/**
 * Writes down what followers have still to do after a change that isn't one of files: a new note whose title links name.
 * The answer is to be called once it is done; otherwise the next start does it.
 */
export async function keepUnfinished(
  data: Pick<DataLayerInternals, "fs" | "now">,
  plans: OperationRecord["plans"],
): Promise<() => Promise<void>> {
  const path = nextRecordPath(data);
  const record = { path, moves: [], deleted: [], restored: [], isMade: true, notes: {}, steps: [], plans };
  await data.fs.writeNew(path, encodeRecord(record));
  return () => data.fs.delete(path).catch(() => {});
}

/** Older versions kept a record of its own kind for each part of the work. */
const EARLIER_KINDS: Readonly<Record<string, (record: Record<string, unknown>) => Partial<OperationRecord>>> = {
  [`${STATE_FOLDER}/renames`]: ({ noteId, from, to, size, modifiedAt }) => ({
    steps: [{ noteId, from, to, copied: { size, modifiedAt } } as NoteStep],
  }),
  [`${STATE_FOLDER}/moves`]: ({ noteId, from, to }) => ({ steps: [{ noteId, from, to } as NoteStep] }),
  [`${STATE_FOLDER}/links`]: ({ notes, ...links }) => ({ plans: { links: { ...links, files: notes } }, isMade: true }),
  [`${STATE_FOLDER}/reference-moves`]: ({ moves, notes, isMade }) => ({
    ...({ moves, notes, isMade } as Partial<OperationRecord>),
    plans: { references: { isLate: true } },
  }),
};

/** The records of operations that a crash or a failure interrupted, the oldest first. */
export async function listRecords(data: Pick<DataLayerInternals, "fs">): Promise<string[]> {
  const found: string[] = [];
  for (const folder of [...Object.keys(EARLIER_KINDS), RECORDS_FOLDER]) {
    found.push(...(await listStateRecords(data, folder)).sort());
  }
  return found;
}

/**
 * Null for one that was being written when the application ended: nothing had changed yet. "later" for one that another
 * start has to take up: a newer version wrote it, or the disk doesn't give it now.
 */
export async function readRecord(
  { fs }: Pick<DataLayerInternals, "fs">,
  path: string,
): Promise<OperationRecord | "later" | null> {
  const bytes = await readOrNull(fs, path).catch(() => "later" as const);
  if (bytes === null || bytes === "later") return bytes;
  try {
    const stored: unknown = JSON.parse(new TextDecoder().decode(bytes));
    if (!isPlainObject(stored)) return null;
    const earlier = EARLIER_KINDS[path.slice(0, path.lastIndexOf("/"))];
    if (!earlier && stored["version"] !== 1) return "later";
    const {
      moves = [],
      notes = {},
      steps = [],
      plans = {},
      isMade = false,
      ...trash
    } = earlier ? earlier(stored) : (stored as Partial<OperationRecord>);
    return {
      path,
      moves: moves.filter(isMove),
      deleted: (trash.deleted ?? []).filter(isFile),
      restored: (trash.restored ?? []).filter(isFile),
      notes,
      steps: steps.filter((step) => isMove(step) && typeof step.noteId === "string"),
      plans,
      isMade: isMade === true,
    };
  } catch {
    return null;
  }
}

function isMove(move: unknown): boolean {
  return isPlainObject(move) && typeof move["from"] === "string" && typeof move["to"] === "string";
}

function isFile(file: unknown): boolean {
  return isPlainObject(file) && typeof file["path"] === "string";
}
