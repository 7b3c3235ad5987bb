import type { VaultDataLayer } from "../../vault/data-layer/internals";
import type { FolderListingResult } from "../../vault/index/listings";

/** A note that a move would meet in its new folder. */
export interface MoveConflict {
  readonly item: string;
  readonly filename: string;
  /** The note that has the name there; null for another file, or when two of the moved ones share it. */
  readonly occupantId: string | null;
  readonly withinSelection: boolean;
}

/** What the panel uses of the open vault. Operations that a vault may lack are optional, and what needs them hides. */
export interface PanelVault
  extends Pick<
    VaultDataLayer,
    | "listAllMeta"
    | "listBare"
    | "listAssets"
    | "listFolderTree"
    | "onVaultChange"
    | "adoptAndOpen"
    | "rename"
    | "delete_"
    | "createFolder"
    | "renameFolder"
    | "deleteFolder"
    | "deleteVaultFile"
    | "moveFiles"
  > {
  /** Looks at one folder on the disk; what changed there comes as an ordinary change of the vault. */
  refreshFolderChildren?(folder: string): Promise<FolderListingResult>;
  findMoveConflicts?(items: readonly string[], folder: string): Promise<readonly MoveConflict[]>;
  /** Both give the file's new path. */
  renameVaultFile?(path: string, name: string): Promise<string>;
  moveVaultFile?(path: string, folder: string): Promise<string>;
}
