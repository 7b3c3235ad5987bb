import { DeviceDatabase } from "./device-database";

/** What this device remembers of a vault, outside of it: JSON values by name. */
export interface IStateStore {
  /** Undefined when there is none. */
  get(vaultId: string, key: string): Promise<unknown>;
  /** Saved once it resolves. */
  put(vaultId: string, key: string, value: unknown): Promise<void>;
  delete(vaultId: string, key: string): Promise<void>;
  /** Gives what is there. Otherwise `value` is from now on, and every window finds the same. */
  keep(vaultId: string, key: string, value: unknown): Promise<unknown>;
}

/** One database for all vaults. All windows share it. */
export class DeviceStateStore implements IStateStore {
  private readonly database: DeviceDatabase;

  constructor(factory?: IDBFactory) {
    this.database = new DeviceDatabase("quimbel-device-state", "values", factory);
  }

  get(vaultId: string, key: string): Promise<unknown> {
    return this.database.run("readonly", (store, resolve) => {
      const request = store.get([vaultId, key]);
      request.onsuccess = () => resolve(request.result);
    });
  }

  put(vaultId: string, key: string, value: unknown): Promise<void> {
    return this.database.run<void>("readwrite", (store) => void store.put(value, [vaultId, key]));
  }

  delete(vaultId: string, key: string): Promise<void> {
    return this.database.run<void>("readwrite", (store) => void store.delete([vaultId, key]));
  }

  async keep(vaultId: string, key: string, value: unknown): Promise<unknown> {
    const known = await this.get(vaultId, key);
    if (known !== undefined) return known;
    return this.database.run("readwrite", (store, resolve) => {
      const request = store.get([vaultId, key]);
      request.onsuccess = () => {
        if (request.result === undefined) store.put(value, [vaultId, key]);
        resolve(request.result ?? value);
      };
    });
  }
}
