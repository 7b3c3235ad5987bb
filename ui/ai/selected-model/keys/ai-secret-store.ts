import type { PlainObject } from "../../../../shared/json/values";
import type { SecretStore } from "../../../platform/secrets/secret-store";
import { DeviceKeys, isKeyName } from "./device-keys";
import { entryCiphertext, normalizeSecretBundle, secretEntry } from "./secret-bundle";

/** The keys that go with the vault, encrypted with its key. */
export interface AiSecretPort {
  /** Whether keys of this device may move into the bundle now. */
  canMigrateLocal(): boolean;
  /**
   * Hands over the bundle as it is stored, nothing when there is none, and keeps what comes back, unless that is null.
   * Asks again when another program writes the file meanwhile.
   */
  reviseBundle(revise: (stored: unknown) => Promise<PlainObject | null>): Promise<unknown>;
  /** Tells when the bundle's file changes. */
  subscribe(listener: () => void): () => void;
  encrypt(name: string, key: string): Promise<string>;
  decrypt(name: string, ciphertext: string): Promise<string>;
}

/** Whether keys follow the vault, as this device wants it. */
export interface KeySyncPreference {
  get(): boolean;
  set(on: boolean): void;
}

export type AiSecretStatus = "device-local" | "disabled" | "loaded" | "migrated" | "stale";
export interface AiKeyStorage {
  readonly storage: "device-local" | "synced-encrypted";
}

export interface AiSecretStorePorts {
  readonly secrets: SecretStore;
  /** The device's strings, where older keys may stand. */
  readonly strings: Storage;
  readonly keySync: KeySyncPreference;
  /** Of all providers and translators that take a key. */
  readonly usualNames: readonly string[];
}

/** What became of the keys that this device has for itself. */
interface DeviceKeysTaken {
  /** Into the vault's bundle. */
  readonly moved: readonly string[];
  /** The vault has the last word on them. */
  readonly settled: readonly string[];
  /** Whether the bundle is another one now. */
  readonly changed: boolean;
}

/**
 * The user's API keys: on this device alone, or encrypted in the vault and so on all devices. They are held in memory,
 * so that whoever asks for one has it at once.
 */
export class AiSecretStore {
  private readonly device: DeviceKeys;
  private readonly keySync: KeySyncPreference;
  private port: AiSecretPort | null = null;
  /** The keys of the vault, decrypted. */
  private synced = new Map<string, string>();
  private loaded = false;
  private generation = 0;
  private pendingLoad: Promise<unknown> = Promise.resolve();
  private queue: Promise<unknown> = Promise.resolve();
  private stopFollowing = () => {};
  private readonly listeners = new Set<() => void>();

  constructor({ secrets, strings, keySync, usualNames }: AiSecretStorePorts) {
    this.device = new DeviceKeys(secrets, strings, usualNames);
    this.keySync = keySync;
  }

  /** Reads this device's keys into memory. Until then there are none. */
  async start(): Promise<void> {
    const reading = this.device.load();
    this.pendingLoad = reading;
    await reading;
    this.tell();
  }

  read(name: string): string | null {
    // While the vault is offline, keys of this device haven't moved into it yet, and serve all the same.
    return (this.isSynced() ? this.synced.get(name) : null) ?? this.device.get(name);
  }

