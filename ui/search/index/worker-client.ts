import type { SearchIndexHit } from "../index-port";
import { type SearchErrorCode, searchError } from "./errors";
import { SEARCH_BATCH_SIZE, SEARCH_TIME_LIMIT_MS } from "./limits";
import type { SearchTextStore } from "./ports";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchSource } from "./records";
import { clearSearchIndexStorage } from "./storage";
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
 * Speaks with the search worker, one operation after the other. A worker that crashed or took too long is ended, and
 * the next operation starts another on the same store.
 */
export class SearchWorkerClient implements SearchTextStore {
  private worker: WorkerLike | null = null;
  private readonly pending = new Map<number, Pending>();
  private lastId = 0;
  private tail: Promise<unknown>;
  private disposed = false;
  /** The candidates that the worker holds. */
  private sentRows: readonly SearchSource[] | null = null;

  constructor(
    private readonly localIdentity: string,
    private readonly workspace = "personal",
    private readonly ports: SearchWorkerPorts = {},
  ) {
    this.tail = this.start().catch(() => {});
  }

  manifest(after: string): Promise<readonly ManifestRecord[]> {
    return this.serial(() => this.request("manifest", { after }));
  }

  apply(documents: readonly SearchDocument[], removed: readonly string[]): Promise<void> {
    return this.serial(() => {
      this.sentRows = null;
      return this.request("apply", { documents, removed });
    });
  }

  /** An aborted search ends at once for whoever asked. The worker's late answer is dropped. */
  query(expression: string, rows: readonly SearchSource[], signal?: AbortSignal): Promise<readonly SearchIndexHit[]> {
    const answer = this.serial(async () => {
      signal?.throwIfAborted();
      if (rows !== this.sentRows) await this.sendCandidates(rows, signal);
      return (await this.request("query", { expression })) ?? [];
    });
    return signal ? untilAborted(answer, signal) : answer;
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
      this.sentRows = null;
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
    this.stop();
  }

  private async sendCandidates(rows: readonly SearchSource[], signal?: AbortSignal): Promise<void> {
    this.sentRows = null;
    for (let from = 0; from === 0 || from < rows.length; from += SEARCH_BATCH_SIZE) {
      await this.request("candidates", { rows: rows.slice(from, from + SEARCH_BATCH_SIZE), reset: from === 0 });
      signal?.throwIfAborted();
    }
    this.sentRows = rows;
  }

  private serial<T>(operation: () => Promise<T>, worker: "running" | "as it is" = "running"): Promise<T> {
    const result = this.tail.then(async () => {
      if (!this.worker && !this.disposed && worker === "running") await this.start();
      return operation();
    });
    this.tail = result.catch(() => {});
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
    const entry = this.pending.get(reply.id);
    if (!entry) return;
    if ("hits" in reply) {
      for (const hit of reply.hits) entry.hits.push(hit);
      return;
    }
    clearTimeout(entry.timer);
    this.pending.delete(reply.id);
    if ("error" in reply) entry.reject(searchError(reply.error satisfies SearchErrorCode));
    else entry.resolve(entry.hits.length > 0 ? entry.hits : reply.result);
  }

  private stop(): void {
    this.worker?.terminate();
    this.worker = null;
    this.sentRows = null;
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

function untilAborted<T>(answer: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}
