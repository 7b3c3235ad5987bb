import { fromBase64, toBase64 } from "../../../../shared/base64";
import type { SecretStore } from "../../../platform/secrets/secret-store";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { PluginSecretStorageState } from "../../../records/plugin-api/method-values";
import { isCanonicalPluginId, isSettingKey } from "../../../records/plugin-api/text-rules";
import {
  type PluginSecretBundle,
  type PluginSecretRecord,
  PluginSecretsError,
  pluginSecretKey,
} from "../../../records/plugin-services/secret-bundle";

/** The sealed secrets of one vault, as they go with it to all devices. */
export interface PluginSecretBundleStore {
  read(): Promise<PluginSecretBundle>;
  /** With null, the record goes. */
  update(name: string, record: PluginSecretRecord | null): Promise<void>;
  subscribe(listener: () => void): () => void;
}

/** Seals with the key of the synced vault. What was sealed opens only with the same context. */
export interface VaultSealing {
  encrypt(context: Uint8Array, plaintext: Uint8Array): Promise<Uint8Array>;
  decrypt(context: Uint8Array, sealed: Uint8Array): Promise<Uint8Array>;
}

/** What somebody decided on this device about one vault. */
export interface SecretSyncChoice {
  readonly syncEnabled: boolean;
  /** What was set while secrets stayed here. It is newer than what the vault has. */
  readonly setHere: readonly string[];
  /** All that this device may hold, also of plug-ins that are gone. */
  readonly known: readonly string[];
}

/** Where a secret belongs. */
export interface SecretOwner {
  readonly pluginId: string;
  readonly key: string;
}

export interface PluginSecretPorts {
  readonly vaultIdentity: string;
  readonly deviceSecrets: SecretStore;
  readonly bundle: PluginSecretBundleStore;
  /** Null without the vault's key, or without a vault to sync with. */
  readonly sealing: VaultSealing | null;
  readonly choice: SecretSyncChoice;
  saveChoice(choice: SecretSyncChoice): Promise<void>;
}

/** Whether a secret is set. Nothing tells its value. */
export interface SecretPresence {
  readonly present: boolean;
  /** The vault has a record that doesn't open here. */
  readonly corrupt: boolean;
  readonly storage: "synced-encrypted" | "device-local" | null;
}

const PURPOSE = "credential";
export const UNAVAILABLE: PluginSecretStorageState = Object.freeze({
  ...{ mode: "unavailable", available: false, online: false, migrationPending: false, syncEnabled: false },
});

/**
 * The secrets of all plug-ins in one vault: sealed in the vault, and so on all devices, or on this device alone. The
 * bytes of a secret are lent to the host and overwritten afterwards.
 */
export class PluginSecretService {
  private readonly listeners = new Set<() => void>();
  private readonly declared = new Map<string, readonly string[]>();
  private readonly stopFollowing: () => void;
  private choice: SecretSyncChoice;
  private isOnline = false;
  /** Whether everything that other devices had sent has arrived. Until then this one may hold an older secret. */
  private isCaughtUp = false;
  private isDisposed = false;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(private readonly ports: PluginSecretPorts) {
    this.choice = ports.choice;
    this.stopFollowing = ports.bundle.subscribe(() => this.tell());
  }

  /** The vault's sealing while secrets go with the vault. */
  private get synced(): VaultSealing | null {
    return this.choice.syncEnabled ? this.ports.sealing : null;
  }

  getStorageState(): PluginSecretStorageState {
    if (this.isDisposed) return UNAVAILABLE;
    const isSynced = this.synced !== null;
    return Object.freeze({
      mode: isSynced ? "synced-encrypted" : "device-local",
      available: true,
      online: isSynced && this.isOnline,
      migrationPending: isSynced && !this.isCaughtUp,
      syncEnabled: this.choice.syncEnabled,
    });
  }

  /** Names the secrets of a plug-in, so that those of this device can move into the vault. */
  declare(pluginId: string, keys: readonly string[]): void {
    this.declared.set(pluginId, keys);
    const names = keys.map((key) => this.placeOf(pluginId, key).name);
    this.inTurn(() => this.remember(names)).catch(reportMigration);
    if (this.synced && this.isCaughtUp) this.migrateLocalSecrets().catch(reportMigration);
  }

