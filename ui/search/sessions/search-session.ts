/*
 * Runs a search once, keeps the sorted ids, and builds rows one page at a time. `open` and
 * `refresh` both search and build the first page before they touch the session's state;
 * `loadAfter` trades a cursor for the offset of a further page. Vault changes start a delayed
 * refresh, hiding pauses this, and a change of workspace destroys the session. Open sessions stand
 * in one set for the window, from which `makeRoom` removes some before another is created.
 */
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  type HeldVault,
  subscribeWorkspaceContext,
} from "../../vault/data-layer/workspace-scope";
import { keyedChangesOf } from "../../vault/index/file-changes";
import type { SearchOptions } from "../engine/options";
import { buildPageRows } from "../engine/pages";
import { type PreparedSearch, prepareSearch } from "../engine/prepare";
import { analyzeSearchQuery } from "../language/analyze";
import type { ParsedSearchQuery } from "../language/query";
import { arrangementKeys, derivedDependencies } from "../live/arrangement";
import { classifyRowChange } from "../live/row-changes";
import type { SearchResultRow, SearchTotal } from "../result";
import { SearchSessionError } from "./errors";
import {
  SESSION_DEFAULT_PAGE_SIZE,
  SESSION_MAX_COUNT,
  SESSION_MAX_MATCHES,
  SESSION_MAX_PAGE_SIZE,
  SESSION_REFRESH_DELAY_MS,
  SESSION_TTL_MS,
} from "./limits";

export interface SearchSessionOptions extends Omit<SearchOptions, "limit" | "offset" | "textScope"> {
  readonly pageSize?: number;
  /** False for a result that never changes by itself. */
  readonly reactive?: boolean;
  /** False leaves out the lines in which tags and mentions stand. */
  readonly hydrateMatchLines?: boolean;
}

export interface SearchSessionPage {
  readonly results: readonly SearchResultRow[];
  readonly total: number;
  /** Gets the next page, once. Null after the last. */
  readonly cursor: string | null;
  readonly parsed: ParsedSearchQuery;
  /** Pages of another generation don't belong to this one. */
  readonly generation: number;
  readonly totals?: Readonly<Record<string, SearchTotal>>;
}

export interface SearchSession {
  /**
   * Replaced by each refresh that succeeds, so read it from the session again instead of keeping
   * it.
   */
  readonly firstPage: SearchSessionPage;
  loadAfter(cursor: string, signal?: AbortSignal): Promise<SearchSessionPage>;
  /** A hidden session rests, and searches again once it is shown. */
  setVisible(visible: boolean): void;
  refresh(): Promise<SearchSessionPage>;
  /**
   * Calls the listener after later refreshes, not for the present page. The returned function
   * removes it.
   */
  onChange(listener: (firstPage: SearchSessionPage) => void): () => void;
  destroy(): void;
}

/** Runs a query once and keeps the whole result, to be read page by page. */
export async function createSearchSession(query: string, options: SearchSessionOptions = {}): Promise<SearchSession> {
  // Has to come before the new session is opened, as `open` adds it to the set.
  PagedSession.makeRoom();
  const session = new PagedSession(query, options);
  await session.open();
  return Object.freeze({
    get firstPage() {
      return session.firstPage;
    },
    loadAfter: (cursor: string, signal?: AbortSignal) => session.loadAfter(cursor, signal),
    setVisible: (visible: boolean) => session.setVisible(visible),
    refresh: () => session.refresh(),
    onChange: (listener: (firstPage: SearchSessionPage) => void) => session.onChange(listener),
    destroy: () => session.destroy(),
  });
}

/** The sessions of this window, oldest first. */
const sessions = new Set<PagedSession>();

/** A search whose whole result is kept, so that it can be read in pages that fit together. */
class PagedSession {
  firstPage!: SearchSessionPage;
  private readonly pageSize: number;
  private readonly scope: HeldVault;
  private generation = 1;
  /**
   * Null until `open` has finished and again after `destroy`; `result` and `follow` both depend on
   * this.
   */
  private prepared: PreparedSearch | null = null;
  private isVisible = true;
  /**
   * Set when the session is hidden, and cleared only by a refresh that succeeds.
   */
  private isDirty = false;
  private destroyed = false;
  /**
   * Fixed when the session is created. Neither reading nor refreshing extends it.
   */
  private readonly expiresAt = Date.now() + SESSION_TTL_MS;
  private refreshing: AbortController | null = null;
  private stopFollowing: (() => void) | null = null;
  private stopWatchingScope: (() => void) | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly listeners = new Set<(firstPage: SearchSessionPage) => void>();
  /** Where each goes on. It can be used once. */
  private readonly cursors = new Map<string, number>();

