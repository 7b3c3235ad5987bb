/*
 * Works out from a schedule, a day and the recorded check-ins whether the day is due or paused,
 * how far its period has got and which status it shows. Results depend on the arguments alone. The
 * status asks for a pause and for a recorded check-in first, and turns to the progress of a period
 * only for schedules that count per week. That progress filters the days of the period through the
 * due and pause checks and then has their check-ins tallied. Days are compared as strings, which
 * holds because year, month and day stand in this order at a fixed width.
 */
import {
  addDaysToDateKey,
  type DateKey,
  dateKeysInRange,
  datePartsOf,
  daysBetween,
  daysInMonth,
  numberOfDateKey,
  type WeekdayToken,
  weekdayTokenOf,
  weekFrom,
} from "./date-keys";
import { tallyHabitOccurrences } from "./habit-target";
import { validHabitDate } from "./time-zones";
import type { HabitDayStatus, HabitLifecycle, HabitOccurrencesByDate, HabitSchedule, HabitScheduleKind } from "./types";

const NO_OCCURRENCES: HabitOccurrencesByDate = new Map();

/** Whether a schedule asks for a check-in on this very day. One that counts per week never does. */
export function isHabitDueOn(schedule: HabitSchedule, date: DateKey): boolean {
  if (!validHabitDate(date)) return false;
  if (schedule.kind === "interval") {
    // The first comparison is needed: with an anchor of 2026-05-01 and every 3 days, 2026-04-28
    // lies -3 days off, and -3 % 3 would pass as 0 too. After the anchor, 2026-05-07 is due (6 % 3
    // = 0) and 2026-05-08 isn't (7 % 3 = 1).
    return date >= schedule.anchorDate && daysBetween(schedule.anchorDate, date) % schedule.everyDays === 0;
  }
  if (date < schedule.start) return false;
  switch (schedule.kind) {
    case "daily":
      return true;
    case "weekdays":
      return schedule.weekdays.includes(weekdayTokenOf(date));
    case "monthDays":
      // "2026-05-09" gives "09" and so 9. A month without the listed day, such as April for 31,
      // has no due day for it.
      return schedule.monthDays.includes(Number(date.slice(8)));
    case "timesPerWeek":
      return false;
  }
}

/** Whether a habit rests on a day. One with a check-in never counts as paused: what someone did stays visible. */
export function isHabitPausedOn(
  schedule: HabitSchedule,
  date: DateKey,
  occurrences: HabitOccurrencesByDate = NO_OCCURRENCES,
): boolean {
  if (occurrences.has(date)) return false;
  const { pausedFrom = "", pausedUntil, earlierPauses = [] } = schedule;
  // Both ends belong to the pause. Null means that there is no current one; earlier pauses are
  // still looked at.
  if (pausedUntil !== null && pausedFrom <= date && date <= pausedUntil) return true;
  return earlierPauses.some((pause) => {
    const [first, last] = pause.split("/") as [DateKey, DateKey];
    return first <= date && date <= last;
  });
}

/** The days whose check-ins are judged together. */
export interface HabitPeriod {
  readonly scheduleKind: HabitScheduleKind;
  readonly kind: "week" | "month" | "date";
  readonly from: DateKey;
  readonly to: DateKey;
  /** Only of weeks. */
  readonly weekStart?: WeekdayToken;
}

export function habitPeriod(schedule: HabitSchedule, date: DateKey): HabitPeriod | null {
  if (!validHabitDate(date)) return null;
  const scheduleKind = schedule.kind;
  if (scheduleKind === "timesPerWeek" || scheduleKind === "weekdays") {
    // Only a schedule that counts per week has its own first day; fixed weekdays are judged in
    // weeks from Monday.
    const weekStart = schedule.kind === "timesPerWeek" ? schedule.weekStart : "MO";
    return { scheduleKind, kind: "week", ...weekFrom(date, weekStart), weekStart };
  }
  if (scheduleKind !== "monthDays") return { scheduleKind, kind: "date", from: date, to: date };
  const { year, month } = datePartsOf(numberOfDateKey(date));
  const from = `${date.slice(0, 8)}01`;
  // Minus one because the first day is already in: for May, 30 days after 2026-05-01 is
  // 2026-05-31.
  return { scheduleKind, kind: "month", from, to: addDaysToDateKey(from, daysInMonth(year, month) - 1) };
}

