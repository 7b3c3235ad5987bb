import { nextTurn } from "../../../shared/fs/next-turn";
import { restAfter, Slices } from "../../../shared/slices";
import { prepareAhead } from "../../vault/index/prepare-ahead";
import type { SearchIndexHit } from "../index-port";
import { type SearchErrorCode, searchError, searchErrorCode, withSearchTimeout } from "./errors";
import {
  MAX_RETRY_DELAY_MS,
  MAX_TIMEOUTS_IN_A_ROW,
  READ_AHEAD,
  REFRESH_DELAY_MS,
  RETRY_DELAY_MS,
  SEARCH_BATCH_BYTES,
  SEARCH_BATCH_SIZE,
  SEARCH_DOCUMENT_MAX_BYTES,
} from "./limits";
import type { SearchIndexDeps } from "./ports";
import {
  type ManifestRecord,
  type PreviewRecord,
  type SearchDocument,
  type SearchIndexStatus,
  type SearchSource,
  sizeOf,
} from "./records";

interface Asked {
  readonly sources: readonly SearchSource[];
  readonly candidateIds: ReadonlySet<string>;
  readonly rows: readonly SearchSource[];
}

/** Keeps the full-text index equal to the vault's notes, and searches in it. */
export class SearchIndexCoordinator {
  private readonly records = new Map<string, ManifestRecord>();
  /** Notes that can't be indexed as they are, by their revisions. */
  private readonly skipped = new Map<string, string>();
  /** Notes that were taken out while others are indexed. What was read of them before isn't written any more. */
  private readonly withdrawn = new Set<string>();
  private loaded = false;
  private prepared = false;
  /** The notes that the index is known to be equal to. */
  private reconciled: readonly SearchSource[] | null = null;
  /** What the last search asked about. The same array of rows tells the store that it has them. */
  private asked: Asked | null = null;
  private queries = 0;
  private stopped = false;
  private paused = false;
  /** Rises with every change, so that work notices one that came in between. */
  private epoch = 0;
  private failures = 0;
  /** Until then the index doesn't follow by itself. Searches bring it up to date when they need it. */
  private restsUntil = 0;
  private tail: Promise<unknown> = Promise.resolve();
  private timer: ReturnType<typeof setTimeout> | null = null;
  private status: SearchIndexStatus = { state: "opening", indexed: 0, pending: 0 };

  constructor(private readonly deps: SearchIndexDeps) {}

  getStatus(): SearchIndexStatus {
    return { ...this.status };
  }

  /** The notes that searches have to read for themselves. */
  get unindexed(): ReadonlyMap<string, string> {
    return this.skipped;
  }

  /** Brings the index up to date. */
  refresh(): Promise<void> {
    return this.serial(async () => {
      const { epoch } = this;
      const start = performance.now();
      this.publish(this.loaded ? "reconciling" : "opening");
      try {
        await this.reconcile(false);
        const end = performance.now();
        this.restsUntil = end + restAfter(end - start);
      } catch (error) {
        if (!this.takesUpAgain(error, epoch)) throw error;
        return;
      }
      this.failures = 0;
      if (epoch !== this.epoch) this.invalidate();
      else this.publish("ready");
    });
  }

