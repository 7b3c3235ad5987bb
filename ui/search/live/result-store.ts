/*
 * Keeps the latest page of a live query and tells subscribers whenever it is replaced, with all
 * access to the vault going through adapters that a host supplies. First pages are asked for by
 * the live query, following pages by `nextPage` with the snapshot's cursor, and both go through
 * `fetchPage`, where a shared counter lets only the newest request deliver. Results reach the
 * snapshot through `take`, which also gives the old cursor back to the host. Hiding or destroying
 * the store moves the counter on, so answers still under way are refused.
 */
import type { SearchDateContext } from "../../records/search/date-groups";
import type { VaultChange } from "../../vault/index/changes";
import type { NoteMeta } from "../../vault/index/records";
import type { QueryDiagnostic } from "../language/query";
import type { SearchResult } from "../result";
import { LIVE_PAGE_SIZE } from "./limits";
import { createLiveQuery, type LiveQuery, type LiveQueryOptions, type LiveQueryRequest } from "./live-query";
import { normalizeSearchResult } from "./search-result";

interface StoreRow {
  readonly id: string;
}

export interface QueryPageRequest {
  readonly limit: number;
  /**
   * Null asks for the first page, otherwise the cursor of the page before.
   */
  readonly cursor: string | null;
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
  readonly signal?: AbortSignal;
  readonly dateContext?: SearchDateContext;
}

/** How a host hands its own search to whoever may not search the vault directly. */
export interface QueryResultStoreAdapters<Row extends StoreRow> {
  queryPage(query: string, request: QueryPageRequest): Promise<unknown>;
  subscribe: NonNullable<LiveQueryOptions<Row>["subscribe"]>;
  getDateContext(): SearchDateContext;
  subscribeWeekStart: NonNullable<LiveQueryOptions<Row>["subscribeWeekStart"]>;
  /** The host's page in the shape of a result; for null, an empty one. */
  normalizeResult(raw: unknown): Partial<SearchResult<Row>>;
  patchRow(row: Row, meta: NoteMeta | null, changedKeys: readonly string[]): Row | undefined;
  isSelfOrigin(change: VaultChange): boolean;
  /**
   * Called once a snapshot with another cursor has come in, and for the last cursor when the store
   * is destroyed.
   */
  releaseCursor?(cursor: string): void;
  onDestroy?(): void;
  readonly query?: string;
  readonly pageSize?: number;
  readonly includeBare?: boolean;
  readonly includeAssets?: boolean;
  readonly visible?: boolean;
  readonly debounceMs?: number;
}

/** A live result that is shown page by page. */
export interface QueryResultStore<Row extends StoreRow> {
  /** The page that was fetched last. */
  readonly snapshot: SearchResult<Row>;
  readonly diagnostics: readonly QueryDiagnostic[];
  readonly hasNextPage: boolean;
  /** Hears the present snapshot at once, and every later one. */
  subscribe(listener: (snapshot: SearchResult<Row>) => void): { dispose(): void };
  unsubscribe(listener: (snapshot: SearchResult<Row>) => void): void;
  setVisible(visible: boolean): void;
  nextPage(): Promise<SearchResult<Row>>;
  loadMore(): Promise<SearchResult<Row>>;
  /** Begins again with the first page. */
  retry(): void;
  destroy(): void;
}

const REQUIRED = [
  "queryPage",
  "subscribe",
  "getDateContext",
  "subscribeWeekStart",
  "normalizeResult",
  "patchRow",
  "isSelfOrigin",
] as const;

