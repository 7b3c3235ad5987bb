/*
 * Takes the files that a scan of the vault reports into the index and the reference sources, in
 * batches and in the order they came. Each observed file waits until enough have gathered; then
 * the batch goes to the index, is published as one event, and only after that reaches the
 * references. Files changed since the scan read them are left out of this. At the end the
 * remaining files are taken in, everything seen is applied to the index, and the results are saved
 * before discovery counts as covered. A scan has to end in completion or failure, since both stop
 * the tracking of stale readings.
 */
import { WriteQueues } from "../../../../shared/write-queues";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isNotePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { FileScanObserver, ScannedFile } from "../operations/lifecycle";
import { StaleReadings } from "./stale-readings";

/** So many files, or so many bytes of them, are taken in together: one event for all. */
const FILES_AT_ONCE = 64;
const BYTES_AT_ONCE = 16 * 1024 * 1024;

/** Brings index and references in line with what a scan of the whole vault sees, with the bytes that it has read. */
export function createScanObserver(data: DataLayerInternals): FileScanObserver {
  const { acquireDiscoveryLease } = data.deps;
  const scan = new ObservedScan(data);
  return {
    ...(acquireDiscoveryLease && { acquire: acquireDiscoveryLease }),
    captureSourceVersion: () => scan.moment,
    onFileObserved: (file) => scan.observe(file),
    onScanComplete: () => scan.complete(),
    onScanFailed: () => scan.fail(),
  };
}

class ObservedScan {
  private readonly assertWorkspace: () => void;
  private readonly references;
  private readonly loaded: Promise<void>;
  private readonly readings: StaleReadings;
  /**
   * Observing and completing share this one queue, because both work on the waiting files and
   * their byte count.
   */
  private readonly order = new WriteQueues();
  private readonly seen = new Map<string, ScannedFile>();
  private waiting: ScannedFile[] = [];
  private waitingBytes = 0;

  constructor(private readonly data: DataLayerInternals) {
    this.assertWorkspace = data.workspace.guard();
    this.references = data._referenceSources();
    this.loaded = this.references.load();
    // Its failure is told to whoever observes.
    this.loaded.catch(() => {});
    this.references.beginDiscovery();
    this.readings = new StaleReadings(data.index);
  }

  get moment(): number {
    return this.readings.moment;
  }

  observe(file: ScannedFile): Promise<void> {
    // The version is fixed now, not when the queue gets to the file. A change made while it waits
    // must count as later than the reading.
    const observed = { ...file, sourceVersion: file.sourceVersion ?? this.moment };
    return this.inOrder(async () => {
      await this.loaded;
      this.assertWorkspace();
      const { path, size, modifiedAt, sourceVersion, bytes } = observed;
      if (!this.covers(path)) return;
      // Without the bytes: they are taken in long before the scan ends.
      this.seen.set(path, { path, size, modifiedAt, sourceVersion });
      this.waiting.push(observed);
      this.waitingBytes += bytes?.length ?? 0;
      // Whichever limit is reached first: 64 small files, or two of 8 MiB each, which make 16 MiB.
      // Whoever awaits the last of them waits for the whole batch.
      if (this.waiting.length >= FILES_AT_ONCE || this.waitingBytes >= BYTES_AT_ONCE) await this.takeIn();
    });
  }

  async complete(): Promise<void> {
    const { data, references, assertWorkspace } = this;
    const covers = (path: string) => this.covers(path);
    try {
      await this.inOrder(async () => {
        await this.loaded;
        await this.takeIn();
      });
      assertWorkspace();
      await data.index.applyScanObservations(data.backgroundFs, this.seenAsKnown(), covers, {
        checkActive: assertWorkspace,
      });
      assertWorkspace();
      await references.completeObservedScope(new Set(this.seen.keys()), covers);
      await references.ensurePrepared();
      // A failed save has to throw here. Else discovery would be marked as covered though the
      // index was not stored.
      await data.index.saveVaultIndex(data.fs, { throwOnError: true });
      await references.flushPersistedProgress();
      assertWorkspace();
      references.markDiscoveryCovered();
    } catch (error) {
      references.markDiscoveryIncomplete();
      throw error;
    } finally {
      this.readings.stop();
    }
  }

  fail(): void {
    this.readings.stop();
    this.references.markDiscoveryIncomplete();
  }

  /** What was seen, but where the index knows a later state, that one. */
  private *seenAsKnown(): Iterable<ScannedFile> {
    for (const file of this.seen.values()) {
      // If the scan saw a time of 800 and the file was changed later, so that the index holds 900,
      // 900 is passed on. If the index has no time for it, the scan's stands.
      const isOld = this.readings.isStale(file.path, file.sourceVersion!);
      const modifiedAt = isOld ? this.data.index.indexedModifiedAt(file.path) : null;
      yield modifiedAt === null ? file : { ...file, modifiedAt };
    }
  }

  private covers(path: string): boolean {
    return this.data.workspace.isPersonal || this.data._isActiveWorkspaceIndexPath(path);
  }

  private inOrder(work: () => Promise<void>): Promise<void> {
    return this.order.run("", work);
  }

  /** Enters the files that wait, but for those that somebody changed after the scan looked at them. */
  private async takeIn(): Promise<void> {
    const { data, readings, references, assertWorkspace } = this;
    const files = this.waiting;
    // Emptied before the work begins, so a batch that fails is not taken in a second time.
    this.waiting = [];
    this.waitingBytes = 0;
    const isCurrent = (file: ScannedFile) => !readings.isStale(file.path, file.sourceVersion!);
    const batch = createIndexChangeBatch();
    try {
      for (const file of files) {
        // Asked anew for each file and again in the steps below, because somebody may change a
        // file during any of the awaits.
        if (isCurrent(file)) await this.index(file, batch);
        assertWorkspace();
      }
    } finally {
      // Also after a failure: what was entered before it is published all the same.
      const observed = files.filter(isCurrent).map(({ path }) => path);
      const publish = () => data.index.commitIndexChanges(batch);
      // The loop below asks again which files are current, so this commit must not count as
      // somebody else's change to them.
      readings.withoutOwn(() => data._publishObserved(observed, publish));
    }
    for (const file of files) {
      // The bytes of a file changed since are outdated, so its references are invalidated instead
      // of read from them.
      if (isCurrent(file)) await references.observe(file);
      else references.invalidate(file.path);
      assertWorkspace();
    }
    if (files.length > 0) await references.persist();
  }

  private async index(file: ScannedFile, batch: ReturnType<typeof createIndexChangeBatch>): Promise<void> {
    const { index, backgroundFs } = this.data;
    const { path, size, modifiedAt, bytes, contentHash: hash } = file;
    // Other files still go to the references, and the index gets them with everything seen when
    // the scan completes.
    if (!bytes || !isNotePath(path)) return;
    await index.reindexVaultPath(backgroundFs, path, "modified", batch, {
      authoritative: true,
      snapshot: { bytes, size, modifiedAt, ...(hash !== undefined && { hash }) },
      checkActive: this.assertWorkspace,
    });
  }
}
