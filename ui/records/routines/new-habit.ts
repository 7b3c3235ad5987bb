import { asPlainObject } from "../../../shared/json/values";
import { type DateKey, validDateKey } from "./date-keys";
import { habitToday, systemTimeZone } from "./habit-today";
import { resolveHabitSchedule } from "./legacy-habit";
import { isValidTimeZone } from "./time-zones";
import type { HabitSchedule } from "./types";

/** What a note gets that becomes a habit: for every day from today on, unless it repeated as a task. */
export function habitFieldsForNote(
  frontmatter: object,
  now: number,
): { readonly status: "active"; readonly habitMode: "doneOnly"; readonly habitSchedule: HabitSchedule } {
  const { repeat, due } = asPlainObject(frontmatter);
  const timezone = systemTimeZone();
  const habitSchedule =
    resolveHabitSchedule({ repeat, due, timezone }).schedule ??
    defaultHabitSchedule({ date: habitToday(timezone, now), timezone });
  return { status: "active", habitMode: "doneOnly", habitSchedule };
}

/** A schedule for every day, for habits that nobody said more about. */
export function defaultHabitSchedule({
  date,
  timezone,
}: {
  readonly date?: unknown;
  readonly timezone?: unknown;
} = {}): HabitSchedule {
  const wanted = typeof timezone === "string" && timezone.trim() !== "" ? timezone.trim() : systemTimeZone();
  const zone = isValidTimeZone(wanted) ? wanted : "UTC";
  const start: DateKey = validDateKey(date) ?? habitToday(zone);
  return { version: 1, kind: "daily", timezone: zone, start, pausedUntil: null };
}
