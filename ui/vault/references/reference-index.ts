import { isErrorNamed } from "../../../shared/fs/errors";
import { folderOf } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import { prepareAhead } from "../index/prepare-ahead";
import { loadCanvasDetail } from "./canvas-detail";
import type { PreparedKeys, ReferenceDependencyGraph } from "./dependency-graph";
import { isComplete, isFresh } from "./freshness";
import { ReferenceIndexSaver } from "./index-saver";
import { BACKGROUND_DELAY_MS, DEFAULT_PAGE_SIZE, MAX_PENDING_PATHS, MAX_SOURCE_BYTES } from "./limits";
import { findOccurrences } from "./occurrences";
import type {
  CanvasDetailOptions,
  FileReferenceSourcePort,
  ObservedFile,
  ReferenceResolutionContext,
  ReferenceWorkOptions,
} from "./ports";
import type {
  CanvasCardDetail,
  OccurrenceOptions,
  ReferenceCoverage,
  ReferenceDiagnostic,
  ReferenceOccurrence,
  ReferenceQueryResult,
  ReferenceRow,
  ReferenceSource,
  ReferenceSourceRecord,
  ReferenceStatus,
  ReferenceTarget,
} from "./records";
import { refersByProperty } from "./resolve-target";
import { absentRecord, SourceReader, type SourceReading, unreadRecord } from "./source-reader";
import { ReferenceSourceTable } from "./source-table";

type PreparedReading = SourceReading & {
  /** Of the index's changes, from when the reading began. */
  readonly generation: number;
  readonly prepared: PreparedKeys | undefined;
};

const SOURCES_PER_REPORT = 16;
/** So many files are read while one is analysed. */
const READ_AHEAD = 8;
/** So many files are looked for at once. */
const LOOK_AHEAD = 64;
/** So much work, and no more, is lost when the application ends in the middle of it. */
const RECORDS_PER_SAVE = 25_000;

/** What decides, beside the files themselves, where references lead. */
type Meanings = "properties" | "links" | "folders";

/**
 * Knows which files of the workspace refer to which notes and files. Sources that changed wait in a queue until
 * somebody asks or the background gets to them; what was found is kept for the next start.
 */
export class ReferenceIndex {
  private readonly table = new ReferenceSourceTable();
  private readonly saver: ReferenceIndexSaver;
  private readonly reader: SourceReader;
  /** The sources to analyse, each with the number of its last call. */
  private readonly pending = new Map<string, number>();
  /** Those of them whose text is known, and only leads elsewhere. */
  private readonly resolutionPending = new Set<string>();
  /** Those that nobody has called changed: their records are from an earlier start, and true if the file is the same. */
  private readonly confirmationPending = new Set<string>();
  /** Their records are from an earlier start, which may have ended before it heard of all files that came and went. */
  private readonly unresolved = new Set<string>();
  /** Their records tell what an open view held. Once that is closed, only the file counts, which may have changed meanwhile. */
  private readonly viewed = new Set<string>();
  /** What was defined anew since the sources that it concerns were last queued. */
  private readonly redefined = new Set<Meanings>();
  private readonly pathVersions = new Map<string, number>();
  private readonly listeners = new Set<() => void>();
  private serial = 0;
  private invalidationGeneration = 0;
  private resetGeneration = 0;
  private coverageState: ReferenceCoverage = "unknown";
  private prepared = false;
  private loaded = false;
  private loading: Promise<void> | null = null;
  private preparing: Promise<void> | null = null;
  private draining: Promise<void> | null = null;
  private preparationFailure: unknown = null;
  private background = false;
  private backgroundTimer: ReturnType<typeof setTimeout> | null = null;
  private backgroundAbort: AbortController | null = null;
  private isNotifying = false;

  constructor(private readonly ports: FileReferenceSourcePort) {
    this.reader = new SourceReader(ports);
    this.saver = new ReferenceIndexSaver(ports, this.table, () => this.changedPaths());
  }

  /** Who refers to whom. Read only. */
  get index(): ReferenceDependencyGraph {
    return this.table.index;
  }