  /** Told whenever keys or their place change. */
  onChange(listener: () => void): () => void {
    const entry = () => listener();
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  /** Connects the store to a vault, or with null leaves the keys to this device. Load it afterwards. */
  bind(port: AiSecretPort | null): void {
    // Nothing here opens the vault's keys once it is disconnected.
    if (port === null && this.isSynced()) this.takeBack(this.synced);
    this.port = port;
  }

  /** Whether there is a vault that the keys can go with. */
  get isBound(): boolean {
    return this.port !== null;
  }

  /** Where a key would be kept now. */
  get storage(): AiKeyStorage["storage"] {
    return this.isSynced() ? "synced-encrypted" : "device-local";
  }

  isKeySyncOn(): boolean {
    return this.keySync.get();
  }

  /** Without sync, this device keeps the keys that it had from the vault. */
  async setKeySync(on: boolean): Promise<void> {
    await this.pendingLoad.catch(() => {});
    if (!on && this.isSynced()) {
      this.takeBack(this.synced);
      await this.pendingLoad;
    }
    this.keySync.set(on);
    await this.load();
  }

  async load(options: { readonly migrateLocal?: boolean } = {}): Promise<{ readonly status: AiSecretStatus }> {
    const { port } = this;
    const migrate = options.migrateLocal ?? port?.canMigrateLocal() ?? true;
    const generation = ++this.generation;
    this.loaded = false;
    this.synced = new Map();
    this.stopFollowing();
    this.stopFollowing = () => {};
    if (!port || !this.keySync.get()) {
      await this.pendingLoad.catch(() => {});
      this.tell();
      return { status: port ? "disabled" : "device-local" };
    }
    const work = { port, generation };
    this.stopFollowing = port.subscribe(() => {
      this.inQueue(() => this.loadFrom({ ...work, migrate: port.canMigrateLocal() })).catch(() => {});
    });
    // This device's keys come first: what isn't read yet can't move.
    const own = this.pendingLoad.catch(() => {});
    const loading = this.inQueue(() => own.then(() => this.loadFrom({ ...work, migrate })));
    this.pendingLoad = loading;
    return { status: await loading };
  }

  /** Keeps a key for a provider; an empty one removes it. */
  async set(name: string, key: string): Promise<AiKeyStorage> {
    if (!isKeyName(name)) throw new TypeError("This is no name for an API key.");
    const trimmed = key.trim() || null;
    await this.pendingLoad.catch(() => {});
    if (!this.isSynced()) {
      await this.device.set(name, trimmed, trimmed === null ? this.removal : { unsent: this.port !== null });
      this.tell();
      return { storage: "device-local" };
    }
    await this.changeBundle(
      async (bundle, port) => {
        if (trimmed === null) delete bundle[name];
        else bundle[name] = secretEntry(await port.encrypt(name, trimmed));
      },
      async () => {
        if (trimmed === null) this.synced.delete(name);
        else this.synced.set(name, trimmed);
        await this.device.set(name, null);
      },
    );
    return { storage: "synced-encrypted" };
  }

  async clear(): Promise<AiKeyStorage> {
    await this.pendingLoad.catch(() => {});
    if (!this.isSynced()) {
      await this.device.clear(this.removal);
      this.tell();
      return { storage: "device-local" };
    }
    await this.changeBundle(
      async (bundle) => {
        for (const name of Object.keys(bundle)) if (name !== "__version") delete bundle[name];
      },
      async () => {
        this.synced.clear();
        await this.device.clear();
      },
    );
    return { storage: "synced-encrypted" };
  }

  /** Removed where keys don't follow the vault, a key is gone from this device alone: the others may still need it. */
  private get removal(): { readonly unsent: boolean } {
    return { unsent: this.port !== null && this.keySync.get() };
  }

  private takeBack(keys: ReadonlyMap<string, string>): void {
    this.pendingLoad = this.inQueue(async () => {
      for (const [name, key] of keys) await this.device.set(name, key);
      this.tell();
    });
    this.pendingLoad.catch((error: unknown) => console.warn("[ai] the API keys of the vault could not be kept", error));
  }

  private isSynced(): boolean {
    return this.port !== null && this.keySync.get() && this.loaded;
  }

  /** Changes the stored bundle, then what this device holds, unless it belongs to another vault by then. */
  private changeBundle(
    change: (bundle: PlainObject, port: AiSecretPort) => Promise<void>,
    follow: () => Promise<void>,
  ): Promise<void> {
    const { port } = this;
    return this.inQueue(async () => {
      if (!port) return;
      await port.reviseBundle(async (stored) => {
        const bundle = normalizeSecretBundle(stored);
        await change(bundle, port);
        return bundle;
      });
      if (this.port !== port || !this.keySync.get()) return;
      await follow();
      this.tell();
    });
  }

  private async loadFrom(load: {
    readonly port: AiSecretPort;
    readonly generation: number;
    readonly migrate: boolean;
  }): Promise<AiSecretStatus> {
    const { port, generation, migrate } = load;
    const isStale = () => generation !== this.generation || port !== this.port;
    let keys = new Map<string, string>();
    let taken: DeviceKeysTaken = { moved: [], settled: [], changed: false };
    await port.reviseBundle(async (stored) => {
      const bundle = normalizeSecretBundle(stored);
      keys = await decryptBundle(bundle, port);
      if (migrate) taken = await this.takeDeviceKeys(bundle, keys, port);
      return taken.changed && !isStale() ? bundle : null;
    });
    if (isStale()) return "stale";
    const { moved, settled } = taken;
    for (const name of [...moved, ...settled]) await this.device.set(name, null);
    this.synced = keys;
    this.loaded = true;
    this.tell();
    return moved.length > 0 ? "migrated" : "loaded";
  }

  /** Puts what this device has and the vault lacks into the bundle, and among its keys. */
  private async takeDeviceKeys(
    bundle: PlainObject,
    keys: Map<string, string>,
    port: AiSecretPort,
  ): Promise<DeviceKeysTaken> {
    const moved: string[] = [];
    const settled: string[] = [];
    let changed = false;
    const { clearedAll, keys: unsent } = this.device.unsent();
    if (clearedAll) {
      settled.push("*");
      for (const name of Object.keys(bundle)) {
        if (name === "__version") continue;
        delete bundle[name];
        keys.delete(name);
        changed = true;
      }
    }
    for (const name of new Set([...unsent.keys(), ...this.device.names()])) {
      const key = this.device.get(name);
      // What was entered while the vault's keys were out of reach is newer than they are.
      const wins = unsent.has(name) || entryCiphertext(bundle[name]) === null;
      if (key !== null && wins) {
        bundle[name] = secretEntry(await port.encrypt(name, key));
        keys.set(name, key);
        moved.push(name);
      } else if (unsent.has(name)) {
        delete bundle[name];
        keys.delete(name);
        changed = true;
        settled.push(name);
      } else if (keys.has(name)) settled.push(name);
    }
    return { moved, settled, changed: changed || moved.length > 0 };
  }

  private inQueue<T>(work: () => Promise<T>): Promise<T> {
    const result = this.queue.then(work);
    this.queue = result.catch(() => {});
    return result;
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

/** An entry that doesn't open is left out: its key may still stand on this device. */
async function decryptBundle(bundle: PlainObject, port: AiSecretPort): Promise<Map<string, string>> {
  const keys = new Map<string, string>();
  for (const [name, entry] of Object.entries(bundle)) {
    const ciphertext = entryCiphertext(entry);
    const key = ciphertext === null ? null : await port.decrypt(name, ciphertext).catch(() => null);
    if (key) keys.set(name, key);
  }
  return keys;
}
