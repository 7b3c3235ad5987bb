/*
 * Binds the folder functions to one DataLayerInternals, so that callers use them as methods and
 * needn't pass it along. Nothing is checked or stored here: arguments, results and errors go
 * through as they are.
 */
import type { DataLayerInternals } from "../internals";
import type { FolderOperations } from "../operations/moves";
import {
  createFolder,
  createFolderIntoChangeSet,
  deleteFolder,
  deleteVaultFile,
  findFolderForNew,
} from "./folder-changes";
import { listFolderChildren, listFolderTree, refreshFolderChildren } from "./folder-listings";
import { moveFolder, renameFolder } from "./folder-moves";

export function folderOperations(data: DataLayerInternals): FolderOperations {
  return {
    listFolderTree: (options) => listFolderTree(data, options),
    listFolderChildren: (folder) => listFolderChildren(data, folder),
    refreshFolderChildren: (folder) => refreshFolderChildren(data, folder),
    createFolder: (folder) => createFolder(data, folder),
    findFolderForNew: (folder) => findFolderForNew(data, folder),
    // The rest arguments also carry optional ones, such as the link answer of a rename, without
    // naming them here.
    renameFolder: (...args) => renameFolder(data, ...args),
    moveFolder: (...args) => moveFolder(data, ...args),
    deleteFolder: (...args) => deleteFolder(data, ...args),
    deleteVaultFile: (path) => deleteVaultFile(data, path),
    _createFolderIntoChangeSet: (...args) => createFolderIntoChangeSet(data, ...args),
  };
}
