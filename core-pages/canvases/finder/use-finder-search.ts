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
  /** False while the results are those of an earlier text. */
  readonly isCurrent: boolean;
  readonly problem: string | null;
  retry(): void;
}

interface Answer {
  readonly result: SearchResult | null;
  /** The query that it answers. */
  readonly answered: string;
}

/** What a query finds, kept current with the vault. */
export function useFinderSearch(text: string): FinderSearch {
  const [{ result, answered }, setAnswer] = useState<Answer>({ result: null, answered: "" });
  const [live, setLive] = useState<LiveQuery | null>(null);
  const query = text.trim() || WITHOUT_QUERY;
  useEffect(() => {
    let asked = "";
    const created = createLiveQuery({
      query: WITHOUT_QUERY,
      execute(request) {
        asked = request.query;
        return search(request);
      },
      onResult: (found) => setAnswer({ result: found, answered: asked }),
    });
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
      isCurrent: error !== null || answered === query,
      problem: error && (refusal?.message || error.message || "The search could not run."),
      retry: () => live?.refresh(),
    };
  }, [result, answered, query, live]);
}

function search({ query, signal, dateContext }: LiveQueryRequest): Promise<SearchResult> {
  return searchPage(query, { pageSize: MAX_RESULTS, signal, dateContext, includePrivate: true });
}
