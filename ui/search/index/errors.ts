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
    const callOff = setAlarm(() => settle(() => reject(searchError("search-timeout"))), ms);
    const settle = (end: () => void) => {
      callOff();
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

const ALARM_PRECISION_MS = 100;
const alarms = new Map<number, { readonly timer: ReturnType<typeof setTimeout>; readonly calls: Set<() => void> }>();

/**
 * Those that are due at about the same time share a timer. Indexing sets one for each note, and the garbage collector
 * holds up the window when it clears thousands of the browser's. The answer calls it off.
 */
function setAlarm(call: () => void, ms: number): () => void {
  const due = Math.floor((Date.now() + ms) / ALARM_PRECISION_MS);
  const ring = () => {
    alarms.delete(due);
    for (const each of [...alarm.calls]) each();
  };
  const alarm = alarms.get(due) ?? { timer: setTimeout(ring, ms), calls: new Set() };
  alarms.set(due, alarm);
  alarm.calls.add(call);
  return () => {
    if (!alarm.calls.delete(call) || alarm.calls.size > 0 || alarms.get(due) !== alarm) return;
    clearTimeout(alarm.timer);
    alarms.delete(due);
  };
}
