import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import type { KnownVaults } from "./known-vaults";
import type { PageVault } from "./page-vault";
import { type EstablishedWorkspace, VAULT_FOLDER_CHANGED, type VaultFolderChoice } from "./vault-folder";
import { ACTIVE_FOLDER, SHARED_FOLDERS_PARENT, type VaultHandleDatabase } from "./vault-handle-database";

/** What browsers that give access to folders offer beyond the standard. */
interface FolderPermissions {
  queryPermission(descriptor: { mode: "readwrite" }): Promise<PermissionState>;
  requestPermission(descriptor: { mode: "readwrite" }): Promise<PermissionState>;
}

export interface BrowserVaultFolderPorts {
  readonly database: VaultHandleDatabase;
  readonly vaults: KnownVaults;
  readonly page: PageVault;
  readonly window: EventTarget;
  /** The browser's folder picker in read-write mode; missing where it has none. */
  readonly pickFolder?: () => Promise<FileSystemDirectoryHandle>;
  /** The root of the browser's private storage. */
  readonly privateStorageRoot: () => Promise<FileSystemDirectoryHandle>;
}

const PRIVATE_FOLDER = "quimbel-vault";
const EARLIER_PRIVATE_FOLDER = "quimbel-test";

/** The vault's folder in the browser build: one that the person granted, or one in private storage. */
export class BrowserVaultFolder {
  private current: FileSystemDirectoryHandle | null = null;
  private privateStorage = false;

  constructor(private readonly ports: BrowserVaultFolderPorts) {}