  constructor(
    private readonly query: string,
    private readonly options: SearchSessionOptions,
  ) {
    const { pageSize, workspaceScope } = options;
    this.scope = workspaceScope ?? getWorkspaceScope();
    // Anything but a whole number falls back to the default, and whole numbers are forced into
    // range: 2.5 gives 100, 0 gives 1 and 5,000 gives 1,000.
    const wanted = Number.isSafeInteger(pageSize) ? (pageSize as number) : SESSION_DEFAULT_PAGE_SIZE;
    this.pageSize = Math.min(Math.max(1, wanted), SESSION_MAX_PAGE_SIZE);
  }

  async open(): Promise<void> {
    const { signal } = this.options;
    const prepared = await this.search(signal);
    const rows = await this.firstRows(prepared, signal);
    // Nothing is registered until the search and the first rows have succeeded, so a failed
    // opening leaves no subscription behind. `prepared` must be set before `follow`, which does
    // nothing without it.
    this.prepared = prepared;
    this.firstPage = this.page(prepared, 0, rows);
    sessions.add(this);
    this.follow();
    this.stopWatchingScope = subscribeWorkspaceContext(() => this.destroy());
  }

  /** The result that pages are cut from. */
  private result(): PreparedSearch {
    if (this.destroyed || !this.prepared)
      throw new SearchSessionError("session-destroyed", "The search session has been destroyed.");
    assertWorkspaceScopeCurrent(this.scope);
    return this.prepared;
  }

  async loadAfter(cursor: string, signal?: AbortSignal): Promise<SearchSessionPage> {
    const prepared = this.result();
    // Taken before the wait, so two calls at once can't both use the same cursor.
    const offset = this.takeCursor(cursor);
    const results = await this.rows(prepared, offset, signal);
    // Asks again because the session may have been destroyed while the rows were built.
    this.result();
    return this.page(prepared, offset, results);
  }

  async refresh(): Promise<SearchSessionPage> {
    this.result();
    // The newest refresh wins. An older one that is still running is aborted and rejects.
    this.refreshing?.abort();
    const controller = new AbortController();
    this.refreshing = controller;
    // Run after each wait, so that a refresh that was replaced, or whose session is gone, never
    // writes its result.
    const assertCurrent = () => {
      if (!this.destroyed && !controller.signal.aborted) return;
      throw new SearchSessionError("session-destroyed", "The search session was replaced.");
    };
    try {
      // A search that fails because it was aborted reports that the session was replaced. Other
      // errors pass through unchanged.
      const prepared = await this.search(controller.signal).catch((error: unknown) => {
        assertCurrent();
        throw error;
      });
      assertCurrent();
      const rows = await this.firstRows(prepared, controller.signal);
      assertCurrent();
      // No wait from here to the new first page, so nobody sees half of the change. Until this
      // point the old page and its cursors stay usable.
      this.prepared = prepared;
      this.generation += 1;
      this.isDirty = false;
      // Old offsets count in the old result. They must go before `page` is called, because it
      // issues the cursor of the new first page.
      this.cursors.clear();
      const page = this.page(prepared, 0, rows);
      this.firstPage = page;
      // Goes through a copy, so a listener that adds or removes listeners doesn't change this
      // round.
      for (const listener of [...this.listeners]) listener(page);
      return page;
    } finally {
      // An aborted refresh ends here too and must not clear the controller of the one that
      // replaced it.
      if (this.refreshing === controller) this.refreshing = null;
    }
  }

  setVisible(visible: boolean): void {
    if (this.destroyed || visible === this.isVisible) return;
    this.isVisible = visible;
    if (visible) {
      this.follow();
      if (this.isDirty) this.refresh().catch(() => {});
      return;
    }
    // Changes go unnoticed while hidden, so the result counts as outdated from now on and is
    // searched again when shown.
    this.isDirty = true;
    this.refreshing?.abort();
    this.unfollow();
  }

  onChange(listener: (firstPage: SearchSessionPage) => void): () => void {
    if (this.destroyed) return () => {};
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.refreshing?.abort();
    this.unfollow();
    this.stopWatchingScope?.();
    this.cursors.clear();
    this.listeners.clear();
    this.prepared = null;
    sessions.delete(this);
  }

  private async firstRows(prepared: PreparedSearch, signal?: AbortSignal): Promise<readonly SearchResultRow[]> {
    // Checked before any row is built, on opening and on each refresh. Exactly the maximum still
    // passes.
    if (prepared.sortedIds.length > SESSION_MAX_MATCHES) {
      const message = `Search sessions support at most ${SESSION_MAX_MATCHES} matches.`;
      throw new SearchSessionError("result-limit-exceeded", message);
    }
    return this.rows(prepared, 0, signal);
  }