  /** Looks among the candidates. Fails with "search-not-ready" when too much has changed to catch up first. */
  async query(
    expression: string,
    candidateIds: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<readonly SearchIndexHit[]> {
    // Counted before its turn comes, so that indexing in the background makes room.
    this.queries += 1;
    const answer = this.serial(() => this.attemptQuery(expression, candidateIds, signal)).finally(() => {
      this.queries -= 1;
    });
    return withSearchTimeout(answer, signal);
  }

  /** Looks through what the index holds already, without bringing it up to date or holding that up. */
  async queryHeld(expression: string, candidateIds: ReadonlySet<string>, signal?: AbortSignal) {
    this.assertActive();
    const rows = (await this.deps.sources()).filter(
      ({ id, revision }) => this.records.get(id)?.revision === revision && candidateIds.has(id),
    );
    const search = rows.length > 0 ? this.deps.port.query(expression, rows, signal) : Promise.resolve([]);
    const hits = await withSearchTimeout(search, signal);
    return { hits, held: new Set(rows.map(({ id }) => id)) };
  }

  /** Somebody is about to search. */
  expectQuery(): void {
    // The search itself tells what is wrong.
    this.deps.port.expectQuery?.().catch(() => {});
  }

  /** The snippets of hits that came without one. */
  async snippets(expression: string, ids: readonly string[]): Promise<readonly PreviewRecord[]> {
    this.assertActive();
    return (await this.deps.port.snippets?.(expression, ids)) ?? [];
  }

  async previews(sources: readonly SearchSource[]): Promise<readonly PreviewRecord[]> {
    const { port } = this.deps;
    const held = sources.filter(({ id, revision }) => this.records.get(id)?.revision === revision);
    if (!port.previews || this.stopped || held.length === 0) return [];
    const found: PreviewRecord[] = [];
    for (let from = 0; from < held.length; from += SEARCH_BATCH_SIZE) {
      this.assertActive();
      found.push(...(await port.previews(held.slice(from, from + SEARCH_BATCH_SIZE))));
    }
    this.assertActive();
    return found;
  }

  /** What the index holds of a note, as it was when it was taken in. */
  recordOf(id: string): ManifestRecord | undefined {
    return this.records.get(id);
  }

  /** Takes notes out at once, also while the index is paused or being built: what they say must not stay on the disk. */
  async withdraw(ids: readonly string[]): Promise<void> {
    for (const id of ids) this.withdrawn.add(id);
    await this.deps.port.apply([], ids);
    for (const id of ids) this.records.delete(id);
    this.invalidate();
  }

  /** The notes have changed: the index follows in a moment. */
  invalidate(): void {
    this.epoch += 1;
    this.reconciled = null;
    this.asked = null;
    this.schedule(Math.max(REFRESH_DELAY_MS, this.restsUntil - performance.now()));
  }

  pause(paused: boolean): void {
    this.paused = paused;
    if (paused) {
      this.cancelTimer();
      this.publish("paused");
    } else this.invalidate();
  }

  /** Empties the index and fills it anew. */
  rebuild(): Promise<void> {
    this.paused = false;
    this.epoch += 1;
    return this.serial(async () => {
      await this.deps.port.clear();
      this.forgetManifest();
      this.skipped.clear();
      await this.reconcile(false);
      this.publish("ready");
    });
  }

  dispose(): void {
    this.stopped = true;
    this.epoch += 1;
    this.cancelTimer();
    this.deps.port.dispose();
    this.records.clear();
  }

  private publish(state: SearchIndexStatus["state"], pending = 0, error?: SearchErrorCode): void {
    const skipped = this.skipped.size;
    this.status = {
      state,
      pending,
      indexed: this.records.size,
      ...(skipped > 0 && { skipped }),
      ...(error && { error }),
    };
    if (!this.stopped) this.deps.changed(this.getStatus());
  }

  private assertActive(): void {
    if (this.stopped) throw searchError("search-disposed");
    this.deps.active();
  }

  private serial<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.tail.then(() => {
      this.assertActive();
      return operation();
    });
    this.tail = result.catch(() => {});
    return result;
  }

  private schedule(delay: number): void {
    if (this.stopped || this.paused || this.timer !== null) return;
    this.timer = setTimeout(() => {
      this.timer = null;
      // Its status has told already.
      this.refresh().catch(() => {});
    }, delay);
  }

  private cancelTimer(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }

  /** Sees to it that what a failed refresh left undone is done. True when that is no failure worth telling. */
  private takesUpAgain(error: unknown, epoch: number): boolean {
    const code = searchErrorCode(error);
    if (code === "search-cache-changed") this.forgetManifest();
    if (code === "search-query-priority") {
      this.schedule(REFRESH_DELAY_MS);
      return false;
    }
    if (code === "search-source-changed" && epoch !== this.epoch && !this.paused) {
      this.publish("reconciling");
      this.invalidate();
      return true;
    }
    this.publish(this.paused ? "paused" : "error", 0, code);
    this.retryLater();
    return false;
  }

