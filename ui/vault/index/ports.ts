import type { IVaultFs } from "../../../shared/fs/types";
import type { LinkIndex } from "../../note/links/ports";
import type {
  FileFingerprint,
  IndexChangeBatch,
  IndexedDocument,
  PathChangeKind,
  VaultChange,
  VaultIndexChangeEvent,
} from "./changes";
import type {
  AssetLookup,
  AssetMeta,
  DuplicateNoteIdEntry,
  FileKey,
  NoteMeta,
  SourceFingerprintRecord,
} from "./records";
import type { UnreadableEntry } from "./unreadable-entries";

/** Whether a vault path is left out, with all below it. */
export type IgnorePredicate = (path: string) => boolean;
/** Throws once the work is of no use any more, as after a change of workspace. */
export type ActiveCheck = () => void;

/**
 * Everything the interface knows of the open vault without reading its files: one instance for each open vault.
 * Answers come at once. Paths start at the vault's root.
 */
export interface VaultIndex extends IndexLookups, IndexEdits, IndexFeed, IndexScans, IndexStorage {
  readonly links: LinkIndex<NoteMeta>;
}

export interface IndexLookups {
  getNoteMeta(noteId: string): NoteMeta | null;
  getNoteMetaByPath(path: string): NoteMeta | null;
  /** In the order in which the notes became known, as all lists of notes. */
  listNoteMeta(): readonly NoteMeta[];
  listNoteMetaOfType(type: string): readonly NoteMeta[];
  /** Each note once. */
  listNotesOfTypes(types: readonly string[]): readonly NoteMeta[];
  /** Letter case doesn't count. */
  listNotesByTitle(title: string): readonly NoteMeta[];
  /** The note a wikilink's target means. Null when it means none, or a file without an id. */
  lookupNoteIdByTitle(target: string): string | null;
  /**
   * The Markdown file a wikilink's target means: by path when it names a folder, else by title, and by the name of its
   * file when no title fits. A note is given by its id, a file without one by its `fileKeyOf`. With `isAmong`, no other
   * files count.
   */
  lookupFile(target: string, isAmong?: (key: FileKey) => boolean): string | null;
  /** What `lookupFile` gives, for the file at a path. */
  getFileKey(path: string): string | null;
  /** The same for a path that a link may write in another letter case. */
  findFileKey(path: string): string | null;
  /** A note, or a file without an id. */
  getFile(key: FileKey): NoteMeta | null;
  /** What a file goes by that had this key: it may have got an id since, or been moved. */
  currentKeyOf(key: FileKey): FileKey;
  /** How many files a link of this name could mean. */
  countFilesNamed(name: string): number;
  /** Whether another Markdown file of its folder has a file's title. */
  hasNamesakeBeside(file: Pick<NoteMeta, "id" | "title" | "subdir">): boolean;
  /** With the files that have no id. */
  listFilesByTitle(title: string): readonly NoteMeta[];

  getBareFile(path: string): NoteMeta | null;
  /** The note that stood at a path until another program deleted it, or wrote the file without its id. */
  getFormerNote(path: string): NoteMeta | null;
  listBareFiles(): readonly NoteMeta[];
  /** Notes and files without an id in which two versions stand until somebody chooses. The same list until that changes. */
  listClashedFiles(): readonly NoteMeta[];

  getAssetMeta(path: string): AssetMeta | null;
  listAssetMeta(): AssetMeta[];
  /** The files of canvases and drawings, which are no assets: most belong to a note. Some may be gone by now. */
  listBoardFiles(): AssetMeta[];
  /** Files and folders that are there, but in no other list, because they couldn't be read. */
  listUnreadable(): readonly UnreadableEntry[];
  /** Notes that may be known as they were before their last change, since the last look at them failed. */
  listOutdated(): readonly string[];
  /** Until this is true, a missing asset may only be one that hasn't been seen yet. */
  isAssetIndexComplete(): boolean;
  /** Finds an asset by its path, or by its name and the end of its folder. */
  lookupAssetPath(reference: string): AssetLookup;
  /** Whether another asset has the name of this one, in whatever letter case. */
  hasAssetNamesake(path: string): boolean;

  /** Known folders, with those that hold no note. */
  listFolders(): string[];
  listIndexedPaths(): string[];
  /** The time of change that the index holds for whatever is at the path. */
  indexedModifiedAt(path: string): number | null;
  getSourceFingerprint(path: string): SourceFingerprintRecord | null;
  /** First for whoever wants those of many files: just after a start they aren't read yet, and all at once take long. */
  readFingerprints(): Promise<void>;
  getSearchRevision(noteId: string): string | null;
  /** The path or address of the picture that stands for the note in cards. */
  getFirstBodyImage(noteId: string): string | null;

  isDuplicateNoteId(noteId: string): boolean;
  listDuplicateNoteIds(): DuplicateNoteIdEntry[];

