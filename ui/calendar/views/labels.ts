import {
  addDaysToDateKey,
  type DateKey,
  dateKeysInRange,
  daysInMonth,
  isDateKey,
  numberOfDateKey,
  weekOfDateKey,
} from "../../records/routines/date-keys";
import { formatRelativeDay } from "../../records/search/date-display";
import { clockTimeAt } from "./zone-times";

export type CalendarWeekStart = "monday" | "sunday";

const DAY_MS = 86_400_000;

function formatter(options: Intl.DateTimeFormatOptions): (date: DateKey) => string {
  const format = new Intl.DateTimeFormat("en-GB", { ...options, timeZone: "UTC" });
  // The same in every place: a label speaks of the day, not of a moment. Some platforms put a comma after the weekday.
  return (date) => format.format((numberOfDateKey(date) + 0.5) * DAY_MS).replace(",", "");
}

const shortLabel = formatter({ weekday: "short", day: "numeric", month: "short" });
const fullLabel = formatter({ weekday: "long", day: "numeric", month: "long", year: "numeric" });
/** "6 Jan" */
export const dayAndMonth = formatter({ day: "numeric", month: "short" });
const dayMonthYear = formatter({ day: "numeric", month: "short", year: "numeric" });
const monthAndYear = formatter({ month: "long", year: "numeric" });

export interface CalendarDayLabels {
  /** "Mon 6 Jan" */
  readonly short: string;
  /** "Monday 6 January 2025" */
  readonly full: string;
  /** "6" */
  readonly number: string;
}

/** How a day reads. What names no day reads as it is. */
export function formatCalendarDayLabels(date: string): CalendarDayLabels {
  if (!isDateKey(date)) return { short: date, full: date, number: "" };
  return { short: shortLabel(date), full: fullLabel(date), number: String(Number(date.slice(8))) };
}

/** Some days in a row: "6–12 Jan 2025", "30 Dec–5 Jan 2026". */
export function formatCalendarRangeLabel(first: string, last: string): string {
  if (!isDateKey(first) || !isDateKey(last)) return "";
  const isSameMonth = first.slice(0, 7) === last.slice(0, 7);
  return `${isSameMonth ? Number(first.slice(8)) : dayAndMonth(first)}–${dayMonthYear(last)}`;
}

/** "January 2025" */
export function formatCalendarMonth(date: DateKey): string {
  return monthAndYear(date);
}

const WEEKDAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"] as const;

export function weekdayNames(weekStart: CalendarWeekStart): readonly string[] {
  return weekStart === "monday" ? WEEKDAYS : [WEEKDAYS[6], ...WEEKDAYS.slice(0, 6)];
}

export function firstOfMonth(date: DateKey): DateKey {
  return `${date.slice(0, 7)}-01`;
}

/** The same day some months later, or the last one of a month that is shorter. */
export function addMonths(date: DateKey, months: number): DateKey {
  const month = Number(date.slice(0, 4)) * 12 + Number(date.slice(5, 7)) - 1 + months;
  const [year, inYear] = [Math.floor(month / 12), (((month % 12) + 12) % 12) + 1];
  const day = Math.min(Number(date.slice(8)), daysInMonth(year, inYear));
  const next = `${String(year).padStart(4, "0")}-${String(inYear).padStart(2, "0")}-${String(day).padStart(2, "0")}`;
  return isDateKey(next) ? next : date;
}

/** The six weeks in which a month is shown. */
export function monthGridDays(month: DateKey, weekStart: CalendarWeekStart): readonly DateKey[] {
  const { from } = weekOfDateKey(firstOfMonth(month), weekStart);
  return dateKeysInRange(from, addDaysToDateKey(from, 41));
}

export function weekFromDay(date: DateKey): readonly DateKey[] {
  return dateKeysInRange(date, addDaysToDateKey(date, 6));
}

/** When something happened: the time, with the day unless that is today. */
export function momentText(instant: string | null): string {
  const time = Date.parse(instant ?? "");
  if (Number.isNaN(time)) return "never";
  const day = formatRelativeDay(new Date(time));
  const { label } = clockTimeAt(time, new Intl.DateTimeFormat().resolvedOptions().timeZone);
  return day === "Today" ? label : `${day}, ${label}`;
}
