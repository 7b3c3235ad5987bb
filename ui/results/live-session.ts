import { dayKeyInZone } from "../../shared/day-keys";
import { nextTurn } from "../../shared/fs/next-turn";
import { DEFAULT_SEARCH_QUERY } from "../records/search/constants";
import { getSearchDateContext, subscribeSearchWeekStart } from "../search/dates/context";
import { getSearchSourceGeneration } from "../search/engine/search-vault";
import { parseSearchQuery } from "../search/language/parse";
import { createLiveQuery, type LiveQuery, type LiveQueryRequest } from "../search/live/live-query";
import { runPagedSearch, searchPage } from "../search/live/paged-search";
import { patchRowFromMeta } from "../search/live/row-changes";
import { normalizeQueryText } from "../search/live/search-result";
import type { SearchResult } from "../search/result";
import { SLOW_SEARCH_MS, VIEW_DATE_INTERVAL_MS, VIEW_DEBOUNCE_MS } from "./constants";
import type { ViewRow } from "./contract/columns";
import type { RowSourceFactory, ViewRowSource, ViewSessionOptions } from "./contract/session";
import { combineQueryWithExpression } from "./query-text";

/** What the session asks of the vault for rows whose text has changed. */
interface TextSource {
  getFirstBodyImage?(noteId: string): string | null;
}

/** Keeps the rows of a view current with the open vault, for as long as the view can be seen. */
export function createLiveQuerySession(options: ViewSessionOptions, texts: TextSource | null): ViewRowSource {
  return new LiveSession(options, texts);
}

/**
 * For pages that show all notes of a type. Their query doesn't say it: who makes a Saved View of it finds templates, too.
 */
export function rowsWithoutTemplates(texts: TextSource | null): RowSourceFactory {
  return (session) => createLiveQuerySession({ ...session, narrowedBy: "NOT template:true" }, texts);
}

class LiveSession implements ViewRowSource {
  private readonly live: LiveQuery<ViewRow>;
  private query: string;
  private rows: readonly ViewRow[] = [];
  private observer: IntersectionObserver | null = null;
  private stopWeekStart: (() => void) | null = null;
  private clock: ReturnType<typeof setInterval> | null = null;
  private slowTimer: ReturnType<typeof setTimeout> | undefined;
  private isSlow = false;
  private isVisible = false;
  private isStopped = false;
  /** How often the view has asked for other rows. */
  private asked = 0;
  /** The days of the search that gave the rows, and of the last drawing that took them all. */
  private searchedDay = today();
  private drawnDay = this.searchedDay;

  constructor(
    private readonly options: ViewSessionOptions,
    private readonly texts: TextSource | null,
  ) {
    const { originToken, workspaceScope, debounceMs = VIEW_DEBOUNCE_MS, parsedQuery } = options;
    this.query = this.narrowed(parsedQuery._raw ?? parsedQuery.raw);
    this.live = createLiveQuery<ViewRow>({
      query: this.query,
      visible: false,
      originToken,
      workspaceScope,
      debounceMs,
      execute: (request) => this.search(request),
      onRows: (rows, result) => {
        this.rows = rows;
        options.onRows(rows, result);
        // Rows that are the same may say "Tomorrow" of what is due today.
        if (this.drawnDay === this.searchedDay) return;
        this.drawnDay = this.searchedDay;
        options.onDateContextChange(getSearchDateContext());
      },
      dependencies: () => ({
        watchedProps: options.getVisibleProps(),
        derived: options.getDerivedDependencies(),
        contextNoteId: options.contextNoteId ?? null,
        arrangement: { ...options.getPageOptions(), sort: parseSearchQuery(this.query).sort },
      }),
      patchRow: (row, meta, changedKeys, { bodyChanged }) => {
        patchRowFromMeta(row, meta, changedKeys);
        if (bodyChanged) this.patchText(row);
      },
    });
  }

  start(container: HTMLElement): void {
    if (this.isStopped) return;
    const seen = new Set<Element>();
    this.observer = new IntersectionObserver((entries) => {
      for (const { isIntersecting, target } of entries) {
        if (isIntersecting) seen.add(target);
        else seen.delete(target);
      }
      this.show(seen.size > 0);
    });
    this.observer.observe(container);
    // A block in a note is as high as it was when it last had its rows. One may look at its lower part alone.
    const frame = container.closest('[style*="min-height"]');
    if (frame) this.observer.observe(frame);
    this.show(true);
  }

  stop(): void {
    this.isStopped = true;
    this.observer?.disconnect();
    this.show(false);
    this.live.destroy();
  }

