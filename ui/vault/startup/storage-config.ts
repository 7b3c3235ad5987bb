import type { IVaultFs, IVaultWatcher, StorageAvailability } from "../../../shared/fs/types";
import type { SourceWriteRuntime } from "./source-write-runtime";

export type StorageAdapterKind = "fsa" | "opfs" | "desktop" | "saf" | "direct-shared" | "ios-files";

/** Which upkeep the data layer may do in a vault by itself. */
export interface VaultMaintenancePolicy {
  /** Remove what interrupted writes left behind. */
  readonly sweepLeftovers: boolean;
  /** Remove events of calendars that are no longer followed, once they are old. */
  readonly purgeCalendar: boolean;
  /** Bring back the folders that the application manages when they are gone. */
  readonly repairRoots: boolean;
}

/** How gently sync treats a slow storage. */
export interface StorageSyncProfile {
  readonly remoteApplyConcurrency: number;
  readonly preferredCatchUpPageSize: number;
  readonly liveRevisionBatchMs: number;
  readonly liveRevisionBatchMaxMs: number;
}

/** The storage of one opened vault, as the data layer and sync need to know it. */
export interface VaultStorageConfig {
  readonly fs: IVaultFs;
  readonly watcher: IVaultWatcher;
  /** The vault's folder inside the storage; empty when the storage is the vault. */
  readonly vaultRoot: string;
  readonly maintenancePolicy: VaultMaintenancePolicy;
  readonly fileSyncBackgroundReconcile: boolean;
  /** The reference index may trust what it stored: nobody else writes to this storage. */
  readonly trustPersistedReferenceFreshness?: boolean;
  /** Tells this vault from all others on the device; empty when unknown. */
  readonly personalVaultIdentity: string;
  readonly storageAdapter: StorageAdapterKind;
  readonly syncProfile?: StorageSyncProfile;
  /** The vault's single writer, once the vault is open and its storage can grant exclusive writing. */
  readonly sourceWriteRuntime?: SourceWriteRuntime;
}

export interface VaultStorageOpenResult {
  /** False when there is no vault to open yet; the person is then offered ways to choose one. */
  readonly vaultReady: boolean;
  /** The vault exists, but its storage can't be used now. */
  readonly storageUnavailable?: StorageAvailability;
}
