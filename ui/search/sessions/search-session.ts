import { buildPageRows } from "../engine/pages";
import type { PreparedSearch } from "../engine/prepare";
import type { ParsedSearchQuery } from "../language/query";
import type { SearchResultRow, SearchTotal } from "../result";
import { SearchSessionError } from "./errors";
import { SESSION_MAX_MATCHES } from "./limits";
import { openingScope, SearchSessionCore, type SessionOptions } from "./session-core";

export interface SearchSessionOptions extends SessionOptions {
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
  readonly firstPage: SearchSessionPage;
  loadAfter(cursor: string, signal?: AbortSignal): Promise<SearchSessionPage>;
  /** A hidden session rests, and searches again once it is shown. */
  setVisible(visible: boolean): void;
  refresh(): Promise<SearchSessionPage>;
  onChange(listener: (firstPage: SearchSessionPage) => void): () => void;
  destroy(): void;
}

/** Runs a query once and keeps the whole result, to be read page by page. */
export async function createSearchSession(query: string, options: SearchSessionOptions = {}): Promise<SearchSession> {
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

const TEXTS = {
  destroyed: "The search session has been destroyed.",
  replaced: "The search session was replaced.",
  cursor: "The cursor is invalid, expired, or stale.",
};

class PagedSession extends SearchSessionCore<SearchSessionPage> {
  firstPage!: SearchSessionPage;

  constructor(
    query: string,
    private readonly own: SearchSessionOptions,
  ) {
    const { reactive = true, hydrateMatchLines: _, ...options } = own;
    super(query, options, openingScope(options), TEXTS, reactive);
  }

  async loadAfter(cursor: string, signal?: AbortSignal): Promise<SearchSessionPage> {
    const prepared = this.result();
    const offset = this.takeCursor(cursor);
    const results = await this.rows(prepared, offset, signal);
    this.result();
    return this.page(prepared, offset, results);
  }

  protected override async adopt(prepared: PreparedSearch, signal?: AbortSignal): Promise<() => SearchSessionPage> {
    if (prepared.sortedIds.length > SESSION_MAX_MATCHES) {
      const message = `Search sessions support at most ${SESSION_MAX_MATCHES} matches.`;
      throw new SearchSessionError("result-limit-exceeded", message);
    }
    const results = await this.rows(prepared, 0, signal);
    return () => {
      this.firstPage = this.page(prepared, 0, results);
      return this.firstPage;
    };
  }

  protected override countGroupIds(): number {
    return 0;
  }

  private async rows(prepared: PreparedSearch, offset: number, signal?: AbortSignal) {
    signal?.throwIfAborted();
    const rows = await buildPageRows(prepared, prepared.sortedIds.slice(offset, offset + this.pageSize), {
      matchLines: this.own.hydrateMatchLines !== false,
      ...(this.own.index && { index: this.own.index }),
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
    const cursor = this.issueCursor(offset + results.length, total);
    return { results, total, cursor, parsed, generation: this.generation, ...(totals && { totals }) };
  }
}
