import type { CalendarDayRange } from "../../records/calendar/dates";
import { numberOfDateKey } from "../../records/routines/date-keys";
import { getSearchDateContext } from "../../search/dates/context";
import { type CalendarRow, type ResolveCalendarColor, toCalendarEventRow } from "./calendar-rows";
import {
  type CalendarDayRow,
  type CalendarListRow,
  compareDayRows,
  dayRanges,
  decorateRowForDay,
  fallsOnDay,
  groupRowsForUpcoming,
  listRowsFrom,
  type UpcomingGroup,
} from "./day-rows";
import {
  buildIntervalTree,
  collectOverlappingEntries,
  type IndexEntry,
  radixSortIndexEntries,
  type TreeNode,
} from "./interval-tree";

/** All days lie after it. The first of year 1 has no day before it, by which time zones are reckoned. */
const FIRST_DAY = "0002-01-01";

export interface CalendarOperationCounters {
  rebuilds: number;
  rebuildRowsVisited: number;
  rebuildSortVisits: number;
  rebuildNodes: number;
  lookups: number;
  lookupNodesVisited: number;
  matches: number;
  lastLookupNodesVisited: number;
  lastLookupMatches: number;
}

export type CalendarIndexProbe =
  | { readonly operation: "rebuild-row" | "build-node" | "lookup-node" }
  | { readonly operation: "radix-pass"; readonly pass: number; readonly rows: number }
  | { readonly operation: "lookup-complete"; readonly matches: number };

export interface CalendarEventIndexOptions {
  /** That of the device by default. */
  readonly timeZone?: string | undefined;
  /** Hears of each step, so that a test can count them. */
  readonly probe?: ((step: CalendarIndexProbe) => void) | undefined;
  readonly resolveCalendarColor?: ResolveCalendarColor | undefined;
  /** Makes the row of a record, or null to leave it out. Records are event notes by default. */
  readonly normalizeRow?: ((record: unknown) => CalendarRow | null) | undefined;
}

/** The rows of one calendar. They are replaced as a whole, and found by their day without looking at the others. */
export interface CalendarEventIndex {
  rebuild(records: unknown): void;
  /** In the order in which the day shows them. */
  rowsForDay(date: string): CalendarDayRow[];
  /** What is on a day or comes after it; without a day, everything. */
  rowsForList(date?: string | null): CalendarListRow[];
  groupsForUpcoming(now?: Date | number): readonly UpcomingGroup[];
  getOperationCounters(): CalendarOperationCounters;
}

type Tree = TreeNode<CalendarRow> | null;

export function createCalendarEventIndex(options: CalendarEventIndexOptions = {}): CalendarEventIndex {
  const { timeZone = getSearchDateContext().timeZone, probe, resolveCalendarColor } = options;
  const { normalizeRow = (record: unknown) => toCalendarEventRow(record, resolveCalendarColor) } = options;
  const rangeOf = dayRanges(timeZone);
  const counters: CalendarOperationCounters = {
    rebuilds: 0,
    rebuildRowsVisited: 0,
    rebuildSortVisits: 0,
    rebuildNodes: 0,
    lookups: 0,
    lookupNodesVisited: 0,
    matches: 0,
    lastLookupNodesVisited: 0,
    lastLookupMatches: 0,
  };
  let rows: readonly CalendarRow[] = [];
  // Days and moments lie on different scales.
  let allDayTree: Tree = null;
  let timedTree: Tree = null;
  /** What the rows of each day read when it was last asked for. Most of them are the same after a rebuild. */
  const readings = new Map<string, ReadonlyMap<CalendarRow, CalendarDayRow>>();

  const treeOf = (entries: readonly IndexEntry<CalendarRow>[]): Tree => {
    const sorted = radixSortIndexEntries(entries, (pass, count) => {
      counters.rebuildSortVisits += count;
      probe?.({ operation: "radix-pass", pass, rows: count });
    });
    return buildIntervalTree(sorted, () => {
      counters.rebuildNodes += 1;
      probe?.({ operation: "build-node" });
    });
  };

  const overlapping = (tree: Tree, start: number, end: number) => {
    const found: IndexEntry<CalendarRow>[] = [];
    collectOverlappingEntries(tree, start, end, found, () => {
      counters.lookupNodesVisited += 1;
      counters.lastLookupNodesVisited += 1;
      probe?.({ operation: "lookup-node" });
    });
    return found;
  };

  const candidates = ({ startDate, endDateExclusive, startMs, endMs }: CalendarDayRange) => [
    ...overlapping(allDayTree, numberOfDateKey(startDate), numberOfDateKey(endDateExclusive)),
    ...overlapping(timedTree, startMs, endMs),
  ];

  return {
    rebuild(records) {
      counters.rebuilds += 1;
      const made = (Array.isArray(records) ? records : []).flatMap((record) => {
        counters.rebuildRowsVisited += 1;
        probe?.({ operation: "rebuild-row" });
        return normalizeRow(record) ?? [];
      });
      const entries = made.map(entryOf);
      allDayTree = treeOf(entries.filter(({ row }) => row.allDay));
      timedTree = treeOf(entries.filter(({ row }) => !row.allDay));
      rows = made;
    },
    rowsForDay(date) {
      counters.lookups += 1;
      counters.lastLookupNodesVisited = 0;
      counters.lastLookupMatches = 0;
      const range = rangeOf(date);
      if (!range) return [];
      const known = readings.get(date);
      const present = new Map<CalendarRow, CalendarDayRow>();
      for (const { row } of candidates(range)) {
        if (fallsOnDay(row, range)) present.set(row, known?.get(row) ?? decorateRowForDay(row, range));
      }
      readings.set(date, present);
      const found = [...present.values()].sort(compareDayRows);
      counters.lastLookupMatches = found.length;
      counters.matches += found.length;
      probe?.({ operation: "lookup-complete", matches: found.length });
      return found;
    },
    rowsForList: (date) => listRowsFrom(rows, date ?? FIRST_DAY, rangeOf),
    groupsForUpcoming: (now = Date.now()) => groupRowsForUpcoming(rows, now, timeZone, rangeOf),
    getOperationCounters: () => ({ ...counters }),
  };
}

function entryOf(row: CalendarRow): IndexEntry<CalendarRow> {
  const { interval } = row;
  const [indexStart, end] =
    interval.kind === "all-day"
      ? [numberOfDateKey(interval.startDate), numberOfDateKey(interval.endDateExclusive)]
      : [interval.startMs, interval.endMs];
  // A point has to be found where it stands.
  return { row, indexStart, indexEnd: Math.max(end, indexStart + 1) };
}
