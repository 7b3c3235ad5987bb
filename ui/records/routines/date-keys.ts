import { dayKeyOf, dayNumberOf, isDayKey } from "../../../shared/day-keys";

/** A day of the calendar as "YYYY-MM-DD". The order of the texts is the order of the days. */
export type DateKey = string;

/** The days of the week, Monday first, as every stored list has them. */
export const WEEKDAY_TOKENS = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"] as const;
export type WeekdayToken = (typeof WEEKDAY_TOKENS)[number];

/** The value itself when it names a real day, else null. */
export function validDateKey(value: unknown): DateKey | null {
  return isDayKey(value) ? value : null;
}

export function isDateKey(value: unknown): value is DateKey {
  return validDateKey(value) !== null;
}

export function addDaysToDateKey(date: DateKey, days: number): DateKey {
  const result = dateKeyOfNumber(numberOfDateKey(date) + days);
  if (result === null) throw new RangeError(`No day lies ${days} days from ${date}.`);
  return result;
}

/** 0 for Sunday up to 6 for Saturday. */
export function weekdayOfDateKey(date: DateKey): number {
  return weekdayOfNumber(numberOfDateKey(date));
}

export function weekdayTokenOf(date: DateKey): WeekdayToken {
  return WEEKDAY_TOKENS[(weekdayOfDateKey(date) + 6) % 7]!;
}

/** The number that `weekdayOfDateKey` gives such a day. */
export function weekdayNumberOf(token: WeekdayToken): number {
  return (WEEKDAY_TOKENS.indexOf(token) + 1) % 7;
}

/** The week that holds a day, its last day included. */
export function weekOfDateKey(date: DateKey, weekStart: "monday" | "sunday"): { from: DateKey; to: DateKey } {
  return weekFrom(date, weekStart === "monday" ? "MO" : "SU");
}

/** The week that holds a day and begins on any day of the week. */
export function weekFrom(date: DateKey, firstDay: WeekdayToken): { from: DateKey; to: DateKey } {
  const from = addDaysToDateKey(date, -((weekdayOfDateKey(date) - weekdayNumberOf(firstDay) + 7) % 7));
  return { from, to: addDaysToDateKey(from, 6) };
}

/** Every day from the first to the last, both included; none when the last lies before the first. */
export function dateKeysInRange(from: DateKey, to: DateKey): DateKey[] {
  const first = numberOfDateKey(from);
  const length = numberOfDateKey(to) - first + 1;
  return Array.from({ length: Math.max(0, length) }, (_, index) => dayKeyOf(first + index));
}

/** How many days lie from one day to another; negative when the second is the earlier one. */
export function daysBetween(from: DateKey, to: DateKey): number {
  return numberOfDateKey(to) - numberOfDateKey(from);
}

/** The day counted from 1 January 1970, for arithmetic over many days. Throws for a text that names no day. */
export function numberOfDateKey(date: DateKey): number {
  const number = dayNumberOf(date);
  if (number === null) throw new RangeError(`"${date}" is no calendar day.`);
  return number;
}

const FIRST_DAY = dayNumberOf("0000-01-01")!;
const LAST_DAY = dayNumberOf("9999-12-31")!;

/** The day with that number, or null when its year doesn't have four digits. */
export function dateKeyOfNumber(number: number): DateKey | null {
  return number >= FIRST_DAY && number <= LAST_DAY ? dayKeyOf(number) : null;
}

/** Counted from Sunday. Day 0 was a Thursday. */
export function weekdayOfNumber(number: number): number {
  return (((number + 4) % 7) + 7) % 7;
}

/** The day of a month, or that month's last day when it is shorter. Months count from 1 and may run over. */
export function dayNumberInMonth(year: number, month: number, day: number): number {
  return monthStart(year, month) + Math.min(day, daysInMonth(year, month)) - 1;
}

export function daysInMonth(year: number, month: number): number {
  return monthStart(year, month + 1) - monthStart(year, month);
}

function monthStart(year: number, month: number): number {
  // The constructor takes the years 0 to 99 for those of the twentieth century.
  return new Date(0).setUTCFullYear(year, month - 1, 1) / 86_400_000;
}

/** Year, month from 1 and day of the month. */
export function datePartsOf(number: number): { year: number; month: number; day: number } {
  const date = new Date(number * 86_400_000);
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}
