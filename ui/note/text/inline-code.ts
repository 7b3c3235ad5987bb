/**
 * The code spans of a line. A run of backticks is closed by the next run of the same length; without one it is
 * plain text. The runs are looked up by their length, so that a line of many unequal ones costs linear time.
 */
export class BacktickRuns {
  private readonly starts = new Map<number, number[]>();

  constructor(
    private readonly text: string,
    private readonly end = text.length,
  ) {
    let at = text.indexOf("`");
    while (at >= 0 && at < end) {
      const runEnd = this.runEnd(at);
      const starts = this.starts.get(runEnd - at);
      if (starts) starts.push(at);
      else this.starts.set(runEnd - at, [at]);
      at = text.indexOf("`", runEnd);
    }
  }

  runEnd(at: number): number {
    let end = at;
    while (end < this.end && this.text[end] === "`") end += 1;
    return end;
  }

  /** Past the code span that opens at `at`, or past the backticks alone. */
  skip(at: number): number {
    const runEnd = this.runEnd(at);
    const length = runEnd - at;
    const starts = this.starts.get(length) ?? [];
    const next = firstIndex(starts, (start) => start >= runEnd);
    return next < starts.length ? starts[next]! + length : runEnd;
  }
}

export interface TextSpan {
  readonly from: number;
  readonly to: number;
}

export function findCodeSpans(line: string): TextSpan[] {
  if (!line.includes("`")) return [];
  const runs = new BacktickRuns(line);
  const spans: TextSpan[] = [];
  let at = 0;
  while (at < line.length) {
    if (line[at] === "\\") at += 2;
    else if (line[at] === "`") {
      const to = runs.skip(at);
      if (to > runs.runEnd(at)) spans.push({ from: at, to });
      at = to;
    } else at += 1;
  }
  return spans;
}

/** Whether a range touches one of these spans, which are in order and apart from each other. */
export function touchesSpan(spans: readonly TextSpan[], from: number, to: number): boolean {
  const next = firstIndex(spans, (span) => span.to > from);
  return next < spans.length && spans[next]!.from < to;
}

/** The first index whose item passes a test that all later ones pass too. */
export function firstIndex<T>(items: readonly T[], passes: (item: T) => boolean): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (passes(items[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}