  /** Lets the person choose a folder; fails with an abort error when they cancel. */
  async requestVaultFolder(): Promise<FileSystemDirectoryHandle> {
    const { pickFolder, database, window } = this.ports;
    if (!pickFolder) {
      throw new Error("File System Access API is not supported in this browser. Please use Chrome or Edge.");
    }
    const handle = await pickFolder();
    this.current = handle;
    await database.putHandle(ACTIVE_FOLDER, handle);
    await this.remember(handle, true);
    window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED, { detail: { handle } }));
    return handle;
  }

  /** Whether a folder can be used without asking the person. */
  async hasVaultFolder(): Promise<boolean> {
    if (this.current && (await isGranted(this.current).catch(() => false))) return true;
    const stored = await this.lastFolder();
    return stored !== null && (await isGranted(stored).catch(() => false));
  }

  /** The folder, if it may be used without asking and is still there. */
  async getGrantedVaultFolder(): Promise<FileSystemDirectoryHandle | null> {
    if (this.current) return this.current;
    const stored = await this.lastFolder();
    if (!stored || !(await isGranted(stored)) || !(await isReadable(stored))) return null;
    this.current = stored;
    await this.remember(stored, this.ports.vaults.getActiveVaultKey() === null);
    return stored;
  }

  /** The folder in use, granted or not. */
  async peekVaultFolder(): Promise<FileSystemDirectoryHandle | null> {
    return this.current ?? (await this.lastFolder().catch(() => null));
  }

  /** That of this tab, before it was loaded anew, or else the one that was chosen last in any. */
  private async lastFolder(): Promise<FileSystemDirectoryHandle | null> {
    const { database, vaults, page } = this.ports;
    const own = page.ofTab && (await vaults.getKnownVault(page.ofTab));
    return own ? own.handle : database.getHandle(ACTIVE_FOLDER);
  }

  async openPrivateStorageVaultFolder(): Promise<FileSystemDirectoryHandle> {
    let root: FileSystemDirectoryHandle;
    try {
      root = await this.ports.privateStorageRoot();
    } catch (error) {
      const why = messageOf(error);
      throw new Error(`Browser storage (OPFS) is not available. ${why}`, { cause: error });
    }
    this.current =
      (await existingFolder(root, PRIVATE_FOLDER)) ??
      (await existingFolder(root, EARLIER_PRIVATE_FOLDER)) ??
      (await root.getDirectoryHandle(PRIVATE_FOLDER, { create: true }));
    this.privateStorage = true;
    this.ports.page.stayWith("");
    return this.current;
  }

  /** Whether somebody has notes in the browser's private storage. */
  async hasPrivateStorage(): Promise<boolean> {
    try {
      const root = await this.ports.privateStorageRoot();
      for (const name of [PRIVATE_FOLDER, EARLIER_PRIVATE_FOLDER]) if (await existingFolder(root, name)) return true;
    } catch {
      // Some browsers lock it up in some modes.
    }
    return false;
  }

  isPrivateStorageActive(): boolean {
    return this.privateStorage;
  }

  /** The folder in which everybody who shares with the person gets a folder; asked for once. */
  async ensureSharedFoldersParent(): Promise<FileSystemDirectoryHandle> {
    const { database, pickFolder } = this.ports;
    const stored = await database.getHandle(SHARED_FOLDERS_PARENT);
    if (stored && (await requestAccess(stored))) return stored;
    if (!pickFolder) throw unsupportedChoice();
    const chosen = await pickFolder();
    await database.putHandle(SHARED_FOLDERS_PARENT, chosen);
    return chosen;
  }

  /** The next shared folder asks again where those of others go. */
  forgetSharedFoldersParent(): Promise<void> {
    return this.ports.database.deleteHandle(SHARED_FOLDERS_PARENT);
  }

  /** Sets a shared workspace up in a folder of its own, below the one for shared folders. */
  async chooseBrowserVaultFolder<T extends EstablishedWorkspace>(
    establish: (fs: IVaultFs) => Promise<T>,
    segments: readonly string[],
    openFolder: (handle: FileSystemDirectoryHandle) => IVaultFs,
  ): Promise<VaultFolderChoice<T>> {
    if (!this.ports.pickFolder) throw unsupportedChoice();
    let folder = await this.ensureSharedFoldersParent();
    for (const segment of segments) folder = await folder.getDirectoryHandle(segment, { create: true });
    const result = await establish(openFolder(folder));
    const { vaults } = this.ports;
    const { key } = await vaults.recordVault(folder, result.display.name);
    return {
      result,
      record: { kind: "browser", key },
      async activate() {
        if (!(await vaults.activateKnownVault(key))) throw new Error("The workspace registry entry was unavailable.");
      },
    };
  }

  /** The list of known vaults is a convenience: opening a folder never fails for it. */
  private async remember(handle: FileSystemDirectoryHandle, activate: boolean): Promise<void> {
    try {
      const { key } = await this.ports.vaults.recordVault(handle);
      if (activate) this.ports.vaults.setActiveVaultKey(key);
      else this.ports.page.stayWith(key);
    } catch (error) {
      console.warn("The vault's folder could not be added to the known vaults", error);
    }
  }
}

export async function isGranted(handle: FileSystemDirectoryHandle): Promise<boolean> {
  return (await permissionsOf(handle).queryPermission({ mode: "readwrite" })) === "granted";
}

/** Asks the person whether a folder may be used. Browsers only ask after a press or a key. */
export async function requestAccess(handle: FileSystemDirectoryHandle): Promise<boolean> {
  const answer = await permissionsOf(handle)
    .requestPermission({ mode: "readwrite" })
    .catch(() => "denied");
  return answer === "granted";
}

function permissionsOf(handle: FileSystemDirectoryHandle): FolderPermissions {
  return handle as unknown as FolderPermissions;
}

/** False for a folder that was deleted or can't be read. */
export async function isReadable(handle: FileSystemDirectoryHandle): Promise<boolean> {
  try {
    await handle.keys().next();
    return true;
  } catch {
    return false;
  }
}

async function existingFolder(
  root: FileSystemDirectoryHandle,
  name: string,
): Promise<FileSystemDirectoryHandle | null> {
  try {
    return await root.getDirectoryHandle(name);
  } catch (error) {
    if (isErrorNamed(error, "NotFoundError")) return null;
    throw error;
  }
}

function unsupportedChoice(): Error {
  return new Error("Folder selection requires a browser with local folder access.");
}
