import type { IndexChangeBatch } from "../../index/changes";
import type { FolderListingResult, FolderTreeNode } from "../../index/listings";
import type { FileKey, NoteMeta } from "../../index/records";
import type { FileMove, FileOperations } from "./file-operations";
import type { RenameContext, RenameOptions } from "./renames";

export type { FileMove };

/** A folder that looks empty holds files, such as those of `.git`. */
export class HiddenFilesError extends Error {
  override readonly name = "HiddenFilesError";
  readonly code = "hidden-files";

  constructor(readonly count: number) {
    super(`The folder holds hidden files: ${count}`);
  }
}

export interface MoveFailure {
  readonly item: string;
  readonly reason: unknown;
}

export interface MoveOptions {
  readonly skipRefactor?: boolean;
}

/** What files or folders get: another folder, or one of them another name. A note has a title instead. */
export interface NewPlace {
  readonly folder?: string | undefined;
  readonly name?: string;
  readonly title?: string;
}

/** Whether links in notes that others see follow, though they tell these people new names of what they don't have. */
export type LinkAnswer = Pick<RenameOptions, "tellsOthers">;

export interface MoveFilesOptions {
  /** What becomes of notes whose names are taken. */
  readonly onConflict?: "replace" | "keep-both" | undefined;
  /** Tells where a file went that is no note: where its name was taken, it got a number. */
  readonly onFileMoved?: (item: string, path: string) => void;
  /** Once it is aborted, nothing else moves. What stays for that is among those that were not moved, with its reason. */
  readonly signal?: AbortSignal;
  readonly links?: LinkAnswer | undefined;
}

/** A Markdown file whose name a move would find taken in its new folder. */
export interface MoveConflict {
  readonly item: string;
  readonly filename: string;
  /** The note or file without an id that has the name there; null for another, or when two of the moved ones share it. */
  readonly occupantId: string | null;
  readonly withinSelection: boolean;
}

/** Moves of notes, files and folders. */
export interface MoveOperations extends FileOperations {
  rename(noteId: string, newTitle: string, options?: RenameOptions): Promise<void>;
  moveFile(noteId: string, folder: string, options?: MoveOptions): Promise<void>;
  renameAndMove(noteId: string, newTitle: string, folder: string, options?: RenameOptions): Promise<void>;
  /**
   * Moves notes by their ids, other files as "raw:" and their path, folders as "folder:" and theirs. What can't be
   * moved is in the answer; the rest moves all the same.
   */
  moveFiles(items: readonly string[], folder: string, options?: MoveFilesOptions): Promise<readonly MoveFailure[]>;
  findMoveConflicts(items: readonly string[], folder: string): Promise<readonly MoveConflict[]>;
  /**
   * The notes that others see, and whose links would tell these people new names of what they don't have if they followed such a
   * change: the owner is asked first. Names items as `moveFiles` does.
   */
  findNotesTelling(items: readonly string[], place: NewPlace): Promise<readonly FileKey[]>;
  /** Moves a file that is no note, and gives its new path. A taken name gets a number. */
  moveVaultFile(path: string, folder: string): Promise<string>;
  renameVaultFile(path: string, newName: string, links?: LinkAnswer): Promise<string>;
  _moveFileCore(noteId: string, folder: string, options?: MoveOptions, context?: RenameContext): Promise<void>;
  /** Wraps a change of a note's title or folder, so that what names its file follows. */
  _withReferenceChange<T>(
    meta: NoteMeta,
    title: string | undefined,
    folder: string | undefined,
    run: () => Promise<T>,
  ): Promise<T>;
}

export interface FolderOperations {
  listFolderTree(options?: { readonly refreshFromFilesystem?: boolean }): Promise<FolderTreeNode>;
  /** One folder from the disk, without what lies in the folders inside it. */
  listFolderChildren(folder?: string): Promise<FolderTreeNode>;
  /** The same, and takes into the index what changed there. */
  refreshFolderChildren(folder?: string): Promise<FolderListingResult>;
  createFolder(folder: string): Promise<void>;
  /**
   * The folder as the vault spells it, for who asks the person before something is put there. Fails with the reason where
   * nothing can be.
   */
  findFolderForNew(folder: string): string;
  renameFolder(folder: string, newName: string, links?: LinkAnswer): Promise<void>;
  moveFolder(folder: string, targetFolder: string): Promise<void>;
  /**
   * Only a folder without files of the person. Fails with a `HiddenFilesError` when it holds some that the vault doesn't
   * show, unless `withHiddenFiles` says that they go, too.
   */
  deleteFolder(folder: string, options?: { readonly withHiddenFiles?: boolean }): Promise<void>;
  /** Deletes a file that is no note. A copy stays in the safety trash. */
  deleteVaultFile(path: string): Promise<void>;
  _createFolderIntoChangeSet(folder: string, changeSet: IndexChangeBatch): Promise<void>;
}
