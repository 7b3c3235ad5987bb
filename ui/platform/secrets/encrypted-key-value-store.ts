import type { DatabaseName } from "../device-stores";
import type { SecretStore } from "./secret-store";

const DATABASE: DatabaseName = "quimbel-secrets";
const VERSION = 1;
const RECORDS = "secrets";
const INSTALL_KEY = "install-key";
/** Keeps a secret of any name apart from the install key. */
const SECRET_PREFIX = "secret:";
const NONCE_BYTES = 12;

interface OpenStore {
  readonly database: IDBDatabase;
  readonly key: CryptoKey;
}

/**
 * A secret store in the browser's database. Each value is sealed under a key that this installation makes for itself
 * and that can be used, but never read.
 */
export class EncryptedKeyValueStore implements SecretStore {
  private opening: Promise<OpenStore> | null = null;

  async get(key: string): Promise<Uint8Array | null> {
    const store = await this.open();
    const record = await done<{ value: Uint8Array<ArrayBuffer> } | undefined>(
      records(store.database, "readonly").get(SECRET_PREFIX + key),
    );
    if (!record) return null;
    const nonce = record.value.subarray(0, NONCE_BYTES);
    const sealed = record.value.subarray(NONCE_BYTES);
    return new Uint8Array(await crypto.subtle.decrypt(sealing(key, nonce), store.key, sealed));
  }

  async put(key: string, bytes: Uint8Array): Promise<void> {
    const store = await this.open();
    const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
    const sealed = await crypto.subtle.encrypt(sealing(key, nonce), store.key, new Uint8Array(bytes));
    const value = new Uint8Array(NONCE_BYTES + sealed.byteLength);
    value.set(nonce);
    value.set(new Uint8Array(sealed), NONCE_BYTES);
    await written(records(store.database, "readwrite"), (all) => all.put({ key: SECRET_PREFIX + key, value }));
  }

  async delete(key: string): Promise<void> {
    const { database } = await this.open();
    await written(records(database, "readwrite"), (all) => all.delete(SECRET_PREFIX + key));
  }

  /** Lets go of the database and the key. The next call opens both again, also after a failure. */
  async close(): Promise<void> {
    const opening = this.opening;
    this.opening = null;
    const store = await opening?.catch(() => null);
    store?.database.close();
  }

  private open(): Promise<OpenStore> {
    this.opening ??= this.openStore();
    return this.opening;
  }

  private async openStore(): Promise<OpenStore> {
    const opening = indexedDB.open(DATABASE, VERSION);
    opening.onupgradeneeded = () => opening.result.createObjectStore(RECORDS, { keyPath: "key" });
    const database = await done(opening);
    const letGo = () => void this.close();
    database.onversionchange = letGo;
    // The browser ends it by itself when the disk fails or is full.
    database.onclose = letGo;
    try {
      return { database, key: await loadInstallKey(database) };
    } catch (error) {
      database.close();
      throw error;
    }
  }
}

/** The key of this installation. Two windows that both start for the first time end up with the same one. */
async function loadInstallKey(database: IDBDatabase): Promise<CryptoKey> {
  // Made beforehand, since a transaction doesn't wait for anything but the database.
  const fresh = await importKey(crypto.getRandomValues(new Uint8Array(32)));
  let stored = fresh as CryptoKey | Uint8Array<ArrayBuffer>;
  await written(records(database, "readwrite"), (all) => {
    const asked = all.get(INSTALL_KEY);
    asked.onsuccess = () => {
      if (asked.result) stored = asked.result.value;
      else all.put({ key: INSTALL_KEY, value: fresh });
    };
  });
  if (!(stored instanceof Uint8Array)) return stored;
  // An earlier version kept the key readable.
  const key = await importKey(stored);
  await written(records(database, "readwrite"), (all) => all.put({ key: INSTALL_KEY, value: key }));
  return key;
}

async function importKey(bytes: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  try {
    return await crypto.subtle.importKey("raw", bytes, "AES-GCM", false, ["encrypt", "decrypt"]);
  } finally {
    bytes.fill(0);
  }
}

/** A value opens only under the name that it was stored under. */
function sealing(key: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams {
  return { name: "AES-GCM", iv, additionalData: new TextEncoder().encode(key) };
}

function records(database: IDBDatabase, mode: IDBTransactionMode): IDBObjectStore {
  // Else the browser says that it has stored what a power cut still takes.
  const durability = mode === "readwrite" ? "strict" : "default";
  return database.transaction(RECORDS, mode, { durability }).objectStore(RECORDS);
}

function done<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Settles once the transaction has reached the disk. */
function written(store: IDBObjectStore, work: (store: IDBObjectStore) => unknown): Promise<void> {
  return new Promise((resolve, reject) => {
    const { transaction } = store;
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error("The secret could not be stored."));
    work(store);
  });
}