  /** Whether all sources were looked at. Some may have changed since. */
  get isPrepared(): boolean {
    return this.prepared;
  }

  /** Hears, at most once a turn, that status or content may have changed. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  status(): ReferenceStatus {
    const { index, failed, unsupported } = this.table;
    return {
      state: this.state(),
      coverage: this.coverageState,
      indexedSources: index.size,
      pendingSources: this.pending.size,
      failedSources: failed.size,
      unsupportedSources: unsupported.size,
      generation: this.serial,
    };
  }

  // Questions

  query(
    targets: readonly ReferenceTarget[],
    excludedOwners: Iterable<string> = [],
    offset = 0,
    limit = DEFAULT_PAGE_SIZE,
  ): ReferenceQueryResult {
    const { ports, index } = this;
    const impact = index.impact(targets, {
      excludedOwners: new Set(excludedOwners),
      offset,
      limit,
      readable: (source) => ports.readable(source),
      identity: (target) => ports.targetIdentity(target),
    });
    const rows = impact.rows.map((row) => ({ ...row, revision: index.get(row.source.path)!.revision }));
    return { ...impact, rows, status: this.status() };
  }

  /** The sources that may hold more references than are known. */
  diagnostics(limit = DEFAULT_PAGE_SIZE): ReferenceDiagnostic[] {
    const { index, failed, unsupported } = this.table;
    const found: ReferenceDiagnostic[] = [];
    for (const path of new Set([...failed, ...unsupported])) {
      const source = this.ports.source(path) ?? index.get(path)?.source;
      if (source && this.ports.readable(source)) {
        found.push({ source: { ...source }, reason: failed.has(path) ? "unreadable" : "unsupported" });
      }
      if (found.length >= limit) break;
    }
    return found;
  }

  /** Of the sources that can't be read. What is known of them may be out of date. */
  unreadRecords(): ReferenceSourceRecord[] {
    const found = this.diagnostics(Number.POSITIVE_INFINITY).filter(({ reason }) => reason === "unreadable");
    return found.map(({ source }) => unreadRecord(source));
  }

  occurrences(path: string, target: ReferenceTarget, options?: OccurrenceOptions): Promise<ReferenceOccurrence[]> {
    return findOccurrences(this.ports, () => this.index.get(path), target, options);
  }

  canvasDetail(row: ReferenceRow, options?: CanvasDetailOptions): Promise<CanvasCardDetail> {
    return loadCanvasDetail(this.ports, row, options);
  }

  // Changes

  /** What is known of the path is out of date. */
  invalidate(path: string, keepResolution = false): void {
    const { table } = this;
    this.invalidationGeneration += 1;
    const isKnown = table.index.get(path) || table.failed.has(path) || table.unsupported.has(path);
    if (!isKnown && !this.ports.source(path)) return;
    if (!keepResolution) this.resolutionPending.delete(path);
    this.confirmationPending.delete(path);
    this.countVersion(path);
    this.preparationFailure = null;
    table.coverage.delete(path);
    this.enqueue(path);
    this.notify();
    this.saver.scheduleProgress();
    this.schedule();
  }

  /** Has the files looked at whose views were closed since they were last gone through. */
  leaveClosedViews(): void {
    for (const path of this.viewed) {
      const source = this.ports.source(path);
      if (source && this.ports.hasLiveSource(source)) continue;
      this.viewed.delete(path);
      this.invalidate(path);
    }
  }

  /** The references of the path may lead elsewhere, though its text is the same. */
  invalidateResolution(path: string): void {
    // Only a record that is known to be current may do without its text.
    const isEnough = !this.pending.has(path) && this.table.coverage.has(path);
    this.invalidate(path, true);
    if (isEnough && this.pending.has(path)) this.resolutionPending.add(path);
  }

  /** What properties or links mean has changed, or which folders others have, too. The next flush finds the sources that this concerns. */
  invalidatePreparation(meanings: Meanings): void {
    this.reader.forgetContext();
    this.redefined.add(meanings);
    this.notify();
    this.schedule();
  }

