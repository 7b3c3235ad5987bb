import { DeviceDatabase } from "../../platform/device-database";
import type { ReferenceSourceRecord } from "./records";

/** What this device last knew of a file, and whether everything made from it has caught up. */
export interface SourceState {
  readonly path: string;
  /** Names this version of the state. */
  readonly token: string;
  /** What is made from the file is still behind. */
  readonly pending: boolean;
  readonly size?: number;
  readonly modifiedAt?: number;
  /** SHA-256 in hexadecimal. */
  readonly hash?: string;
}

/** The states and reference records of one vault, kept on the device. Each write is on the disk once it resolves. */
export interface SourceStateStore {
  entries(): Promise<SourceState[]>;
  referenceRecords(): AsyncIterable<ReferenceSourceRecord>;
  /** Keeps the reference record of the path. */
  put(state: SourceState): Promise<void>;
  /** Gives the states of the saved records. */
  saveReferences(records: readonly ReferenceSourceRecord[], deletedPaths: readonly string[]): Promise<SourceState[]>;
  /** Does nothing when the file has got another state since the token was given out. */
  acknowledge(
    path: string,
    token: string,
    metadata?: Partial<Pick<SourceState, "size" | "modifiedAt" | "hash">>,
  ): Promise<void>;
}

interface StoredState extends SourceState {
  readonly referenceRecord?: ReferenceSourceRecord;
}

const DATABASE = "quimbel-source-state-v1";
const STORE = "sources";
const RECORDS_PER_READ = 16;
const RECORDS_PER_WRITE = 64;

export function createSourceStateStore(scope: string, factory: IDBFactory = indexedDB): SourceStateStore {
  const database = new DeviceDatabase(DATABASE, STORE, factory);
  const last = [scope, "\uffff"];

  return {
    entries: () =>
      database.run("readonly", (store, resolve) => {
        const states: SourceState[] = [];
        const request = store.openCursor(IDBKeyRange.bound([scope, ""], last));
        request.onsuccess = () => {
          const cursor = request.result;
          if (!cursor) return resolve(states);
          states.push(stateOf(cursor.value));
          cursor.continue();
        };
      }),

    async *referenceRecords() {
      let after = "";
      while (true) {
        const range = IDBKeyRange.bound([scope, after], last, true);
        const page = await database.run<StoredState[]>("readonly", (store, resolve) => {
          const request = store.getAll(range, RECORDS_PER_READ);
          request.onsuccess = () => resolve(request.result);
        });
        if (page.length === 0) return;
        for (const { referenceRecord } of page) if (referenceRecord) yield referenceRecord;
        after = page.at(-1)!.path;
      }
    },

    put: (state) =>
      update(database, scope, [state.path], (stored) => ({
        ...(stored?.referenceRecord && { referenceRecord: stored.referenceRecord }),
        ...state,
      })),

    async saveReferences(records, deletedPaths) {
      const items = [
        ...records.map((record) => ({ path: record.source.path, record })),
        ...deletedPaths.map((path) => ({ path, record: null })),
      ];
      const written: SourceState[] = [];
      for (let start = 0; start < items.length; start += RECORDS_PER_WRITE) {
        const batch = items.slice(start, start + RECORDS_PER_WRITE);
        const states: SourceState[] = [];
        const paths = batch.map(({ path }) => path);
        await update(database, scope, paths, (stored, index) => {
          const { path, record } = batch[index]!;
          if (!record) return stored && stateOf(stored);
          const state = withRecord(stored ?? { path, token: crypto.randomUUID(), pending: false }, record);
          states.push(stateOf(state));
          return state;
        });
        written.push(...states);
      }
      return written;
    },

    acknowledge: (path, token, metadata = {}) =>
      update(database, scope, [path], (stored) =>
        stored?.token === token ? { ...stored, ...metadata, pending: false } : undefined,
      ),
  };
}

/** A state that still waits keeps what was seen of the file: the record may be of an older version. */
function withRecord(state: StoredState, referenceRecord: ReferenceSourceRecord): StoredState {
  const { sourceSize, sourceModifiedAt, revision } = referenceRecord;
  if (state.pending || sourceSize === undefined) return { ...state, referenceRecord };
  const modifiedAt = sourceModifiedAt === undefined ? {} : { modifiedAt: sourceModifiedAt };
  return { ...state, referenceRecord, size: sourceSize, ...modifiedAt, hash: revision };
}

function stateOf({ referenceRecord: _, ...state }: StoredState): SourceState {
  return state;
}

/** Replaces values in one transaction. `change` gives the new value, or undefined to leave the old one. */
function update(
  database: DeviceDatabase,
  scope: string,
  paths: readonly string[],
  change: (stored: StoredState | undefined, index: number) => StoredState | undefined,
): Promise<void> {
  return database.run<void>("readwrite", (store) => {
    paths.forEach((path, index) => {
      const key = [scope, path];
      const request = store.get(key);
      request.onsuccess = () => {
        const value = change(request.result, index);
        if (value) store.put(value, key);
      };
    });
  });
}
