/*
 * Manages the local folders that hold shares: finding, opening, creating and removing them. The
 * methods of sharesHere work on the vault that the window has open, so the order around a switch
 * matters. Removal runs inside leaveForVault: leave the share, stop sync, delete what others have
 * too, and then open another vault. Files that weren't sent are kept, and a folder that holds some
 * stays in the list of vaults.
 */
import type { IVaultFs } from "../../shared/fs/types";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { forgetSearchCache, searchIndex } from "../search/index/installed";
import { leaveForVault } from "../shell/navigation-drawer/switch-vault";
import { getRecentVaults, loadAndroidVault, loadBrowserVault } from "../shell/vault-folder";
import { windowVault } from "../shell/window-vault";
import { markSyncBindingDisconnected, readSyncBinding } from "../sync/runner/binding-file";
import { writeSyncMeta } from "../sync/runner/sync-meta";
import { ShareGenerationKeyStore } from "../sync/share/generation-keys";
import { removeLocalCopyFiles } from "../sync/share/local-copy";
import { listUnsentFiles } from "../sync/share/unsent-files";
import { readSharedWorkspaceMetadata } from "../sync/share/workspace-metadata";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { quiesceForVaultSwitch } from "../sync/vault-switch-quiesce";
import { chooseDesktopVaultFolder } from "../vault/startup/desktop-vault-folder";
import { ONBOARDING_CHOICE_KEY, writeDeviceKey } from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";
import type { EstablishedWorkspace, VaultFolderChoice } from "../vault/startup/vault-folder";
import type { FolderHere, SharesHere } from "./share/invite-dialog";
import { deviceRecords, listSyncedFolders } from "./sync-entry";

/** The folders of this device that hold what others share. */
export const sharesHere: SharesHere = {
  // Maps each share to one folder here. If two folders hold the same share, the first that
  // listSyncedFolders gives wins. A folder that isn't among the recent vaults gets an empty place.
  async folders() {
    const found = new Map<string, FolderHere>();
    const recent = (await getRecentVaults()?.listRecent()) ?? [];
    const places = new Map(recent.map(({ identity, folderName }) => [identity, folderName]));
    for (const [key, { vaultId, vaultName }] of await listSyncedFolders()) {
      // The one that was open last, where a share has several.
      if (!found.has(vaultId)) found.set(vaultId, { key, name: vaultName, place: places.get(key) ?? "" });
    }
    return found;
  },
  current() {
    const workspace = getGlobalSyncHandle().workspaceStatus();
    if (workspace.kind !== "shared-workspace") return null;
    return { shareSpaceId: workspace.shareSpaceId };
  },
  async unsent() {
    const { fs } = windowVault.storage.getVaultAdapters()!;
    // Edits in open notes have to reach the files first, or the list would miss them.
    await getGlobalSyncHandle().flushLiveDocs();
    const recent = (await getRecentVaults()?.listRecent()) ?? [];
    const folder = recent.find(({ identity }) => identity === activeVaultKey())?.folderName ?? "";
    return { files: await listUnsent(fs), folder };
  },
  async open(folder) {
    const vaults = getRecentVaults()!;
    await leaveForVault(() => vaults.activateRecent(folder));
  },
  // Starts sync again for a share that was revoked, if it is the one open now. False means that
  // nothing was started, because another folder is open or this one isn't revoked.
  async resume(shareSpaceId) {
    const sync = getGlobalSyncHandle();
    const workspace = sync.workspaceStatus();
    const isOver = workspace.kind === "shared-workspace" && workspace.state === "revoked";
    if (!isOver || workspace.shareSpaceId !== shareSpaceId) return false;
    await sync.start();
    return true;
  },
  async forgetPlace() {
    const desktop = getDesktopPlatform();
    if (desktop) await desktop.vault.forgetShareFolder();
    // Android asks each time.
    else if (!getMobileShell()) await (await loadBrowserVault()).browserVaultFolder.forgetSharedFoldersParent();
  },
  // If leave fails, nothing has been touched yet: the files go only after it has succeeded.
  removeCurrent: (leave) =>
    leaveForVault(async () => {
      await leave();
      const hasFiles = await removeOpenFolder();
      await openAnotherVault(hasFiles);
      return true;
    }),
};

