/*
 * Opens the vault through the port of the desktop host and turns its adapters into a storage
 * configuration. Opening reports a missing vault as a status, while connecting may ask the person
 * for a folder first. Both end in the same step, which creates the adapters only once the vault
 * has a status.
 */
import { folderMaintenancePolicy } from "./maintenance-policies";
import type { DesktopVaultPort, StorageKind, StorageOpening } from "./ports";
import type { VaultStorageConfig } from "./storage-config";

/** A vault in a folder that the desktop host opens. */
export const desktopStorage: StorageKind = {
  async open(ports) {
    const vault = ports.desktopVault();
    // A missing port counts as no vault here, whereas connecting throws for it.
    if (!(await vault?.status())) return { status: "no-vault" };
    ports.reportStage("adapters");
    return ready(vault);
  },
  async connect(ports) {
    const vault = ports.desktopVault();
    if (!vault) throw unavailable();
    if (!(await vault.status())) {
      await ports.requestVaultFolder();
      // The request's own answer is ignored; only a second look at the status decides.
      if (!(await vault.status())) return { status: "no-vault" };
    }
    return ready(vault);
  },
};

export async function desktopStorageConfig(vault: DesktopVaultPort | null): Promise<VaultStorageConfig> {
  if (!vault) throw unavailable();
  const { selection, fs, watcher } = await vault.createAdapters();
  return {
    fs,
    watcher,
    vaultRoot: "",
    maintenancePolicy: folderMaintenancePolicy,
    fileSyncBackgroundReconcile: true,
    personalVaultIdentity: selection.identity,
    storageAdapter: "desktop",
  };
}

async function ready(vault: DesktopVaultPort | null): Promise<StorageOpening> {
  return { status: "ready", config: await desktopStorageConfig(vault) };
}

function unavailable(): Error {
  return new Error("Native desktop vault access is unavailable.");
}
