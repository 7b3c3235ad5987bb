import { nextTurn } from "../../../shared/fs/next-turn";
import type { StartupStage, StartupTracker } from "../../kit/startup/startup-tracker";
import { VersionHistory } from "../history/version-history";
import { createVaultIndex } from "../index/vault-index";
import type { WorkspaceIssueStatus } from "../index/workspace-issues";
import { createWorkspaceWatcher } from "../index/workspace-watcher";
import type { StorageKindPorts } from "../startup/ports";
import type { VaultStorageConfig, VaultStorageOpenResult } from "../startup/storage-config";
import { type DataLayerServices, VaultStorage, type VaultStoragePorts } from "../startup/vault-storage";
import { createDataLayerInternals } from "./data-layer";
import type { DataLayerDeps, InitializationProgress } from "./deps";
import type { DataLayerInternals } from "./internals";
import type { VaultDataLayer } from "./vault-data-layer";
import { installActiveDataLayer } from "./workspace-scope";

/** The window's event that says whether local changes are being looked for; its detail is a `MaintenanceStatus`. */
const MAINTENANCE_STATUS = "quimbel:vault-maintenance-status";

/** What the rest of the application gives the data layer of each vault that is opened. */
export type DataLayerExtras = Pick<
  DataLayerDeps,
  | "settings"
  | "getSubdirForType"
  | "onNoteChanged"
  | "onNoteDeleted"
  | "forgetNoteTexts"
  | "onTaskOccurrenceDone"
  | "listSharedFolders"
  | "onFilesLeftBehind"
  | "onLinksLeftBehind"
  | "onLinksDelayed"
  | "onLinksKept"
  | "onQueryRenamed"
  | "onSearchesLeft"
  | "onKeptPrivate"
  | "onInkWorkUnfinished"
  | "loadImportScopes"
  | "loadSearchNames"
>;

export interface VaultDataPorts
  extends Omit<StorageKindPorts, "reportStage">,
    Omit<VaultStoragePorts<VaultDataLayer>, "createDataLayer" | "reportStage"> {
  readonly startup: Pick<StartupTracker, "stage" | "work" | "vaultState" | "subscribe">;
  /** A vault's files can be read; its data layer, and with it the index, is yet to come. */
  onFilesReady?(fs: VaultStorageConfig["fs"]): void;
  /** Settles once it is known whose vault it is. Before that, nobody gets at its data. */
  whenOwnerKnown?(): Promise<void>;
  /** The folder holds no files, nor the index that each vault has which was open before. */
  onNothingFound?(): void;
  /** Something in somebody else's shared folders isn't shared. */
  onWorkspaceStatus?(status: WorkspaceIssueStatus): void;
  /** Asked anew for every vault. */
  dataLayerExtras?(config: VaultStorageConfig): DataLayerExtras;
}

/** The open vault of a window, and the way to it. */
export interface VaultData {
  readonly storage: VaultStorage<VaultDataLayer>;
  /**
   * Opens the vault of the last time and brings its data up: index, interrupted work, watching. Without a vault it
   * answers so; it fails only when a vault is there and can't be opened. To be called again after a failure or once
   * a vault was chosen.
   */
  initVaultData(): Promise<VaultStorageOpenResult>;
  /** The same, but asks for a folder when there is none. */
  connectVault(): Promise<VaultStorageOpenResult>;
  /** Closes the vault. Everything that was written is on the disk when this resolves. */
  closeVault(): Promise<void>;
}

export function createVaultData(ports: VaultDataPorts): VaultData {
  const { startup } = ports;
  const storage = new VaultStorage<VaultDataLayer>({
    ...ports,
    reportStage: (stage) => startup.stage(stage),
    createDataLayer: (config, services) => openDataLayer(ports, config, services),
  });
  const publish = async (result: VaultStorageOpenResult): Promise<VaultStorageOpenResult> => {
    await ports.whenOwnerKnown?.();
    installActiveDataLayer(storage.getComposition()?.data ?? null);
    if (result.vaultReady) startup.vaultState("ready");
    else startup.vaultState(result.storageUnavailable ? "storage-unavailable" : "not-connected");
    return result;
  };
  return {
    storage,
    initVaultData: async () => publish(await storage.openVaultStorage()),
    connectVault: async () => publish(await storage.connectVaultStorage()),
    async closeVault() {
      await storage.closeVaultStorage();
      installActiveDataLayer(null);
    },
  };
}

async function openDataLayer(
  ports: VaultDataPorts,
  config: VaultStorageConfig,
  services: DataLayerServices,
): Promise<VaultDataLayer> {
  const { fs, watcher, vaultRoot, personalVaultIdentity, maintenancePolicy } = config;
  ports.startup.stage("data");
  ports.onFilesReady?.(fs);
  // Loading the code that shows the last note is enough for a turn.
  await nextTurn();
  const index = createVaultIndex({
    resolveWikilink: (source, target) => data._resolveLinkedFile(source, target),
    whenShown: () => whenStarted(ports.startup),
  });
  const data: DataLayerInternals = createDataLayerInternals({
    ...ports.dataLayerExtras?.(config),
    fs,
    index,
    history: new VersionHistory(fs),
    observer: createWorkspaceWatcher({
      fs,
      watcher,
      index,
      getWorkspacePolicy: () => data.workspacePolicy,
      admitsSharedMarkdownPath: (path) => data.sharedScope?.admitsNotePath(path) ?? true,
      onWorkspaceStatus: (status) => ports.onWorkspaceStatus?.(status),
      onManagedRootSuspended({ rootScopeId, state }) {
        // One that was suspended before may be back by the time that this is told.
        if (state !== "suspended") data._suspendManagedRoot(rootScopeId);
      },
      onMarkdownCreated(path) {
        data._registerMarkdownPathPropertyDefinitions(path).catch((error) => {
          console.warn("The properties of a new file could not be defined", error);
        });
      },
    }),
    vaultRoot,
    personalVaultIdentity,
    maintenancePolicy,
    inkWriteOwner: config.sourceWriteRuntime?.localWriter,
    inkStorageIdentity: personalVaultIdentity || vaultRoot || config.storageAdapter,
    trustPersistedReferenceFreshness: config.trustPersistedReferenceFreshness ?? false,
    deferSourceReconciliation: true,
    whenShown: () => whenStarted(ports.startup),
    acquireDiscoveryLease: services.acquireDiscoveryLease,
    onInitializationProgress: (progress) => reportProgress(ports.startup, progress),
    onMaintenanceStatus: (detail) => ports.window.dispatchEvent(new CustomEvent(MAINTENANCE_STATUS, { detail })),
  });
  const { rebuilt } = await data.init();
  if (rebuilt && index.listIndexedPaths().length === 0) ports.onNothingFound?.();
  return data;
}

/** A window whose first page never comes is as good as shown after this long. */
const LONGEST_START_MS = 5_000;

function whenStarted(startup: VaultDataPorts["startup"]): Promise<void> {
  return new Promise((resolve) => {
    startup.subscribe(({ status }) => status !== "loading" && resolve());
    setTimeout(resolve, LONGEST_START_MS);
  });
}

function reportProgress(startup: VaultDataPorts["startup"], { stage, completed, total }: InitializationProgress): void {
  startup.stage(`data-${stage}` satisfies StartupStage);
  if (completed !== undefined && total !== undefined) startup.work(completed, total);
}