  refresh(): void {
    this.asked += 1;
    if (!this.isStopped) this.live.refresh();
  }

  updateQuery(text: string): void {
    this.asked += 1;
    if (this.isStopped) return;
    this.query = this.narrowed(text);
    this.live.update({ query: this.query });
  }

  async loadAll(): Promise<readonly ViewRow[]> {
    if (this.isStopped || !this.isVisible) return [...this.rows];
    this.live.cancel();
    const { workspaceScope } = this.options;
    const generation = getSearchSourceGeneration(workspaceScope);
    const { asked } = this;
    const result = await this.searchAll().catch((error: unknown) => {
      // The search that was called off for this one may have had something new to show.
      this.live.refresh();
      throw error;
    });
    if (this.isStopped || !this.isVisible || this.asked !== asked) return [...this.rows];
    this.live.adopt(result);
    const all = [...this.rows];
    // What has changed in the vault since follows. Until then, older rows are better than one page of them.
    if (generation !== getSearchSourceGeneration(workspaceScope)) this.live.refresh();
    return all;
  }

  async placeOf(ids: readonly string[]): Promise<number> {
    const { rows } = await this.searchAll();
    return rows.findIndex(({ id }) => ids.includes(id));
  }

  private narrowed(text: unknown): string {
    return combineQueryWithExpression(normalizeQueryText(text) || DEFAULT_SEARCH_QUERY, this.options.narrowedBy ?? "");
  }

  private searchAll() {
    const { pageSize: _, offset: __, ...options } = this.options.getPageOptions();
    const { workspaceScope } = this.options;
    return runPagedSearch(this.query, { ...options, workspaceScope, matchLines: false });
  }

  private show(isVisible: boolean): void {
    if (isVisible === this.isVisible) return;
    this.isVisible = isVisible;
    this.live.setVisible(isVisible);
    this.stopWeekStart?.();
    this.stopWeekStart = isVisible ? subscribeSearchWeekStart(() => this.tellDate()) : null;
    if (!isVisible) this.endSlow();
    if (this.clock !== null) clearInterval(this.clock);
    const { refreshIntervalMs = VIEW_DATE_INTERVAL_MS } = this.options;
    this.clock = isVisible ? setInterval(() => this.followDay(), refreshIntervalMs) : null;
  }

  /** With another day, filters and formulas find other rows. */
  private followDay(): void {
    if (this.searchedDay !== today()) this.live.refresh();
  }

  private tellDate(): void {
    if (document.visibilityState === "hidden") return;
    this.options.onDateContextChange(getSearchDateContext());
    // Filters may ask for this week.
    this.live.refresh();
  }

  private async search({ query, signal }: LiveQueryRequest): Promise<SearchResult<ViewRow>> {
    this.endSlow();
    const timer = setTimeout(() => {
      this.isSlow = true;
      this.options.onSlowSearchChange(true);
    }, this.options.slowSearchThresholdMs ?? SLOW_SEARCH_MS);
    this.slowTimer = timer;
    const day = today();
    try {
      const { pageSize, ...options } = this.options.getPageOptions();
      const { workspaceScope } = this.options;
      const request = { ...options, workspaceScope, signal, matchLines: false };
      const result = await (pageSize ? searchPage(query, { ...request, pageSize }) : runPagedSearch(query, request));
      this.searchedDay = day;
      // To draw the rows is work enough for one turn.
      await nextTurn();
      return result;
    } catch (error) {
      throw error instanceof Error && error.name !== "AbortError"
        ? Object.assign(new Error(error.message, { cause: error }), { code: "execution-error" })
        : error;
    } finally {
      if (this.slowTimer === timer) this.endSlow();
    }
  }

  private endSlow(): void {
    clearTimeout(this.slowTimer);
    if (this.isSlow) this.options.onSlowSearchChange(false);
    this.isSlow = false;
  }

  private patchText(row: ViewRow): void {
    const shown = this.options.getVisibleProps();
    const target = row as { firstBodyImage: string | null; bodyChanges?: number };
    if (shown.has("firstBodyImage")) target.firstBodyImage = this.texts?.getFirstBodyImage?.(row.id) ?? null;
    if (shown.has("previewText")) target.bodyChanges = (target.bodyChanges ?? 0) + 1;
  }
}

/** Where the device is. */
function today(): string {
  const { now, timeZone } = getSearchDateContext();
  return `${dayKeyInZone(now, timeZone)} ${timeZone}`;
}
