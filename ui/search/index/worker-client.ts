import { nextTurn } from "../../../shared/fs/next-turn";
import { untilAborted } from "../../../shared/until-aborted";
import type { SearchIndexHit } from "../index-port";
import { type SearchErrorCode, searchError } from "./errors";
import { MESSAGE_BYTES, SEARCH_BATCH_SIZE, SEARCH_TIME_LIMIT_MS } from "./limits";
import type { SearchTextStore } from "./ports";
import { type ManifestRecord, type PreviewRecord, type SearchDocument, type SearchSource, sizeOf } from "./records";
import { clearSearchIndexStorage, keepSearchIndex } from "./storage";
import type { SearchWorkerArgs, SearchWorkerMethod, SearchWorkerReply, SearchWorkerResult } from "./worker/protocol";

type WorkerLike = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onerror">;

export interface SearchWorkerPorts {
  createWorker?(): WorkerLike;
  clearStorage?: typeof clearSearchIndexStorage;
}

interface Pending {
  resolve(value: unknown): void;
  reject(error: unknown): void;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly hits: SearchIndexHit[];
}

/**
 * Speaks with the search worker, one operation after the other. A worker that crashed, failed, took too long or had nothing
 * to do for a while is ended, and the next operation starts another on the same store.
 */
export class SearchWorkerClient implements SearchTextStore {
  private worker: WorkerLike | null = null;
  private readonly pending = new Map<number, Pending>();
  private lastId = 0;
  private tail: Promise<unknown>;
  private disposed = false;
  /** Those that run or wait. */
  private operations = 0;
  /** The candidates that the worker holds, with their revisions. */
  private readonly candidates = new Map<string, string>();
  /** What they were sent as, while nothing has changed since. */
  private sentRows: readonly SearchSource[] | null = null;
  private readonly letGo: () => void;

  constructor(
    private readonly localIdentity: string,
    private readonly workspace = "personal",
    private readonly ports: SearchWorkerPorts = {},
  ) {
    this.letGo = keepSearchIndex(localIdentity);
    this.tail = this.start().catch(() => {});
  }

  manifest(after: string): Promise<readonly ManifestRecord[]> {
    return this.serial(() => this.request("manifest", { after }));
  }

  apply(documents: readonly SearchDocument[], removed: readonly string[]): Promise<void> {
    return this.serial(async () => {
      this.sentRows = null;
      for (const id of [...removed, ...documents.map(({ id }) => id)]) this.candidates.delete(id);
      let part: SearchDocument[] = [];
      let bytes = 0;
      for (const document of documents) {
        if (bytes >= MESSAGE_BYTES) {
          // A worker that fails meanwhile fails the request below, too.
          this.request("stage", { documents: part }).catch(() => {});
          [part, bytes] = [[], 0];
          await nextTurn();
        }
        part.push(document);
        bytes += sizeOf(document);
      }
      return this.request("apply", { documents: part, removed });
    });
  }

  /** An aborted search ends at once for whoever asked. The worker's late answer is dropped. */
  query(expression: string, rows: readonly SearchSource[], signal?: AbortSignal): Promise<readonly SearchIndexHit[]> {
    const answer = this.serial(async () => {
      signal?.throwIfAborted();
      if (rows !== this.sentRows) await this.sendCandidates(rows, signal);
      return (await this.request("query", { expression })) ?? [];
    });
    return untilAborted(answer, signal);
  }

  expectQuery(): Promise<void> {
    return this.serial(() => this.request("expect", {}));
  }

  snippets(expression: string, ids: readonly string[]): Promise<readonly PreviewRecord[]> {
    return this.serial(() => this.request("snippets", { expression, ids }));
  }

  previews(sources: readonly SearchSource[]): Promise<readonly PreviewRecord[]> {
    return this.serial(() => this.request("previews", { sources }));
  }

  /** Also brings a store back that can't be opened any more: its files are deleted. */
  clear(): Promise<void> {
    const { clearStorage = clearSearchIndexStorage } = this.ports;
    return this.serial(async () => {
      this.forgetCandidates();
      await this.request("clear", {}).catch(async () => {
        this.stop();
        if (this.disposed) throw searchError("search-disposed");
        await clearStorage(this.localIdentity, this.workspace);
        await this.start();
      });
    }, "as it is");
  }