  /**
   * Offers the files with this text, number or boolean under a property, from the given position on, until the
   * visitor answers false. Private ones are never among them.
   */
  visitScalarPropertyBucket(
    property: string,
    value: unknown,
    offset: number,
    visitor: (note: NoteMeta) => boolean,
  ): { readonly nextOffset: number; readonly exhausted: boolean };
  /**
   * Offers the files whose property may point to a file, by its id or by a link of its name, until the visitor answers
   * false. Which of two namesakes a link means, `readReference` tells.
   */
  visitRelatedNoteIds(property: string, targetId: string, visitor: (sourceId: string) => boolean): void;

  /** The notes that name this file as their handwriting. */
  listInkSidecarOwners(sidecarPath: string): string[];
  /** An object that stays the same as long as an ink note keeps its two files and its privacy. */
  getInkPairToken(noteId: string): object | null;

  /** Rises with every change that anybody could see. */
  getIndexRevision(): number;
  getIgnorePredicate(): IgnorePredicate;
}

/** Changes of the tables. They tell nobody: record what you did in a batch and commit it. */
export interface IndexEdits {
  upsertNoteMeta(meta: NoteMeta): void;
  /** Replaces the given fields; one given as undefined goes. An unknown id changes nothing. */
  patchNoteMeta(noteId: string, changes: Partial<NoteMeta>): void;
  removeNoteMeta(noteId: string): void;
  putBareFile(meta: NoteMeta): void;
  removeBareFile(subdir: string, filename: string): void;
  moveBareFile(from: string, to: string): NoteMeta | null;
  /** A bare file has become a note. */
  promoteBareFile(subdir: string, filename: string, meta: NoteMeta): void;
  /** A note goes by another id now. */
  followNoteId(from: string, to: string): void;
  putAsset(meta: AssetMeta): void;
  removeAsset(path: string): void;
  addFolder(path: string): void;
  /** With all folders below it. */
  removeFolder(path: string): void;
  renameFolder(from: string, to: string): void;
  /** Null forgets it. */
  setSourceFingerprint(path: string, fingerprint: SourceFingerprintRecord | null): void;
  setSearchRevision(noteId: string, revision: string | null): void;
  recordDuplicateNoteId(
    noteId: string,
    candidates: readonly { readonly meta: NoteMeta; readonly path: string }[],
    indexedPath: string,
  ): void;
  /** Drops everything whose path fails the test, and tells how many files that were. */
  pruneVaultIndex(keeps: (path: string) => boolean): number;
  /** Null goes back to leaving out only what no vault shows, such as hidden folders. */
  setIgnorePredicate(predicate: IgnorePredicate | null): void;

  /**
   * The application is about to write a note's file. Until `recordNoteWriteTime` or `markNoteWriteFailed`, outside
   * changes of that file wait, so that the write isn't taken for one of them. Always end what you begin.
   */
  markNoteWriteStarted(noteId: string): void;
  markNoteWriteFailed(noteId: string): void;
  /** The file's time after the write: an event that reports the same time is an echo. */
  recordNoteWriteTime(noteId: string, modifiedAt: number): void;
}

export interface IndexFeed {
  /** Publishes a batch to everybody, in a fixed order, before it returns. An empty one changes nothing. */
  commitIndexChanges(batch: IndexChangeBatch): void;
  /** Also saves the index: at once, or with the next delayed save. */
  commitAndSaveIndexChanges(batch: IndexChangeBatch, options?: { readonly deferSave?: boolean }): Promise<void>;

  onVaultIndexChange(listener: (event: VaultIndexChangeEvent) => void): () => void;
  /** The notes of each committed batch. */
  onIndexChangeList(listener: (changes: readonly VaultChange[]) => void): () => void;
  /** Calls after each batch that touched notes of the type, not at subscription. */
  onNoteTypeChange(type: string, listener: () => void): () => void;
  /** Hands over the notes of a type now, and again after every change among them. */
  subscribeNotesOfType(type: string, listener: (notes: readonly NoteMeta[]) => void): () => void;
  /** The paths of each committed batch, before anybody else hears of it. */
  onIndexedPaths(listener: (paths: readonly string[], fullReset: boolean) => void): () => void;
  /** Sees each batch's texts and may tell which of the things it reads from a body changed. */
  addIndexedDocumentHook(hook: IndexedDocumentHook): () => void;

  /** Watches one file that is neither note nor asset, such as a document of settings. */
  subscribeVaultFile(path: string, listener: () => void): () => void;
  subscribeVaultFilePrefix(prefix: string, listener: (path: string, kind: PathChangeKind) => void): () => void;
  /** Tells the file's listeners at once, outside any batch. */
  notifyVaultFileChanged(path: string, kind?: PathChangeKind): void;
  refreshFileFingerprint(path: string, fs?: IVaultFs): Promise<FileFingerprint> | null;
  /** Compares every watched file with what it was, and records what changed. */
  detectFileFamilyChanges(
    fs: IVaultFs,
    batch: IndexChangeBatch,
    alreadyChanged?: Iterable<string>,
    includes?: (path: string) => boolean,
  ): Promise<void>;
}

