import { isInFolder } from "../../shared/fs/paths";
import type { IVaultFs } from "../../shared/fs/types";
import { showToast } from "../kit/toast";
import { OWNER_SHARES_PATH } from "../records/sync/constants";
import type { ShareHealth, SyncStatus } from "../records/sync/sync-status";
import { canChooseVaultFolder } from "../shell/vault-folder";
import { windowVault } from "../shell/window-vault";
import { readSyncBinding } from "../sync/runner/binding-file";
import { ownerToolsOf } from "../sync/runner/owner-tools";
import { writeSyncMeta } from "../sync/runner/sync-meta";
import { establishWorkspaceFolder } from "../sync/runner/workspace-folder";
import { RecipientSharingError } from "../sync/share/recipient-sharing-error";
import { RecipientSharingManager } from "../sync/share/recipient-sharing-manager";
import { stopBlockers } from "../sync/share/stop-blockers";
import { readSharedWorkspaceMetadata } from "../sync/share/workspace-metadata";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { requireVaultData } from "../vault/data-layer/workspace-scope";
import { askForSharePassword } from "./share/ask";
import { EarlierCopies } from "./share/earlier-copies";
import { openFolderShareDialog } from "./share/folder-share-dialog";
import type { InviteContext } from "./share/invite-dialog";
import { keepSharedCopies } from "./share/shared-copies";
import { openSharedWithMeDialog } from "./share/shared-with-me";
import type { StopProgress } from "./share/stop-progress";
import { chooseShareFolder, sharesHere } from "./share-folders";
import { deviceRecords, getDeviceAccount } from "./sync-entry";
import { tellTakenOutLater } from "./taken-out-notice";
import { SYNC_SETTINGS } from "./workspace-notices";

/** What others share with the account of this device. */
export function openInvites(): InviteContext {
  const account = getDeviceAccount();
  const recipient = new RecipientSharingManager({
    ...account,
    ...deviceRecords,
    establishFolder: establishWorkspaceFolder,
  });
  const earlier = new EarlierCopies({ ...deviceRecords, listMemberships: () => recipient.listMemberships() });
  return {
    ...account,
    recipient,
    canChooseFolder: canChooseVaultFolder(),
    async chooseFolder(establish, names) {
      let beside: ReadonlyMap<string, string> = new Map();
      const establishNamed = async (fs: IVaultFs) => {
        const { binding, display } = await establish(fs).catch(async (failure: unknown) => {
          await earlier.note(fs, true);
          throw failure;
        });
        const open = windowVault.storage.getVaultAdapters();
        if (open) await earlier.note(open.fs, false);
        beside = await earlier.bringTo(fs);
        // Among the vaults of this device it goes by what was shared: one owner may share many folders of one vault.
        return { binding, display: { ...display, name: display.roots.join(", ") || display.name } };
      };
      const choice = await chooseShareFolder(establishNamed, names);
      const { binding, display } = choice.result;
      const { shareSpaceId: vaultId, serverUrl } = binding;
      // Without this, it would be a folder that somebody else has sent.
      await writeSyncMeta(deviceRecords.device, choice.record.key, { vaultId, serverUrl, vaultName: display.name });
      tellTakenOutLater(beside, choice.record.key);
      return choice;
    },
    reload: () => location.reload(),
    here: sharesHere,
  };
}

/** Shows what others share with the account of this device. */
export function showSharedWithMe(): void {
  openSharedWithMeDialog(openInvites());
}

let taking: Promise<void> | null = null;

/** Goes on in the open shared folder once its owner has given it another key. It may be told of that several times. */
export function takeNewShareKey(): Promise<void> {
  taking ??= takeShareKey(null).finally(() => {
    taking = null;
  });
  return taking;
}

