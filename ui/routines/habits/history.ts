/*
 * Finds the days of a wanted range that lie outside the span the index holds for a habit, and lays
 * records of further days over the index's own. The merged result has the shape of an ordinary
 * NoteMeta, so the view model can be built from it in the same way.
 */
import { habitOccurrenceVersion } from "../../records/routines/constants";
import { addDaysToDateKey, type DateKey } from "../../records/routines/date-keys";
import type { HabitOccurrence } from "../../records/routines/types";
import type { HabitRecent, NoteMeta } from "../../vault/index/records";

export interface DateRange {
  readonly from: DateKey;
  readonly to: DateKey;
}

/** The days of a range that the index doesn't know of a habit. */
export function missingHabitHistoryRanges({ habitRecent }: NoteMeta, { from, to }: DateRange): readonly DateRange[] {
  if (from > to) return [];
  if (!habitRecent) return [{ from, to }];
  // With an index from 03-10 to 03-20 and a wanted 03-01 to 03-25, this gives 03-01 to 03-09 and
  // 03-21 to 03-25. A side with nothing missing comes out with from after to and is filtered away.
  const before = { from, to: earlier(to, addDaysToDateKey(habitRecent.from, -1)) };
  const after = { from: later(from, addDaysToDateKey(habitRecent.to, 1)), to };
  return [before, after].filter((range) => range.from <= range.to);
}

/** A habit's record with check-ins of more days than the index keeps. */
export function mergeHabitRecentRecords(
  habit: NoteMeta,
  records: readonly HabitOccurrence[],
  range: DateRange,
): NoteMeta {
  const base = habit.habitRecent ?? emptyRecent(range);
  // A later entry replaces an earlier one with the same date, so the given records win over those
  // of the index.
  const byDate = new Map([...base.records, ...records].map((record) => [record.date, record]));
  const merged = [...byDate.values()].sort((a, b) => (a.date < b.date ? 1 : -1));
  // The spread keeps the other members of base, such as earlierStreak, which the streak count in
  // the view model relies on.
  const habitRecent: HabitRecent = {
    ...base,
    from: earlier(base.from, range.from),
    to: later(base.to, range.to),
    records: merged,
    legacyRecords: merged.filter(({ legacyVersion }) => legacyVersion === 1).length,
  };
  return { ...habit, habitRecent };
}

function emptyRecent({ from, to }: DateRange): HabitRecent {
  return {
    version: 1,
    from,
    to,
    recordLimit: 128,
    sourceVersion: habitOccurrenceVersion,
    records: [],
    omittedBefore: false,
    omittedAfter: false,
    truncated: false,
    legacyRecords: 0,
    malformedRecordsOmitted: false,
  };
}

function earlier(a: DateKey, b: DateKey): DateKey {
  return a < b ? a : b;
}

function later(a: DateKey, b: DateKey): DateKey {
  return a > b ? a : b;
}
