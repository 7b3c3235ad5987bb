import { normalizeCalendarInstant } from "../../../shared/calendar/instants";
import { dayKeyInZone, usualDayStart } from "../../../shared/day-keys";
import { dateKeyOfNumber, isDateKey, numberOfDateKey } from "../routines/date-keys";
import { isValidTimeZone } from "../routines/time-zones";

const DAY_MS = 86_400_000;

/** The day that lies some days later, or null when there is none with a year of four digits. */
export function addCalendarDays(date: string, days: number): string | null {
  return isDateKey(date) && Number.isSafeInteger(days) ? dateKeyOfNumber(numberOfDateKey(date) + days) : null;
}

/** When an event takes place. A point has no extent: it is one moment, or one day whose end nobody gave. */
export type CalendarEventInterval =
  | {
      readonly kind: "all-day";
      readonly startDate: string;
      /** The day after the last one; the first day itself for a point. */
      readonly endDateExclusive: string;
      readonly point: boolean;
    }
  | { readonly kind: "timed"; readonly startMs: number; readonly endMs: number; readonly point: boolean };

export interface CalendarEventTimes {
  readonly start?: unknown;
  readonly end?: unknown;
  readonly allDay?: unknown;
}

export function calendarEventInterval({ start, end, allDay }: CalendarEventTimes): CalendarEventInterval | null {
  if (allDay === true) {
    if (!isDateKey(start)) return null;
    const endDateExclusive = isDateKey(end) && end > start ? end : start;
    return { kind: "all-day", startDate: start, endDateExclusive, point: endDateExclusive === start };
  }
  const first = allDay === false ? normalizeCalendarInstant(start) : null;
  if (first === null) return null;
  const startMs = Date.parse(first);
  const endMs = Math.max(startMs, Date.parse(normalizeCalendarInstant(end) ?? first));
  return { kind: "timed", startMs, endMs, point: endMs === startMs };
}

/** The day of a moment in a time zone, or null when nobody knows the zone. */
export function calendarDateInZone(instant: number, timeZone: unknown): string | null {
  return isValidTimeZone(timeZone) && Math.abs(instant) <= 8.64e15
    ? dayKeyInZone(new Date(instant), timeZone.trim())
    : null;
}

/** Whether an imported event is over. One without times that can be read never is. */
export function hasCalendarEventEnded(
  start: unknown,
  end: unknown,
  allDay: unknown,
  timeZone: unknown,
  now: number,
): boolean {
  const interval = calendarEventInterval({ start, end, allDay });
  if (!interval) return false;
  if (interval.kind === "timed") return interval.endMs <= now;
  const today = calendarDateInZone(now, timeZone) ?? calendarDateInZone(now, "UTC");
  return today !== null && interval.endDateExclusive <= today;
}

/** The first moment of a day in a time zone. Null for a day that the zone skipped. */
export function calendarDayStartMs(date: string, timeZone: string): number | null {
  if (!isDateKey(date) || !isValidTimeZone(timeZone)) return null;
  const day = numberOfDateKey(date);
  const usual = usualDayStart(day, timeZone.trim());
  if (usual !== null) return usual;
  const dateAt = (instant: number) => calendarDateInZone(instant, timeZone) ?? "";
  const midnight = day * DAY_MS;
  // No clock is further from UTC than a day.
  let before = midnight - DAY_MS;
  let after = midnight + DAY_MS;
  if (dateAt(before) >= date || dateAt(after) < date) return null;
  while (before + 1 < after) {
    const middle = before + Math.floor((after - before) / 2);
    if (dateAt(middle) >= date) after = middle;
    else before = middle;
  }
  return dateAt(after) === date ? after : null;
}

/** Some days in a row, as days and as the moments between which they lie in a time zone. */
export interface CalendarDayRange {
  readonly startDate: string;
  readonly endDateExclusive: string;
  readonly startMs: number;
  readonly endMs: number;
  readonly timezone: string;
}

/** The days from the first to the last, both included. */
export function calendarDayRange(startDate: string, endDate: string, timeZone: string): CalendarDayRange | null {
  if (!isDateKey(startDate) || !isDateKey(endDate) || endDate < startDate) return null;
  const endDateExclusive = addCalendarDays(endDate, 1);
  const startMs = calendarDayStartMs(startDate, timeZone);
  const endMs = endDateExclusive === null ? null : calendarDayStartMs(endDateExclusive, timeZone);
  if (endDateExclusive === null || startMs === null || endMs === null || endMs <= startMs) return null;
  return { startDate, endDateExclusive, startMs, endMs, timezone: timeZone };
}