  /** Another number after each change of the path. */
  observationVersion(path: string): number {
    return this.pathVersions.get(path) ?? 0;
  }

  /** What one file refers to now, also while most of the others are unknown. Null for one that can't refer to any. */
  async look(path: string): Promise<ReferenceSourceRecord | null> {
    const reading = await this.reader.read(path, undefined, { mayKeepText: false, mayKeepFile: false });
    return reading.source && reading.record;
  }

  /** Takes in a file that a scan has seen. */
  observe(entry: ObservedFile): Promise<void> {
    return this.observeEntry(entry);
  }

  async observeEntry(entry: ObservedFile, context?: ReferenceResolutionContext): Promise<void> {
    const { ports, table } = this;
    const { path, bytes } = entry;
    const source = ports.source(path);
    if (!source || !ports.readable(source)) return;
    const known = table.index.get(path);
    const isPending = this.pending.has(path);
    // An open view has the last word. Once it is closed, nobody else would find a source that isn't known yet.
    if (!isPending && !known && ports.hasLiveSource(source)) return this.invalidate(path);
    if (isPending || ports.hasLiveSource(source)) return this.schedule();
    if (!bytes && known && isFresh(known, entry)) {
      table.coverage.add(path);
      table.failed.delete(path);
      this.preparationFailure = null;
      return this.notify();
    }
    if (!bytes || bytes.length > MAX_SOURCE_BYTES) return this.invalidate(path);

    const epoch = ports.epoch();
    const version = this.observationVersion(path);
    const isCurrent = () =>
      ports.epoch() === epoch && this.observationVersion(path) === version && ports.source(path) !== null;
    try {
      const text = new TextDecoder().decode(bytes);
      const record = await this.reader.analyse(source, text, { file: entry, hash: entry.contentHash, context });
      const prepared = await table.index.prepare(record);
      if (!isCurrent()) return;
      table.takeIn(record, prepared);
      table.coverage.add(path);
      this.serial += 1;
      this.saver.markDirty(path);
      this.preparationFailure = null;
      this.notify();
    } catch {
      // A reading that fails here is done again from the file, and told of if it fails there too.
      if (isCurrent()) this.invalidate(path);
    }
    this.schedule();
  }

  /** The scan has seen all these paths; whatever else is in its scope is gone. */
  async completeObservedScope(paths: ReadonlySet<string>, includes: (path: string) => boolean): Promise<void> {
    const { ports, table } = this;
    const epoch = ports.epoch();
    const slices = new Slices();
    // Also of one that its disk didn't give, and that may never have been there.
    for (const path of new Set([...table.index.paths(), ...table.failed])) {
      // The file itself has the last word.
      if (!paths.has(path) && includes(path)) this.invalidate(path);
      if (!slices.due()) continue;
      await slices.rest();
      if (ports.epoch() !== epoch) return;
    }
    for await (const source of this.prepared ? [] : ports.sources()) {
      if (ports.epoch() !== epoch) return;
      const { path, ownerPath } = source;
      // Most notes have no file of their own beside them. A scan that saw the note has looked for it there.
      const isBeside = path !== ownerPath && folderOf(path) === folderOf(ownerPath);
      const isMissing = isBeside && paths.has(ownerPath) && !paths.has(path) && includes(path);
      const isSettled = table.coverage.has(path) || this.pending.has(path) || table.index.get(path);
      if (isMissing && !isSettled && ports.readable(source) && !ports.hasLiveSource(source)) {
        if (!table.absentRecords.has(path)) this.saver.markDirty(path);
        table.takeIn(absentRecord(source));
        table.coverage.add(path);
      }
      if (slices.due()) await slices.rest();
    }
    this.notify();
    this.schedule();
  }

  replace(record: ReferenceSourceRecord): void {
    this.table.replace(record);
  }

  beginDiscovery(): void {
    this.setCoverage("checking");
  }

  markDiscoveryCovered(): void {
    this.setCoverage("covered");
  }

