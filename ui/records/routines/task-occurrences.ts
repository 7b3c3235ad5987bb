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

/** Where the store lies. All tasks of a vault share one file, so its changes come one after the other. */
export interface TaskOccurrenceFile {
  /** Writes what `revise` makes of the file, null for nothing, and asks again if another program comes in between. */
  reviseDocument<T>(
    path: string,
    revise: (current: Uint8Array | null) => Promise<{ readonly bytes: Uint8Array | null; readonly value: T }>,
  ): Promise<T>;
  readonly fs: Pick<IVaultFs, "writeNew">;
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
  const bytes = await fs.read(TASK_OCCURRENCES_PATH).catch((error: unknown) => {
    if (isMissingEntryError(error)) return null;
    throw error;
  });
  const { tasks, malformedBytes } = parseStored(bytes);
  const lists = Object.entries(tasks).map(([id, list]) => [id, normalizeTaskOccurrences(list)] as const);
  return { store: { tasks: new Map(lists) }, malformedBytes };
}

function parseStored(bytes: Uint8Array | null): StoredOccurrences {
  const text = new TextDecoder().decode(bytes ?? undefined);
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

/** Remembers that an occurrence is done, and gives all that is remembered of its task. */
export async function appendTaskOccurrence(
  file: TaskOccurrenceFile,
  taskId: string,
  record: TaskOccurrenceRecord,
  /** How many occurrences of each task are remembered. */
  historyLimit = DEFAULT_TASK_HISTORY_LIMIT,
): Promise<readonly TaskOccurrenceRecord[]> {
  const occurrence = normalizeTaskOccurrenceRecord(record);
  // The reader takes no file with such a member.
  if (!occurrence || taskId === "" || taskId === "__proto__") throw new TypeError("Invalid task occurrence payload");
  return file.reviseDocument(TASK_OCCURRENCES_PATH, async (bytes) => {
    const store = parseStored(bytes);
    if (store.malformedBytes) await keepMalformedStore(file.fs, store.malformedBytes);
    const before = store.tasks[taskId];
    const stored: readonly unknown[] = Array.isArray(before) ? before : [];
    const all = normalizeTaskOccurrences([...stored, occurrence]);
    const list = cutHistory(all, Math.max(1, Math.trunc(historyLimit) || DEFAULT_TASK_HISTORY_LIMIT), occurrence);
    return { bytes: withEntries(store, taskId, withForeignParts(list, stored)), value: list };
  });
}

/** Forgets that an occurrence was done. A store without it stays as it is. */
export function removeTaskOccurrence(file: TaskOccurrenceFile, taskId: string, occurrenceId: string): Promise<void> {
  return file.reviseDocument(TASK_OCCURRENCES_PATH, async (bytes) => {
    const stored = parseStored(bytes);
    const entries = stored.tasks[taskId];
    const kept = Array.isArray(entries)
      ? entries.filter((entry) => asPlainObject(entry)["occurrenceId"] !== occurrenceId)
      : [];
    const isThere = Array.isArray(entries) && kept.length < entries.length;
    return { bytes: isThere ? withEntries(stored, taskId, kept) : null, value: undefined };
  });
}

function withEntries({ document, tasks }: StoredOccurrences, taskId: string, entries: readonly unknown[]): Uint8Array {
  const lists = Object.entries({ ...tasks, [taskId]: entries });
  const next = {
    version: TASK_OCCURRENCES_VERSION,
    ...document,
    tasks: Object.fromEntries(lists.sort(([a], [b]) => compareText(a, b))),
  };
  return new TextEncoder().encode(canonicalDocument(next));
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
async function keepMalformedStore(fs: TaskOccurrenceFile["fs"], bytes: Uint8Array): Promise<void> {
  const path = TASK_OCCURRENCES_PATH.replace(/\.json$/, `.damaged-${sha256Hex(bytes).slice(0, 16)}.json`);
  try {
    await fs.writeNew(path, bytes);
  } catch (error) {
    // An earlier try kept it already.
    if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
  }
}
