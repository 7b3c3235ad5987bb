import { compareText, isPlainObject } from "../../../shared/json/values";

/** What makes an element of a stored list the same one in two versions of the list. */
export interface ArrayItemIdentity {
  readonly field: "id" | "key";
  readonly value: string | number;
  /** As in "id:v1" or "key:due". */
  readonly key: string;
}

export function arrayItemIdentity(element: unknown): ArrayItemIdentity | null {
  if (!isPlainObject(element)) return null;
  for (const field of ["id", "key"] as const) {
    const value = element[field];
    if (typeof value === "string" || typeof value === "number") return { field, value, key: `${field}:${value}` };
  }
  return null;
}

/** The elements of a list by identity, or null when one has none or two share one. */
export function identityMapOf(list: readonly unknown[]): Map<string, unknown> | null {
  const elements = new Map<string, unknown>();
  for (const element of list) {
    const identity = arrayItemIdentity(element);
    if (!identity || elements.has(identity.key)) return null;
    elements.set(identity.key, element);
  }
  return elements;
}

/**
 * The order of a merged list: every kept key once. A side that reordered the base's elements leads; elements
 * that only the other side has follow the one they follow there. Both devices come to the same order, whichever
 * of them calls itself "ours".
 */
export function mergeIdentityOrder(
  base: readonly string[],
  ours: readonly string[],
  theirs: readonly string[],
  kept: ReadonlySet<string>,
): string[] {
  const isReordered = (side: readonly string[]) => {
    const present = new Set(side);
    const known = new Set(base);
    const before = base.filter((key) => present.has(key));
    return side.filter((key) => known.has(key)).some((key, index) => key !== before[index]);
  };
  const rank = (side: readonly string[]) => `${isReordered(side) ? 0 : 1}${JSON.stringify(side)}`;
  const [leading, following] = compareText(rank(ours), rank(theirs)) <= 0 ? [ours, theirs] : [theirs, ours];
  let order = [...new Set(leading.filter((key) => kept.has(key)))];
  for (const side of [following, base]) order = insertMissing(order, side, kept);
  const listed = new Set(order);
  return [...order, ...[...kept].filter((key) => !listed.has(key)).sort(compareText)];
}

/** Puts the kept keys that only `side` has behind the one they follow there, and behind what only `order` has there. */
function insertMissing(order: readonly string[], side: readonly string[], kept: ReadonlySet<string>): string[] {
  const present = new Set(order);
  const own = new Set(side);
  const followers = new Map<string | null, string[]>();
  let anchor: string | null = null;
  for (const key of own) {
    if (present.has(key)) anchor = key;
    else if (kept.has(key)) listAt(followers, anchor).push(key);
  }
  const result: string[] = [];
  let waiting = followers.get(null) ?? [];
  for (const key of order) {
    if (own.has(key)) {
      result.push(...waiting);
      waiting = followers.get(key) ?? [];
    }
    result.push(key);
  }
  return [...result, ...waiting];
}

function listAt<K>(lists: Map<K, string[]>, key: K): string[] {
  const list = lists.get(key) ?? [];
  lists.set(key, list);
  return list;
}