  markDiscoveryIncomplete(): void {
    this.setCoverage("incomplete");
  }

  /** Forgets everything, as for another workspace. */
  reset(): void {
    this.preparationFailure = null;
    this.resetGeneration += 1;
    this.backgroundAbort?.abort();
    this.saver.reset();
    this.resolutionPending.clear();
    this.confirmationPending.clear();
    this.unresolved.clear();
    this.redefined.clear();
    // Versions only ever grow: a reading from before must not look current.
    for (const path of this.pathVersions.keys()) this.countVersion(path);
    this.prepared = false;
    this.loaded = false;
    this.loading = null;
    this.coverageState = "unknown";
    this.reader.forgetContext();
    this.pending.clear();
    this.table.clear();
    this.notify();
    this.schedule();
  }

  // Work

  /** Takes over what earlier starts have found out. Once, until the next reset. */
  load(): Promise<void> {
    if (this.loaded) return Promise.resolve();
    if (!this.loading) {
      const loading = this.loadStored().finally(() => {
        if (this.loading === loading) this.loading = null;
      });
      this.loading = loading;
    }
    return this.loading;
  }

  /** Brings the records of all sources up to date. Concurrent callers share one run. */
  prepare(options: ReferenceWorkOptions = {}): Promise<void> {
    this.preparing ??= this.prepareAll(options).finally(() => {
      this.preparing = null;
      this.notify();
    });
    return this.preparing;
  }

  /** Analyses what waits, and saves it. */
  async flush(options: ReferenceWorkOptions = {}): Promise<void> {
    while (this.draining) await this.draining.catch(() => {});
    if (!this.hasWork) return;
    this.draining = this.drain(options).finally(() => {
      this.draining = null;
    });
    return this.draining;
  }

  async ensurePrepared(options: ReferenceWorkOptions = {}): Promise<void> {
    const epoch = this.ports.epoch();
    while (this.preparing) {
      try {
        await this.preparing;
      } catch (error) {
        // Somebody else gave up. This caller hasn't.
        if (!isErrorNamed(error, "AbortError") || this.ports.epoch() !== epoch || options.signal?.aborted) throw error;
      }
    }
    if (this.ports.epoch() !== epoch) throw abortError("Workspace changed");
    if (this.preparationFailure !== null) throw this.preparationFailure;
    await (this.prepared ? this.flush(options) : this.prepare(options));
  }

  /** Tries again after a failure, for whoever can't do without an answer: the disk may have room by now. */
  async recover(): Promise<void> {
    if (this.preparationFailure !== null) await this.prepare();
  }

  persist(): Promise<void> {
    return this.saver.persist();
  }

  /** Takes what earlier starts knew of files off the disk that are gone, or have another name. */
  async dropGone(): Promise<void> {
    await this.load();
    await this.forgetUnlisted();
    await this.saver.persist();
  }

  persistProgress(): Promise<void> {
    return this.saver.persistProgress();
  }

  /** Saves at once what would be saved in a while. An analysis that goes on isn't waited for. */
  async flushPersistedProgress(): Promise<void> {
    await this.saver.persist();
    await this.saver.persistProgress(true);
  }

  startBackground(): void {
    this.background = true;
    this.schedule();
  }

  stopBackground(): void {
    this.background = false;
    if (this.backgroundTimer !== null) clearTimeout(this.backgroundTimer);
    this.backgroundTimer = null;
    this.backgroundAbort?.abort();
  }

  schedule(): void {
    if (!this.background || this.backgroundTimer !== null || this.backgroundAbort) return;
    this.backgroundTimer = setTimeout(() => {
      this.backgroundTimer = null;
      void this.workInBackground();
    }, BACKGROUND_DELAY_MS);
  }

  private async workInBackground(): Promise<void> {
    const abort = new AbortController();
    this.backgroundAbort = abort;
    // The status tells of a failure, and whoever asks for references gets the error.
    await this.ensurePrepared({ signal: abort.signal }).catch(() => {});
    this.backgroundAbort = null;
    if (this.preparationFailure === null && (!this.prepared || this.hasWork)) this.schedule();
  }

