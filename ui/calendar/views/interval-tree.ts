/** Something with a beginning and an end, both whole numbers on one scale; the end is no part of it. */
export interface IndexEntry<Row> {
  readonly row: Row;
  readonly indexStart: number;
  readonly indexEnd: number;
}

export interface TreeNode<Row> {
  readonly entry: IndexEntry<Row>;
  readonly left: TreeNode<Row> | null;
  readonly right: TreeNode<Row> | null;
  /** The latest end of the entry and all below it. */
  readonly maxEnd: number;
}

/** Mostly a week of notes is sorted. With wider digits, that would be spent on counting digits that none of them has. */
const DIGIT_BITS = 11;
const DIGITS = 2 ** DIGIT_BITS;
/** Five digits hold every whole number that a number can hold. */
export const RADIX_PASSES = 5;

function digitOf(start: number, pass: number): number {
  const upper = Math.floor(start / 2 ** (DIGIT_BITS * pass));
  // The last digit alone tells negative numbers from the others, and is lifted above them.
  return pass === RADIX_PASSES - 1 ? upper + DIGITS / 2 : upper - Math.floor(upper / DIGITS) * DIGITS;
}

/** Sorts entries by their start in a fixed number of passes. Those that start together keep their order. */
export function radixSortIndexEntries<Row>(
  entries: readonly IndexEntry<Row>[],
  passed: (pass: number, rows: number) => void = () => {},
): readonly IndexEntry<Row>[] {
  if (entries.length < 2) return entries;
  let from = entries;
  for (let pass = 0; pass < RADIX_PASSES; pass += 1) {
    let [lowest, highest] = [DIGITS, 0];
    for (const { indexStart } of from) {
      const digit = digitOf(indexStart, pass);
      if (digit < lowest) lowest = digit;
      if (digit > highest) highest = digit;
    }
    // Dates of one life share most of their digits, and what is equal keeps its order.
    if (lowest < highest) from = sortByDigit(from, pass, lowest, highest);
    passed(pass, from.length);
  }
  return from;
}

function sortByDigit<Row>(
  entries: readonly IndexEntry<Row>[],
  pass: number,
  lowest: number,
  highest: number,
): readonly IndexEntry<Row>[] {
  const places = new Uint32Array(highest - lowest + 1);
  for (const { indexStart } of entries) places[digitOf(indexStart, pass) - lowest]! += 1;
  let before = 0;
  for (let digit = 0; digit < places.length; digit += 1) {
    const count = places[digit]!;
    places[digit] = before;
    before += count;
  }
  const sorted = new Array<IndexEntry<Row>>(entries.length);
  for (const entry of entries) {
    const digit = digitOf(entry.indexStart, pass) - lowest;
    sorted[places[digit]!] = entry;
    places[digit]! += 1;
  }
  return sorted;
}

/** Builds a balanced tree over sorted entries. */
export function buildIntervalTree<Row>(
  entries: readonly IndexEntry<Row>[],
  built: () => void = () => {},
  low = 0,
  high = entries.length - 1,
): TreeNode<Row> | null {
  if (low > high) return null;
  const middle = low + Math.floor((high - low) / 2);
  const entry = entries[middle]!;
  const left = buildIntervalTree(entries, built, low, middle - 1);
  const right = buildIntervalTree(entries, built, middle + 1, high);
  built();
  const maxEnd = Math.max(entry.indexEnd, left?.maxEnd ?? -Infinity, right?.maxEnd ?? -Infinity);
  return { entry, left, right, maxEnd };
}

/** Collects what lies between two places, in the order of their starts. */
export function collectOverlappingEntries<Row>(
  node: TreeNode<Row> | null,
  start: number,
  end: number,
  found: IndexEntry<Row>[],
  visited: () => void = () => {},
): void {
  if (!node) return;
  visited();
  const { entry, left, right } = node;
  if (left && left.maxEnd > start) collectOverlappingEntries(left, start, end, found, visited);
  if (entry.indexStart < end && entry.indexEnd > start) found.push(entry);
  if (right && entry.indexStart < end) collectOverlappingEntries(right, start, end, found, visited);
}
