import {
  instantText,
  isBareDay,
  isDayKey,
  isInstantText,
  usualDayStart,
  wallTimeInZone,
} from "../../../shared/day-keys";
import { calendarDateInZone } from "../../records/calendar/dates";
import { dateKeyOfNumber, numberOfDateKey } from "../../records/routines/date-keys";
import { isValidTimeZone } from "../../records/routines/time-zones";

const DAY_MS = 86_400_000;

/**
 * The instant at which the clocks of a zone show a time of a day. One that they skip is as much later as they are turned on,
 * and null where that is another day.
 */
export function instantOfWallTime(date: string, timeOfDay: number, timeZone: string): number | null {
  if (!isDayKey(date) || !isValidTimeZone(timeZone)) return null;
  const day = numberOfDateKey(date);
  const start = usualDayStart(day, timeZone);
  // Asking the clock takes long, and only days on which clocks change need it.
  if (start !== null && usualDayStart(day + 1, timeZone) === start + DAY_MS) return start + timeOfDay;
  const wanted = day * DAY_MS + timeOfDay;
  let instant = wanted;
  // One step finds it, a second one where the clocks change in between. A skipped time is never found.
  for (let step = 0; step < 4; step += 1) {
    const correction = wanted - wallTimeInZone(instant, timeZone);
    if (correction === 0) return instant;
    instant += correction;
  }
  const dayBefore = wanted - DAY_MS;
  const late = wanted - (wallTimeInZone(dayBefore, timeZone) - dayBefore);
  return calendarDateInZone(late, timeZone) === date ? late : null;
}

/** The time of day as people read it, and in minutes for sorting. */
export interface ClockTime {
  readonly label: string;
  readonly minutes: number;
}

export function clockTimeAt(instant: number, timeZone: string): ClockTime {
  return clockTimeOf(Math.floor(timeOfDay(wallTimeInZone(instant, timeZone)) / 60_000));
}

export function clockTimeOf(minutes: number): ClockTime {
  const two = (part: number) => String(part).padStart(2, "0");
  return { label: `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`, minutes };
}

/** A time that names no zone: it is meant wherever one is. */
const LOCAL_TIME = /^(\d{4}-\d{2}-\d{2})([T ])([01]\d|2[0-3]):([0-5]\d)(?::([0-5]\d)(?:\.\d+)?)?$/;

/** A stored time as an instant in the form of records; null for a day, and for what is no time. */
export function instantOfStored(value: string, timeZone: string): string | null {
  const local = LOCAL_TIME.exec(value);
  if (!local) {
    const zoned = zonedInstant(value);
    return Number.isNaN(zoned) ? null : new Date(zoned).toISOString();
  }
  const [, date = "", , hour, minute, second = 0] = local;
  const time = ((Number(hour) * 60 + Number(minute)) * 60 + Number(second)) * 1000;
  const instant = instantOfWallTime(date, time, timeZone);
  return instant === null ? null : new Date(instant).toISOString();
}

/** The instant of a time that names its zone, in any form that other programs write; NaN for all else. */
function zonedInstant(value: string): number {
  const isTime = isInstantText(value) || (value.length > 10 && isBareDay(value));
  return isTime && isDayKey(value.slice(0, 10)) ? Date.parse(value) : Number.NaN;
}

/** A stored day or time some days later, at the same time of the clock and in the form in which it was written. */
export function shiftStored(value: string, days: number, timeZone: string): string | null {
  const shifted = (date: string) => dateKeyOfNumber(numberOfDateKey(date) + days);
  const date = value.slice(0, 10);
  if (isDayKey(date) && !isInstantText(value)) {
    const next = shifted(date);
    return next && next + value.slice(10);
  }
  const instant = zonedInstant(value);
  if (Number.isNaN(instant) || !isValidTimeZone(timeZone)) return null;
  const wallTime = wallTimeInZone(instant, timeZone);
  const next = shifted(new Date(wallTime).toISOString().slice(0, 10));
  const moved = next && instantOfWallTime(next, timeOfDay(wallTime), timeZone);
  return typeof moved === "number" ? instantText(moved) : null;
}

function timeOfDay(wallTime: number): number {
  return ((wallTime % DAY_MS) + DAY_MS) % DAY_MS;
}
