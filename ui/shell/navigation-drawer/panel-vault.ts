import type { VaultDataLayer } from "../../vault/data-layer/internals";

/** What the panel uses of the open vault. */
export type PanelVault = Pick<
  VaultDataLayer,
  | "listAllMeta"
  | "listBare"
  | "listAssets"
  | "listFolderTree"
  | "refreshFolderChildren"
  | "onVaultChange"
  | "onVaultFileChange"
  | "getCanvas"
  | "getDerivedReadableMetaById"
  | "adoptAndOpen"
  | "rename"
  | "reviseNote"
  | "delete_"
  | "createFolder"
  | "renameFolder"
  | "deleteFolder"
  | "deleteVaultFile"
  | "renameVaultFile"
  | "readFile"
  | "allowWriting"
  | "moveFiles"
  | "findMoveConflicts"
  | "listTrash"
  | "restoreTrashEntry"
  | "getVaultName"
  | "putVaultName"
  | "onVaultNameChange"
>;
