import { countOf } from "../../../shared/count-of";
import { compareText } from "../../../shared/json/values";
import { compareNames } from "../../../shared/name-order";
import {
  addCalendarDays,
  type CalendarDayRange,
  calendarDateInZone,
  calendarDayRange,
} from "../../records/calendar/dates";
import { type CalendarRow, startDateOf } from "./calendar-rows";
import { formatCalendarDayLabels } from "./labels";
import { type ClockTime, clockTimeAt, clockTimeOf } from "./zone-times";

/** A row as it reads on one day. */
export interface CalendarDayRow extends CalendarRow {
  /** "All day", "09:00–10:30", "Until 01:00" or "Continues". */
  readonly timeLabel: string;
  /** How much of the row lies in the day, in milliseconds. */
  readonly displayDurationMs: number;
  readonly continuationLabel: string;
  /** The minute at which it starts; what was there before comes first. */
  readonly localStartSort: number;
}

/** A row in a list that spans days. */
export interface CalendarListRow extends CalendarDayRow {
  readonly occurrenceDate: string;
  readonly occurrenceDateLabel: string;
}

export interface UpcomingGroup {
  readonly key: "today" | "next-seven-days" | "later";
  readonly rows: readonly CalendarListRow[];
}

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

/** Whether any of a row lies in a day. An end at midnight is no part of the day that begins then. */
export function fallsOnDay({ interval }: CalendarRow, range: CalendarDayRange): boolean {
  if (interval.kind === "all-day") {
    const { startDate, endDateExclusive, point } = interval;
    return point
      ? startDate >= range.startDate && startDate < range.endDateExclusive
      : startDate < range.endDateExclusive && endDateExclusive > range.startDate;
  }
  const { startMs, endMs, point } = interval;
  return point ? startMs >= range.startMs && startMs < range.endMs : startMs < range.endMs && endMs > range.startMs;
}

/** Says how a row reads on a day. */
export function decorateRowForDay(row: CalendarRow, range: CalendarDayRange): CalendarDayRow {
  const { interval } = row;
  if (interval.kind === "all-day") {
    const startedBefore = interval.startDate < range.startDate;
    const continuesAfter = !interval.point && interval.endDateExclusive > range.endDateExclusive;
    return {
      ...row,
      timeLabel: "All day",
      displayDurationMs: DAY_MS,
      continuationLabel: startedBefore
        ? continuesAfter
          ? "Continues"
          : "Ends today"
        : continuesAfter
          ? "Continues tomorrow"
          : "",
      localStartSort: -1,
    };
  }
  const { startMs, endMs, point } = interval;
  const startedBefore = startMs < range.startMs;
  const continuesAfter = !point && endMs > range.endMs;
  const displayDurationMs = point ? 0 : Math.max(0, Math.min(endMs, range.endMs) - Math.max(startMs, range.startMs));
  if (startedBefore) {
    const timeLabel = continuesAfter ? "Continues" : `Until ${clockTimeOn(range, endMs).label}`;
    const continuationLabel = continuesAfter ? "" : "Ends today";
    return { ...row, timeLabel, displayDurationMs, continuationLabel, localStartSort: -1 };
  }
  const start = clockTimeOn(range, startMs);
  const isOpen = continuesAfter || point;
  return {
    ...row,
    timeLabel: isOpen ? start.label : `${start.label}–${clockTimeOn(range, endMs).label}`,
    displayDurationMs,
    continuationLabel: continuesAfter ? "Continues tomorrow" : "",
    localStartSort: start.minutes,
  };
}

/** Asking for the clock takes long, and only days on which clocks change need it. */
function clockTimeOn({ startMs, endMs, timezone }: CalendarDayRange, instant: number): ClockTime {
  const isUsual = endMs - startMs === DAY_MS && instant >= startMs && instant < endMs;
  return isUsual ? clockTimeOf(Math.floor((instant - startMs) / MINUTE_MS)) : clockTimeAt(instant, timezone);
}

