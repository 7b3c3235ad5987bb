import type { IVaultFs } from "../../../../shared/fs/types";
import type { SyncWriteHook } from "../writing/sync-write-hook";

/**
 * Gets what a document holds, null where there is none, and gives what it is to hold. It only computes: when another
 * program has written meanwhile, it is asked again.
 */
export type DocumentReviser<T> = (current: Uint8Array | null) => DocumentText<T> | Promise<DocumentText<T>>;

export interface DocumentText<T> {
  /** Null or the same bytes write nothing. */
  readonly bytes: Uint8Array | null;
  readonly value: T;
}

export interface WriteOperations {
  /** Runs a write of a note in the note's queue. Never wait for another turn inside. */
  _lockedWrite<T>(noteId: string, operation: () => Promise<T>): Promise<T>;
  _assertLockedForNote(noteId: string): void;
  /**
   * Runs work that writes other notes once this note's turn is over, before whoever has the turn gets an answer.
   * It runs even when the turn fails later on; its own failure is only logged.
   */
  _afterLockedWrite(noteId: string, work: () => Promise<void>): void;
  /** Runs a write of a shared document in the document's queue; its key is the document's path. */
  _lockedVaultConfigWrite<T>(key: string, operation: () => Promise<T>): Promise<T>;
  /** Whether something runs or waits in that queue. */
  _isVaultConfigLocked(key: string): boolean;
  /** Resolves once every write that was asked for has ended. */
  _writesSettled(): Promise<void>;

  /** Whether anything is being written but these notes. */
  isWritingBeside(noteIds: ReadonlySet<string>): boolean;
  /** Whether the disk takes a small file now. A full or protected one doesn't. */
  takesFiles(): Promise<boolean>;

  attachSyncClient(hook: SyncWriteHook | null): void;
  /** Changes files and tells sync of it, if there is sync. `mutate` does the work on the files. */
  _mutateSynced<T>(paths: readonly string[], mutate: () => Promise<T>): Promise<T>;

  /** The JSON of a file; the fallback where there is none or only blanks. Malformed JSON fails. */
  _readJson<T>(path: string, fallback: T, fs?: Pick<IVaultFs, "read">): Promise<T>;
  /**
   * Reads, changes and writes a document of the vault in one turn of its queue, and gives the reviser's value. `read`
   * takes the place of reading the whole file.
   */
  reviseDocument<T>(path: string, revise: DocumentReviser<T>, read?: () => Promise<Uint8Array | null>): Promise<T>;
  /** The same for a document of settings, with its outcome counted. */
  _updateSettings<T>(path: string, revise: DocumentReviser<T>, read?: () => Promise<Uint8Array | null>): Promise<T>;
}
