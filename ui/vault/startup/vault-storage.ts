import type { IVaultFs, IVaultWatcher, StorageAvailability } from "../../../shared/fs/types";
import { scheduleLeftoverSweep } from "../fs/leftover-sweep";
import type { AppLifecycleRegistry } from "./app-lifecycle";
import { armDeferredScan, followAppLifecycle } from "./data-layer-lifecycle";
import { acquireDiscoveryLock } from "./discovery-lock";
import type { ManagedDataLayer, PlatformKind, StorageKindPorts, StorageOpening } from "./ports";
import type { SourceWriteRuntime } from "./source-write-runtime";
import { createStorageAvailabilityGate, type StorageAvailabilityGate } from "./storage-availability-gate";
import type { VaultStorageConfig, VaultStorageOpenResult } from "./storage-config";
import {
  createStorageRepairCoordinator,
  type StorageRepairCoordinator,
  type StorageRepairPorts,
} from "./storage-repair-coordinator";
import { createStorageSwitchGuard, type StorageSwitchGuard } from "./storage-switch-guard";
import { type StorageTableEntry, VAULT_STORAGE_TABLE } from "./storage-table";
import { VAULT_STORAGE_RECOVERED } from "./vault-folder";

export interface VaultStoragePorts<Data extends ManagedDataLayer> extends StorageKindPorts {
  readonly platform: PlatformKind;
  readonly window: EventTarget;
  readonly lifecycle: Pick<AppLifecycleRegistry, "register">;
  /** Builds the data layer of a vault and brings it up. */
  createDataLayer(config: VaultStorageConfig, services: DataLayerServices): Promise<Data>;
  /** Becomes the vault's single writer; null for a storage that can't grant that. */
  createSourceWriteRuntime?(fs: IVaultFs, sourceId: string): Promise<SourceWriteRuntime | null>;
  /** How the local records are repaired after the storage was out of reach. */
  repairPorts?(data: Data, fs: IVaultFs): StorageRepairPorts;
  onAvailability?(availability: StorageAvailability): void;
  /** Ends what works on the vault by itself, while it still can. */
  beforeClose?(): Promise<void>;
}

/** What the open storage lends its data layer. */
export interface DataLayerServices {
  /** Held while the vault is searched for outside changes, so that two windows never do it at once. */
  acquireDiscoveryLease(): Promise<() => void>;
}

/** Everything built over the storage of the open vault. */
export interface VaultStorageComposition<Data extends ManagedDataLayer> {
  /** The storage as the rest of the application uses it. */
  readonly config: VaultStorageConfig;
  readonly data: Data;
  readonly watcher: IVaultWatcher;
  readonly dataGate: StorageSwitchGuard<Data>;
  readonly fsGate: StorageSwitchGuard<IVaultFs>;
  readonly repair: StorageRepairCoordinator | null;
}

/** The data layer must be able to rest and end while it is closed to everybody else. */
const LIFECYCLE_CALLS: ReadonlySet<keyof ManagedDataLayer> = new Set([
  "suspendForAppBackground",
  "resumeFromAppBackground",
  "shutdown",
]);

interface StorageRecovery {
  readonly fs: IVaultFs;
  readonly gate: StorageAvailabilityGate;
  dispose(): void;
}

/** Finds the storage of the vault on this build and opens the vault over it. One for each window. */
export class VaultStorage<Data extends ManagedDataLayer> {
  private composition: VaultStorageComposition<Data> | null = null;
  private opening: Promise<VaultStorageOpenResult> | null = null;
  private recovery: StorageRecovery | null = null;
  private leaveLifecycle: (() => void) | null = null;
  /** Calls off what was put off until later. */
  private postponed: (() => void)[] = [];

  constructor(
    private readonly ports: VaultStoragePorts<Data>,
    private readonly table: readonly StorageTableEntry[] = VAULT_STORAGE_TABLE,
  ) {}

  /** Opens the vault of the last time without asking anything. Once it is open, answers at once. */
  openVaultStorage(): Promise<VaultStorageOpenResult> {
    return this.once(async () => {
      if (this.composition) return { vaultReady: true };
      this.ports.reportStage("storage");
      const kind = await this.loadKind();
      return this.accept(await kind.open(this.ports));
    });
  }

  /** As `openVaultStorage`, but asks for a folder when there is none. */
  async connectVaultStorage(): Promise<VaultStorageOpenResult> {
    // What start-up finds may save the question; when it fails, this attempt is the next one.
    await this.opening?.catch(() => {});
    return this.once(async () => {
      const kind = await this.loadKind();
      return this.accept(await kind.connect(this.ports));
    });
  }

  /** The storage of the open vault, or null before there is one. */
  getVaultAdapters(): VaultStorageConfig | null {
    return this.composition?.config ?? null;
  }

  getComposition(): VaultStorageComposition<Data> | null {
    return this.composition;
  }

