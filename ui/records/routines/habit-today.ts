import { localDateKey } from "./completion-inputs";
import type { DateKey } from "./date-keys";
import { dateInTimeZone } from "./time-zones";

export function systemTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";
}

/** Calendars are slow to ask, and hundreds of habits ask for the same day. It never begins within a minute. */
const lastAnswers = new Map<string, { readonly minute: number; readonly date: DateKey }>();

/** The day that it is in a time zone, or here when nobody knows the zone. */
export function habitToday(zone: string = systemTimeZone(), now: number = Date.now()): DateKey {
  const minute = Math.floor(now / 60_000);
  const last = lastAnswers.get(zone);
  if (last?.minute === minute) return last.date;
  const date = dateInTimeZone(now, zone) ?? localDateKey(now);
  lastAnswers.set(zone, { minute, date });
  return date;
}

interface HabitDays {
  readonly habitTimezone?: string;
  readonly habitLifecycle?: string;
  readonly status?: string;
  readonly habitRecent?: { readonly to: DateKey };
}

/** The zone whose calendar tells what day it is for a habit. One without a zone of its own follows the computer. */
export function habitTimeZone({ habitTimezone }: HabitDays): string {
  return habitTimezone ?? systemTimeZone();
}

/** Whether what the index knows of a habit's days ends before today. */
export function isHabitRecentStale(habit: HabitDays, now: number): boolean {
  if (habit.habitLifecycle === "archived" || habit.status === "archived") return false;
  return !habit.habitRecent || habit.habitRecent.to < habitToday(habitTimeZone(habit), now);
}
