import type { DatabaseName } from "../../platform/device-stores";

/** A vault folder that the browser build has opened. */
export interface KnownVaultRecord {
  readonly key: string;
  readonly handle: FileSystemDirectoryHandle;
  readonly displayName: string;
  /** Milliseconds since the epoch. */
  readonly lastOpened: number;
}

/** Where the browser build keeps the folders it was given. Each call is one transaction. */
export interface VaultHandleDatabase {
  getHandle(key: string): Promise<FileSystemDirectoryHandle | null>;
  putHandle(key: string, handle: FileSystemDirectoryHandle): Promise<void>;
  deleteHandle(key: string): Promise<void>;
  listVaults(): Promise<KnownVaultRecord[]>;
  getVault(key: string): Promise<KnownVaultRecord | null>;
  putVault(record: KnownVaultRecord): Promise<void>;
  deleteVault(key: string): Promise<void>;
}

/** The folder that the next start opens. */
export const ACTIVE_FOLDER = "active-folder";
/** The folder that holds one folder for each person who shares with the user. */
export const SHARED_FOLDERS_PARENT = "shared-folders-parent";

const DATABASE: DatabaseName = "quimbel-vault-folders";
const VERSION = 1;
const HANDLES = "handles";
const VAULTS = "vaults";

export function openVaultHandleDatabase(factory: IDBFactory = indexedDB): VaultHandleDatabase {
  async function run<T>(
    store: string,
    mode: IDBTransactionMode,
    request: (store: IDBObjectStore) => IDBRequest<T>,
  ): Promise<T> {
    // Opened for each call, so that no window holds up another one's upgrade.
    const database = await open(factory);
    try {
      return await new Promise<T>((resolve, reject) => {
        const transaction = database.transaction(store, mode);
        const asked = request(transaction.objectStore(store));
        transaction.oncomplete = () => resolve(asked.result);
        transaction.onabort = () =>
          reject(transaction.error ?? new Error("The vault folder store refused the change."));
      });
    } finally {
      database.close();
    }
  }

  return {
    getHandle: async (key) => (await run(HANDLES, "readonly", (store) => store.get(key))) ?? null,
    putHandle: async (key, handle) => {
      await run(HANDLES, "readwrite", (store) => store.put(handle, key));
    },
    deleteHandle: (key) => run(HANDLES, "readwrite", (store) => store.delete(key)),
    listVaults: () => run(VAULTS, "readonly", (store) => store.getAll()),
    getVault: async (key) => (await run(VAULTS, "readonly", (store) => store.get(key))) ?? null,
    putVault: async (record) => {
      await run(VAULTS, "readwrite", (store) => store.put(record));
    },
    deleteVault: (key) => run(VAULTS, "readwrite", (store) => store.delete(key)),
  };
}

function open(factory: IDBFactory): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = factory.open(DATABASE, VERSION);
    request.onupgradeneeded = () => {
      const { objectStoreNames } = request.result;
      if (!objectStoreNames.contains(HANDLES)) request.result.createObjectStore(HANDLES);
      if (!objectStoreNames.contains(VAULTS)) request.result.createObjectStore(VAULTS, { keyPath: "key" });
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
    request.onblocked = () => reject(new Error("Another window holds the store of vault folders. Close it and retry."));
  });
}
