import type { FolderTreeNode } from "../../index/listings";
import type { NoteMeta } from "../../index/records";
import type { RenameContext, RenameOptions } from "./renames";

export interface FileMove {
  readonly from: string;
  readonly to: string;
}

export interface MoveFailure {
  readonly item: string;
  readonly reason: unknown;
}

export interface MoveOptions {
  readonly skipRefactor?: boolean;
}

/** Moves of notes, files and folders. */
export interface MoveOperations {
  rename(noteId: string, newTitle: string, options?: RenameOptions): Promise<void>;
  moveFile(noteId: string, folder: string, options?: MoveOptions): Promise<void>;
  renameAndMove(noteId: string, newTitle: string, folder: string, options?: RenameOptions): Promise<void>;
  moveFiles(
    items: readonly string[],
    folder: string,
    options?: { readonly onConflict?: "replace" | "keep-both" },
  ): Promise<readonly MoveFailure[]>;
  /** Every move and rename runs in here, so that references in other files follow. */
  _runReferenceMove<T>(moves: readonly FileMove[], run: () => Promise<T>, operationId?: string): Promise<T>;
  /** Tells the reference move that runs, if there is one, of a file that really moved. */
  _recordFileMove(from: string, to: string): void;
  _moveFileCore(noteId: string, folder: string, options?: MoveOptions, context?: RenameContext): Promise<void>;
  /** Wraps a change that may move an ink note's files. Runs at once for any other note. */
  _withInkReferenceChange<T>(
    meta: NoteMeta,
    title: string | undefined,
    folder: string | undefined,
    run: () => Promise<T>,
  ): Promise<T>;
}

export interface FolderOperations {
  listFolderTree(options?: { readonly refreshFromFilesystem?: boolean }): Promise<FolderTreeNode>;
  listFolderChildren(folder?: string): Promise<FolderTreeNode>;
  createFolder(folder: string): Promise<void>;
  renameFolder(folder: string, newName: string): Promise<void>;
  moveFolder(folder: string, targetFolder: string): Promise<void>;
  deleteFolder(folder: string): Promise<void>;
  deleteVaultFile(path: string): Promise<void>;
}
