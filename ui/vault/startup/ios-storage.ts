/*
 * Builds the storage configuration for the documents folder of the device, from the file plug-in
 * of the mobile shell. Opening and connecting lead to the same result, since no folder has to be
 * chosen; only opening reports a stage.
 */
import { getMobileShell } from "../../platform/mobile/mobile-shell";
import { IosDocumentsVaultFs } from "../adapters/ios-documents-vault-fs";
import { IosDocumentsWatcher } from "../adapters/polling-vault-watcher";
import { ACTIVE_VAULT_KEY, readDeviceKey } from "./device-keys";
import { managedStorageMaintenancePolicy } from "./maintenance-policies";
import type { StorageKind, StorageKindPorts, StorageOpening } from "./ports";
import type { VaultStorageConfig } from "./storage-config";

/** A vault among the documents of an iPhone or iPad. There is one, and it needs no choice. */
export const iosStorage: StorageKind = {
  async open(ports: StorageKindPorts): Promise<StorageOpening> {
    ports.reportStage("adapters");
    return { status: "ready", config: await iosStorageConfig() };
  },
  connect: async () => ({ status: "ready", config: await iosStorageConfig() }),
};

async function iosStorageConfig(): Promise<VaultStorageConfig> {
  // A missing shell and a shell without files both end in the error below.
  const files = getMobileShell()?.files;
  if (!files) throw new Error("The file-system plug-in of this device is not available.");
  const fs = new IosDocumentsVaultFs(files);
  // Awaited before the configuration is handed out, so a failure here rejects the opening instead
  // of giving out a vault without its root.
  await fs.createRoot();
  return {
    fs,
    watcher: new IosDocumentsWatcher(fs),
    vaultRoot: "",
    maintenancePolicy: managedStorageMaintenancePolicy,
    fileSyncBackgroundReconcile: true,
    personalVaultIdentity: readDeviceKey(localStorage, ACTIVE_VAULT_KEY) ?? "native-ios:documents",
    storageAdapter: "ios-files",
  };
}
