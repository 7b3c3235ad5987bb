import { DeviceDatabase } from "../../platform/device-database";

/** What this device keeps of its vaults: JSON values by name. */
export interface AndroidDeviceStore {
  /** Undefined when there is none. */
  get(key: string): Promise<unknown>;
  /** The values of all names that begin so. */
  getAll(prefix: string): Promise<readonly unknown[]>;
  /** Stores all of them or none; an undefined value removes what is there. */
  put(values: Readonly<Record<string, unknown>>): Promise<void>;
}

export function openAndroidDeviceStore(factory?: IDBFactory): AndroidDeviceStore {
  const database = new DeviceDatabase("quimbel-android-vaults", "values", factory);
  return {
    get: (key) =>
      database.run("readonly", (store, resolve) => {
        const request = store.get(key);
        request.onsuccess = () => resolve(request.result);
      }),
    getAll: (prefix) =>
      database.run("readonly", (store, resolve) => {
        const request = store.getAll(IDBKeyRange.bound(prefix, `${prefix}\uffff`));
        request.onsuccess = () => resolve(request.result);
      }),
    put: (values) =>
      database.run<void>("readwrite", (store) => {
        for (const [key, value] of Object.entries(values)) {
          if (value === undefined) store.delete(key);
          else store.put(value, key);
        }
      }),
  };
}