  private async loadStored(): Promise<void> {
    const { ports, table, resetGeneration } = this;
    const epoch = ports.epoch();
    const isCurrent = () => ports.epoch() === epoch && this.resetGeneration === resetGeneration;
    const invalidations = this.invalidationGeneration;
    const taken: string[] = [];
    try {
      const slices = new Slices();
      const indexed = ports.indexedRecords?.(await this.reader.resolution()) ?? [];
      // Nothing may come between making one of these and taking it in: from then on it hears of every change.
      for (const record of indexed) {
        if (!isCurrent()) return;
        this.takeStored(record, true);
        if (slices.due()) await this.giveWay(slices);
      }
      for await (const record of ports.loadRecords()) {
        if (!isCurrent()) return;
        if (this.takeStored(record, false)) taken.push(record.source.path);
        if (slices.due()) await slices.rest();
      }
      const progress = await ports.loadProgress?.();
      if (!isCurrent()) return;
      if (progress) {
        this.saver.scheduleProgress();
        for (const path of progress.pending.slice(0, MAX_PENDING_PATHS)) {
          if (path !== "" && !this.pending.has(path)) this.enqueue(path);
        }
      }
      // Files came and went while the records were read, and the records couldn't be told of it.
      if (this.invalidationGeneration !== invalidations) {
        for (const path of taken) {
          if (this.pending.has(path)) continue;
          if (table.coverage.has(path)) this.invalidateResolution(path);
          else this.invalidate(path);
        }
      }
    } catch (error) {
      console.warn("The stored references can't be read. They are found anew:", error);
      if (isCurrent()) table.coverage.clear();
    } finally {
      if (isCurrent()) this.loaded = true;
    }
  }

  private takeStored(record: ReferenceSourceRecord, isIndexed: boolean): boolean {
    const { ports, table } = this;
    const { path } = record.source;
    // What was found since the start is newer.
    if (this.saver.isDirty(path) || table.get(path)) return false;
    if (!ports.readable(record.source)) {
      // Its file was renamed or deleted while nobody looked.
      if (!ports.source(path)) this.saver.markDirty(path);
      return false;
    }
    table.takeIn(record);
    if (!record.absent && !isIndexed) this.unresolved.add(path);
    const isTrusted = isIndexed || (ports.cachedSourceCurrent?.(record) ?? ports.trustPersistedFreshness);
    if (isTrusted && !this.pending.has(path) && isComplete(record)) table.coverage.add(path);
    return true;
  }

  private async prepareAll(options: ReferenceWorkOptions): Promise<void> {
    const { ports, table } = this;
    const epoch = ports.epoch();
    const { resetGeneration } = this;
    this.preparationFailure = null;
    this.notify();
    try {
      await this.load();
      if (ports.epoch() !== epoch) throw abortError("Workspace changed");
      const slices = new Slices();
      const sources = prepareAhead(ports.sources(), LOOK_AHEAD, (source) => this.lookForFile(source));
      for await (const { item: source, result } of sources) {
        const { path } = source;
        const missingAt = await result;
        if (slices.due()) await this.giveWay(slices);
        if (options.signal?.aborted || ports.epoch() !== epoch) throw abortError("Reference preparation cancelled");
        const isSame = missingAt === this.observationVersion(path) && this.resetGeneration === resetGeneration;
        if (missingAt !== null && isSame) {
          this.takeAbsence(source);
          continue;
        }
        const isDoubtful = table.unsupported.has(path) && !ports.trustPersistedFreshness;
        const isUnread = table.failed.has(path) || isDoubtful;
        const isCovered = table.coverage.has(path) && !isUnread;
        if (this.pending.has(path) || (isCovered && !this.unresolved.has(path))) continue;
        if (isCovered) this.resolutionPending.add(path);
        else if (!isUnread) this.confirmationPending.add(path);
        this.enqueue(path);
      }
      await this.forgetUnlisted();
      if (ports.epoch() !== epoch) throw abortError("Workspace changed");
      await this.flush(options);
      if (ports.epoch() !== epoch) throw abortError("Workspace changed");
      // What was done before a reset is gone.
      if (this.resetGeneration !== resetGeneration) return await this.prepareAll(options);
      this.prepared = true;
      if (ports.trustPersistedFreshness) this.coverageState = "covered";
      await this.saver.persist();
      await this.saver.persistProgress();
    } catch (error) {
      this.recordFailure(error, epoch);
      throw error;
    }
  }

