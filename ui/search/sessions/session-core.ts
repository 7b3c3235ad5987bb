/*
 * Runs a search once, keeps its whole result in memory and lets subclasses cut pages from it.
 * Opening searches, lets the subclass adopt the result, then enters the session in a set shared by
 * the module and starts to listen to the vault. A change that can touch the result starts a
 * delayed refresh, which puts a new result in place, voids the cursors of the old one and tells
 * the listeners. Sessions end by age, by a change of the workspace context, by an explicit call,
 * or as the oldest when room is needed.
 */
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  subscribeWorkspaceContext,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import { keyedChangesOf } from "../../vault/index/file-changes";
import type { SearchOptions } from "../engine/options";
import { type PreparedSearch, prepareSearch } from "../engine/prepare";
import { analyzeSearchQuery } from "../language/analyze";
import { type Arrangement, arrangementKeys, derivedDependencies } from "../live/arrangement";
import { classifyRowChange } from "../live/row-changes";
import { SearchSessionError } from "./errors";
import {
  SESSION_DEFAULT_PAGE_SIZE,
  SESSION_MAX_COUNT,
  SESSION_MAX_PAGE_SIZE,
  SESSION_REFRESH_DELAY_MS,
  SESSION_TTL_MS,
} from "./limits";

/**
 * Limit and offset are left out because the search runs over everything and the pages are cut
 * afterwards.
 */
export interface SessionOptions extends Omit<SearchOptions, "limit" | "offset" | "textScope"> {
  readonly pageSize?: number;
}

/** Where a cursor goes on. It can be used once. */
interface Cursor {
  /**
   * Null for a cursor into the whole result. The cursor is accepted only together with the same
   * key.
   */
  readonly groupKey: string | null;
  readonly offset: number;
}

interface SessionTexts {
  readonly destroyed: string;
  /**
   * Thrown when a refresh is overtaken by a later one, or when the session is hidden or destroyed
   * while it runs.
   */
  readonly replaced: string;
  readonly cursor: string;
}

/** The sessions of this window, oldest first. */
const sessions = new Set<SearchSessionCore<unknown>>();

/** A search whose whole result is kept, so that it can be read in pages that fit together. */
export abstract class SearchSessionCore<Update> {
  readonly pageSize: number;
  /**
   * Goes up by one with each refresh that succeeds, so two pages with the same number come from
   * the same result.
   */
  generation = 1;
  private prepared: PreparedSearch | null = null;
  private isVisible = true;
  /**
   * True from the moment of hiding until a refresh succeeds; a failed one leaves it set.
   */
  private isDirty = false;
  private destroyed = false;
  /**
   * Fixed when the session is made. Neither reading pages nor refreshing puts it off.
   */
  private readonly expiresAt = Date.now() + SESSION_TTL_MS;
  private refreshing: AbortController | null = null;
  private stopFollowing: (() => void) | null = null;
  private stopWatchingScope: (() => void) | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly listeners = new Set<(update: Update) => void>();
  private readonly cursors = new Map<string, Cursor>();

  protected constructor(
    private readonly query: string,
    protected readonly options: SessionOptions,
    protected readonly scope: WorkspaceScope,
    private readonly texts: SessionTexts,
    private readonly reactive: boolean,
  ) {
    const { pageSize } = options;
    // Undefined, NaN and fractions such as 2.5 fall back to the default, while 0 and negative
    // numbers pass here and are raised to 1 below.
    const wanted = Number.isSafeInteger(pageSize) ? (pageSize as number) : SESSION_DEFAULT_PAGE_SIZE;
    this.pageSize = Math.min(Math.max(1, wanted), SESSION_MAX_PAGE_SIZE);
  }

  /**
   * Works out what a result is shown as, or fails and leaves everything as it was. The answer puts it in place, once
   * the result has become the session's, and gives what to tell the listeners.
   */
  protected abstract adopt(prepared: PreparedSearch, signal?: AbortSignal): Promise<() => Update>;
  /** The ids that are kept beside the result. */
  protected abstract countGroupIds(): number;

