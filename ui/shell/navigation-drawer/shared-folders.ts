import { OWNER_SHARES_PATH, OwnerShares } from "../../sync/share/owner-shares";
import type { PanelVault } from "./panel-vault";

/** The folders of the open vault that others have, too. */
export class SharedFolders {
  private paths: ReadonlySet<string> = new Set();
  private stopFollowing: (() => void) | undefined;
  private vault: PanelVault | null = null;

  constructor(private readonly onChange: () => void) {}

  has(path: string): boolean {
    return this.paths.has(path);
  }

  open(vault: PanelVault | null): void {
    this.stopFollowing?.();
    this.vault = vault;
    this.paths = new Set();
    this.stopFollowing = vault?.onVaultFileChange(OWNER_SHARES_PATH, () => void this.read(vault));
    if (vault) void this.read(vault);
  }

  private async read(vault: PanelVault): Promise<void> {
    try {
      const { spaces } = await new OwnerShares(vault).read();
      if (vault !== this.vault) return;
      const roots = Object.values(spaces).flatMap((space) => Object.values(space.roots));
      this.paths = new Set(roots.map(({ sourcePath }) => sourcePath));
      this.onChange();
    } catch (error) {
      console.warn("The shared folders could not be read", error);
    }
  }
}
