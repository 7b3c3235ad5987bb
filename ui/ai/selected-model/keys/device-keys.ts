import { isPlainObject } from "../../../../shared/json/values";
import type { SecretStore } from "../../../platform/secrets/secret-store";

/** Names the entries of the secret store. */
const KEY_PREFIX = "ai-key:";
const NAMES_ENTRY = "ai-key-names";
/** Keys once stood readable among the strings of the device. */
export const OLD_KEY_PREFIX = "quimbel-ai-key:";
const ENTRY_NAME = /^[a-z0-9][a-z0-9_-]{0,63}$/i;

/** A name that no entry can have: it stands for all keys of the vault. */
const ALL = "*";

export function isKeyName(name: unknown): name is string {
  return typeof name === "string" && ENTRY_NAME.test(name);
}

interface NameRecord {
  /** Changed here while the vault's keys could not be reached, so that this is the newest word. */
  readonly unsent?: boolean;
}

/** What the vault has to hear of, oldest first. A change to null removes the key. */
export interface UnsentChanges {
  readonly clearedAll: boolean;
  readonly keys: ReadonlyMap<string, string | null>;
}

/** The API keys of this device. They are read into memory once; every change is written through. */
export class DeviceKeys {
  private readonly keys = new Map<string, string>();
  private readonly records = new Map<string, NameRecord>();
  private writes: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly secrets: SecretStore,
    private readonly strings: Storage,
    /** What keys there can be, for when the list of those that there are is damaged. */
    private readonly usualNames: readonly string[],
  ) {}

  load(): Promise<void> {
    return this.inOrder(async () => {
      let listFailure: unknown = null;
      const listed = await this.readRecords().catch((error: unknown) => {
        listFailure = error;
        return this.usualNames.map((name): [string, NameRecord] => [name, {}]);
      });
      let canRead = listFailure === null;
      for (const [name, record] of listed) {
        this.records.set(name, record);
        if (name === ALL) continue;
        try {
          const key = await readText(this.secrets, KEY_PREFIX + name);
          canRead = true;
          if (key) this.keys.set(name, key);
        } catch {
          // One key that can't be read doesn't take the others with it.
        }
      }
      // Not the list is damaged then, but all of the store is out of reach.
      if (!canRead) throw listFailure;
      await this.takeOverOldKeys();
    });
  }

  get(name: string): string | null {
    return this.keys.get(name) ?? null;
  }

  names(): readonly string[] {
    return [...this.keys.keys()];
  }

  unsent(): UnsentChanges {
    const changed = [...this.records].filter(([name, { unsent }]) => unsent && name !== ALL).map(([name]) => name);
    return { clearedAll: this.records.has(ALL), keys: new Map(changed.map((name) => [name, this.get(name)])) };
  }

  /** Keeps a key, or with null removes it. `unsent` tells that the vault doesn't know yet. */
  set(name: string, key: string | null, record: NameRecord = {}): Promise<void> {
    return this.inOrder(() => this.write(name, key, record));
  }

  clear(record: NameRecord = {}): Promise<void> {
    return this.inOrder(async () => {
      for (const name of [...this.records.keys()]) await this.write(name, null, {});
      if (record.unsent) await this.write(ALL, null, record);
    });
  }

  private async readRecords(): Promise<readonly (readonly [string, NameRecord])[]> {
    const text = await readText(this.secrets, NAMES_ENTRY);
    if (text === null) return [];
    const stored: unknown = JSON.parse(text);
    if (!isPlainObject(stored)) throw new Error("The list of API keys is damaged.");
    return Object.entries(stored).map(([name, record]) => [name, isPlainObject(record) ? record : {}]);
  }

  private async write(name: string, key: string | null, record: NameRecord): Promise<void> {
    // A name without a key does no harm; a key without a name would never be found again.
    if (key === null && !record.unsent) this.records.delete(name);
    else this.records.set(name, record);
    if (key !== null) await this.writeNames();
    if (key !== null) await writeText(this.secrets, KEY_PREFIX + name, key);
    else if (name !== ALL) await this.secrets.delete(KEY_PREFIX + name);
    if (key === null) await this.writeNames();
    if (key === null) this.keys.delete(name);
    else this.keys.set(name, key);
  }

  private async writeNames(): Promise<void> {
    await writeText(this.secrets, NAMES_ENTRY, JSON.stringify(Object.fromEntries(this.records)));
  }

  private async takeOverOldKeys(): Promise<void> {
    const entries = Array.from({ length: this.strings.length }, (_, index) => this.strings.key(index) ?? "");
    for (const entry of entries) {
      const name = entry.slice(OLD_KEY_PREFIX.length);
      const key = entry.startsWith(OLD_KEY_PREFIX) && isKeyName(name) ? this.strings.getItem(entry)?.trim() : null;
      if (!key) continue;
      await this.write(name, key, {});
      this.strings.removeItem(entry);
    }
  }

  private inOrder<T>(work: () => Promise<T>): Promise<T> {
    const result = this.writes.then(work);
    this.writes = result.catch(() => {});
    return result;
  }
}

async function readText(secrets: SecretStore, entry: string): Promise<string | null> {
  const bytes = await secrets.get(entry);
  if (!bytes) return null;
  const text = new TextDecoder().decode(bytes);
  bytes.fill(0);
  return text;
}

async function writeText(secrets: SecretStore, entry: string, text: string): Promise<void> {
  const bytes = new TextEncoder().encode(text);
  try {
    await secrets.put(entry, bytes);
  } finally {
    bytes.fill(0);
  }
}