/** The order of a day: what was there before, then by time, by name. */
export function compareDayRows(a: CalendarDayRow, b: CalendarDayRow): number {
  return a.localStartSort - b.localStartSort || compareNames(a.title, b.title) || compareText(a.stableKey, b.stableKey);
}

function compareListRows(a: CalendarListRow, b: CalendarListRow): number {
  return compareText(a.occurrenceDate, b.occurrenceDate) || compareDayRows(a, b);
}

export type DayRangeOf = (date: string) => CalendarDayRange | null;

export function dayRanges(timeZone: string): DayRangeOf {
  const known = new Map<string, CalendarDayRange | null>();
  return (date) => {
    let range = known.get(date);
    if (range === undefined) {
      range = calendarDayRange(date, date, timeZone);
      known.set(date, range);
    }
    return range;
  };
}

/** What is on or comes after a day, each row once: on the day, or on the one on which it starts. */
export function listRowsFrom(rows: readonly CalendarRow[], date: string, rangeOf: DayRangeOf): CalendarListRow[] {
  const range = rangeOf(date);
  if (!range) return [];
  const listed = rows.flatMap((row) => {
    const startDate = startDateOf(row.interval, range.timezone);
    if (startDate === null) return [];
    const occurrence = fallsOnDay(row, range) ? range : startDate > date ? rangeOf(startDate) : null;
    return occurrence ? [listRow(row, occurrence, formatOccurrenceDateLabel(occurrence.startDate))] : [];
  });
  return listed.sort(compareListRows);
}

export function groupRowsForUpcoming(
  rows: readonly CalendarRow[],
  now: Date | number,
  timeZone: string,
  rangeOf: DayRangeOf,
): readonly UpcomingGroup[] {
  const today = calendarDateInZone(Number(now), timeZone);
  const horizon = today && addCalendarDays(today, 7);
  const seen = new Set<string>();
  const known = rows.filter(({ stableKey }) => !seen.has(stableKey) && seen.add(stableKey));
  const listed = today && horizon ? listRowsFrom(known, today, rangeOf) : [];
  const group = (key: UpcomingGroup["key"], holds: (date: string) => boolean) => ({
    key,
    rows: listed.filter(({ occurrenceDate }) => holds(occurrenceDate)),
  });
  const todays = group("today", (date) => date === today);
  return [
    { ...todays, rows: todays.rows.map((row) => ({ ...row, occurrenceDateLabel: "Today" })) },
    group("next-seven-days", (date) => date !== today && date <= horizon!),
    group("later", (date) => date > horizon!),
  ];
}

function listRow(row: CalendarRow, range: CalendarDayRange, occurrenceDateLabel: string): CalendarListRow {
  return { ...decorateRowForDay(row, range), occurrenceDate: range.startDate, occurrenceDateLabel };
}

function formatOccurrenceDateLabel(date: string): string {
  return formatCalendarDayLabels(date).short;
}

/** "1 day 2 hours". Nothing for what is no duration. */
export function formatCalendarDuration(milliseconds: number, { zeroLabel = "Instant" } = {}): string {
  if (!Number.isFinite(milliseconds) || milliseconds < 0) return "";
  if (milliseconds === 0) return zeroLabel;
  const minutes = Math.max(1, Math.round(milliseconds / MINUTE_MS));
  const parts = [
    [Math.floor(minutes / 1440), "day"],
    [Math.floor((minutes % 1440) / 60), "hour"],
    [minutes % 60, "minute"],
  ] as const;
  return parts
    .filter(([count]) => count > 0)
    .map(([count, unit]) => countOf(count, unit))
    .join(" ");
}

/** How much of a day is taken: "All day + 2 hours". What overlaps counts twice. */
export function summarizeCalendarDayDuration(rows: readonly CalendarDayRow[]): string {
  const timed = rows.filter(({ allDay }) => !allDay).reduce((sum, row) => sum + row.displayDurationMs, 0);
  const allDay = rows.some((row) => row.allDay) ? "All day" : "";
  return [allDay, formatCalendarDuration(timed, { zeroLabel: "" })].filter(Boolean).join(" + ");
}
