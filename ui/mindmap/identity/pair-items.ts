/** A heading or a block of text, as it is recognised in the next text. */
export interface PairedItem {
  /** All that belongs to it alone. */
  readonly content: string;
  /** What people call it. */
  readonly name: string;
}

/**
 * Finds the items of one text again in the next: for each of them its place there, or -1. `known` holds the places that
 * are certain already, and is filled up.
 */
export function pairItems(
  before: readonly PairedItem[],
  now: readonly PairedItem[],
  known: Int32Array = new Int32Array(before.length).fill(-1),
): Int32Array {
  const taken = new Uint8Array(now.length);
  for (const place of known) if (place >= 0) taken[place] = 1;
  const pair = (from: number, to: number) => {
    if (known[from] !== -1 || taken[to] !== 0) return;
    known[from] = to;
    taken[to] = 1;
  };
  const isSame = (from: number, to: number) => before[from]!.content === now[to]!.content;

  // Nearly always one place has changed, and all before and behind it is as it was.
  const shorter = Math.min(before.length, now.length);
  let first = 0;
  while (first < shorter && isSame(first, first)) pair(first, first++);
  let last = 0;
  while (last < shorter - first && isSame(before.length - 1 - last, now.length - 1 - last)) {
    last += 1;
    pair(before.length - last, now.length - last);
  }

  // What was moved elsewhere is known by its name, when no other has it.
  const left = uniqueNames(before, first, before.length - last);
  const right = uniqueNames(now, first, now.length - last);
  for (const [name, from] of left) {
    const to = right.get(name);
    if (to !== undefined && from >= 0 && to >= 0) pair(from, to);
  }

  // What was renamed still follows the same one as before.
  for (let from = first; from < before.length - last; from += 1) {
    const next = from === 0 ? 0 : known[from - 1]! + 1;
    if (next < now.length && (from === 0 || next > 0)) pair(from, next);
  }
  return known;
}

/** The place of each name, or -1 for a name that several have. */
function uniqueNames(items: readonly PairedItem[], from: number, to: number): Map<string, number> {
  const places = new Map<string, number>();
  for (let index = from; index < to; index += 1) {
    const { name } = items[index]!;
    places.set(name, places.has(name) ? -1 : index);
  }
  return places;
}
