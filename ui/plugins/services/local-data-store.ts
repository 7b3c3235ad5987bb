import { DeviceDatabase } from "../../platform/device-database";
import {
  applyPluginStorageMutations,
  assertReviewed,
  choicesInPluginStorage,
  decodePluginStorageDocument,
  encodePluginStorageDocument,
  inspectPluginStorage,
  type PluginStorageDocument,
  type PluginStorageInspection,
  type PluginStorageMutation,
} from "../../records/plugin-services/storage-document";

/** What plug-ins keep on this device, one document for each of them and each vault. */
export class PluginLocalDataStore {
  private readonly database: DeviceDatabase;
  private readonly listeners = new Map<string, Set<() => void>>();

  constructor(
    private readonly vaultIdentity: string,
    factory?: IDBFactory,
  ) {
    this.database = new DeviceDatabase("quimbel-plugin-data", "documents", factory);
  }

  async read(pluginId: string): Promise<PluginStorageDocument> {
    return decodePluginStorageDocument(await this.change(pluginId, (bytes) => ({ value: bytes }), "readonly"));
  }

  /** Gives the keys that changed. */
  async update(pluginId: string, mutations: readonly PluginStorageMutation[]): Promise<readonly string[]> {
    const changedKeys = await this.change(pluginId, (bytes) => {
      const { document, changedKeys: value } = applyPluginStorageMutations(
        decodePluginStorageDocument(bytes),
        mutations,
      );
      return { value, ...(value.length > 0 && { next: encodePluginStorageDocument(document) }) };
    });
    if (changedKeys.length > 0) this.tell(pluginId);
    return changedKeys;
  }

  /** The ids of all plug-ins that have a document here. */
  async list(): Promise<readonly string[]> {
    const prefix = this.keyOf("");
    const keys = await this.database.run<readonly IDBValidKey[]>("readonly", (store, resolve) => {
      const request = store.getAllKeys();
      request.onsuccess = () => resolve(request.result);
    });
    return keys.map(String).flatMap((key) => (key.startsWith(prefix) ? [key.slice(prefix.length)] : []));
  }

  inspect(pluginId: string): Promise<PluginStorageInspection> {
    return this.change(pluginId, (bytes) => ({ value: inspectPluginStorage(bytes) }), "readonly");
  }

  /** Removes the document, or all but what the person has chosen, unless it changed since it was inspected. */
  async clear(pluginId: string, revision: string, { keepsChoices = false } = {}): Promise<void> {
    await this.change(pluginId, (bytes) => {
      assertReviewed(bytes, revision);
      return { value: undefined, next: keepsChoices ? choicesInPluginStorage(bytes) : null };
    });
    this.tell(pluginId);
  }

  subscribe(pluginId: string, listener: () => void): () => void {
    const listeners = this.listeners.get(pluginId) ?? new Set();
    this.listeners.set(pluginId, listeners);
    // One of its own for each call, so that the same function can listen twice.
    const call = () => listener();
    listeners.add(call);
    return () => listeners.delete(call);
  }

  private tell(pluginId: string): void {
    for (const listener of [...(this.listeners.get(pluginId) ?? [])]) listener();
  }

  private keyOf(pluginId: string): string {
    return `${this.vaultIdentity}\n${pluginId}`;
  }

  /** Reads and writes in one transaction, which holds back every other one. Without `next`, all stays as it is. */
  private async change<T>(
    pluginId: string,
    revise: (bytes: Uint8Array | null) => { readonly value: T; readonly next?: Uint8Array | null },
    mode: IDBTransactionMode = "readwrite",
  ): Promise<T> {
    const key = this.keyOf(pluginId);
    let failure: unknown;
    const result = this.database.run<T>(mode, (store, resolve) => {
      const request = store.get(key);
      request.onsuccess = () => {
        try {
          const { value, next } = revise((request.result as Uint8Array | undefined) ?? null);
          if (next) store.put(next, key);
          else if (next === null) store.delete(key);
          resolve(value);
        } catch (error) {
          failure = error;
          store.transaction.abort();
        }
      };
    });
    return result.catch((error: unknown) => {
      throw failure ?? error;
    });
  }
}