  subscribe(listener: () => void): () => void {
    // One of its own for each call, so that the same function can listen twice.
    const call = () => listener();
    this.listeners.add(call);
    return () => this.listeners.delete(call);
  }

  async inspect(pluginId: string, key: string): Promise<SecretPresence> {
    const place = this.placeOf(pluginId, key);
    const sealed = this.synced && (await this.recordOf(place));
    if (sealed) {
      const opened = await this.open(place, sealed);
      if (opened) {
        opened.fill(0);
        return Object.freeze({ present: true, corrupt: false, storage: "synced-encrypted" });
      }
    }
    const own = await this.ports.deviceSecrets.get(place.deviceKey);
    own?.fill(0);
    return Object.freeze({ present: own !== null, corrupt: Boolean(sealed), storage: own && "device-local" });
  }

  /** All that are set, on this device or in the vault, also of plug-ins that are gone. */
  async list(): Promise<readonly SecretOwner[]> {
    await this.queue;
    const records = await this.ports.bundle.read();
    const here = await Promise.all(
      this.choice.known.map(async (name) => {
        const [pluginId = "", key = ""] = name.split(":");
        const own = records.has(name)
          ? null
          : await this.ports.deviceSecrets.get(this.placeOf(pluginId, key).deviceKey);
        own?.fill(0);
        return own ? [{ pluginId, key }] : [];
      }),
    );
    return [...[...records.values()].map(({ pluginId, key }) => ({ pluginId, key })), ...here.flat()];
  }

  /** Lends the bytes of a secret for as long as the work takes. Null, without any work, when it isn't set. */
  async withSecret<T>(pluginId: string, key: string, work: (secret: Uint8Array) => Promise<T>): Promise<T | null> {
    const place = this.placeOf(pluginId, key);
    const sealed = this.synced && (await this.recordOf(place));
    const secret =
      (sealed && (await this.open(place, sealed))) || (await this.ports.deviceSecrets.get(place.deviceKey));
    return secret && forgetting(secret, () => work(secret));
  }

  /** Stores a copy of the value. */
  put(pluginId: string, key: string, value: Uint8Array): Promise<void> {
    const place = this.placeOf(pluginId, key);
    const secret = checkedCopy(value);
    return this.change(() =>
      forgetting(secret, async () => {
        const { deviceSecrets } = this.ports;
        if (this.synced) {
          await this.moveIntoVault(place, secret, this.synced);
          return;
        }
        if (!this.choice.syncEnabled) await this.markSetHere([...this.choice.setHere, place.name]);
        await this.remember([place.name]);
        await deviceSecrets.put(place.deviceKey, secret);
      }),
    );
  }

  /** Removes a value from this device and from the vault. */
  remove(pluginId: string, key: string): Promise<void> {
    const { name, deviceKey } = this.placeOf(pluginId, key);
    return this.change(async () => {
      await this.ports.deviceSecrets.delete(deviceKey);
      await this.ports.bundle.update(name, null);
      await this.markSetHere(this.choice.setHere.filter((each) => each !== name));
      const known = this.choice.known.filter((each) => each !== name);
      if (known.length < this.choice.known.length) await this.saveChoice({ ...this.choice, known });
    });
  }

  /**
   * Moves the secrets of this device into the vault. What the vault has is kept, unless somebody set another value
   * here while secrets stayed on this device.
   */
  migrateLocalSecrets(): Promise<void> {
    return this.change(async () => {
      if (!this.synced || !this.isCaughtUp) return;
      for (const place of this.declaredPlaces()) await this.migrate(place, this.synced);
    });
  }

  private async migrate(place: SecretPlace, sealing: VaultSealing): Promise<void> {
    const { deviceSecrets } = this.ports;
    const own = await deviceSecrets.get(place.deviceKey);
    if (!own) return;
    await forgetting(own, async () => {
      const sealed = this.choice.setHere.includes(place.name) ? null : await this.recordOf(place);
      if (!sealed) return this.moveIntoVault(place, own, sealing);
      const opened = await this.open(place, sealed);
      // A record that doesn't open here stays, and so does what works.
      if (!opened) return;
      opened.fill(0);
      await deviceSecrets.delete(place.deviceKey);
    });
  }

