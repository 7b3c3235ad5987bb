import { DeviceDatabase } from "../../platform/device-database";
import { STATE_PAGE_BYTES, SYNC_STATE_DATABASE, SYNC_STATE_STORE } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import { metrics } from "../../vault/fs/metrics";
import { sizeOfRecord } from "./record-size";

interface Question {
  readonly key: string[];
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: unknown) => void;
}

/** The state of all syncs in one database of this device. All windows share it. */
export class ObjectStoreSyncStateStore implements SyncStateStore {
  private readonly database: DeviceDatabase;
  /** What the next transaction reads. */
  private questions: Question[] = [];

  constructor(factory?: IDBFactory) {
    this.database = new DeviceDatabase(SYNC_STATE_DATABASE, SYNC_STATE_STORE, factory);
  }

  /** Values that are asked for together share a transaction: the browser clears one away far more slowly than a value. */
  get(scope: string, key: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const isFirst = this.questions.push({ key: [scope, key], resolve, reject }) === 1;
      if (isFirst) void this.answer(this.questions);
    });
  }

  private async answer(questions: readonly Question[]): Promise<void> {
    const values = new Map<Question, unknown>();
    try {
      await measured("read", () =>
        this.database.run<void>("readonly", (store) => {
          this.closeQuestions(questions);
          for (const question of questions) {
            const request = store.get(question.key);
            request.onsuccess = () => values.set(question, request.result);
            // One value that can't be read keeps no other back.
            request.onerror = (event) => {
              event.preventDefault();
              // The browser keeps long values as files of their own, and says so when one is gone for good.
              if (request.error?.name === "NotReadableError") values.set(question, undefined);
              else question.reject(request.error);
            };
          }
        }),
      );
      for (const [{ resolve }, value] of values) resolve(value);
    } catch (error) {
      this.closeQuestions(questions);
      for (const { reject } of questions) reject(error);
    }
  }

  /** Whoever asks from now on begins another transaction. */
  private closeQuestions(questions: readonly Question[] = this.questions): void {
    if (this.questions === questions) this.questions = [];
  }

  async *entries(scope: string, prefix: string): AsyncGenerator<readonly [string, unknown]> {
    for (let after: string | null = null; ; ) {
      const range = IDBKeyRange.bound([scope, after ?? prefix], [scope, `${prefix}\uffff`], after !== null);
      const { page, isLast } = await this.readPage(range);
      yield* page;
      if (isLast) return;
      after = page.at(-1)![0];
    }
  }

  count(scope: string, prefix: string): Promise<number> {
    return this.database.run("readonly", (store, resolve) => {
      const request = store.count(IDBKeyRange.bound([scope, prefix], [scope, `${prefix}\uffff`]));
      request.onsuccess = () => resolve(request.result);
    });
  }

  write(scope: string, changes: ReadonlyMap<string, unknown>): Promise<void> {
    if (changes.size === 0) return Promise.resolve();
    // What is asked after this has to see it.
    this.closeQuestions();
    metrics.counter("state.idb_write_operations").inc(changes.size);
    return measured("write", () =>
      this.database.run<void>("readwrite", (store) => {
        for (const [key, value] of changes) {
          if (value === undefined) store.delete([scope, key]);
          else store.put(value, [scope, key]);
        }
      }),
    );
  }

  close(): Promise<void> {
    return this.database.close();
  }

  /** A cursor fetches ahead, and takes half the time of asking for all values at once. */
  private readPage(range: IDBKeyRange): Promise<{ page: (readonly [string, unknown])[]; isLast: boolean }> {
    return measured("read", () =>
      this.database.run("readonly", (store, resolve) => {
        const page: (readonly [string, unknown])[] = [];
        let size = 0;
        const request = store.openCursor(range);
        request.onsuccess = () => {
          const cursor = request.result;
          if (!cursor) return resolve({ page, isLast: true });
          page.push([(cursor.key as string[])[1]!, cursor.value]);
          size += sizeOfRecord(cursor.value);
          if (size >= STATE_PAGE_BYTES) resolve({ page, isLast: false });
          else cursor.continue();
        };
      }),
    );
  }
}

async function measured<T>(kind: "read" | "write", work: () => Promise<T>): Promise<T> {
  const start = performance.now();
  try {
    return await work();
  } catch (error) {
    metrics.counter("state.idb_transaction_aborts").inc();
    throw error;
  } finally {
    metrics.counter(`state.idb_${kind}_transactions`).inc();
    metrics.counter(`state.idb_${kind}_transaction_ms_total`).inc(Math.round(performance.now() - start));
  }
}