  /** Builds the data layer over a storage and puts it in place of the one before. */
  async composeVaultStorage(config: VaultStorageConfig): Promise<VaultStorageOpenResult> {
    await this.closeVaultStorage();
    const { ports } = this;
    const fsGate = createStorageSwitchGuard(config.fs);
    const sourceId = config.personalVaultIdentity || config.storageAdapter;
    const runtime = (await ports.createSourceWriteRuntime?.(fsGate.value, sourceId)) ?? undefined;
    const guarded: VaultStorageConfig = {
      ...config,
      fs: fsGate.value,
      ...(runtime && { sourceWriteRuntime: runtime }),
    };
    let data: Data;
    try {
      data = await ports.createDataLayer(guarded, {
        acquireDiscoveryLease: () => acquireDiscoveryLock(sourceId),
      });
    } catch (error) {
      // The vault must not stay locked for other windows by one that failed to open it.
      await Promise.allSettled([runtime?.close(), config.watcher.dispose?.()]);
      throw error;
    }
    const dataGate = createStorageSwitchGuard(data, LIFECYCLE_CALLS);
    const repair =
      config.fs.storageAvailability && ports.repairPorts
        ? createStorageRepairCoordinator(ports.repairPorts(data, config.fs))
        : null;
    this.composition = { config: guarded, data: dataGate.value, watcher: config.watcher, dataGate, fsGate, repair };
    this.registerDataLayerLifecycle(data, config.fs);
    this.postponed = [armDeferredScan(data, ports.window)];
    if (config.maintenancePolicy.sweepLeftovers) {
      const isKeptElsewhere = async (path: string) => (await data.keepLeftover?.(path)) ?? false;
      this.postponed.push(scheduleLeftoverSweep(fsGate.value, isKeptElsewhere));
    }
    return { vaultReady: true };
  }

  /** Ends the data layer and lets go of the storage. */
  async closeVaultStorage(): Promise<void> {
    const closing = this.composition;
    if (!closing) return;
    await this.ports.beforeClose?.().catch((error: unknown) => {
      console.warn("Something that worked on the vault did not end cleanly", error);
    });
    this.composition = null;
    this.leaveLifecycle?.();
    for (const callOff of this.postponed.splice(0)) callOff();
    this.dropRecovery();
    await closing.repair?.dispose();
    try {
      await closing.data.shutdown();
    } finally {
      await Promise.allSettled([closing.config.sourceWriteRuntime?.close(), closing.watcher.dispose?.()]);
    }
  }

  /** Lets the data layer rest, wake and end with the application; replaces an earlier registration. */
  registerDataLayerLifecycle(data: ManagedDataLayer, fs: IVaultFs): void {
    this.leaveLifecycle?.();
    const leave = followAppLifecycle(data, fs, {
      window: this.ports.window,
      lifecycle: this.ports.lifecycle,
      onAvailability: this.ports.onAvailability,
      scheduleStorageRecovery: (lost) => this.scheduleStorageRecovery(lost),
      requestRepair: () => this.composition?.repair?.request(),
    });
    this.leaveLifecycle = () => {
      this.leaveLifecycle = null;
      leave();
    };
  }

  /** Keeps asking a storage that went away, and announces its return on the window. */
  scheduleStorageRecovery(fs: IVaultFs): void {
    if (this.recovery?.fs !== fs) {
      this.dropRecovery();
      const gate = createStorageAvailabilityGate(fs, () => {
        this.ports.window.dispatchEvent(new CustomEvent(VAULT_STORAGE_RECOVERED));
      });
      const unregister = this.ports.lifecycle.register({
        id: "android-storage-recovery",
        order: 5,
        suspend() {},
        resume: () => gate.foreground(),
      });
      this.recovery = {
        fs,
        gate,
        dispose() {
          gate.dispose();
          unregister();
        },
      };
    }
    this.recovery?.gate.schedule();
  }

  private dropRecovery(): void {
    this.recovery?.dispose();
    this.recovery = null;
  }

  private async accept(opening: StorageOpening): Promise<VaultStorageOpenResult> {
    if (opening.status === "no-vault") return { vaultReady: false };
    if (opening.status === "unavailable") {
      if (opening.fs) this.scheduleStorageRecovery(opening.fs);
      return { vaultReady: false, storageUnavailable: opening.availability };
    }
    const { config } = opening;
    const open = this.composition?.config;
    if (open && config.personalVaultIdentity && open.personalVaultIdentity === config.personalVaultIdentity) {
      await config.watcher.dispose?.();
      return { vaultReady: true };
    }
    return this.composeVaultStorage(config);
  }

  private async loadKind() {
    const { platform } = this.ports;
    const entry = this.table.find((candidate) => candidate.applies(platform));
    if (!entry) throw new Error(`This build has no storage for a vault on "${platform}".`);
    return entry.load();
  }

  /** Callers that come while the vault is being opened share that opening. */
  private once(open: () => Promise<VaultStorageOpenResult>): Promise<VaultStorageOpenResult> {
    this.opening ??= open().finally(() => {
      this.opening = null;
    });
    return this.opening;
  }
}
