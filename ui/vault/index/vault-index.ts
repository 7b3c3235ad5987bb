/*
 * Ties the tables of a vault's index to the parts that fill, publish and save them. Free functions
 * do the reading; they get one shared internals object, through which they reach the tables, the
 * links, the feed's families and callbacks into the class. Changes are gathered in a batch, and
 * committing it hands it to the feed and schedules a save when the tables are dirty. Looks at many
 * files wait for each other in a queue, whereas a look at a single path starts at once.
 */
import { nextTurn } from "../../../shared/fs/next-turn";
import type { IVaultFs } from "../../../shared/fs/types";
import { inSlices } from "../../../shared/slices";
import { createLinkIndex } from "../../note/links/link-index";
import type { LinkIndex } from "../../note/links/ports";
import type { WikilinkTarget } from "../../note/links/records";
import {
  applyScanObservations,
  catchUpScan,
  catchUpVault,
  managedCatchUpScan,
  reindexObservedChanges,
  reindexVaultPath,
  rescanVaultAssets,
} from "./catch-up";
import { ChangeFeed } from "./change-feed";
import type { FileFingerprint, IndexChangeBatch, PathChangeKind, VaultChange, VaultIndexChangeEvent } from "./changes";
import { resolveLinkPath } from "./file-names";
import { refreshHabitIndexEntry } from "./habit-refresh";
import { fetchVaultIndex, loadVaultIndex, serializeVaultIndex } from "./index-file";
import { IndexSaver } from "./index-saver";
import type { IndexInternals } from "./internals";
import { pickNoteCover } from "./note-cover";
import { OwnWrites } from "./own-writes";
import { notePath } from "./path-rules";
import type {
  ActiveCheck,
  IndexedDocumentHook,
  ObservedChange,
  ReindexOptions,
  ScanObservation,
  ScanVaultOptions,
  VaultIndex,
} from "./ports";
import { pruneVaultIndex } from "./prune";
import type { NoteMeta } from "./records";
import { scanVault } from "./scan";
import { IndexStore } from "./store";

export interface VaultIndexOptions {
  /** Where a file's link leads in a vault that ties links to notes. Without it, titles decide. */
  readonly resolveWikilink?: (sourceId: string, target: WikilinkTarget) => string | null;
  /** What nobody needs to show the vault waits for this. */
  readonly whenShown?: () => Promise<void>;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}

/** The index of one opened vault, empty until it is loaded or scanned. */
export function createVaultIndex(options: VaultIndexOptions = {}): VaultIndex {
  return new VaultIndexService(options);
}

/** The tables of the index with all that fills, saves and publishes them. */
class VaultIndexService extends IndexStore implements VaultIndex {
  readonly links: LinkIndex<NoteMeta>;
  private readonly internals: IndexInternals;
  private readonly feed: ChangeFeed;
  private readonly saver: IndexSaver;
  private readonly ownWrites = new OwnWrites();
  /**
   * The end of the queue of looks. It settles when the last one is done and never rejects,
   * whatever became of that look.
   */
  private lastLook: Promise<unknown> = Promise.resolve();
  /**
   * The reading of stored links that is under way, shared by everybody who asks meanwhile; null
   * when there is none.
   */
  private linksRead: Promise<void> | null = null;

  constructor({ resolveWikilink, whenShown, now = Date.now }: VaultIndexOptions) {
    super(whenShown);
    this.links = createLinkIndex<NoteMeta>({
      getNoteMeta: (id) => this.getNoteMeta(id),
      getFile: (key) => this.getFile(key),
      resolveWikilink: resolveWikilink ?? ((_, { target }) => this.lookupFile(target)),
      readAgain: (key) => this.forgetReading(key),
      resolvePath: (source, link) => resolveLinkPath(this, source, link),
    });
    // The feed asks for the file system through a function, because internals is assigned only
    // afterwards and itself needs the feed's families. Neither of the two can be complete before
    // the other.
    this.feed = new ChangeFeed(this, () => this.internals.fs);
    // One object for the whole life of the index: whoever holds it sees a later value of fs or
    // fetched. The feed and the saver ask for fs anew each time for the same reason, as it is
    // still null here.
    this.internals = {
      store: this,
      links: this.links,
      families: this.feed.families,
      ownWrites: this.ownWrites,
      fs: null,
      fetched: null,
      readLinks: () => this.readLinks(),
      commit: (batch) => this.commitIndexChanges(batch),
      scheduleSave: () => this.scheduleIndexSave(),
    };
    this.saver = new IndexSaver({
      isDirty: () => this.dirty,
      setDirty: (dirty) => {
        this.dirty = dirty;
      },
      serialize: () => serializeVaultIndex(this.internals, now()),
      currentFs: () => this.internals.fs,
    });
  }