async function takeShareKey(password: string | null): Promise<void> {
  const fs = windowVault.storage.getVaultAdapters()?.fs;
  const read = fs && (await readSyncBinding(fs));
  if (read?.kind !== "binding" || read.binding.kind !== "shared-workspace") return;
  // It may be that of the next key already, if the last try was cut short.
  const metadata = await readSharedWorkspaceMetadata(fs!);
  try {
    const next = await openInvites().recipient.prepareGenerationAdvance(read.binding, password, metadata);
    const controller = await getGlobalSyncHandle().ensureController();
    await controller.advanceSharedWorkspace({ binding: next.binding, metadata: next.control });
  } catch (error) {
    const needsPassword = error instanceof RecipientSharingError && error.code === "password-required";
    if (!needsPassword) throw error;
    askForSharePassword(takeShareKey);
  }
}

/** What the owner of the open vault does with its shared folders; null for one that doesn't sync, or is somebody else's. */
export async function openOwnedFolders() {
  const vaultId = isOthersFolder() ? undefined : getGlobalSyncHandle().syncedFolder()?.vaultId;
  const account = getDeviceAccount();
  if (!vaultId || !(await account.session.getSession())) return null;
  const data = requireVaultData();
  const { key, keys, people, shares, share } = ownerToolsOf({ ...account, ...deviceRecords, vaultId, data });
  const sync = getGlobalSyncHandle();
  const controller = await sync.ensureController();
  const blockersIn = (folder: string) => stopBlockers(sync.status()).filter(({ path }) => isInFolder(path, folder));
  return {
    key,
    people,
    shares,
    signer: (shareSpaceId: string) => keys.signer(shareSpaceId),
    preview: (folder: string) => data.previewOwnerShare([folder]),
    async create(sourcePath: string, name: string) {
      // Until then nobody can tell what the folder had before, which goes to nobody else by itself.
      if (await controller.isArriving())
        throw new Error("This vault is still on its way to this device. Try again soon.");
      // Before anybody has a note, so that none is ever without its pictures.
      await data.bringShownFiles(sourcePath);
      // What the notes and canvases name them by reaches the owner's other devices with the vault, which has their past.
      await controller.flushLiveDocs();
      return share({ sourcePath, name });
    },
    stop: (folder: string) => shares.stopAll(folder),
    followStopping(folder: string, listener: (progress: StopProgress) => void) {
      const tell = () => listener({ isOffline: sync.status().kind === "offline", blockers: blockersIn(folder) });
      tell();
      return sync.onStatusChange(tell);
    },
    async finishStopping(folder: string) {
      const review = controller.review();
      if (!review) throw new Error("Sync isn’t running here. Try again when it is.");
      await keepSharedCopies(review, data, blockersIn(folder));
    },
    trash: () => controller.sharedTrash(),
    onChange: (listener: () => void) => data.onVaultFileChange(OWNER_SHARES_PATH, listener),
  };
}

/** Tells how sync goes with the shares of the open vault, now and after each change. Gives the way to end that. */
export function followShareHealth(listener: (shares: Readonly<Record<string, ShareHealth>>) => void): () => void {
  const sync = getGlobalSyncHandle();
  const tell = ({ shares = {} }: SyncStatus) => listener(shares);
  tell(sync.status());
  return sync.onStatusChange(tell);
}

/** Shows who has a folder, and lets others in. */
export async function shareFolder(folder: string): Promise<void> {
  if (isOthersFolder()) throw new Error("Only the owner of this folder can share it with others.");
  const sharing = await openOwnedFolders();
  if (!sharing) {
    showToast({ message: "Sign in and sync this vault to share folders.", action: SYNC_SETTINGS });
    return;
  }
  if (requireVaultData().isPersonalInbox(folder)) {
    throw new Error("This is your personal Inbox folder, which can’t be shared.");
  }
  openFolderShareDialog(sharing, folder);
}

function isOthersFolder(): boolean {
  return getGlobalSyncHandle().workspaceStatus().kind === "shared-workspace";
}
