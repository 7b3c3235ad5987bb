import { useEffect, useMemo, useState } from "react";
import { createLiveQuery, type LiveQuery, type LiveQueryRequest } from "../../../ui/search/live/live-query";
import { searchPage } from "../../../ui/search/live/paged-search";
import type { SearchResult } from "../../../ui/search/result";
import { type CanvasFinderResult, finderResultOf } from "./finder-results";

/** More than anybody reads; the next word finds the rest. */
const MAX_RESULTS = 100;
/** What one has just worked on is what one is most likely to want. */
const WITHOUT_QUERY = "sort:modified";

export interface FinderSearch {
  /** Null until the first answer. */
  readonly results: readonly CanvasFinderResult[] | null;
  readonly total: number;
  readonly problem: string | null;
  retry(): void;
}

/** What a query finds, kept current with the vault. */
export function useFinderSearch(text: string): FinderSearch {
  const [result, setResult] = useState<SearchResult | null>(null);
  const [live, setLive] = useState<LiveQuery | null>(null);
  const query = text.trim() || WITHOUT_QUERY;
  useEffect(() => {
    const created = createLiveQuery({ query: WITHOUT_QUERY, execute: search, onResult: setResult });
    setLive(created);
    return () => created.destroy();
  }, []);
  useEffect(() => live?.update({ query }), [live, query]);
  return useMemo(() => {
    const error = result?.error ?? null;
    const refusal = result?.diagnostics.find(({ severity }) => severity === "error");
    return {
      results: result && !error ? result.rows.map(finderResultOf) : error ? [] : null,
      total: result?.total ?? 0,
      problem: error && (refusal?.message || error.message || "The search could not run."),
      retry: () => live?.refresh(),
    };
  }, [result, live]);
}

function search({ query, signal, dateContext }: LiveQueryRequest): Promise<SearchResult> {
  return searchPage(query, { pageSize: MAX_RESULTS, signal, dateContext, includePrivate: true });
}
