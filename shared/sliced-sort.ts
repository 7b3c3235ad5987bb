import { inSlices } from "./slices";

/** As many as are sorted at once. To compare names takes a microsecond. */
const RUN = 250;

/** Sorts without holding up the window. Items that compare equal keep their order. */
export async function sortInSlices<T>(
  items: readonly T[],
  compare: (a: T, b: T) => number,
  signal?: AbortSignal,
): Promise<T[]> {
  return inSlices(sortInSteps(items, compare), signal);
}

/** The steps to the same, each of about a millisecond. */
export function* sortInSteps<T>(items: readonly T[], compare: (a: T, b: T) => number): Generator<void, T[]> {
  let runs: T[][] = [];
  for (let from = 0; from < items.length; from += RUN) {
    runs.push(items.slice(from, from + RUN).sort(compare));
    yield;
  }
  while (runs.length > 1) {
    const merged: T[][] = [];
    for (let at = 0; at < runs.length; at += 2) {
      const [left, right] = [runs[at]!, runs[at + 1]];
      if (!right) {
        merged.push(left);
        continue;
      }
      const run: T[] = [];
      let [l, r] = [0, 0];
      while (l < left.length && r < right.length) {
        run.push(compare(left[l]!, right[r]!) <= 0 ? left[l++]! : right[r++]!);
        if (run.length % 1024 === 0) yield;
      }
      while (l < left.length) run.push(left[l++]!);
      while (r < right.length) run.push(right[r++]!);
      merged.push(run);
    }
    runs = merged;
  }
  return runs[0] ?? [];
}