export function createQueryResultStore<Row extends StoreRow>(
  adapters: QueryResultStoreAdapters<Row>,
): QueryResultStore<Row> {
  // `typeof null` is "object" too, so null gets past the first test and is caught by the second,
  // where `?.` finds no functions.
  if (typeof adapters !== "object" || REQUIRED.some((name) => typeof adapters?.[name] !== "function")) {
    throw new TypeError("Reactive plugin search requires host-owned adapters.");
  }
  const { query = "", pageSize = LIVE_PAGE_SIZE, includeBare, includeAssets, debounceMs } = adapters;
  const included = {
    ...(includeBare !== undefined && { includeBare }),
    ...(includeAssets !== undefined && { includeAssets }),
  };
  const subscribers = new Set<(snapshot: SearchResult<Row>) => void>();
  let snapshot = normalizeSearchResult<Row>(adapters.normalizeResult(null));
  let isDestroyed = false;
  let isVisible = adapters.visible !== false;
  /** Only the answer to the latest request counts. */
  let requests = 0;
  let nextPageRequest: AbortController | null = null;

  const fetchPage = async (request: QueryPageRequest, text = query) => {
    // The number is taken before waiting and compared after. If a page is request 4 and a live run
    // becomes request 5 meanwhile, the page's answer is refused with an `AbortError`, even when
    // the host paid no heed to the signal.
    const own = ++requests;
    const page = await adapters.queryPage(text, request);
    if (isDestroyed || own !== requests) throw new DOMException("The search was overtaken.", "AbortError");
    return page as Partial<SearchResult<Row>>;
  };
  const release = (cursor: string | null) => {
    if (cursor !== null) ignoreFailure(() => adapters.releaseCursor?.(cursor));
  };
  const take = (result: SearchResult<Row>) => {
    if (isDestroyed) return;
    const next = normalizeSearchResult<Row>(adapters.normalizeResult(result));
    // A cursor that the new snapshot still carries must stay valid for `nextPage`, so only a
    // differing one is released.
    if (snapshot.cursor !== next.cursor) release(snapshot.cursor);
    snapshot = next;
    // Goes over a copy, so listeners may subscribe or unsubscribe during the round without
    // changing who hears this snapshot.
    for (const listener of [...subscribers]) ignoreFailure(() => listener(snapshot));
  };
  const live: LiveQuery<Row> = createLiveQuery<Row>({
    query,
    pageSize,
    ...included,
    visible: isVisible,
    ...(debounceMs !== undefined && { debounceMs }),
    execute: ({ query: text, pageSize: limit, signal, dateContext }: LiveQueryRequest) =>
      fetchPage({ limit, cursor: null, ...included, signal, dateContext }, text),
    // The adapters are called as methods of their object, so that a host may write them with
    // `this`.
    subscribe: (handler) => adapters.subscribe(handler),
    getDateContext: () => adapters.getDateContext(),
    subscribeWeekStart: (listener) => adapters.subscribeWeekStart(listener),
    patchRow: (row, meta, keys) => adapters.patchRow(row, meta, keys),
    isSelfOrigin: (change) => adapters.isSelfOrigin(change),
    patchAllDisplayed: true,
    onResult: take,
  });

  const nextPage = async (): Promise<SearchResult<Row>> => {
    const { cursor } = snapshot;
    if (isDestroyed || cursor === null || !isVisible) return snapshot;
    // A live run still under way would compete with this page for the newest number, so it is
    // cancelled before the page is requested.
    live.cancel();
    nextPageRequest?.abort();
    const controller = new AbortController();
    nextPageRequest = controller;
    try {
      // Only `take` replaces the snapshot, so the page has to come back through `onResult` before
      // it is returned below.
      live.adopt(await fetchPage({ limit: pageSize, cursor, ...included, signal: controller.signal }));
      return snapshot;
    } finally {
      // A second call may have put its own controller here already. Clearing that one would leave
      // its request out of reach for `setVisible` and `destroy`.
      if (nextPageRequest === controller) nextPageRequest = null;
    }
  };
  return Object.freeze({
    // A getter, because a plain property of the frozen object would stay at the first snapshot.
    get snapshot() {
      return snapshot;
    },
    get diagnostics() {
      return snapshot.diagnostics;
    },
    get hasNextPage() {
      return snapshot.cursor !== null;
    },
    subscribe(listener: (snapshot: SearchResult<Row>) => void) {
      if (isDestroyed) return Object.freeze({ dispose() {} });
      // The set holds a function once however often it is subscribed, so disposing of one
      // subscription ends them all for that function.
      subscribers.add(listener);
      ignoreFailure(() => listener(snapshot));
      return Object.freeze({ dispose: () => void subscribers.delete(listener) });
    },
    unsubscribe: (listener: (snapshot: SearchResult<Row>) => void) => void subscribers.delete(listener),
    setVisible(visible: boolean) {
      if (isDestroyed || typeof visible !== "boolean" || visible === isVisible) return;
      isVisible = visible;
      if (!visible) {
        // Aborting reaches only a request of `nextPage`. The new number also shuts out a first
        // page that is still being fetched.
        requests += 1;
        nextPageRequest?.abort();
      }
      live.setVisible(visible);
    },
    nextPage,
    loadMore: nextPage,
    retry() {
      if (!isDestroyed) live.refresh();
    },
    destroy() {
      if (isDestroyed) return;
      // Set first, so that `take` ignores whatever arrives while the live query is being shut
      // down, and the cursor released below is the last one held.
      isDestroyed = true;
      requests += 1;
      nextPageRequest?.abort();
      live.destroy();
      release(snapshot.cursor);
      subscribers.clear();
      adapters.onDestroy?.();
    },
  });
}

/** One listener that fails must not keep the others from hearing. */
function ignoreFailure(work: () => void): void {
  try {
    // Releasing a cursor runs through here as well, so a host that throws then can't interrupt
    // `take` or `destroy`.
    work();
  } catch (error) {
    console.warn("[search] a listener failed", error);
  }
}
