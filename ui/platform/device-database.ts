import type { DatabaseName } from "./device-stores";

/**
 * A database of this device with one store. What a call writes is on the disk once it resolves. The connection is
 * opened by the first call, and given up when another window needs a newer version.
 */
export class DeviceDatabase {
  private opening: Promise<IDBDatabase> | null = null;

  constructor(
    private readonly name: DatabaseName,
    private readonly store: string,
    private readonly factory: IDBFactory = indexedDB,
  ) {}

  /** Resolves with what the work found, once its transaction is complete. What it throws undoes the transaction. */
  async run<T>(
    mode: IDBTransactionMode,
    work: (store: IDBObjectStore, resolve: (value: T) => void) => void,
  ): Promise<T> {
    const database = await this.open();
    return new Promise((resolve, reject) => {
      const transaction = database.transaction(this.store, mode, {
        durability: mode === "readwrite" ? "strict" : "default",
      });
      let found: T;
      transaction.oncomplete = () => resolve(found);
      transaction.onabort = () => reject(transaction.error ?? new Error("This device's storage refused the change."));
      try {
        work(transaction.objectStore(this.store), (value) => {
          found = value;
        });
      } catch (error) {
        // Else whatever was asked before would still be written.
        transaction.abort();
        reject(error);
      }
    });
  }

  async close(): Promise<void> {
    const { opening } = this;
    this.opening = null;
    (await opening?.catch(() => null))?.close();
  }

  private open(): Promise<IDBDatabase> {
    if (this.opening) return this.opening;
    const opening = new Promise<IDBDatabase>((resolve, reject) => {
      const request = this.factory.open(this.name, 1);
      request.onupgradeneeded = () => request.result.createObjectStore(this.store);
      request.onerror = () => reject(request.error);
      request.onsuccess = () => resolve(request.result);
    });
    this.opening = opening;
    const forget = () => {
      if (this.opening === opening) this.opening = null;
    };
    opening.then((database) => {
      database.onclose = forget;
      database.onversionchange = () => {
        forget();
        database.close();
      };
    }, forget);
    return opening;
  }
}

/** Calls for each value that databases file under a vault's key. */
export async function visitVaultIn(
  names: readonly DatabaseName[],
  vaultKey: string,
  visit: (store: IDBObjectStore, key: IDBValidKey) => void,
): Promise<void> {
  // To open one that isn't there would make it, without its stores.
  const present = new Set((await indexedDB.databases()).map(({ name }) => name));
  for (const name of names.filter((each) => present.has(each))) {
    const database = await done(indexedDB.open(name));
    try {
      for (const storeName of database.objectStoreNames) {
        const transaction = database.transaction(storeName, "readwrite", { durability: "strict" });
        const ended = new Promise<void>((resolve, reject) => {
          transaction.oncomplete = () => resolve();
          transaction.onabort = () =>
            reject(transaction.error ?? new Error("This device's storage refused the change."));
        });
        const store = transaction.objectStore(storeName);
        for (const key of await done(store.getAllKeys())) if (isFiledUnder(key, vaultKey)) visit(store, key);
        await ended;
      }
    } finally {
      database.close();
    }
  }
}

/** The vault's key stands alone in a database's key, or between other names. */
function isFiledUnder(key: IDBValidKey, vaultKey: string): boolean {
  const text = JSON.stringify(key);
  const at = text.indexOf(vaultKey);
  return at > 0 && vaultKey !== "" && '":'.includes(text[at - 1]!) && '":\\'.includes(text[at + vaultKey.length]!);
}

function done<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