  private async rows(prepared: PreparedSearch, offset: number, signal?: AbortSignal) {
    signal?.throwIfAborted();
    const rows = await buildPageRows(prepared, prepared.sortedIds.slice(offset, offset + this.pageSize), {
      matchLines: this.options.hydrateMatchLines !== false,
      ...(this.options.index && { index: this.options.index }),
    });
    signal?.throwIfAborted();
    return rows;
  }

  private page(
    { sortedIds, parsed, totals }: PreparedSearch,
    offset: number,
    results: readonly SearchResultRow[],
  ): SearchSessionPage {
    const total = sortedIds.length;
    // The next page starts after the rows returned here. With 250 matches and pages of 100, the
    // offsets are 100 and 200; the third page reaches 250 and gets no cursor.
    const cursor = this.issueCursor(offset + results.length, total);
    return { results, total, cursor, parsed, generation: this.generation, ...(totals && { totals }) };
  }

  private issueCursor(offset: number, total: number): string | null {
    if (offset >= total) return null;
    // The text says nothing about the offset, which is found only through the map of this session.
    const cursor = `ss1_${crypto.randomUUID()}`;
    this.cursors.set(cursor, offset);
    return cursor;
  }

  private takeCursor(cursor: string): number {
    const offset = this.cursors.get(cursor);
    // An offset is missing when the cursor is unknown, was used before, or was dropped by a
    // refresh. The expiry is that of the whole session, not of one cursor.
    if (offset === undefined || this.expiresAt <= Date.now()) {
      throw new SearchSessionError("cursor-invalid", "The cursor is invalid, expired, or stale.");
    }
    this.cursors.delete(cursor);
    return offset;
  }

  private async search(signal?: AbortSignal): Promise<PreparedSearch> {
    // Takes out the options that concern only the session. The caller's signal goes too, so it
    // governs the opening, while each refresh uses a signal of its own.
    const { signal: _, pageSize, reactive, hydrateMatchLines, ...options } = this.options;
    return prepareSearch(this.query, { ...options, ...(signal && { signal }) }, this.scope);
  }

  /** Searches again after changes that can change the result. */
  private follow(): void {
    if (this.options.reactive === false || !this.prepared) return;
    const { parsed } = this.prepared;
    const analysis = analyzeSearchQuery(parsed);
    const arrangedBy = arrangementKeys({ ...this.options, sort: parsed.sort });
    const derived = derivedDependencies(this.options.derivedColumns, { orderSensitive: true });
    let indexed: readonly string[] = [];
    let rowIndex: ReadonlyMap<string, true> = new Map();
    this.stopFollowing =
      this.scope.dataLayer?.onVaultChange((event) => {
        // Read at each event, not when following starts, because a refresh replaces `prepared`
        // without following anew.
        const { sortedIds = [] } = this.prepared ?? {};
        // Every saved note comes by here, and results may be as large as the vault.
        if (sortedIds !== indexed) rowIndex = new Map(sortedIds.map((id) => [id, true]));
        indexed = sortedIds;
        const isTouched = keyedChangesOf(event).some((change) => {
          const hints = analysis.subscriptionHints;
          const inputs = { hints, rerunAnalysis: analysis, rowIndex, arrangedBy, derived };
          return classifyRowChange(change, inputs).type !== "ignore";
        });
        // A change of the asset index or a full reset leads to a new search even if no single
        // change touches the result.
        if (!isTouched && !event.assetIndexChanged && !event.fullReset) return;
        // Each change starts the wait anew, so a burst leads to one search: changes at 0, 200 and
        // 400 ms cause a refresh at 700 ms.
        clearTimeout(this.timer);
        // Its next refresh shows what went wrong.
        this.timer = setTimeout(() => this.refresh().catch(() => {}), SESSION_REFRESH_DELAY_MS);
      }) ?? null;
  }

  private unfollow(): void {
    // A refresh that is still waiting must not start once the session is hidden or destroyed.
    clearTimeout(this.timer);
    this.stopFollowing?.();
    this.stopFollowing = null;
  }

  /** Ends what is too old, and the oldest, so that one more can be opened. */
  static makeRoom(now = Date.now()): void {
    // Goes through a copy because `destroy` deletes from the set. The size is read anew each time:
    // with 24 sessions, none too old, the first is ended and the other 23 stay.
    for (const session of [...sessions]) {
      if (session.expiresAt <= now || sessions.size >= SESSION_MAX_COUNT) session.destroy();
    }
  }
}
