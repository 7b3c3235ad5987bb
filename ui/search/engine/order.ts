/*
 * Puts found ids into the order of the query's sort or, without one, of their text rank. Each id
 * becomes an entry with a key and its place in the universe; the comparison has to fit the kind of
 * key that was read. Equal keys fall back to that place and then to the id.
 */
import { compareText } from "../../../shared/json/values";
import { sortInSlices } from "../../../shared/sliced-sort";
import { changedAt } from "../../vault/index/changed-at";
import type { SearchSort } from "../language/query";
import { compareInLocale } from "../relations/columns";
import type { FoundText } from "./state";
import type { RecordsById, SearchUniverse } from "./universe";

interface Entry {
  readonly id: string;
  readonly key: string | number;
  readonly order: number;
}

/** The found ids in the order that the query asks for; without one, the best matches first. */
export async function orderMatches(
  ids: ReadonlySet<string>,
  textMatches: ReadonlyMap<string, FoundText>,
  { recordsById, orderById }: SearchUniverse,
  sort: SearchSort | null,
  signal?: AbortSignal,
): Promise<string[]> {
  // Without a sort, ids that have no text match rank as Infinity and come after all ranked ones.
  const keyOf = sort ? keyReader(sort, recordsById) : (id: string) => textMatches.get(id)?.rank ?? Infinity;
  const entries: Entry[] = [];
  let isOrdered = true;
  for (const id of ids) {
    const entry = { id, key: keyOf(id), order: orderById.get(id) ?? Infinity };
    const last = entries.at(-1);
    // True only while all keys are equal and the places don't fall. Then the sort can be skipped;
    // differing keys are sorted even if they already stand right.
    isOrdered &&= !last || (last.key === entry.key && last.order <= entry.order);
    entries.push(entry);
  }
  const compare = comparison(sort);
  // Two ids without a place give Infinity - Infinity, which is NaN and counts as false, so the id
  // decides.
  const byKey = (a: Entry, b: Entry) => compare(a.key, b.key) || a.order - b.order || compareInLocale(a.id, b.id);
  return (isOrdered ? entries : await sortInSlices(entries, byKey, signal)).map(({ id }) => id);
}

function keyReader(sort: SearchSort, records: RecordsById): (id: string) => string {
  if (sort === "modified") return (id) => changedAt(records.get(id) ?? {});
  return (id) => records.get(id)?.[sort] ?? "";
}

function comparison(sort: SearchSort | null): (a: Entry["key"], b: Entry["key"]) => number {
  switch (sort) {
    case "modified":
    case "created":
      // The operands are swapped to sort downwards, later dates first.
      return (a, b) => compareText(String(b), String(a));
    case "start":
    case "end":
      // Rows without a date go last: "" against a date gives 1 - 0.
      return (a, b) => Number(a === "") - Number(b === "") || compareInLocale(String(a), String(b));
    case "title":
      return (a, b) => compareInLocale(String(a), String(b));
    default:
      return (a, b) => (a === b ? 0 : Number(a) - Number(b));
  }
}
