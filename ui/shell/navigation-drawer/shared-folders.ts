import { isInFolder } from "../../../shared/fs/paths";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import { OwnerShares } from "../../sync/share/owner-shares";
import { getGlobalSyncHandle } from "../../sync/sync-handle";
import type { PanelVault } from "./panel-vault";

/** The folders of the open vault that others have, too. */
export class SharedFolders {
  private paths: ReadonlySet<string> = new Set();
  private stopFollowing: (() => void) | undefined;
  private vault: PanelVault | null = null;

  private readonly sync = getGlobalSyncHandle();
  private isSynced = false;

  constructor(private readonly onChange: () => void) {
    this.sync.onStatusChange(() => {
      if (this.isSynced === (this.sync.syncedFolder() !== null)) return;
      this.isSynced = !this.isSynced;
      this.onChange();
    });
  }

  /** A vault that doesn't sync here may come from a stranger, and shares nothing, whatever it says. */
  has(path: string): boolean {
    return this.isSynced && this.paths.has(path);
  }

  /** The folder itself, or one in it, if others have that. */
  within(folder: string): string | undefined {
    return [...this.paths].find((path) => this.has(path) && isInFolder(path, folder));
  }

  open(vault: PanelVault | null): void {
    this.stopFollowing?.();
    this.vault = vault;
    this.paths = new Set();
    this.isSynced = this.sync.syncedFolder() !== null;
    this.stopFollowing = vault?.onVaultFileChange(OWNER_SHARES_PATH, () => void this.read(vault));
    if (vault) void this.read(vault);
  }

  private async read(vault: PanelVault): Promise<void> {
    try {
      const folders = await new OwnerShares(vault).folders();
      if (vault !== this.vault) return;
      this.paths = new Set(folders);
      this.onChange();
    } catch (error) {
      console.warn("The shared folders could not be read", error);
    }
  }
}