  private async moveIntoVault(place: SecretPlace, secret: Uint8Array, sealing: VaultSealing): Promise<void> {
    const { pluginId, key, name } = place;
    const sealed = await sealing.encrypt(contextOf(place), secret);
    const record = { version: 1, pluginId, key, purpose: PURPOSE, ciphertext: toBase64(sealed) } as const;
    await this.ports.bundle.update(name, record);
    await this.ports.deviceSecrets.delete(place.deviceKey);
    await this.markSetHere(this.choice.setHere.filter((each) => each !== name));
  }

  /** Leaves the vault's secrets to other devices, and keeps copies here; or has those of this device move there. */
  setSyncEnabled(syncEnabled: boolean): Promise<void> {
    return this.change(async () => {
      if (!syncEnabled && this.synced) {
        for (const place of this.declaredPlaces()) {
          const sealed = await this.recordOf(place);
          const opened = sealed && (await this.open(place, sealed));
          if (opened) await forgetting(opened, () => this.ports.deviceSecrets.put(place.deviceKey, opened));
        }
      }
      await this.saveChoice({ ...this.choice, syncEnabled });
      if (this.isCaughtUp) this.migrateLocalSecrets().catch(reportMigration);
    });
  }

  /** Follows the vault's sync. Once it is online, this device has caught up with the others. */
  setOnline(isOnline: boolean): void {
    if (this.isOnline === isOnline) return;
    this.isOnline = isOnline;
    this.isCaughtUp ||= isOnline;
    if (isOnline) this.migrateLocalSecrets().catch(reportMigration);
    this.tell();
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.stopFollowing();
    this.tell();
    this.listeners.clear();
  }

  private placeOf(pluginId: string, key: string): SecretPlace {
    if (!isCanonicalPluginId(pluginId) || !isSettingKey(key)) {
      throw new PluginSecretsError("plugin-secrets.invalid-key", "This is no secret of a plugin.");
    }
    const name = pluginSecretKey(pluginId, key);
    return { pluginId, key, name, deviceKey: `plugin-secret:${this.ports.vaultIdentity}:${name}` };
  }

  private declaredPlaces(): readonly SecretPlace[] {
    return [...this.declared].flatMap(([pluginId, keys]) => keys.map((key) => this.placeOf(pluginId, key)));
  }

  private async recordOf({ name }: SecretPlace): Promise<PluginSecretRecord | null> {
    return (await this.ports.bundle.read()).get(name) ?? null;
  }

  /** Null when the record was sealed with another key, or for another secret. */
  private async open(place: SecretPlace, { ciphertext }: PluginSecretRecord): Promise<Uint8Array | null> {
    try {
      return (await this.ports.sealing?.decrypt(contextOf(place), fromBase64(ciphertext))) ?? null;
    } catch {
      return null;
    }
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    const result = this.queue.then(work);
    this.queue = result.catch(() => undefined);
    return result;
  }

  /** Runs changes one after another, and tells of each. */
  private change(work: () => Promise<void>): Promise<void> {
    return this.inTurn(work).finally(() => this.tell());
  }

  private async remember(names: readonly string[]): Promise<void> {
    const known = [...new Set([...this.choice.known, ...names])];
    if (known.length > this.choice.known.length) await this.saveChoice({ ...this.choice, known });
  }

  private async markSetHere(names: readonly string[]): Promise<void> {
    const setHere = [...new Set(names)];
    if (setHere.length !== this.choice.setHere.length) await this.saveChoice({ ...this.choice, setHere });
  }

  private async saveChoice(choice: SecretSyncChoice): Promise<void> {
    await this.ports.saveChoice(choice);
    this.choice = choice;
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

interface SecretPlace {
  readonly pluginId: string;
  readonly key: string;
  /** Of the record in the vault. */
  readonly name: string;
  readonly deviceKey: string;
}

function contextOf({ name }: SecretPlace): Uint8Array {
  return new TextEncoder().encode(`quimbel:plugin-secret:${PURPOSE}:${name}`);
}

function checkedCopy(value: Uint8Array): Uint8Array {
  if (value.byteLength <= PLUGIN_LIMITS.secretPlaintextBytes) return value.slice();
  const message = "The secret is larger than the 16 KiB UTF-8 limit.";
  throw new PluginSecretsError("plugin-secrets.plaintext-limit", message);
}

/** Overwrites the bytes once the work has ended, however it did. */
async function forgetting<T>(secret: Uint8Array, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } finally {
    secret.fill(0);
  }
}

function reportMigration(error: unknown): void {
  console.warn("[plugins] secrets of this device could not move into the vault:", error);
}