/** Has a folder of this device chosen or made for what somebody shares, and puts it there. */
export async function chooseShareFolder<T extends EstablishedWorkspace>(
  establish: (fs: IVaultFs) => Promise<T>,
  names: readonly [string, string],
): Promise<VaultFolderChoice<T>> {
  // On the desktop the chooser is handed the pause for sync itself. For the others, activate is
  // wrapped below.
  const vault = getDesktopPlatform()?.vault;
  if (vault) return chooseDesktopVaultFolder(establish, names, { vault, store: localStorage, quiesceForVaultSwitch });
  const choice =
    getMobileShell()?.platform === "android"
      ? await (await loadAndroidVault()).chooseAndroidShareFolder(establish)
      : await (await loadBrowserVault()).chooseBrowserShareFolder(establish, names);
  // Sync has to rest before the window changes vaults. If the change fails, the old vault stays
  // open, so its sync is resumed and the error goes on to the caller.
  const activate = async () => {
    const pause = await quiesceForVaultSwitch();
    try {
      await choice.activate();
    } catch (error) {
      await pause.resume();
      throw error;
    }
    // Reached only after a successful change, so a failed one leaves the stored choice as it was.
    writeDeviceKey(localStorage, ONBOARDING_CHOICE_KEY, null);
  };
  // The own activate comes last and thereby replaces that of the choice.
  return { ...choice, activate };
}

async function listUnsent(fs: IVaultFs): Promise<readonly string[]> {
  const [read, metadata] = await Promise.all([readSyncBinding(fs), readSharedWorkspaceMetadata(fs)]);
  // A missing or unreadable binding, or one of another kind, counts as null.
  const binding = read.kind === "binding" && read.binding.kind === "shared-workspace" ? read.binding : null;
  // Where nobody can tell what the others have, all of it stays.
  return listUnsentFiles(fs, deviceRecords.state, binding, metadata?.roots ?? []);
}

/** True if files stay, since nobody else has them. */
async function removeOpenFolder(): Promise<boolean> {
  // Sync stops before anything is deleted, and the unsent files are listed while the binding still
  // says what was synced. The key and the sync record go last, once all that was to be deleted is
  // gone.
  const { fs } = windowVault.storage.getVaultAdapters()!;
  const sync = getGlobalSyncHandle();
  // Whoever is invited again must not delete for everybody what is missing here.
  await sync.stop();
  const unsent = new Set(await listUnsent(fs));
  const binding = await markSyncBindingDisconnected(fs);
  const left = await removeLocalCopyFiles(fs, unsent);
  // Sync is started again before the error is thrown, and the key stays. Only the first file is
  // named. The cast is needed because a check of the length doesn't tell the compiler that there
  // is a first element.
  if (left.length > 0) {
    await sync.start();
    const [{ path, reason }] = left as [(typeof left)[0]];
    throw new Error(`You have left the share, but not all of its files could be removed: ${path} (${reason}).`);
  }
  if (binding?.kind === "shared-workspace") {
    // Only the generation named in the binding is deleted here.
    await new ShareGenerationKeyStore(deviceRecords.secrets, binding.shareSpaceId).delete(binding.keyGeneration);
  }
  await writeSyncMeta(deviceRecords.device, activeVaultKey(), null);
  return unsent.size > 0;
}

/** Without any, the window goes on with the folder that is empty now. One that has files stays among the vaults. */
async function openAnotherVault(hasFiles: boolean): Promise<void> {
  const vaults = getRecentVaults()!;
  // Read before the switch, since afterwards the active vault is another one.
  const removed = activeVaultKey();
  for (const { identity } of await vaults.listRecent()) {
    if (identity === removed) continue;
    // A vault that can't be opened is passed over. With the removed one, B and C in the list, and
    // B failing, C is opened. The copy is forgotten only after one has opened; if none does, the
    // removed folder keeps its place in the list.
    const isOpen = await vaults.activateRecent(identity).then(
      () => true,
      () => false,
    );
    if (isOpen) return forgetCopy(removed, hasFiles);
  }
}

/** Its words go with its files. What else this device keeps of the folder stays while that is listed. */
async function forgetCopy(folder: string, isListed: boolean): Promise<void> {
  // Nobody can delete the texts of a search that still runs.
  searchIndex.reset();
  // With unsent files the folder stays listed and loses only its search cache. Without them its
  // entry goes too, with what forgetOnDevice clears.
  if (!isListed) await getRecentVaults()!.forgetRecent(folder);
  const { forgetOnDevice } = await import("../shell/kept-on-device");
  const forgotten = isListed ? forgetSearchCache(folder) : forgetOnDevice(folder);
  // The files are gone by now, so a failure here is only logged and doesn't make the removal fail.
  await forgotten.catch((error: unknown) => console.warn("[sync] search still has texts of a removed copy", error));
}
