import type { FindUnseen, SyncedPathChange } from "../../../records/sync/synced-vault";
import type { PathMove } from "../../../records/workspace/navigation-paths";
import type { VaultIndexChangeEvent } from "../../index/changes";
import type { NoteListFilter, NoteListRow } from "../../index/listings";
import type { DuplicateNoteIdCandidate, NoteMeta } from "../../index/records";
import type { InitializationStage } from "../deps";

export interface InitializationResult {
  readonly vaultReady: boolean;
  /** The index had to be built from the vault's files. */
  readonly rebuilt: boolean;
  readonly noteCount: number;
}

/** Throws to end the work. */
export type CancellationCheck = () => void;

export interface ScannedFile {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt: number;
  /** What `captureSourceVersion` gave before the file was read. Without it, the file is taken as it is now. */
  readonly sourceVersion?: number;
  readonly bytes?: Uint8Array;
  readonly contentHash?: string;
}

/**
 * Takes over what a scan of the vault sees, so that nobody scans twice. The scanner ends with `onScanComplete`, and
 * calls `onScanFailed` when that or anything before it fails.
 */
export interface FileScanObserver {
  /** Keeps other windows from scanning; gives what ends that. */
  acquire?(): Promise<() => void>;
  /** To be asked before a file is read: what changes after that makes the reading worthless. */
  captureSourceVersion(path: string): number;
  onFileObserved(file: ScannedFile): Promise<void>;
  onScanComplete(): Promise<void>;
  onScanFailed(): void;
}

export interface LifecycleOperations {
  /** Brings index and vault together and begins to watch. To be called once. */
  init(): Promise<InitializationResult>;
  suspendForAppBackground(): Promise<void>;
  resumeFromAppBackground(): Promise<void>;
  /** Final for this data layer. */
  shutdown(): Promise<void>;
  /** Starts the full scan that the start put off, once. */
  triggerDeferredScan(): void;
  /** The same, and waits for its end. False when none was owed. */
  _runDeferredScan(): Promise<boolean>;
  /** Whether that scan is still to come, or runs. */
  _isScanOwed(): boolean;
  /** Compares the whole vault, or what is shared of it, with the index by the files' times. */
  _catchUpVault(check?: CancellationCheck): Promise<void>;
  _reportInitializationProgress(stage: InitializationStage, completed?: number, total?: number): void;
  /** Takes in what another program did to a note before the note is written. */
  _ensureStartupNote(noteId: string): Promise<void>;
  /** As `triggerDeferredScan`, but waits for its end and fails when it does. */
  reconcileStartupSources(): Promise<void>;
  /** Goes through all files for what other programs did, also to those that the index leaves out. */
  discoverExternalChanges(options?: {
    readonly checkCancelled?: CancellationCheck;
    /** Reads every file, also those that look unchanged. */
    readonly audit?: boolean;
  }): Promise<void>;
  /** The same at the person's wish, or once a storage is back. */
  requestRepair(options?: { readonly checkCancelled?: CancellationCheck }): Promise<void>;
  createFileSyncScanObserver(): FileScanObserver;
  /** Makes sure that the index, or its entry of one note, is what the disk holds. */
  reconcileSearchSources(check: CancellationCheck, noteId?: string): Promise<void>;
}

export interface FeedOperations {
  onVaultChange(listener: (event: VaultIndexChangeEvent) => void): () => void;
  /** Hands over the notes that match now, and again after each change among them. */
  subscribeWithHints(filter: NoteListFilter, listener: (rows: readonly NoteListRow[]) => void): () => void;
  listAllMeta(): readonly NoteMeta[];
  /** Takes in files that sync has changed. Sync hands them over again should it fail. `findUnseen` as in `SyncedVault`. */
  applySyncedPathChanges(changes: readonly SyncedPathChange[], findUnseen?: FindUnseen): Promise<void>;
  /** Another program has renamed these files here. Soon, what names them follows. */
  followFilesRenamedOutside(moves: readonly PathMove[]): void;
  listBare(): readonly NoteMeta[];
  /** The notes that no list shows, because another file has their id: mostly copies made in a file manager. */
  listHiddenCopies(): readonly DuplicateNoteIdCandidate[];
  listNotesByDeclaredType(type: string): NoteMeta[];
}