  protected override bareFileGone(key: string): void {
    this.links.removeNoteLinks(key);
  }

  protected override bareFileMoved(from: string, to: string): void {
    this.links.moveFileLinks(from, to);
    // The title is looked up under the new path, so the store must have moved the file by now. A
    // move leaves the title as it is, which is why the same one is passed twice; it is null when
    // the store has no file there.
    const title = this.getFile(to)?.title ?? null;
    this.links.refreshLinksForTitle(to, title, title);
  }

  pruneVaultIndex(keeps: (path: string) => boolean): number {
    return pruneVaultIndex(this.internals, keeps);
  }

  getFirstBodyImage(noteId: string): string | null {
    const meta = this.getFile(noteId);
    // Only links that the index already holds are considered, and the file isn't read for it. A
    // file that is unknown, or has no reference specs, gives null.
    const references = meta && this.links.getFileReferenceSpecs(noteId);
    return references ? pickNoteCover(references.links, notePath(meta)) : null;
  }

  markNoteWriteStarted(noteId: string): void {
    // Every start needs its end: recordNoteWriteTime after a success, markNoteWriteFailed
    // otherwise.
    this.ownWrites.start(noteId);
  }

  markNoteWriteFailed(noteId: string): void {
    this.ownWrites.end(noteId);
  }

  recordNoteWriteTime(noteId: string, modifiedAt: number): void {
    // Patches only when the time differs, so recording the same time twice changes nothing. The
    // write is ended in either case.
    if (this.getNoteMeta(noteId)?.lastModified !== modifiedAt) {
      this.patchNoteMeta(noteId, { lastModified: modifiedAt });
    }
    this.ownWrites.end(noteId);
  }

  // Publishing

  commitIndexChanges(batch: IndexChangeBatch): void {
    this.feed.commit(batch);
    // A path in the batch has just been taken in anew, so it no longer counts as outdated. This
    // happens after the feed has the batch and before a save is scheduled.
    for (const path of batch.paths.keys()) this.unreadable.outdated.delete(path);
    if (this.dirty) this.scheduleIndexSave();
  }

  async commitAndSaveIndexChanges(batch: IndexChangeBatch, options: { deferSave?: boolean } = {}): Promise<void> {
    this.commitIndexChanges(batch);
    // With deferSave the caller doesn't wait for the disk, but the commit above has still
    // scheduled a save if the index is dirty.
    if (!options.deferSave) await this.saveVaultIndex();
  }

  onVaultIndexChange(listener: (event: VaultIndexChangeEvent) => void): () => void {
    return this.feed.onEvent(listener);
  }

  onIndexChangeList(listener: (changes: readonly VaultChange[]) => void): () => void {
    return this.feed.onChanges(listener);
  }

  onNoteTypeChange(type: string, listener: () => void): () => void {
    return this.feed.onType(type, listener);
  }

  subscribeNotesOfType(type: string, listener: (notes: readonly NoteMeta[]) => void): () => void {
    const tell = () => listener(this.listNoteMetaOfType(type));
    const remove = this.feed.onType(type, tell);
    // The first list arrives before the caller holds the function that removes the listener. Later
    // calls get the whole list afresh, not just what changed.
    tell();
    return remove;
  }

  onIndexedPaths(listener: (paths: readonly string[], fullReset: boolean) => void): () => void {
    return this.feed.onPaths(listener);
  }

  addIndexedDocumentHook(hook: IndexedDocumentHook): () => void {
    return this.feed.onDocuments(hook);
  }

  subscribeVaultFile(path: string, listener: () => void): () => void {
    return this.feed.families.subscribeFile(path, listener);
  }

  subscribeVaultFilePrefix(prefix: string, listener: (path: string, kind: PathChangeKind) => void): () => void {
    return this.feed.families.subscribePrefix(prefix, listener);
  }

  notifyVaultFileChanged(path: string, kind: PathChangeKind = "modified"): void {
    // Goes straight to the feed without a batch: nothing is reindexed here and no save is
    // scheduled.
    this.feed.notifyFile(path, kind);
  }

  refreshFileFingerprint(path: string, fs?: IVaultFs): Promise<FileFingerprint> | null {
    return this.feed.families.refresh(path, fs);
  }

  detectFileFamilyChanges(
    fs: IVaultFs,
    batch: IndexChangeBatch,
    alreadyChanged: Iterable<string> = [],
    includes: (path: string) => boolean = () => true,
  ): Promise<void> {
    return this.feed.families.detectChanges(fs, batch, alreadyChanged, includes);
  }

