/*
 * Finds the schedule of a habit from its own `habitSchedule` or, when that is undefined or null,
 * from an older `repeat`. A `repeat` is first tried as a weekly rule tied to the due day, then
 * normalized as a task rule, checked for anything a habit schedule can't express, and only then
 * translated into schedule fields. Each outcome keeps the original value, so a caller that gets no
 * schedule still learns why.
 */
import { weekdayTokenOf } from "./date-keys";
import { normalizeHabitSchedule } from "./habit-schedule";
import { readStoredMap, readWholeNumber, readWord } from "./read-values";
import { normalizeTaskRepeatRule } from "./task-repeat";
import { isValidTimeZone, validHabitDate } from "./time-zones";
import type { HabitSchedule, TaskRepeatRule } from "./types";

// Habits first repeated like tasks. Such notes stay as they are until someone gives the habit a schedule of its own.

export type LegacyHabitMapping =
  "weekdaysFromDue" | "daily" | "interval" | "weekdays" | "weekdaysFromStart" | "monthDays";

/** Why no schedule says the same as a rule. */
export type LegacyHabitReason =
  | "scheduleFromCompletion"
  | "endDate"
  | "endCount"
  | "weeklyInterval"
  | "monthlyInterval"
  | "monthlyOrdinalWeekday"
  | "yearly"
  | "unsupportedFrequency";

/** What an old `repeat` means for a habit. `original` is the value as the note holds it. */
export type LegacyHabitRecurrence =
  | { readonly kind: "unscheduled"; readonly source: "missing" | "disabled"; readonly original: unknown }
  | {
      readonly kind: "invalid";
      readonly source: "legacy";
      readonly original: unknown;
      readonly reason: "invalid habitSchedule" | "invalid timezone" | "invalid repeat rule";
    }
  | {
      readonly kind: "legacy";
      readonly source: "legacy";
      readonly original: unknown;
      readonly reason: LegacyHabitReason;
      readonly repeat: TaskRepeatRule;
    }
  | {
      readonly kind: "mapped";
      readonly source: "legacy";
      readonly original: unknown;
      readonly mapping: LegacyHabitMapping;
      readonly schedule: HabitSchedule;
      /**
       * Absent for `weekdaysFromDue`, which is mapped before the rule is normalized.
       */
      readonly repeat?: TaskRepeatRule;
    };

/**
 * A null schedule occurs only with the source "legacy", which also covers a `habitSchedule` that
 * can't be read.
 */
export type ResolvedHabitSchedule =
  | { readonly source: "canonical"; readonly schedule: HabitSchedule }
  | { readonly source: "legacy"; readonly schedule: HabitSchedule | null; readonly legacy: LegacyHabitRecurrence };

/** The schedule that a habit's note has: its own, or what its old `repeat` comes to. */
export function resolveHabitSchedule(habit: {
  readonly habitSchedule?: unknown;
  readonly repeat?: unknown;
  readonly timezone?: unknown;
  readonly due?: unknown;
}): ResolvedHabitSchedule {
  const { habitSchedule: original, repeat, timezone, due } = habit;
  // An unreadable `habitSchedule` doesn't fall back to `repeat`: the result is invalid, and
  // `original` holds the schedule, not the rule.
  if (original !== undefined && original !== null) {
    const { schedule } = normalizeHabitSchedule(original);
    if (schedule) return { source: "canonical", schedule };
    const legacy = { kind: "invalid", source: "legacy", original, reason: "invalid habitSchedule" } as const;
    return { source: "legacy", schedule: null, legacy };
  }
  const legacy = mapLegacyHabitRepeat(repeat, { timezone, due });
  return { source: "legacy", schedule: legacy.kind === "mapped" ? legacy.schedule : null, legacy };
}

