/*
 * Searches by limit and offset, either through to the last page or for one page with its place
 * among the others. Both ways start with `checkQuery`, whose refusal is returned before any search
 * is made, then settle page size and date context and send a request to `searchFn`, which is
 * `searchVault` unless the caller gives another. Replies pass through `normalizeSearchReply`, as a
 * search function may also answer with a bare list of rows. Nothing is kept between calls.
 */
import { getSearchDateContext, normalizeSearchDateContext } from "../dates/context";
import type { SearchOptions, SearchReply } from "../engine/options";
import { searchVault } from "../engine/search-vault";
import type { QueryDiagnostic } from "../language/query";
import type { SearchFailure, SearchResult, SearchResultRow } from "../result";
import { LIVE_PAGE_SIZE } from "./limits";
import { checkQuery, normalizeSearchReply, normalizeSearchResult } from "./search-result";

export type SearchFunction = (
  query: string,
  options: SearchOptions,
) => Promise<SearchReply | readonly SearchResultRow[]>;

export interface PagedSearchOptions extends Omit<SearchOptions, "limit" | "offset" | "textScope"> {
  readonly pageSize?: number;
  readonly searchFn?: SearchFunction;
}

/** Runs a query to its end, page after page, and joins the pages. */
export async function runPagedSearch(query: unknown, options: PagedSearchOptions = {}): Promise<SearchResult> {
  const { text, parsed: ownParse, refused } = checkQuery(query);
  if (refused) return refused;
  const { searchFn = searchVault, signal } = options;
  const pageSize = wholeNumber(options.pageSize) || LIVE_PAGE_SIZE;
  // Settled once before the loop, so that all pages are searched with the same dates even if
  // midnight passes between two of them.
  const dateContext = options.dateContext ? normalizeSearchDateContext(options.dateContext) : getSearchDateContext();
  const rows: SearchResultRow[] = [];
  const seen = new Set<string>();
  let total = Number.POSITIVE_INFINITY;
  let parsed: SearchResult["parsed"] = ownParse;
  let diagnostics: readonly QueryDiagnostic[] = ownParse.diagnostics;
  let error: SearchFailure | null = null;
  let generation: number | undefined;
  let totals: SearchResult["totals"];
  // Steps by page size, not by rows received: with a total of 120 and pages of 50 the offsets are
  // 0, 50 and 100, and 150 ends it. An abort between two pages ends the loop without an error and
  // keeps the rows gathered so far.
  for (let offset = 0; !signal?.aborted && offset < total; offset += pageSize) {
    const request = { limit: pageSize, offset, ...(signal && { signal }), dateContext, ...passedOn(options) };
    const reply = normalizeSearchReply(await searchFn(text, request));
    generation = reply.generation ?? generation;
    totals = reply.totals ?? totals;
    parsed = reply.parsed ?? parsed;
    diagnostics = reply.diagnostics;
    error = reply.error;
    // A failure on a later page discards the earlier pages too: the result then has no rows and a
    // total of 0.
    if (error) break;
    const isCounted = Number.isFinite(reply.total);
    total = isCounted ? reply.total : rows.length + reply.results.length;
    for (const row of reply.results) {
      // Rows can shift between two requests and turn up on both pages. The first one stays.
      if (!row?.id || seen.has(row.id)) continue;
      seen.add(row.id);
      rows.push(row);
    }
    if (reply.results.length === 0 || !isCounted) break;
  }
  return normalizeSearchResult({
    rows: error ? [] : rows,
    total: error ? 0 : Number.isFinite(total) ? total : rows.length,
    parsed,
    diagnostics,
    error,
    dateContext,
    ...(generation !== undefined && { generation }),
    ...(totals && { totals }),
  });
}

/** Runs one page of a query, and tells which of how many it is. */
export async function searchPage(
  query: unknown,
  options: PagedSearchOptions & { readonly offset?: number } = {},
): Promise<SearchResult> {
  const { text, parsed, refused } = checkQuery(query);
  if (refused) return refused;
  const { searchFn = searchVault, signal } = options;
  const pageSize = Math.max(1, wholeNumber(options.pageSize) || LIVE_PAGE_SIZE);
  const offset = Math.max(0, wholeNumber(options.offset));
  const dateContext = options.dateContext ? normalizeSearchDateContext(options.dateContext) : getSearchDateContext();
  const request = { limit: pageSize, offset, ...(signal && { signal }), dateContext, ...passedOn(options) };
  const reply = normalizeSearchReply(await searchFn(text, request));
  // Without a finite total, the rows up to the end of this page are what is known: offset 40 with
  // 7 rows gives 47, which at 20 a page makes 3 pages, this one having index 2.
  const total = Number.isFinite(reply.total) ? reply.total : reply.results.length + offset;
  const pageCount = Math.max(1, Math.ceil(total / pageSize));
  return normalizeSearchResult({
    rows: reply.error ? [] : reply.results,
    total: reply.error ? 0 : total,
    parsed: reply.parsed ?? parsed,
    diagnostics: reply.diagnostics,
    error: reply.error,
    dateContext,
    ...(reply.generation !== null && { generation: reply.generation }),
    ...(reply.totals && { totals: reply.totals }),
    pagination: { pageIndex: Math.floor(offset / pageSize), pageSize, pageCount },
  });
}

/** What the search function is told only when the caller said it. */
function passedOn(options: PagedSearchOptions): Partial<SearchOptions> {
  // An explicit false for `includeBare`, `includeAssets` or `matchLines` is passed on, while
  // `includePrivate` goes along only when it is exactly true.
  const { includeBare, includeAssets, includePrivate, contextNoteId, workspaceScope, index, matchLines } = options;
  const { presentationFilters, presentationSortRules, derivedColumns, totals } = options;
  return {
    ...(includeBare !== undefined && { includeBare }),
    ...(includeAssets !== undefined && { includeAssets }),
    ...(includePrivate === true && { includePrivate }),
    ...(presentationFilters && { presentationFilters }),
    ...(presentationSortRules && { presentationSortRules }),
    ...(derivedColumns && { derivedColumns }),
    ...(totals && { totals }),
    ...(contextNoteId && { contextNoteId }),
    ...(workspaceScope && { workspaceScope }),
    ...(index && { index }),
    ...(matchLines !== undefined && { matchLines }),
  };
}

function wholeNumber(value: unknown): number {
  // Cuts toward zero, so 12.7 becomes 12. What isn't a number becomes 0, which lets `||` put the
  // default page size in its place.
  return Math.trunc(Number(value)) || 0;
}
