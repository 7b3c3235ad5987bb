import type { CalendarDayRow } from "../../../calendar/views/day-rows";

/** What is drawn as one bar over the days of a week. */
export interface SpanningSegment {
  /** As it reads on the first of the days. */
  readonly row: CalendarDayRow;
  readonly stableKey: string;
  /** Places among the days that are shown. */
  readonly startOffset: number;
  readonly endOffset: number;
  readonly weekIndex: number;
  readonly startColumn: number;
  readonly endColumn: number;
  /** Bars of one week that would meet lie in tracks below each other. */
  readonly track: number;
}

export interface SpanningLayout {
  readonly segments: readonly SpanningSegment[];
  /** For each day, the keys of what is a bar there. */
  readonly covered: readonly ReadonlySet<string>[];
  /** How many tracks each week has. */
  readonly tracks: readonly number[];
}

const WEEK = 7;

/** Finds what lies on two or more days of a week. */
export function layoutSpanningItems(days: readonly (readonly CalendarDayRow[])[]): SpanningLayout {
  const places = new Map<string, Map<number, CalendarDayRow>>();
  for (const [offset, rows] of days.entries()) {
    for (const row of rows) {
      const known = places.get(row.stableKey) ?? new Map<number, CalendarDayRow>();
      places.set(row.stableKey, known.set(offset, row));
    }
  }
  const covered = days.map(() => new Set<string>());
  const found: Omit<SpanningSegment, "track">[] = [];
  for (const [stableKey, rows] of places) {
    for (let week = 0; week * WEEK < days.length; week += 1) {
      const offsets = [...rows.keys()].filter((offset) => Math.floor(offset / WEEK) === week);
      if (offsets.length < 2) continue;
      const [startOffset, endOffset] = [offsets[0]!, offsets.at(-1)!];
      for (let offset = startOffset; offset <= endOffset; offset += 1) covered[offset]!.add(stableKey);
      found.push({
        row: rows.get(startOffset)!,
        stableKey,
        startOffset,
        endOffset,
        weekIndex: week,
        startColumn: startOffset % WEEK,
        endColumn: endOffset % WEEK,
      });
    }
  }
  found.sort(
    (a, b) =>
      a.weekIndex - b.weekIndex ||
      a.startColumn - b.startColumn ||
      b.endColumn - a.endColumn ||
      a.stableKey.localeCompare(b.stableKey),
  );
  const ends: number[][] = Array.from({ length: Math.ceil(days.length / WEEK) }, () => []);
  const segments = found.map((segment): SpanningSegment => {
    const week = ends[segment.weekIndex]!;
    const free = week.findIndex((end) => end < segment.startColumn);
    const track = free < 0 ? week.length : free;
    week[track] = segment.endColumn;
    return { ...segment, track };
  });
  return { segments, covered, tracks: ends.map((week) => week.length) };
}
