import type { VaultDataLayer } from "../../vault/data-layer/internals";

/** What the panel uses of the open vault. */
export type PanelVault = Pick<
  VaultDataLayer,
  | "listFiles"
  | "listAssets"
  | "listUnreadable"
  | "listFolderTree"
  | "refreshFolderChildren"
  | "onVaultChange"
  | "followFileOperations"
  | "onVaultFileChange"
  | "getCanvas"
  | "getFile"
  | "rename"
  | "reviseNote"
  | "delete_"
  | "createFolder"
  | "renameFolder"
  | "deleteFolder"
  | "deleteVaultFile"
  | "renameVaultFile"
  | "readFile"
  | "moveFiles"
  | "findMoveConflicts"
  | "listTrash"
  | "restoreTrashEntry"
  | "getVaultName"
  | "putVaultName"
  | "onVaultNameChange"
  | "listNoteEditors"
  | "onNoteEditorsChange"
>;