export type IndexedDocumentHook = (
  documents: readonly IndexedDocument[],
) => readonly { readonly id: string; readonly changedKeys: readonly unknown[] }[] | undefined;

/** The content of a file that somebody has read already. */
export interface SourceSnapshot {
  readonly bytes: Uint8Array;
  readonly size: number;
  readonly modifiedAt: number;
  readonly hash?: string;
}

export type ObservedChange = PathChangeKind | { readonly renamed: { readonly from: string; readonly to: string } };

export interface ReindexOptions {
  /** Reads the file even when its time says that the index knows it. */
  readonly authoritative?: boolean;
  readonly snapshot?: SourceSnapshot;
  readonly checkActive?: ActiveCheck;
  /** The caller has made sure that nothing is at the path. */
  readonly confirmedMissing?: boolean;
  /** This file is the one to show for its id, should another claim it too. */
  readonly reconcileId?: string;
}

/** A file as a scan of the vault saw it. */
export interface ScanObservation {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt: number;
  readonly bytes?: Uint8Array;
  readonly contentHash?: string;
}

export interface IndexScans {
  /** Rebuilds the index from the vault's files. Publish it with a commit that has `fullReset` set, and save it. */
  scanVault(fs: IVaultFs, options?: ScanVaultOptions): Promise<void>;
  /**
   * After a scan, or when the index was loaded, the links between notes are read without holding anybody up. Until this
   * resolves, backlinks may be missing; a catch-up waits for it.
   */
  readLinks(): Promise<void>;
  /** Brings the entry of one path in line with the disk and records in the batch what changed. */
  reindexVaultPath(
    fs: IVaultFs,
    path: string,
    change: ObservedChange,
    batch: IndexChangeBatch,
    options?: ReindexOptions,
  ): Promise<void>;
  /**
   * The same for all that a watcher reported, by path, with what lies in folders among them. A file that moved stays
   * the same note. Answers with the paths that could not be read; the index keeps what it knew of them.
   */
  reindexObservedChanges(
    fs: IVaultFs,
    changes: ReadonlyMap<string, ObservedChange>,
    batch: IndexChangeBatch,
  ): Promise<string[]>;
  /** Finds what changed while nobody watched, by the files' times. The caller commits the batch. */
  catchUpScan(fs: IVaultFs, batch: IndexChangeBatch, checkActive?: ActiveCheck): Promise<void>;
  /** The same below some folders, for the files that are admitted. */
  managedCatchUpScan(
    fs: IVaultFs,
    batch: IndexChangeBatch,
    roots: readonly string[],
    admits?: (path: string) => boolean,
  ): Promise<void>;
  /** Catches up the whole vault and publishes what it found. */
  catchUpVault(fs: IVaultFs): Promise<void>;
  /** Takes over what another scan saw and read, and publishes it. A partial scan deletes nothing. */
  applyScanObservations(
    fs: IVaultFs,
    observations: Iterable<ScanObservation>,
    admits?: (path: string) => boolean,
    options?: { readonly complete?: boolean; readonly checkActive?: ActiveCheck },
  ): Promise<void>;
  rescanVaultAssets(fs: IVaultFs, roots?: readonly string[]): Promise<void>;
  /** Brings a habit's summary of recent days up to date. Fails when the note changed meanwhile. */
  refreshHabitIndexEntry(
    fs: IVaultFs,
    habit: NoteMeta,
    batch: IndexChangeBatch,
    checkActive: ActiveCheck,
  ): Promise<void>;
}

export interface ScanVaultOptions {
  /** Reports progress after so many files. */
  readonly yieldEvery?: number;
  readonly onProgress?: (progress: ScanProgress) => void;
}

export interface ScanProgress {
  readonly scanned: number;
  /** So many files the vault turned out to hold by now. All are found long before they are read. */
  readonly found: number;
}

export interface IndexStorage {
  /** Begins to read the file for the `loadVaultIndex` to come: with a large vault, it takes a while to arrive. */
  fetchVaultIndex(fs: IVaultFs): void;
  /** Null when there is no index to load, so that the vault has to be scanned. Fails when it can't be read. */
  loadVaultIndex(fs: IVaultFs): Promise<{ readonly ok: true; readonly lastCleanShutdown: number } | null>;
  /** Resolves once the file holds what the index knows. A failure is only logged, unless asked for. */
  saveVaultIndex(fs?: IVaultFs, options?: { readonly throwOnError?: boolean }): Promise<void>;
  /** Saves once the index has been quiet for a moment. */
  scheduleIndexSave(): void;
  /** Ends delayed work; nothing is saved after it. */
  dispose(): void;
}
