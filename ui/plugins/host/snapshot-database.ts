import { DeviceDatabase } from "../../platform/device-database";
import { keyOf, type PluginSnapshotPersistence, type PluginSnapshotRecord } from "./snapshot-entries";

const DATABASE = "quimbel-plugin-host";
const STORE = "snapshots";
/** Ends the key under which a package's bytes stand, beside what is noted of it. */
const BYTES = "\0bytes";

type Contents = Pick<PluginSnapshotRecord, "files" | "archiveBytes">;

/** A record without its bytes. They are stored one after another, the archive's last. */
interface StoredRecord extends Omit<PluginSnapshotRecord, keyof Contents> {
  readonly files: readonly { readonly path: string; readonly size: number }[];
  readonly hasArchive: boolean;
}

/**
 * Keeps the bytes of packages in a database of this device. They may be large and never change, while who pins them and
 * when they were used last is noted at every start.
 */
export class PluginSnapshotDatabase implements PluginSnapshotPersistence {
  private readonly database: DeviceDatabase;
  /** What the disk holds already, by key. */
  private readonly written = new Map<string, Contents>();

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
    for (const key of keys.map(String).filter((name) => !name.endsWith(BYTES))) {
      // One that is damaged costs no other.
      const record = await this.read(key).catch(() => null);
      if (record) records.push(record);
    }
    return records;
  }

  private async read(key: string): Promise<PluginSnapshotRecord | null> {
    const stored = await this.get<StoredRecord>(key);
    const blob = await this.get<Blob>(key + BYTES);
    if (!stored || !blob) return null;
    const contents = cutApart(stored, await readInParts(blob));
    this.written.set(key, contents);
    const { hasArchive: _hasArchive, ...rest } = stored;
    return { ...rest, ...contents };
  }

  private get<T>(key: string): Promise<T | undefined> {
    return this.database.run("readonly", (store, resolve) => {
      const request = store.get(key);
      request.onsuccess = () => resolve(request.result);
    });
  }

  async put({ files, archiveBytes, ...rest }: PluginSnapshotRecord): Promise<void> {
    const key = keyOf(rest.vaultIdentity, rest.digest);
    const sizes = files.map(({ path, bytes }) => ({ path, size: bytes.length }));
    const stored: StoredRecord = { ...rest, files: sizes, hasArchive: archiveBytes !== null };
    const known = this.written.get(key);
    const isWritten = known?.files === files && known.archiveBytes === archiveBytes;
    await this.database.run("readwrite", (store) => {
      store.put(stored, key);
      if (isWritten) return;
      const parts = [...files.map(({ bytes }) => bytes), archiveBytes ?? new Uint8Array()];
      store.put(new Blob(parts as Uint8Array<ArrayBuffer>[]), key + BYTES);
    });
    this.written.set(key, { files, archiveBytes });
  }

  delete(vaultIdentity: string, digest: string): Promise<void> {
    const key = keyOf(vaultIdentity, digest);
    this.written.delete(key);
    return this.database.run("readwrite", (store) => {
      store.delete(key);
      store.delete(key + BYTES);
    });
  }
}

const PART_BYTES = 2 ** 20;

/** A browser reads a blob in a single task, however large it is, and the window waits for that. */
async function readInParts(blob: Blob): Promise<ArrayBuffer> {
  const bytes = new Uint8Array(blob.size);
  for (let at = 0; at < blob.size; at += PART_BYTES) {
    bytes.set(new Uint8Array(await blob.slice(at, at + PART_BYTES).arrayBuffer()), at);
  }
  return bytes.buffer;
}

function cutApart({ files, hasArchive }: StoredRecord, bytes: ArrayBuffer): Contents {
  let at = 0;
  const cut = files.map(({ path, size }) => {
    at += size;
    return { path, bytes: new Uint8Array(bytes, at - size, size) };
  });
  return { files: cut, archiveBytes: hasArchive ? new Uint8Array(bytes, at) : null };
}
