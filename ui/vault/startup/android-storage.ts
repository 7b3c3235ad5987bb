/*
 * Opens a vault in an Android folder, through SAF or through direct access, depending on the
 * backend in the stored binding. `open` and `connect` both look up that binding and hand it to
 * `openBinding`, which builds the adapters and answers with a ready configuration or the reason
 * why there is none. On the way the runtime state learns the backend and its health, and goes on
 * following changes of health. The order matters: an undecided storage choice stops everything
 * before an adapter exists, and the write journal comes only after the storage proved available.
 */
import type { IVaultFs, IVaultWatcher } from "../../../shared/fs/types";
import { getMobileShell } from "../../platform/mobile/mobile-shell";
import type { AndroidVaultBinding } from "../android/binding-records";
import { getDirectStoragePlugin } from "../android/direct-plugin";
import { AndroidDirectVaultFs } from "../android/direct-vault-fs";
import { AndroidDirectWatcher, withRootEvents } from "../android/direct-watcher";
import { getSafPlugin } from "../android/saf-plugin";
import { AndroidSafVaultFs } from "../android/saf-vault-fs";
import { AndroidSafWatcher } from "../android/saf-watcher";
import { keepWriteJournal } from "../android/write-journal";
import { managedStorageMaintenancePolicy } from "./maintenance-policies";
import type { AndroidVaultPort, StorageKind, StorageKindPorts, StorageOpening } from "./ports";
import type { StorageSyncProfile, VaultStorageConfig } from "./storage-config";

/**
 * Smaller steps than with direct access: 2 files applied at once instead of 4, pages of 2 instead
 * of 32, and revisions gathered for 600 ms instead of 0.
 */
const SAF_SYNC: StorageSyncProfile = {
  remoteApplyConcurrency: 2,
  preferredCatchUpPageSize: 2,
  liveRevisionBatchMs: 600,
  liveRevisionBatchMaxMs: 1500,
};

const DIRECT_SYNC: StorageSyncProfile = {
  remoteApplyConcurrency: 4,
  preferredCatchUpPageSize: 32,
  liveRevisionBatchMs: 0,
  liveRevisionBatchMaxMs: 250,
};

/** A vault in a folder that the person granted on Android. */
export const androidStorage: StorageKind = {
  async open(ports) {
    const vault = await androidVaultOf(ports);
    // A lookup that fails counts as no vault here, while in `connect` the same failure reaches the
    // caller.
    const binding = await vault.bindings.peekAndroidVaultBinding().catch(() => null);
    if (!binding) return { status: "no-vault" };
    ports.reportStage("adapters");
    return openBinding(vault, binding);
  },
  async connect(ports) {
    const vault = await androidVaultOf(ports);
    let binding = await vault.bindings.peekAndroidVaultBinding();
    if (!binding) {
      await ports.requestVaultFolder();
      // The request returns nothing, so the binding is read again; if there is still none, the
      // answer is "no-vault".
      binding = await vault.bindings.peekAndroidVaultBinding();
    }
    return binding ? openBinding(vault, binding) : { status: "no-vault" };
  },
};

async function openBinding(vault: AndroidVaultPort, binding: AndroidVaultBinding): Promise<StorageOpening> {
  if (await vault.bindings.androidStorageChoiceRequired()) {
    return { status: "unavailable", availability: { kind: "recovery-required", since: Date.now() } };
  }
  const config = await androidStorageConfig(vault, binding);
  // A file system that can't tell its availability counts as available.
  const availability = config.fs.storageAvailability?.() ?? { kind: "available" };
  if (availability.kind !== "available") return { status: "unavailable", availability, fs: config.fs };
  // Awaited before "ready" is returned, so nobody gets the configuration before this has ended; if
  // it fails, the opening fails too.
  await keepWriteJournal(vault.store, binding.vaultKey, config.fs);
  return { status: "ready", config };
}

async function androidStorageConfig(vault: AndroidVaultPort, binding: AndroidVaultBinding) {
  const isDirect = binding.backend === "direct-shared";
  // Any backend other than "direct-shared" goes through SAF.
  const { fs, watcher } = await (isDirect ? openDirect(vault, binding) : openSaf(vault, binding));
  const { runtime } = vault;
  runtime.update({ activeBackend: binding.backend, health: fs.storageAvailability?.() });
  // Nothing is awaited between the first health report above and this subscription, so no change
  // can slip in between.
  fs.onStorageAvailabilityChange?.((health) => runtime.update({ health }));
  // This also runs for a storage that turns out to be unavailable, since `openBinding` checks that
  // only afterwards.
  await vault.onOpening(binding);
  const config: VaultStorageConfig = {
    fs,
    watcher,
    vaultRoot: "",
    maintenancePolicy: managedStorageMaintenancePolicy,
    fileSyncBackgroundReconcile: true,
    personalVaultIdentity: binding.vaultKey,
    storageAdapter: binding.backend,
    syncProfile: isDirect ? DIRECT_SYNC : SAF_SYNC,
  };
  return config;
}

interface Adapters {
  readonly fs: IVaultFs;
  readonly watcher: IVaultWatcher;
}

async function openSaf(vault: AndroidVaultPort, { selectionUri }: AndroidVaultBinding): Promise<Adapters> {
  const plugin = getSafPlugin();
  const controls = getMobileShell()?.isForValidation
    ? (await import("../android/validation/controls")).takeStorageControls(localStorage)
    : {};
  // `onUnreachable` comes after the spread, so the validation controls can't replace it.
  const fs = new AndroidSafVaultFs(plugin, selectionUri, { ...controls, onUnreachable: vault.onUnreachable });
  // Has to end before `androidStorageConfig` reads the health of this file system.
  await fs.initializeStorageHealth();
  return { fs, watcher: new AndroidSafWatcher(plugin, selectionUri, fs) };
}

async function openDirect(vault: AndroidVaultPort, { directRootId }: AndroidVaultBinding): Promise<Adapters> {
  // The root id is optional in a binding, so a direct one may lack it; the opening then rejects
  // instead of answering "unavailable".
  if (directRootId === undefined) throw new Error("Direct Android vault binding has no root capability");
  const plugin = getDirectStoragePlugin();
  const fs = new AndroidDirectVaultFs(plugin, directRootId, vault.onUnreachable);
  await fs.initializeStorageHealth();
  return { fs, watcher: withRootEvents(new AndroidDirectWatcher(plugin, directRootId)) };
}

async function androidVaultOf(ports: StorageKindPorts): Promise<AndroidVaultPort> {
  if (!ports.loadAndroidVault) throw new Error("This build can't open a folder of Android.");
  return ports.loadAndroidVault();
}
