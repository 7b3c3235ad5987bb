/*
 * Describes a stored habit schedule in one line for display, from its rhythm and any pause, with a
 * fixed phrase when the schedule can't be read.
 */
import type { WeekdayToken } from "./date-keys";
import { parseHabitSchedule } from "./habit-schedule";
import type { HabitSchedule } from "./types";

export const WEEKDAY_LABELS: Readonly<Record<WeekdayToken, string>> = {
  MO: "Mon",
  TU: "Tue",
  WE: "Wed",
  TH: "Thu",
  FR: "Fri",
  SA: "Sat",
  SU: "Sun",
};

/** A habit's schedule in a few words. */
export function habitScheduleSummary(value: unknown): string {
  const schedule = parseHabitSchedule(value);
  if (!schedule) return "No habit schedule";
  const pause = schedule.pausedUntil ? ` - paused until ${schedule.pausedUntil}` : "";
  return rhythmOf(schedule) + pause;
}

function rhythmOf(schedule: HabitSchedule): string {
  // Each kind returns its own text and there is no default, so a new kind needs a case here.
  switch (schedule.kind) {
    case "daily":
      return `Daily from ${schedule.start}`;
    case "weekdays":
      return `On ${schedule.weekdays.map((day) => WEEKDAY_LABELS[day]).join(", ")} from ${schedule.start}`;
    case "interval":
      // An interval of 1 reads as "Daily from" its anchor date, and 3 as "Every 3 days from" it.
      return schedule.everyDays === 1
        ? `Daily from ${schedule.anchorDate}`
        : `Every ${schedule.everyDays} days from ${schedule.anchorDate}`;
    case "timesPerWeek":
      return `${schedule.count} per week from ${schedule.start}`;
    case "monthDays":
      return `Monthly on day ${schedule.monthDays.join(", ")} from ${schedule.start}`;
  }
}
