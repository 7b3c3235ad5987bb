export interface MemoLifetimes {
  readonly successMs: number;
  /** How long a failure counts as an answer. */
  readonly failureMs: number;
}

/**
 * Remembers what was fetched for one argument. Another argument forgets it; a failure gives null and is asked for
 * again after a while.
 */
export function expiringMemo<Argument, Value>(
  fetchValue: (argument: Argument) => Promise<Value>,
  { successMs, failureMs }: MemoLifetimes,
  now: () => number = Date.now,
): (argument: Argument) => Promise<Value | null> {
  let slot: { argument: Argument; value: Value | null; expiry: number; pending: Promise<Value | null> | null } | null =
    null;
  return async (argument) => {
    if (!slot || slot.argument !== argument) slot = { argument, value: null, expiry: 0, pending: null };
    const mine = slot;
    if (now() < mine.expiry) return mine.value;
    mine.pending ??= fetchValue(argument).then(
      (value) => keep(value, successMs),
      () => keep(null, failureMs),
    );
    return mine.pending;

    function keep(value: Value | null, lifetime: number): Value | null {
      Object.assign(mine, { value, expiry: now() + lifetime, pending: null });
      return value;
    }
  };
}

/** Languages come and go rarely; a service that was away may be back soon. */
export const LANGUAGE_LIST_LIFETIMES: MemoLifetimes = { successMs: 24 * 3_600_000, failureMs: 5 * 60_000 };