export function mapLegacyHabitRepeat(
  original: unknown,
  { timezone, due }: { readonly timezone?: unknown; readonly due?: unknown },
): LegacyHabitRecurrence {
  if (original === undefined || original === null) return { kind: "unscheduled", source: "missing", original };
  const source = "legacy";
  // Checked before `enabled`, so a disabled rule with a bad zone comes out as invalid, not as
  // unscheduled.
  if (!isValidTimeZone(timezone)) return { kind: "invalid", source, original, reason: "invalid timezone" };
  const stored = readStoredMap(original);
  if (stored?.["enabled"] === false) return { kind: "unscheduled", source: "disabled", original };

  // Every mapping passes through the same normalizer as a habit's own schedule, and gives null
  // when that refuses the fields.
  const scheduleOf = (fields: Readonly<Record<string, unknown>>) =>
    normalizeHabitSchedule({ version: 1, timezone, ...fields }).schedule;
  const dueDate = validHabitDate(due);
  // Must come before the task rule is normalized, since these rules have no start of their own. A
  // due date of 2024-05-15, a Wednesday, gives every Wednesday from that day on.
  if (stored && dueDate && isWeeklyFromDue(stored)) {
    const schedule = scheduleOf({ kind: "weekdays", start: dueDate, weekdays: [weekdayTokenOf(dueDate)] });
    if (schedule) return { kind: "mapped", source, original, mapping: "weekdaysFromDue", schedule };
  }
  const repeat = normalizeTaskRepeatRule(original);
  if (!repeat) return { kind: "invalid", source, original, reason: "invalid repeat rule" };
  const reason = reasonAgainstMapping(repeat);
  if (reason) return { kind: "legacy", source, original, reason, repeat };
  const { mapping, fields } = mappingOf(repeat);
  const schedule = scheduleOf(fields);
  // Fields that the normalizer refuses end here too, so this reason doesn't always point to the
  // frequency.
  return schedule
    ? { kind: "mapped", source, original, mapping, schedule, repeat }
    : { kind: "legacy", source, original, reason: "unsupportedFrequency", repeat };
}

/** The oldest rules name no first day: they repeat every week from whatever day the habit is due. */
function isWeeklyFromDue(stored: Readonly<Record<string, unknown>>): boolean {
  // Any start, weekday list, real end or interval other than 1 sends the rule down the general
  // path. So does a missing `enabled`, which must be exactly true here.
  const { frequency, interval, start, weekdays, scheduleFrom, end } = stored;
  const isMissing = (value: unknown) => value === undefined || value === null;
  return (
    stored["enabled"] === true &&
    readWord(frequency, ["weekly"]) !== null &&
    (isMissing(interval) || readWholeNumber(interval, 1, 1) !== null) &&
    isMissing(start) &&
    isMissing(weekdays) &&
    (isMissing(scheduleFrom) || scheduleFrom === "due") &&
    (isMissing(end) || readStoredMap(end)?.["type"] === "never")
  );
}

/**
 * The first match wins: an ordinal weekday every second month reports `monthlyInterval`. Daily
 * rules may have any interval, because `mappingOf` can express it.
 */
function reasonAgainstMapping(rule: TaskRepeatRule): LegacyHabitReason | null {
  const { frequency, interval } = rule;
  if (rule.scheduleFrom === "completion") return "scheduleFromCompletion";
  if (rule.end.type === "date") return "endDate";
  if (rule.end.type === "count") return "endCount";
  if (frequency === "weekly" && interval > 1) return "weeklyInterval";
  if (frequency === "monthly" && interval > 1) return "monthlyInterval";
  if (rule.ordinalWeekday) return "monthlyOrdinalWeekday";
  return frequency === "yearly" ? "yearly" : null;
}

/**
 * Call it only after `reasonAgainstMapping` returned null: it drops the end, `scheduleFrom`,
 * ordinal weekdays and the interval of weekly and monthly rules without a word.
 */
function mappingOf(rule: TaskRepeatRule): {
  readonly mapping: LegacyHabitMapping;
  readonly fields: Readonly<Record<string, unknown>>;
} {
  const { frequency, interval, start, weekdays, monthDay } = rule;
  // Without a `monthDay` the day comes from the start: "2024-01-31" gives 31.
  if (frequency === "monthly") {
    return {
      mapping: "monthDays",
      fields: { kind: "monthDays", start, monthDays: [monthDay ?? Number(start.slice(8))] },
    };
  }
  if (frequency === "weekly") {
    return weekdays
      ? { mapping: "weekdays", fields: { kind: "weekdays", start, weekdays } }
      : { mapping: "weekdaysFromStart", fields: { kind: "weekdays", start, weekdays: [weekdayTokenOf(start)] } };
  }
  // Only daily rules are left, as yearly ones were turned away before. An interval of 3 becomes
  // `everyDays: 3`, counted from the start as anchor.
  return interval === 1
    ? { mapping: "daily", fields: { kind: "daily", start } }
    : { mapping: "interval", fields: { kind: "interval", anchorDate: start, everyDays: interval } };
}
