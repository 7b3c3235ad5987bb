/** What two lists of lines hold between the lines with which both begin and end. `start` counts those before it. */
export interface ChangedLines {
  readonly start: number;
  readonly before: readonly string[];
  readonly after: readonly string[];
}

/** Comparing thousands of lines takes long, and most texts differ in few. */
export function changedLines(before: readonly string[], after: readonly string[]): ChangedLines {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return {
    start,
    before: before.slice(start, before.length - end),
    after: after.slice(start, after.length - end),
  };
}
