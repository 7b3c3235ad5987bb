import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import { readJsonText } from "../../../shared/json/bounds";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { asPlainObject, compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import {
  DEFAULT_TASK_HISTORY_LIMIT,
  TASK_OCCURRENCES_BOUNDS,
  TASK_OCCURRENCES_PATH,
  TASK_OCCURRENCES_VERSION,
} from "./constants";
import { validDateKey } from "./date-keys";
import { isoTime, readTime } from "./read-values";
import type { TaskOccurrenceRecord } from "./types";

/** What is done of a vault's repeating tasks, by the id of their notes. */
export interface TaskOccurrenceStore {
  readonly tasks: ReadonlyMap<string, readonly TaskOccurrenceRecord[]>;
}

export type TaskOccurrenceFs = Pick<IVaultFs, "read" | "write" | "writeNew">;

export interface AppendTaskOccurrenceOptions {
  /** How many occurrences of each task are remembered. */
  readonly historyLimit?: number;
  /** Runs the step that writes the bytes, and tells whoever sends the vault's changes to other devices. */
  readonly writeSynced: (path: string, bytes: Uint8Array, write: () => Promise<void>) => Promise<void>;
}

export function normalizeTaskOccurrenceRecord(input: unknown): TaskOccurrenceRecord | null {
  const { occurrenceId, due, completedAt, completedByDevice, statusBeforeReset } = asPlainObject(input);
  const time = readTime(completedAt);
  const isSound =
    typeof occurrenceId === "string" &&
    occurrenceId !== "" &&
    validDateKey(due) !== null &&
    time !== null &&
    typeof completedByDevice === "string" &&
    typeof statusBeforeReset === "string";
  if (!isSound) return null;
  return { occurrenceId, due: due as string, completedAt: isoTime(time), completedByDevice, statusBeforeReset };
}

/** The sound records of a list, the latest first. Of two for one occurrence the earlier completion counts. */
export function normalizeTaskOccurrences(input: unknown): readonly TaskOccurrenceRecord[] {
  const byId = new Map<string, TaskOccurrenceRecord>();
  for (const entry of Array.isArray(input) ? input : []) {
    const record = normalizeTaskOccurrenceRecord(entry);
    const other = record && byId.get(record.occurrenceId);
    if (record && !(other && other.completedAt <= record.completedAt)) byId.set(record.occurrenceId, record);
  }
  return [...byId.values()].sort(
    (a, b) => compareText(b.completedAt, a.completedAt) || compareText(a.occurrenceId, b.occurrenceId),
  );
}

/** The file as it stands, with all that a later version added to it. */
interface StoredOccurrences {
  readonly document: Readonly<PlainObject>;
  readonly tasks: Readonly<PlainObject>;
  readonly malformedBytes: Uint8Array | null;
}

const EMPTY: StoredOccurrences = { document: {}, tasks: {}, malformedBytes: null };

/** Reads the store. One that can't be read counts as empty, and its bytes are given back to be kept. */
export async function readTaskOccurrenceStore(fs: Pick<IVaultFs, "read">): Promise<{
  readonly store: TaskOccurrenceStore;
  readonly malformedBytes: Uint8Array | null;
}> {
  const { tasks, malformedBytes } = await readStored(fs);
  const lists = Object.entries(tasks).map(([id, list]) => [id, normalizeTaskOccurrences(list)] as const);
  return { store: { tasks: new Map(lists) }, malformedBytes };
}

async function readStored(fs: Pick<IVaultFs, "read">): Promise<StoredOccurrences> {
  let bytes: Uint8Array;
  try {
    bytes = await fs.read(TASK_OCCURRENCES_PATH);
  } catch (error) {
    if (isMissingEntryError(error)) return EMPTY;
    throw error;
  }
  const text = new TextDecoder().decode(bytes);
  if (text.trim() === "") return EMPTY;
  const json = readJsonText(text, TASK_OCCURRENCES_BOUNDS);
  const document = json.ok ? asPlainObject(json.value) : {};
  const { version, tasks } = document;
  const isLater = typeof version === "number" && version > TASK_OCCURRENCES_VERSION;
  if ((version === TASK_OCCURRENCES_VERSION || isLater) && isPlainObject(tasks)) {
    return { document, tasks, malformedBytes: null };
  }
  if (isLater) {
    throw new Error("What was done of repeating tasks is kept in a newer format. Update Quimbel to complete them.");
  }
  console.warn(
    !json.ok && json.code === "not-json"
      ? "Corrupt task occurrence sidecar JSON, falling back to empty store"
      : "Malformed task occurrence sidecar, falling back to empty store",
  );
  return { ...EMPTY, malformedBytes: bytes };
}

/** All tasks of a vault share one file, so one change of it waits for the one before. */
const lastChanges = new WeakMap<object, Promise<unknown>>();

function inTurn<T>(fs: TaskOccurrenceFs, change: () => Promise<T>): Promise<T> {
  const result = (lastChanges.get(fs) ?? Promise.resolve()).then(change, change);
  lastChanges.set(fs, result);
  return result;
}

/** Remembers that an occurrence is done, and gives all that is remembered of its task. */
export async function appendTaskOccurrence(
  fs: TaskOccurrenceFs,
  taskId: string,
  record: TaskOccurrenceRecord,
  options: AppendTaskOccurrenceOptions,
): Promise<readonly TaskOccurrenceRecord[]> {
  const occurrence = normalizeTaskOccurrenceRecord(record);
  // The reader takes no file with such a member.
  if (!occurrence || taskId === "" || taskId === "__proto__") throw new TypeError("Invalid task occurrence payload");
  return inTurn(fs, () => appendToStore(fs, taskId, occurrence, options));
}

/** Forgets that an occurrence was done. A store without it stays as it is. */
export function removeTaskOccurrence(
  fs: TaskOccurrenceFs,
  taskId: string,
  occurrenceId: string,
  { writeSynced }: Pick<AppendTaskOccurrenceOptions, "writeSynced">,
): Promise<void> {
  return inTurn(fs, async () => {
    const stored = await readStored(fs);
    const entries = stored.tasks[taskId];
    if (!Array.isArray(entries)) return;
    const kept = entries.filter((entry) => asPlainObject(entry)["occurrenceId"] !== occurrenceId);
    if (kept.length < entries.length) await writeEntries(fs, stored, taskId, kept, writeSynced);
  });
}

async function appendToStore(
  fs: TaskOccurrenceFs,
  taskId: string,
  occurrence: TaskOccurrenceRecord,
  { historyLimit = DEFAULT_TASK_HISTORY_LIMIT, writeSynced }: AppendTaskOccurrenceOptions,
): Promise<readonly TaskOccurrenceRecord[]> {
  const store = await readStored(fs);
  if (store.malformedBytes) await keepMalformedStore(fs, store.malformedBytes);
  const before = store.tasks[taskId];
  const stored: readonly unknown[] = Array.isArray(before) ? before : [];
  const all = normalizeTaskOccurrences([...stored, occurrence]);
  const list = cutHistory(all, Math.max(1, Math.trunc(historyLimit) || DEFAULT_TASK_HISTORY_LIMIT), occurrence);
  await writeEntries(fs, store, taskId, withForeignParts(list, stored), writeSynced);
  return list;
}

async function writeEntries(
  fs: TaskOccurrenceFs,
  { document, tasks }: StoredOccurrences,
  taskId: string,
  entries: readonly unknown[],
  writeSynced: AppendTaskOccurrenceOptions["writeSynced"],
): Promise<void> {
  const lists = Object.entries({ ...tasks, [taskId]: entries });
  const next = {
    version: TASK_OCCURRENCES_VERSION,
    ...document,
    tasks: Object.fromEntries(lists.sort(([a], [b]) => compareText(a, b))),
  };
  const bytes = new TextEncoder().encode(canonicalDocument(next));
  await writeSynced(TASK_OCCURRENCES_PATH, bytes, () => fs.write(TASK_OCCURRENCES_PATH, bytes));
}

/** The records with the members that this version doesn't know, and after them the records that it can't read. */
function withForeignParts(list: readonly TaskOccurrenceRecord[], stored: readonly unknown[]): unknown[] {
  const known = stored.map((entry) => [normalizeTaskOccurrenceRecord(entry), entry] as const);
  const foreign = known.filter(([record]) => record === null).map(([, entry]) => entry);
  const full = list.map((record) => {
    const same = known.find(
      ([other]) => other?.occurrenceId === record.occurrenceId && other.completedAt === record.completedAt,
    );
    return { ...asPlainObject(same?.[1]), ...record };
  });
  return [...full, ...foreign];
}

/** Keeps the latest ones, and always the one just added: without it the same completion would count again. */
function cutHistory(
  records: readonly TaskOccurrenceRecord[],
  limit: number,
  { occurrenceId }: TaskOccurrenceRecord,
): readonly TaskOccurrenceRecord[] {
  const kept = records.slice(0, limit);
  const added = records.find((record) => record.occurrenceId === occurrenceId)!;
  return kept.includes(added) ? kept : [...kept.slice(0, -1), added];
}

/** Puts an unreadable store beside the new one, under a name that tells its content. */
async function keepMalformedStore(fs: TaskOccurrenceFs, bytes: Uint8Array): Promise<void> {
  const path = TASK_OCCURRENCES_PATH.replace(/\.json$/, `.damaged-${sha256Hex(bytes).slice(0, 16)}.json`);
  try {
    await fs.writeNew(path, bytes);
  } catch (error) {
    // An earlier try kept it already.
    if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
  }
}