  dispose(): void {
    this.disposed = true;
    this.letGo();
    this.stop();
  }

  /** Only what differs from the last time: after a change of the vault that is a note or two. */
  private async sendCandidates(rows: readonly SearchSource[], signal?: AbortSignal): Promise<void> {
    const { candidates } = this;
    this.sentRows = null;
    let added = rows.filter(({ id, revision }) => candidates.get(id) !== revision);
    let dropped: string[] = [];
    const surplus = candidates.size - (rows.length - added.length);
    if (surplus > SEARCH_BATCH_SIZE || surplus === candidates.size) {
      candidates.clear();
      added = [...rows];
    } else if (surplus > 0) {
      const kept = new Map(rows.map(({ id, revision }) => [id, revision]));
      dropped = [...candidates.keys()].filter((id) => kept.get(id) !== candidates.get(id));
    }
    do {
      const part = added.splice(0, SEARCH_BATCH_SIZE);
      await this.request("candidates", { rows: part, reset: candidates.size === 0, dropped });
      for (const id of dropped.splice(0)) candidates.delete(id);
      for (const { id, revision } of part) candidates.set(id, revision);
      // What has been sent serves the next search.
      signal?.throwIfAborted();
    } while (added.length > 0);
    this.sentRows = rows;
  }

  private forgetCandidates(): void {
    this.candidates.clear();
    this.sentRows = null;
  }

  private serial<T>(operation: () => Promise<T>, worker: "running" | "as it is" = "running"): Promise<T> {
    this.operations += 1;
    const result = this.tail.then(async () => {
      if (!this.worker && !this.disposed && worker === "running") await this.start();
      return operation();
    });
    this.tail = result
      .catch(() => {})
      .then(() => {
        this.operations -= 1;
      });
    return result;
  }

  private async start(): Promise<void> {
    if (this.disposed) throw searchError("search-disposed");
    const worker = (this.ports.createWorker ?? createSearchWorker)();
    this.worker = worker;
    worker.onerror = () => {
      if (this.worker === worker) this.stop();
    };
    worker.onmessage = ({ data }: MessageEvent<SearchWorkerReply>) => this.hear(data);
    try {
      await this.request("open", { localIdentity: this.localIdentity, workspace: this.workspace });
    } catch (error) {
      // Without its store the worker is of no use; the next operation tries again.
      if (this.worker === worker) this.stop();
      throw error;
    }
  }

  private request<Method extends SearchWorkerMethod>(
    method: Method,
    args: SearchWorkerArgs<Method>,
  ): Promise<SearchWorkerResult<Method>> {
    return new Promise((resolve, reject) => {
      if (!this.worker) return reject(searchError("search-worker-stopped"));
      const id = ++this.lastId;
      const timer = setTimeout(() => this.stop(), SEARCH_TIME_LIMIT_MS);
      this.pending.set(id, { resolve: resolve as Pending["resolve"], reject, timer, hits: [] });
      this.worker.postMessage({ id, method, args });
    });
  }

  private hear(reply: SearchWorkerReply): void {
    if ("idle" in reply) {
      // An operation may be between two of its requests.
      if (this.operations === 0) this.stop();
      return;
    }
    const entry = this.pending.get(reply.id);
    if (!entry) return;
    if ("hits" in reply) {
      for (const hit of reply.hits) entry.hits.push(hit);
      return;
    }
    clearTimeout(entry.timer);
    this.pending.delete(reply.id);
    if ("error" in reply) {
      // The store may have started anew.
      this.forgetCandidates();
      // After a failure of the storage, such as a full disk, its database answers nothing until it is opened again.
      if (reply.error === "search-worker-stopped") this.stop();
      entry.reject(searchError(reply.error satisfies SearchErrorCode));
    } else entry.resolve(entry.hits.length > 0 ? entry.hits.concat(reply.result as SearchIndexHit[]) : reply.result);
  }

  private stop(): void {
    this.worker?.terminate();
    this.worker = null;
    this.forgetCandidates();
    const entries = [...this.pending.values()];
    this.pending.clear();
    for (const { timer, reject } of entries) {
      clearTimeout(timer);
      reject(searchError("search-worker-stopped"));
    }
  }
}

function createSearchWorker(): WorkerLike {
  return new Worker(new URL("./worker/search-worker.ts", import.meta.url), { type: "module", name: "quimbel-search" });
}