  /** How the result is arranged beyond the options that every search has. */
  protected arrangement(): Arrangement {
    return {};
  }

  /**
   * Nothing is registered until both the search and the adoption have succeeded, so a failed
   * opening leaves no entry and no subscription behind. The result must be set before following
   * starts, which does nothing without one.
   */
  async open(): Promise<Update> {
    const { signal } = this.options;
    const prepared = await this.search(signal);
    const complete = await this.adopt(prepared, signal);
    this.prepared = prepared;
    sessions.add(this as SearchSessionCore<unknown>);
    this.follow();
    // Every notice of a changed context ends the session, without comparing the scopes.
    this.stopWatchingScope = subscribeWorkspaceContext(() => this.destroy());
    return complete();
  }

  /** The result that pages are cut from. */
  protected result(): PreparedSearch {
    if (this.destroyed || !this.prepared) throw new SearchSessionError("session-destroyed", this.texts.destroyed);
    assertWorkspaceScopeCurrent(this.scope);
    return this.prepared;
  }

  async refresh(): Promise<Update> {
    // Called for its checks alone: it throws if the session has ended or its workspace is no
    // longer the current one.
    this.result();
    this.refreshing?.abort();
    const controller = new AbortController();
    this.refreshing = controller;
    // Needed after each wait, since meanwhile a later refresh, hiding or destroying may have
    // aborted this one.
    const assertCurrent = () => {
      if (!this.destroyed && !controller.signal.aborted) return;
      throw new SearchSessionError("session-destroyed", this.texts.replaced);
    };
    try {
      // The error of an aborted search is turned into the session's own; any other failure is
      // passed on and the old result stays.
      const prepared = await this.search(controller.signal).catch((error: unknown) => {
        assertCurrent();
        throw error;
      });
      assertCurrent();
      const complete = await this.adopt(prepared, controller.signal);
      assertCurrent();
      // Nothing is awaited from here to the listeners, so no reader sees the new result with the
      // old generation or cursors.
      this.prepared = prepared;
      this.generation += 1;
      this.isDirty = false;
      // Their offsets count rows of the old result and would skip or repeat rows in the new one.
      this.cursors.clear();
      const update = complete();
      for (const listener of [...this.listeners]) listener(update);
      return update;
    } finally {
      // A later refresh may have put its own controller here, which must stay so that it can still
      // be aborted.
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
    // Changes go unheard while hidden, so the result is taken as outdated even if nothing
    // happened.
    this.isDirty = true;
    this.refreshing?.abort();
    this.unfollow();
  }

  /**
   * The listener hears of refreshes only, not of the result that the session was opened with.
   */
  onChange(listener: (update: Update) => void): () => void {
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
    sessions.delete(this as SearchSessionCore<unknown>);
  }

  /**
   * Gives null when no row is left: with 3 rows, offset 2 yields a cursor and offset 3 none.
   */
  protected issueCursor(offset: number, total: number, groupKey: string | null = null): string | null {
    if (offset >= total) return null;
    const cursor = `${groupKey === null ? "ss1_" : "sg1_"}${crypto.randomUUID()}`;
    this.cursors.set(cursor, { offset, groupKey });
    return cursor;
  }

  /**
   * Unknown, used, outdated and expired cursors all fail alike. One offered with the wrong group
   * key is refused but not used up.
   */
  protected takeCursor(cursor: string, groupKey: string | null = null): number {
    const entry = this.cursors.get(cursor);
    if (!entry || entry.groupKey !== groupKey || this.expiresAt <= Date.now()) {
      throw new SearchSessionError("cursor-invalid", this.texts.cursor);
    }
    this.cursors.delete(cursor);
    return entry.offset;
  }

  private async search(signal?: AbortSignal): Promise<PreparedSearch> {
    // The signal comes from the caller instead: opening passes the one in the options, a refresh
    // its own.
    const { signal: _, pageSize, ...options } = this.options;
    return prepareSearch(this.query, { ...options, ...(signal && { signal }) }, this.scope);
  }

  /** Searches again after changes that can change the result. */
  private follow(): void {
    if (!this.reactive || !this.prepared) return;
    const { parsed } = this.prepared;
    const analysis = analyzeSearchQuery(parsed);
    const arrangedBy = arrangementKeys({ ...this.options, ...this.arrangement(), sort: parsed.sort });
    const derived = derivedDependencies(this.options.derivedColumns, { orderSensitive: true });
    let indexed: readonly string[] = [];
    let rowIndex: ReadonlyMap<string, true> = new Map();
    this.stopFollowing =
      this.scope.dataLayer?.onVaultChange((event) => {
        // A refresh brings a new array, so comparing identity is enough to rebuild the index once
        // for each result and not at every event.
        const { sortedIds = [] } = this.prepared ?? {};
        // Every saved note comes by here, and results may be as large as the vault.
        if (sortedIds !== indexed) rowIndex = new Map(sortedIds.map((id) => [id, true]));
        indexed = sortedIds;
        const isTouched = keyedChangesOf(event).some((change) => {
          const hints = analysis.subscriptionHints;
          const inputs = { hints, rerunAnalysis: analysis, rowIndex, arrangedBy, derived };
          return classifyRowChange(change, inputs).type !== "ignore";
        });
        if (!isTouched && !event.assetIndexChanged && !event.fullReset) return;
        // Each relevant change restarts the wait, so a burst of saves leads to one search after
        // the last of them.
        clearTimeout(this.timer);
        // Its next refresh shows what went wrong.
        this.timer = setTimeout(() => this.refresh().catch(() => {}), SESSION_REFRESH_DELAY_MS);
      }) ?? null;
  }

  private unfollow(): void {
    // Without this a refresh that is already scheduled would still run after hiding or destroying.
    clearTimeout(this.timer);
    this.stopFollowing?.();
    this.stopFollowing = null;
  }

  /** Ends what is too old, and with `makeRoom` the oldest, so that one more can be opened. */
  static sweep(makeRoom: boolean, now = Date.now()): void {
    for (const session of [...sessions]) if (session.expiresAt <= now) session.destroy();
    for (const session of [...sessions]) {
      // The size shrinks with each session destroyed, so this stops as soon as one place is free.
      // The set keeps the order of insertion, hence the oldest go first.
      if (!makeRoom || sessions.size < SESSION_MAX_COUNT) return;
      session.destroy();
    }
  }

  static stats(): SearchSessionStats {
    // Asking for the numbers also ends expired sessions, so they aren't counted.
    SearchSessionCore.sweep(false);
    const all = [...sessions];
    const sum = (count: (session: SearchSessionCore<unknown>) => number) =>
      all.reduce((total, session) => total + count(session), 0);
    return {
      sessions: all.length,
      cursors: sum(({ cursors }) => cursors.size),
      retainedIds: sum((session) => (session.prepared?.sortedIds.length ?? 0) + session.countGroupIds()),
      subscriptions: all.filter(({ stopFollowing }) => stopFollowing !== null).length,
    };
  }
}

export interface SearchSessionStats {
  readonly sessions: number;
  readonly cursors: number;
  /**
   * Ids of the results plus those that subclasses keep; an id held in both counts twice.
   */
  readonly retainedIds: number;
  readonly subscriptions: number;
}

export function getSearchSessionStats(): SearchSessionStats {
  return SearchSessionCore.stats();
}

/** Call before a session is opened. */
export function openingScope({ workspaceScope }: Pick<SessionOptions, "workspaceScope">): WorkspaceScope {
  // Room is made beforehand, as a session enters the set only after its search has succeeded.
  SearchSessionCore.sweep(true);
  return workspaceScope ?? getWorkspaceScope();
}
