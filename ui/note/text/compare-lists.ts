import { diff3Merge, diffIndices, LCS, type MergeRegion } from "node-diff3";
import { changedLines } from "./line-changes";

// Lists of lines or words, compared in a moment whatever they hold. Thousands of items that come again and again in no
// order take minutes otherwise, so that a note of 100 KB could hold the window of everybody who shares its folder.

type List = readonly string[];

/** Above so many pairs of equal items, it takes long to find out which of them belong together. */
const MAX_PAIRS = 2_000_000;

/** One place where two lists differ: the first item and the number of those that differ, in both. */
export interface ListDifference {
  readonly before: readonly [start: number, count: number];
  readonly after: readonly [start: number, count: number];
}

export function diffLists(before: List, after: List): ListDifference[] {
  let [start, end] = [0, 0];
  return partsOf([before, after]).flatMap(({ lists: [old, next], isComparable }) => {
    const offsets = [start, end] as const;
    start += old!.length;
    end += next!.length;
    if (isSame(old!, next!)) return [];
    const places = isComparable
      ? diffIndices(old!, next!).map(({ buffer1, buffer2 }) => [buffer1, buffer2] as const)
      : [[[0, old!.length] as const, [0, next!.length] as const] as const];
    return places.map(([[from, count], [to, added]]) => ({
      before: [offsets[0] + from, count] as const,
      after: [offsets[1] + to, added] as const,
    }));
  });
}

/** Joins what two lists made of a third. Where both changed the same items, the answer has all three versions. */
export function mergeLists(ours: List, base: List, theirs: List): MergeRegion<string>[] {
  return partsOf([base, ours, theirs]).flatMap(({ lists: [o, a, b], isComparable }) => {
    if (isSame(a!, o!) || isSame(a!, b!)) return [{ ok: b! }];
    if (isSame(b!, o!)) return [{ ok: a! }];
    if (isComparable) return diff3Merge(a!, o!, b!, { excludeFalseConflicts: true });
    return [{ conflict: { a: a!, aIndex: 0, o: o!, oIndex: 0, b: b!, bIndex: 0 } }];
  });
}

function isSame(one: List, other: List): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index]);
}

/** Whether the first list can be compared with each of the others. Counting the items of long ones takes a while. */
function areComparable([first, ...others]: readonly List[]): boolean {
  return others.every((other) => {
    const { before, after } = changedLines(first!, other);
    if (before.length * after.length <= MAX_PAIRS) return true;
    const counts = countsOf(before);
    let pairs = 0;
    for (const item of after) pairs += counts.get(item) ?? 0;
    return pairs <= MAX_PAIRS;
  });
}

function countsOf(items: List): Map<string, number> {
  const counts = new Map<string, number>();
  for (const item of items) counts.set(item, (counts.get(item) ?? 0) + 1);
  return counts;
}

interface Part {
  readonly lists: string[][];
  readonly isComparable: boolean;
}

/**
 * The lists in one piece if they can be compared like that. Otherwise they are cut behind all items that each of them has
 * once, and all in the same order: in a long note these are most lines with words.
 */
function partsOf(lists: readonly List[]): readonly Part[] {
  if (areComparable(lists)) return [{ lists: lists.map((list) => [...list]), isComparable: true }];
  const [first, ...others] = lists as [List, ...List[]];
  const counts = lists.map(countsOf);
  const isSingle = (item: string) => counts.every((count) => count.get(item) === 1);
  const singles = first.filter(isSingle);
  const inOrder = others.map((other) => {
    const there = other.filter(isSingle);
    // Mostly nothing was moved.
    if (isSame(singles, there)) return new Set(singles);
    const found = new Set<string>();
    for (let match = LCS(singles, there); match.chain; match = match.chain) {
      found.add(singles[match.buffer1index]!);
    }
    return found;
  });
  const marks = new Set(singles.filter((item) => inOrder.every((found) => found.has(item))));
  const cut = lists.map((list) => {
    const parts: string[][] = [[]];
    for (const item of list) {
      parts.at(-1)!.push(item);
      if (marks.has(item)) parts.push([]);
    }
    return parts;
  });
  return cut[0]!.map((_, index) => {
    const part = cut.map((parts) => parts[index]!);
    return { lists: part, isComparable: areComparable(part) };
  });
}