  // Reading the vault

  scanVault(fs: IVaultFs, options?: ScanVaultOptions): Promise<void> {
    return this.inTurn(() => scanVault(this.internals, fs, options));
  }

  async readLinks(): Promise<void> {
    // A reading under way is checked first, so that whoever comes during it waits for its end
    // instead of returning with half of the links.
    if (this.linksRead === null && !this.links.hasStoredLinks()) return;
    // It begins while a vault opens, with which whoever shows it has enough to do.
    this.linksRead ??= nextTurn()
      .then(() => inSlices(this.links.readStoredLinks()))
      .finally(() => {
        // Cleared after a failure as well, so the next call can try again. The failure itself
        // still reaches everyone who waited for this reading.
        this.linksRead = null;
      });
    await this.linksRead;
  }

  reindexVaultPath(
    fs: IVaultFs,
    path: string,
    change: ObservedChange,
    batch: IndexChangeBatch,
    options?: ReindexOptions,
  ): Promise<void> {
    // Not queued, so it may run between the steps of a longer look that is waiting for the disk.
    return reindexVaultPath(this.internals, fs, path, change, batch, options);
  }

  reindexObservedChanges(
    fs: IVaultFs,
    changes: ReadonlyMap<string, ObservedChange>,
    batch: IndexChangeBatch,
  ): Promise<string[]> {
    return this.inTurn(() => reindexObservedChanges(this.internals, fs, changes, batch));
  }

  catchUpScan(fs: IVaultFs, batch: IndexChangeBatch, checkActive?: ActiveCheck): Promise<void> {
    // The queue doesn't ask checkActive while the look waits; it is only passed on to the look
    // itself. The batch stays with the caller, and the watcher commits it even when the look has
    // failed.
    return this.inTurn(() => catchUpScan(this.internals, fs, batch, checkActive));
  }

  managedCatchUpScan(
    fs: IVaultFs,
    batch: IndexChangeBatch,
    roots: readonly string[],
    admits?: (path: string) => boolean,
  ): Promise<void> {
    return this.inTurn(() => managedCatchUpScan(this.internals, fs, batch, roots, admits));
  }

  catchUpVault(fs: IVaultFs): Promise<void> {
    return this.inTurn(() => catchUpVault(this.internals, fs));
  }

  applyScanObservations(
    fs: IVaultFs,
    observations: Iterable<ScanObservation>,
    admits?: (path: string) => boolean,
    options?: { readonly complete?: boolean; readonly checkActive?: ActiveCheck },
  ): Promise<void> {
    return this.inTurn(() => applyScanObservations(this.internals, fs, observations, admits, options));
  }

  rescanVaultAssets(fs: IVaultFs, roots?: readonly string[]): Promise<void> {
    return this.inTurn(() => rescanVaultAssets(this.internals, fs, roots));
  }

  refreshHabitIndexEntry(
    fs: IVaultFs,
    habit: NoteMeta,
    batch: IndexChangeBatch,
    checkActive: ActiveCheck,
  ): Promise<void> {
    return refreshHabitIndexEntry(this.internals, fs, habit, batch, checkActive);
  }

  /**
   * Looks at many files come one after the other: what an earlier one read may be out of date by the time it is
   * entered. A look at one file, for which somebody waits, doesn't queue.
   */
  private inTurn<T>(look: () => Promise<T>): Promise<T> {
    // The look starts once the one before has settled. A look must not wait for another queued
    // method of this index: that one would stand behind it in the queue, and neither would ever
    // finish.
    const result = this.lastLook.then(look);
    // The caller gets the failure through result, while the queue swallows it. Without the catch,
    // one failed scan would make every later look reject without having run.
    this.lastLook = result.catch(() => {});
    return result;
  }

  // Storing the index

  fetchVaultIndex(fs: IVaultFs): void {
    fetchVaultIndex(this.internals, fs);
  }

  loadVaultIndex(fs: IVaultFs): Promise<{ readonly ok: true; readonly lastCleanShutdown: number } | null> {
    return loadVaultIndex(this.internals, fs);
  }

  saveVaultIndex(fs?: IVaultFs, options: { readonly throwOnError?: boolean } = {}): Promise<void> {
    return this.saver.save(fs, options.throwOnError);
  }

  scheduleIndexSave(): void {
    this.saver.schedule();
  }

  dispose(): void {
    // Only the saver is disposed of. Listeners stay until the functions returned by their
    // subscriptions are called.
    this.saver.dispose();
  }
}