  private retryLater(): void {
    this.schedule(Math.min(RETRY_DELAY_MS * 2 ** this.failures, MAX_RETRY_DELAY_MS));
    this.failures += 1;
  }

  private async attemptQuery(
    expression: string,
    candidateIds: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<readonly SearchIndexHit[]> {
    for (let attempt = 1; attempt <= 2; attempt += 1) {
      signal?.throwIfAborted();
      const { epoch } = this;
      try {
        const sources = await this.reconcile(true, signal);
        const hits = await this.deps.port.query(expression, this.among(sources, candidateIds), signal);
        this.assertActive();
        signal?.throwIfAborted();
        if (epoch !== this.epoch) throw searchError("search-source-changed");
        if (this.status.state !== "ready") this.publish("ready");
        return hits;
      } catch (error) {
        const code = searchErrorCode(error);
        if (code === "search-cache-changed") this.forgetManifest();
        else if (code !== "search-source-changed") {
          // Somebody who stops a search says nothing about the index.
          if (signal?.aborted) this.schedule(REFRESH_DELAY_MS);
          else {
            this.publish(this.paused ? "paused" : "error", 0, code);
            this.retryLater();
          }
          throw error;
        }
      }
    }
    throw searchError("search-source-changed");
  }

  private among(sources: readonly SearchSource[], candidateIds: ReadonlySet<string>): readonly SearchSource[] {
    const { asked } = this;
    if (asked?.sources === sources && asked.candidateIds === candidateIds) return asked.rows;
    const rows = sources.filter(({ id }) => candidateIds.has(id) && !this.skipped.has(id));
    this.asked = { sources, candidateIds, rows };
    return rows;
  }

  private forgetManifest(): void {
    this.loaded = false;
    this.reconciled = null;
  }

  /** Makes the index equal to the notes, and gives the notes. What a failure leaves undone, the next run does. */
  private async reconcile(interactive: boolean, signal?: AbortSignal): Promise<readonly SearchSource[]> {
    this.assertActive();
    if (this.paused) throw searchError("search-paused");
    signal?.throwIfAborted();
    if (!this.prepared) {
      await this.deps.prepare?.();
      this.assertActive();
      this.prepared = true;
    }
    if (!this.loaded) await this.loadManifest();
    const slices = new Slices();
    const sources = await this.deps.sources();
    if (sources === this.reconciled) return sources;
    // Listing the notes of a large vault is enough for a turn.
    if (slices.due()) await slices.rest();
    this.assertActive();
    const removed = await this.removeOthers(sources);
    const stale = sources.filter(
      ({ id, revision }) => this.records.get(id)?.revision !== revision && this.skipped.get(id) !== revision,
    );
    if (interactive && stale.length > SEARCH_BATCH_SIZE) throw searchError("search-not-ready");
    if (removed || stale.length > 0) this.publish("reconciling", stale.length);
    await this.indexAll(stale, interactive, signal);
    const current = await this.deps.sources();
    this.assertActive();
    if (current === sources) this.reconciled = sources;
    return current;
  }

  private async loadManifest(): Promise<void> {
    this.records.clear();
    let after = "";
    for (;;) {
      const page = await this.deps.port.manifest(after);
      this.assertActive();
      for (const record of page) this.remember(record);
      const last = page.at(-1);
      if (!last || page.length < SEARCH_BATCH_SIZE) break;
      after = last.id;
    }
    this.loaded = true;
  }

  private remember({ id, revision, tags }: ManifestRecord): void {
    const record = { id, revision, tags };
    this.records.set(id, record);
    this.deps.restore(record);
  }

  private async removeOthers(sources: readonly SearchSource[]): Promise<boolean> {
    const known = sources.reduce((count, { id }) => count + Number(this.records.has(id)), 0);
    if (known === this.records.size && this.skipped.size === 0) return false;
    const ids = new Set(sources.map(({ id }) => id));
    for (const id of this.skipped.keys()) if (!ids.has(id)) this.skipped.delete(id);
    const gone = [...this.records.keys()].filter((id) => !ids.has(id));
    for (let from = 0; from < gone.length; from += SEARCH_BATCH_SIZE) {
      const batch = gone.slice(from, from + SEARCH_BATCH_SIZE);
      await this.deps.port.apply([], batch);
      this.assertActive();
      for (const id of batch) this.records.delete(id);
    }
    return gone.length > 0;
  }

  private async indexAll(stale: readonly SearchSource[], interactive: boolean, signal?: AbortSignal): Promise<void> {
    const writer = new BatchWriter(async (documents) => {
      this.assertActive();
      const held = documents.filter(({ id }) => !this.withdrawn.has(id));
      await this.deps.port.apply(held, []);
      this.assertActive();
      for (const document of held) this.remember(document);
    });
    const slices = new Slices();
    let done = 0;
    let timeouts = 0;
    try {
      for await (const { item, result } of prepareAhead(stale, READ_AHEAD, (source) => this.read(source, signal))) {
        this.assertActive();
        signal?.throwIfAborted();
        if (!interactive && this.queries > 0) throw searchError("search-query-priority");
        if (this.paused) throw searchError("search-paused");
        const document = await result;
        this.assertActive();
        if (document === "timeout" && ++timeouts === MAX_TIMEOUTS_IN_A_ROW) throw searchError("search-timeout");
        if (document !== "timeout") timeouts = 0;
        if (typeof document === "string") this.skip(item, document);
        else {
          this.skipped.delete(item.id);
          await writer.add(document);
        }
        if (done % SEARCH_BATCH_SIZE === 0) this.publish("reconciling", stale.length - done);
        done += 1;
        if (slices.due()) await slices.rest();
      }
      await writer.end();
    } finally {
      await writer.settled();
    }
  }

  /** A note that can't be indexed is told by the reason. It must not keep the others out. */
  private async read(
    source: SearchSource,
    signal?: AbortSignal,
  ): Promise<SearchDocument | "timeout" | "unreadable" | "too long"> {
    this.withdrawn.delete(source.id);
    let document: SearchDocument | null;
    try {
      document = await withSearchTimeout(this.deps.read(source), signal);
    } catch (error) {
      // The vault may have been closed, or the search called off.
      this.assertActive();
      signal?.throwIfAborted();
      if (searchErrorCode(error) === "search-timeout") return "timeout";
      if (searchErrorCode(error)) throw error;
      return "unreadable";
    }
    if (!document) throw searchError("search-source-changed");
    if (sizeOf(document) <= SEARCH_DOCUMENT_MAX_BYTES) return document;
    // Searches read its text for themselves, but not its tags.
    this.deps.restore(document);
    return "too long";
  }

  private skip({ id, revision }: SearchSource, reason: string): void {
    console.warn(`[search] note ${id} stays out of the index: ${reason}`);
    this.skipped.set(id, revision);
  }
}

/** Hands documents on in batches. The next one is gathered while one is written. */
class BatchWriter {
  private batch: SearchDocument[] = [];
  private bytes = 0;
  private writing: Promise<void> = Promise.resolve();

  constructor(private readonly write: (documents: readonly SearchDocument[]) => Promise<void>) {}

  async add(document: SearchDocument): Promise<void> {
    const size = sizeOf(document);
    const isFull = this.batch.length >= SEARCH_BATCH_SIZE || this.bytes + size > SEARCH_BATCH_BYTES;
    if (isFull && this.batch.length > 0) await this.flush();
    this.batch.push(document);
    this.bytes += size;
  }

  async end(): Promise<void> {
    if (this.batch.length > 0) await this.flush();
    await this.writing;
  }

  /** Waits for what is under way, whatever becomes of it. */
  async settled(): Promise<void> {
    await this.writing.catch(() => {});
  }

  private async flush(): Promise<void> {
    const documents = this.batch;
    this.batch = [];
    this.bytes = 0;
    await this.writing;
    this.writing = this.write(documents);
    this.writing.catch(() => {});
    await nextTurn();
  }
}
