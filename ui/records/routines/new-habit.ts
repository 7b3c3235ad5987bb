import { asPlainObject } from "../../../shared/json/values";
import { habitToday, systemTimeZone } from "./habit-today";
import { resolveHabitSchedule } from "./legacy-habit";
import type { HabitSchedule } from "./types";

/** What a note gets that becomes a habit: for every day from today on, unless it repeated as a task. */
export function habitFieldsForNote(
  frontmatter: object,
  now: number,
): { readonly status: "active"; readonly habitMode: "doneOnly"; readonly habitSchedule: HabitSchedule } {
  const { repeat, due } = asPlainObject(frontmatter);
  const timezone = systemTimeZone();
  const habitSchedule = resolveHabitSchedule({ repeat, due, timezone }).schedule ?? {
    version: 1,
    kind: "daily",
    timezone,
    start: habitToday(timezone, now),
    pausedUntil: null,
  };
  return { status: "active", habitMode: "doneOnly", habitSchedule };
}
