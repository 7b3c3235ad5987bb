import { DeviceDatabase } from "../../platform/device-database";
import { keyOf, type PluginSnapshotPersistence, type PluginSnapshotRecord } from "./snapshot-entries";

const DATABASE = "quimbel-plugin-host";
const STORE = "snapshots";

/** Keeps the bytes of packages in a database of this device. */
export class PluginSnapshotDatabase implements PluginSnapshotPersistence {
  private readonly database: DeviceDatabase;

  constructor(factory?: IDBFactory) {
    this.database = new DeviceDatabase(DATABASE, STORE, factory);
  }

  async load(): Promise<readonly PluginSnapshotRecord[]> {
    const keys = await this.database.run<IDBValidKey[]>("readonly", (store, resolve) => {
      const request = store.getAllKeys();
      request.onsuccess = () => resolve(request.result);
    });
    // One by one, since many large packages at once would hold up the window.
    const records: PluginSnapshotRecord[] = [];
    for (const key of keys) {
      const record = await this.database.run<PluginSnapshotRecord | undefined>("readonly", (store, resolve) => {
        const request = store.get(key);
        request.onsuccess = () => resolve(request.result);
      });
      if (record) records.push(record);
    }
    return records;
  }

  put(record: PluginSnapshotRecord): Promise<void> {
    return this.database.run(
      "readwrite",
      (store) => void store.put(record, keyOf(record.vaultIdentity, record.digest)),
    );
  }

  delete(vaultIdentity: string, digest: string): Promise<void> {
    return this.database.run("readwrite", (store) => void store.delete(keyOf(vaultIdentity, digest)));
  }
}
