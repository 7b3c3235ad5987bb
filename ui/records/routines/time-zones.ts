import { dayKeyInZone } from "../../../shared/day-keys";
import { HABIT_DAYS } from "./constants";
import { type DateKey, validDateKey } from "./date-keys";
import { readTime } from "./read-values";

/** Making a formatter is slow, and schedules ask about the same few zones all the time. */
const answers = new Map<string, boolean>();
const MAX_ZONE_NAME_LENGTH = 100;

/** Whether the calendar knows a time zone by this name. */
export function isValidTimeZone(name: unknown): name is string {
  const zone = typeof name === "string" && name.length <= MAX_ZONE_NAME_LENGTH ? name.trim() : "";
  if (zone === "") return false;
  let isValid = answers.get(zone);
  if (isValid === undefined) {
    try {
      new Intl.DateTimeFormat("en-US-u-ca-gregory", { timeZone: zone }).format(0);
      isValid = true;
    } catch {
      isValid = false;
    }
    answers.set(zone, isValid);
  }
  return isValid;
}

/** "America/Argentina/Buenos_Aires" is Buenos Aires. */
export function placeOfTimeZone(zone: string): string {
  return zone.slice(zone.lastIndexOf("/") + 1).replaceAll("_", " ");
}

/** The day that an instant falls on in a time zone, or null when either is unknown or too far away for habits. */
export function dateInTimeZone(instant: Date | number | string, zone: string): DateKey | null {
  const time = readTime(instant);
  return time !== null && isValidTimeZone(zone) ? validHabitDate(dayKeyInZone(new Date(time), zone.trim())) : null;
}

/** The value itself when it names a day that a habit can have a check-in on, else null. */
export function validHabitDate(value: unknown): DateKey | null {
  const date = validDateKey(value);
  return date !== null && date >= HABIT_DAYS.first && date <= HABIT_DAYS.last ? date : null;
}

/** The day that a caller names, or an error that names the field. */
export function habitDateKey(value: unknown, field: string): DateKey {
  const date = validHabitDate(value);
  if (date === null) throw new TypeError(`${field} must be a date in the form YYYY-MM-DD`);
  return date;
}