  /**
   * Most sources are files that a note might have, and hasn't. At every start there are several of them for each note,
   * so they don't go through the queue. Gives the version of a path without a file, and null when there may be one.
   */
  private async lookForFile(source: ReferenceSource): Promise<number | null> {
    const { ports, table } = this;
    const { path, ownerPath } = source;
    if (path === ownerPath || table.get(path) || this.pending.has(path)) return null;
    if (!ports.readable(source) || ports.hasLiveSource(source)) return null;
    const version = this.observationVersion(path);
    const file = await ports.sourceMetadata(source).catch(() => undefined);
    return file === null ? version : null;
  }

  private takeAbsence(source: ReferenceSource): void {
    // Where every start looks at the files in any case, it isn't worth keeping.
    if (!this.ports.trustPersistedFreshness) return;
    this.table.takeIn(absentRecord(source));
    this.table.coverage.add(source.path);
    this.saver.markDirty(source.path);
  }

  private async forgetUnlisted(): Promise<void> {
    const { table } = this;
    const epoch = this.ports.epoch();
    const slices = new Slices();
    for (const path of [...table.index.paths(), ...table.absentRecords.keys()]) {
      if (slices.due()) await slices.rest();
      if (this.ports.epoch() !== epoch) return;
      if (this.ports.source(path)) continue;
      table.forget(path);
      table.coverage.delete(path);
      this.saver.markDirty(path);
    }
    for (const paths of [table.failed, table.unsupported]) {
      for (const path of paths) if (!this.ports.source(path)) paths.delete(path);
    }
  }

  private async drain(options: ReferenceWorkOptions): Promise<void> {
    const epoch = this.ports.epoch();
    const isCancelled = () => options.signal?.aborted || this.ports.epoch() !== epoch;
    try {
      // Definitions may have changed without anybody telling.
      this.reader.forgetContext();
      const slices = new Slices();
      let handled = 0;
      while (this.hasWork) {
        await this.queueRedefined();
        const queued = prepareAhead([...this.pending], READ_AHEAD, ([path]) => this.readSource(path));
        for await (const { item, result } of queued) {
          if (isCancelled()) throw abortError("Reference analysis cancelled");
          await this.takeReading(item, result, isCancelled);
          handled += 1;
          const isReportDue = handled % SOURCES_PER_REPORT === 0;
          if (isReportDue) this.report(options);
          if (isReportDue || slices.due()) await slices.rest();
          if (this.saver.unsavedCount >= RECORDS_PER_SAVE) await this.saver.persist();
        }
      }
      if (isCancelled()) throw abortError("Reference analysis cancelled");
      this.report(options);
      await this.saver.persist();
      await this.saver.persistProgress();
    } catch (error) {
      this.recordFailure(error, epoch);
      throw error;
    }
  }

  private async queueRedefined(): Promise<void> {
    const { redefined, resetGeneration } = this;
    if (redefined.size === 0) return;
    // A load that is under way goes on with the meanings that it began with.
    await this.loading;
    const slices = new Slices();
    const resolution = this.reader.resolution();
    const meanings = new Set(redefined);
    redefined.clear();
    const context = meanings.has("properties") ? await resolution.catch(() => null) : null;
    const isLedElsewhere = (record: ReferenceSourceRecord) => {
      if (record.source.format !== "markdown") return meanings.has("folders");
      if (!meanings.has("properties")) return meanings.has("links");
      return meanings.has("links") || !context || refersByProperty(record, context);
    };
    for (const record of [...this.index.records()]) {
      if (slices.due()) await slices.rest();
      if (this.resetGeneration !== resetGeneration) return;
      if (isLedElsewhere(record)) this.invalidateResolution(record.source.path);
    }
  }

