import type { IndexChangeBatch } from "../../index/changes";
import type { RenameOptions } from "./renames";

/** A file or folder that gets another path. */
export interface FileMove {
  readonly from: string;
  readonly to: string;
}

/** A move that is about to be made. Where only the title of a note changes, both paths may be the same. */
export interface PlannedMove extends FileMove {
  /** The new title of the note at `from`, if it gets one. */
  readonly title?: string | undefined;
  /** Whether another program has brought all that was in a folder to one that had files of its own. */
  readonly isMerged?: boolean;
  /** Whether another device of the person has moved the folder, which has seen to what follows in other files. */
  readonly isElsewhere?: boolean;
}

export interface FileOperationOptions {
  /** How wikilinks follow; false leaves them as they are. */
  readonly links?: RenameOptions | false | undefined;
  /** Takes the changes of all that follows. The operation commits it at its end. */
  readonly changeSet?: IndexChangeBatch | undefined;
  /** Whether the move of a note failed, where others went on: the files beside it may have stayed behind. */
  readonly hasFailed?: ((noteId: string) => boolean) | undefined;
  /** Names the operation in other records of the same change. */
  readonly id?: string | undefined;
}

/** A file that goes into the trash or comes back from it. */
export interface TrashedFile {
  readonly path: string;
  /** Of a note's own file, not of those beside it. */
  readonly noteId?: string | undefined;
}

/**
 * Files and folders that move together, or files that are deleted or restored together. To a follower's `plan` it tells
 * what is about to happen, to its `apply` what has happened.
 */
export interface FileOperation {
  readonly id: string;
  /** Renames, too. The longest `from` comes first. */
  readonly moves: readonly PlannedMove[];
  readonly deleted: readonly TrashedFile[];
  readonly restored: readonly TrashedFile[];
  readonly options: FileOperationOptions;
}

/** Something is deleted, or comes back. */
export interface TrashChange extends Partial<Pick<FileOperation, "deleted" | "restored">> {
  /** The note whose turn the caller has. */
  readonly noteId?: string | undefined;
  /** A note that has other files: a crash must not part them. */
  readonly steps?: readonly NoteStep[];
}

/**
 * Something that has to follow when files are renamed, moved, deleted or restored: links, favourites, a feature's own documents. Register it with
 * `followFileOperations`; the README of `file-operations/` has an example.
 */
export interface FileFollower<Plan = unknown> {
  /** Stands in stored records, so it never changes. */
  readonly name: string;
  /**
   * With this it also follows a folder that another program has moved: what has to follow is found out afterwards, as far
   * as that can be told by then.
   */
  readonly planAfter?: (operation: FileOperation) => Promise<Plan | null>;
  /**
   * Asked before anything changes, and only about what can't be found out afterwards. The answer is JSON and is on the
   * disk before the first file changes; null when nothing has to follow. A failure calls the whole operation off. It
   * waits for no turn of a note. Files may be deleted while others move, so two operations can be under way.
   */
  plan(operation: FileOperation): Promise<Plan | null>;
  /**
   * The files have changed, and nobody holds the turn of a note. If this fails, or the application ends in the middle of
   * it, it is called again before the next operation or at the next start: it must not mind what is done already. Work
   * that nobody should wait for goes on in the promise `later`.
   */
  apply(operation: FileOperation, plan: Plan): Promise<undefined | { readonly later: Promise<unknown> }>;
  /** At a start, before files move again: goes on with what records of its own tell. */
  recover?(): Promise<void>;
}

/** A note's file on its way, with the files beside it. */
export interface NoteStep extends FileMove {
  readonly noteId: string;
  /** What the old file is, where the note is copied and both are there for a moment. */
  readonly copied?: { readonly size: number; readonly modifiedAt: number } | undefined;
  /** SHA-256 of what the new file gets. */
  readonly copy?: string | undefined;
  /** Files of the note that may be called otherwise. */
  readonly others?: readonly FileMove[] | undefined;
}

/** The one road on which files get another name or place. */
export interface FileOperations {
  /**
   * Every move and rename runs in here, one at a time, so that all that names the files follows. `plan` tells what is
   * about to move, once the moves before this one are over.
   */
  _runReferenceMove<T>(
    plan: () => readonly PlannedMove[],
    run: () => Promise<T>,
    options?: FileOperationOptions,
  ): Promise<T>;
  /** Tells the operation that runs, if there is one, of a file that really moved. */
  _recordFileMove(from: string, to: string): void;
  /** To be called before a note moves with the files beside it, or is copied: a crash must not part or double them. */
  _keepNoteStep(step: NoteStep): Promise<void>;
  /**
   * Every file of the person that is deleted or restored goes or comes in `run`, so that others hear of it. It waits for
   * no move, and is called in the note's turn where there is one.
   */
  _runTrashChange<T>(change: TrashChange, run: () => Promise<T>): Promise<T>;
  /** Until the answer is called. */
  followFileOperations<Plan>(follower: FileFollower<Plan>): () => void;
  /** Before the index is loaded: puts the files of interrupted operations where they belong. */
  _finishInterruptedFiles(): Promise<void>;
}
