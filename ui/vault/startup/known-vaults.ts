import type { IStateStore } from "../../platform/state-store";
import { type DeviceStore, SYNC_META_KEY, VAULT_KEY_PREFIXES, writeDeviceKey } from "./device-keys";
import type { PageVault } from "./page-vault";
import { ACTIVE_FOLDER, type KnownVaultRecord, type VaultHandleDatabase } from "./vault-handle-database";

export interface KnownVaultsPorts {
  readonly database: VaultHandleDatabase;
  readonly store: DeviceStore;
  readonly page: PageVault;
  readonly state: Pick<IStateStore, "delete">;
  /** Removes what search keeps on this device for a vault. */
  forgetSearchCache(vaultKey: string): Promise<void>;
  readonly now?: () => number;
  readonly newKey?: () => string;
  readonly locks?: Pick<LockManager, "request">;
}

const MAX_NAME_LENGTH = 100;

/** The vaults that the browser build has opened on this device. The desktop keeps its own in the host. */
export class KnownVaults {
  private readonly now: () => number;

  constructor(private readonly ports: KnownVaultsPorts) {
    this.now = ports.now ?? Date.now;
  }

  /** The vault opened last comes first. */
  async listKnownVaults(): Promise<KnownVaultRecord[]> {
    const vaults = await this.ports.database.listVaults();
    return vaults.sort((a, b) => b.lastOpened - a.lastOpened);
  }

  getKnownVault(key: string): Promise<KnownVaultRecord | null> {
    return this.ports.database.getVault(key);
  }

  /** Remembers a folder, under the key it already has when it was opened before. */
  recordVault(handle: FileSystemDirectoryHandle, displayName?: string): Promise<KnownVaultRecord> {
    return this.exclusively(async () => {
      const known = await this.findFolder(handle);
      const record: KnownVaultRecord = {
        key: known?.key ?? (this.ports.newKey ?? randomKey)(),
        handle,
        displayName: displayName ?? known?.displayName ?? handle.name,
        lastOpened: this.now(),
      };
      await this.ports.database.putVault(record);
      return record;
    });
  }

  /** An empty name gives the vault the name of its folder back. */
  async renameVault(key: string, name: string): Promise<void> {
    const record = await this.ports.database.getVault(key);
    if (!record) return;
    const displayName = name.trim().slice(0, MAX_NAME_LENGTH) || record.handle.name;
    await this.ports.database.putVault({ ...record, displayName });
  }

  /** Makes a vault the one that the next start opens; the caller reloads the window. */
  async activateKnownVault(key: string): Promise<KnownVaultRecord | null> {
    const { database } = this.ports;
    const record = await database.getVault(key);
    if (!record) return null;
    await database.putHandle(ACTIVE_FOLDER, record.handle);
    await database.putVault({ ...record, lastOpened: this.now() });
    this.setActiveVaultKey(record.key);
    return record;
  }

  /** Removes what this device knows of a vault. Its folder stays as it is. */
  async forgetVault(key: string): Promise<void> {
    const { store, page } = this.ports;
    await this.ports.forgetSearchCache(key);
    await this.ports.database.deleteVault(key);
    page.forget(key);
    for (const prefix of VAULT_KEY_PREFIXES) writeDeviceKey(store, prefix + key, null);
    await this.ports.state.delete(key, SYNC_META_KEY);
  }

  getActiveVaultKey(): string | null {
    return this.ports.page.key || null;
  }

  setActiveVaultKey(key: string): void {
    this.ports.page.choose(key);
  }

  clearActiveVaultKey(): void {
    this.ports.page.choose("");
  }

  /** Two folders may share a name, and then must not share a key: sync files its state under it. */
  private async findFolder(handle: FileSystemDirectoryHandle): Promise<KnownVaultRecord | null> {
    for (const record of await this.ports.database.listVaults()) {
      if (await record.handle.isSameEntry(handle).catch(() => false)) return record;
    }
    return null;
  }

  /** Comparing folders takes longer than a transaction lives, so another window has to wait instead. */
  private exclusively<T>(work: () => Promise<T>): Promise<T> {
    const locks = this.ports.locks ?? globalThis.navigator?.locks;
    return locks ? (locks.request("quimbel:known-vaults", work) as Promise<T>) : work();
  }
}

function randomKey(): string {
  if (typeof crypto.randomUUID === "function") return crypto.randomUUID();
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
}