  private async takeReading(
    [path, serial]: readonly [string, number],
    result: Promise<PreparedReading>,
    isCancelled: () => boolean | undefined,
  ): Promise<void> {
    const { table } = this;
    const isOutdated = () => this.pending.get(path) !== serial;
    try {
      const reading = await result;
      if (isCancelled()) throw abortError("Workspace changed");
      if (isOutdated()) return;
      const isKnown = reading.source && table.get(path) === reading.record;
      if (!reading.source) table.forget(path);
      else if (!isKnown) table.takeIn(reading.record, reading.prepared);
      if (reading.source) table.coverage.add(path);
      if (!isKnown) this.saver.markDirty(path);
      if (reading.source && !isKnown && reading.generation !== this.invalidationGeneration) {
        // Files came and went while this one was gone through, and its record couldn't be told of it.
        this.resolutionPending.add(path);
        this.enqueue(path);
        return;
      }
    } catch (error) {
      if (isCancelled()) throw error;
      if (isOutdated()) return;
      // What was known of the source stays: an unreadable file isn't an empty one.
      table.failed.add(path);
      this.saver.scheduleProgress();
    }
    this.resolutionPending.delete(path);
    this.confirmationPending.delete(path);
    this.unresolved.delete(path);
    this.pending.delete(path);
  }

  private async readSource(path: string): Promise<PreparedReading> {
    const generation = this.invalidationGeneration;
    const known = this.table.get(path);
    const source = this.ports.source(path);
    if (source && this.ports.hasLiveSource(source)) this.viewed.add(path);
    const reading = await this.reader.read(path, known, {
      mayKeepText: this.resolutionPending.has(path),
      mayKeepFile: this.confirmationPending.has(path),
    });
    const isNew = reading.source && reading.record !== known;
    const prepared = isNew ? await this.index.prepare(reading.record) : undefined;
    return { ...reading, generation, prepared };
  }

  private async giveWay(slices: Slices): Promise<void> {
    await this.ports.giveWay?.();
    await slices.rest();
  }

  private get hasWork(): boolean {
    return this.pending.size > 0 || this.redefined.size > 0;
  }

  private state(): ReferenceStatus["state"] {
    if (this.preparing) return "indexing";
    if (this.preparationFailure !== null) return "incomplete";
    if (this.hasWork) return "indexing";
    if (!this.prepared) return "unprepared";
    return this.table.failed.size + this.table.unsupported.size > 0 ? "incomplete" : "ready";
  }

  /** What waits for more than a look at its file and at where its references lead, which every start takes anyway. */
  private *changedPaths(): Iterable<string> {
    for (const path of this.pending.keys()) {
      if (!this.confirmationPending.has(path) && !this.resolutionPending.has(path)) yield path;
    }
  }

  private enqueue(path: string): void {
    this.serial += 1;
    this.pending.set(path, this.serial);
  }

  private countVersion(path: string): void {
    this.pathVersions.set(path, this.observationVersion(path) + 1);
  }

  private setCoverage(coverage: ReferenceCoverage): void {
    this.coverageState = coverage;
    this.notify();
    this.schedule();
  }

  private recordFailure(error: unknown, epoch: number): void {
    if (!isErrorNamed(error, "AbortError") && this.ports.epoch() === epoch) this.preparationFailure = error;
    this.notify();
  }

  private report({ onProgress }: ReferenceWorkOptions): void {
    this.notify();
    onProgress?.(this.status());
  }

  private notify(): void {
    if (this.isNotifying || this.listeners.size === 0) return;
    this.isNotifying = true;
    queueMicrotask(() => {
      this.isNotifying = false;
      for (const listener of [...this.listeners]) listener();
    });
  }
}

function abortError(message: string): Error {
  return new DOMException(message, "AbortError");
}
