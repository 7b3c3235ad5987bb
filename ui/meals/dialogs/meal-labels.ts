/*
 * Turns date keys, star ratings and minutes into the short texts that the meal dialogs and the
 * week show. Dates are split in one place and named from shared tables, and the short forms are
 * the first three letters of those names. Nothing here keeps state.
 */
import { addDaysToDateKey, type DateKey, weekdayOfDateKey } from "../../records/routines/date-keys";
import { MONTH_NAMES, WEEKDAY_NAMES } from "../../records/search/date-display";

/** What one to five stars say. */
export const MEAL_RATING_WORDS = ["Poor", "Meh", "Good", "Great", "Loved it"] as const;

/**
 * Expects a well-formed key: "2026-01-05" gives 2026, 1 and 5, and month 1 is index 0 of the
 * names. A month outside 1 to 12 has no name, so taking its short form would throw.
 */
function partsOf(date: DateKey) {
  const [year, month, day] = date.split("-").map(Number) as [number, number, number];
  const name = MONTH_NAMES[month - 1]!;
  return { year, day, month: name, short: name.slice(0, 3) };
}

/** "Mon" */
export function mealWeekday(date: DateKey): string {
  return WEEKDAY_NAMES[weekdayOfDateKey(date)]!.slice(0, 3);
}

/** "Monday 5 January" */
export function mealDayLabel(date: DateKey): string {
  const { day, month } = partsOf(date);
  return `${WEEKDAY_NAMES[weekdayOfDateKey(date)]} ${day} ${month}`;
}

/** "5 Jan" */
export function mealShortDate(date: DateKey): string {
  const { day, short } = partsOf(date);
  return `${day} ${short}`;
}

/** "Mon 5 Jan" */
export function mealWeekdayDate(date: DateKey): string {
  return `${mealWeekday(date)} ${mealShortDate(date)}`;
}

/** Some days in a row, with as much of month and year as tells them apart. */
export function mealWeekRangeLabel(from: DateKey, to: DateKey): string {
  const [a, b] = [partsOf(from), partsOf(to)];
  if (a.year !== b.year) return `${a.day} ${a.short} ${a.year} – ${b.day} ${b.short} ${b.year}`;
  // Within one month the name is said once, "5 – 11 January 2026"; across two, "26 January – 1
  // February 2026".
  const month = a.month === b.month ? "" : ` ${a.month}`;
  return `${a.day}${month} – ${b.day} ${b.month} ${b.year}`;
}

/**
 * A negative count goes back, so -1 is the same weekday a week earlier.
 */
export function addMealWeeks(date: DateKey, weeks: number): DateKey {
  return addDaysToDateKey(date, 7 * weeks);
}

/** "★★★☆☆"; empty for what is no rating. */
export function ratingStars(rating: unknown): string {
  // The check comes first because `repeat` throws on a negative count, which a 6 would cause.
  return isRating(rating) ? "★".repeat(rating) + "☆".repeat(5 - rating) : "";
}

export function isRating(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 5;
}

/** "45 min", "2 h" or "1 h 30"; empty without a time. */
export function mealMinutesLabel(minutes: number | null | undefined): string {
  if (!minutes || minutes < 0) return "";
  // 90 minutes split into 1 and 30, "1 h 30"; 120 into 2 and 0, "2 h".
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  if (hours === 0) return `${rest} min`;
  return rest === 0 ? `${hours} h` : `${hours} h ${rest}`;
}
