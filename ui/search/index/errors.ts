import { SEARCH_TIME_LIMIT_MS } from "./limits";

const MESSAGES = {
  "search-timeout": "The search took too long.",
  "search-cancelled": "The search was called off.",
  "search-disposed": "This search index is closed.",
  "search-paused": "Indexing is paused.",
  "search-not-ready": "The search index isn't ready yet.",
  "search-query-priority": "Indexing waits for a search.",
  "search-source-changed": "The vault changed during the search.",
  "search-cache-changed": "The stored search index has changed.",
  "search-document-too-large": "A note is too long for the search index.",
  "search-worker-stopped": "The search worker has stopped.",
} as const;

export type SearchErrorCode = keyof typeof MESSAGES;

export class SearchError extends Error {
  override readonly name = "SearchError";
  constructor(readonly code: SearchErrorCode) {
    super(MESSAGES[code] ?? code);
  }
}

export function searchError(code: SearchErrorCode): SearchError {
  return new SearchError(code);
}

export function searchErrorCode(error: unknown): SearchErrorCode | undefined {
  return error instanceof SearchError ? error.code : undefined;
}

/** Gives up waiting when the signal aborts or the time is over. The work itself goes on. */
export function withSearchTimeout<T>(
  promise: PromiseLike<T>,
  signal?: AbortSignal,
  ms: number = SEARCH_TIME_LIMIT_MS,
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const abort = () => settle(() => reject(signal?.reason ?? searchError("search-cancelled")));
    const timer = setTimeout(() => settle(() => reject(searchError("search-timeout"))), ms);
    const settle = (end: () => void) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
      end();
    };
    // Also takes the answer of what nobody waits for any more.
    promise.then(
      (value) => settle(() => resolve(value)),
      (error: unknown) => settle(() => reject(error)),
    );
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort, { once: true });
  });
}