export interface HabitPeriodProgress {
  readonly period: HabitPeriod;
  /** How many check-ins the period asks for. */
  readonly required: number;
  readonly satisfied: number;
  readonly skipped: number;
  readonly partial: number;
  /** The days of the period that count. */
  readonly activeDates: readonly DateKey[];
  readonly expectedDates: readonly DateKey[];
  readonly satisfiedDates: readonly DateKey[];
  readonly isComplete: boolean;
  readonly isMissed: boolean;
}

export function habitPeriodProgress(
  schedule: HabitSchedule,
  date: DateKey,
  options: { readonly occurrences?: HabitOccurrencesByDate; readonly today?: DateKey | null } = {},
): HabitPeriodProgress | null {
  const period = habitPeriod(schedule, date);
  if (!period) return null;
  const { occurrences = NO_OCCURRENCES } = options;
  // Without a valid today, the last day of the period stands in, so a week that counts check-ins
  // is never missed, while earlier days of other schedules can be.
  const today = validHabitDate(options.today) ?? period.to;
  const activeDates = dateKeysInRange(period.from, period.to).filter((day) =>
    expectsCheckIn(schedule, day, occurrences),
  );
  const { satisfiedDates, skipped, partial } = tallyHabitOccurrences(activeDates, occurrences);
  const shared = { period, skipped, partial, activeDates, expectedDates: activeDates, satisfiedDates };
  if (schedule.kind === "timesPerWeek") {
    // Pauses or a late start can leave fewer days than the count: 5 times with 3 active days asks
    // for 3. The cap below keeps surplus check-ins from pushing `satisfied` past `required`.
    const required = Math.min(schedule.count, activeDates.length);
    const satisfied = Math.min(satisfiedDates.length, required);
    const isComplete = required > 0 && satisfied === required;
    return { ...shared, required, satisfied, isComplete, isMissed: period.to < today && satisfied < required };
  }
  const required = activeDates.length;
  const satisfied = satisfiedDates.length;
  const done = new Set(satisfiedDates);
  // A skipped day is excused: it neither counts nor is missed.
  const isMissed = activeDates.some(
    (day) => day < today && !done.has(day) && occurrences.get(day)?.status !== "skipped",
  );
  return { ...shared, required, satisfied, isComplete: required > 0 && satisfied === required, isMissed };
}

/** Whether a check-in on this day would count towards what the schedule asks for. */
function expectsCheckIn(schedule: HabitSchedule, date: DateKey, occurrences: HabitOccurrencesByDate): boolean {
  // Schedules that count per week need their own test, as isHabitDueOn is false for them on every
  // day.
  const isActive = schedule.kind === "timesPerWeek" ? date >= schedule.start : isHabitDueOn(schedule, date);
  return isActive && !isHabitPausedOn(schedule, date, occurrences);
}

export interface HabitDayOptions {
  readonly today: DateKey;
  readonly lifecycle?: HabitLifecycle;
  readonly occurrences?: HabitOccurrencesByDate;
}

/** What a day of a habit looks like; a habit without a schedule only shows what was recorded. */
export function habitDayStatus(
  schedule: HabitSchedule | null,
  date: DateKey,
  options: HabitDayOptions,
): HabitDayStatus {
  const { today, lifecycle = "active", occurrences = NO_OCCURRENCES } = options;
  if (!validHabitDate(date) || !validHabitDate(today)) return "notDue";
  if (lifecycle !== "active") return lifecycle;
  // Stands before the check for the future, so a coming day within a pause shows as paused.
  if (schedule && isHabitPausedOn(schedule, date, occurrences)) return "paused";
  if (date > today) return "future";
  if (occurrences.has(date)) {
    const { satisfiedDates, skipped } = tallyHabitOccurrences([date], occurrences);
    return skipped > 0 ? "skipped" : satisfiedDates.length > 0 ? "completed" : "partial";
  }
  if (!schedule) return "notDue";
  if (schedule.kind !== "timesPerWeek") {
    if (!isHabitDueOn(schedule, date)) return "notDue";
    return date < today ? "missed" : "due";
  }
  const progress = habitPeriodProgress(schedule, date, { occurrences, today });
  // Once the week has what it asks for, its other days ask for nothing: with 3 of 3 done by
  // Wednesday, Thursday isn't due.
  if (!progress?.activeDates.includes(date) || progress.satisfied === progress.required) return "notDue";
  // An empty day stays available while its week runs. In a week that ends on 2026-05-10, an empty
  // 2026-05-06 is available up to that day and missed from 2026-05-11.
  return progress.period.to < today ? "missed" : "available";
}
