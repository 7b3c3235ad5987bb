/*
 * Turns whatever a note stores under `repeat` into a strict rule, and answers whether a task comes
 * back. Reading goes field by field, fills in defaults for absent values, and then passes the
 * result to the validator, which checks the rules that span several fields. The validator can also
 * be called by itself to get messages. The questions about a whole task first find the record that
 * holds the rule and then rely on the same reading, so a rule that can't be read never counts as
 * repeating.
 */
import { asPlainObject } from "../../../shared/json/values";
import {
  type DateKey,
  datePartsOf,
  numberOfDateKey,
  validDateKey,
  WEEKDAY_TOKENS,
  type WeekdayToken,
} from "./date-keys";
import { readStoredMap, readWeekday, readWeekdays, readWholeNumber, readWord } from "./read-values";
import type { OrdinalWeekday, RepeatEnd, RepeatFrequency, TaskRepeatRule } from "./types";

const FREQUENCIES: readonly RepeatFrequency[] = ["daily", "weekly", "monthly", "yearly"];
/**
 * Zero is missing on purpose: ordinals count from 1, or from the end with -1.
 */
const ORDINALS = [-1, 1, 2, 3, 4, 5];

/** Reads the `repeat` of a note. Null unless it is a sound rule that is switched on. */
export function normalizeTaskRepeatRule(input: unknown): TaskRepeatRule | null {
  const stored = readStoredMap(input);
  // The text "true" doesn't switch a rule on; it has to be the boolean.
  if (stored?.["enabled"] !== true) return null;
  const frequency = readWord(stored["frequency"], FREQUENCIES);
  const start = validDateKey(stored["start"]);
  // A default replaces an absent value, never a damaged one: no interval means 1, but a stored 0
  // reads as null and makes the rule fail below.
  const interval = isAbsent(stored["interval"]) ? 1 : readWholeNumber(stored["interval"], 1);
  const scheduleFrom = isAbsent(stored["scheduleFrom"])
    ? "due"
    : readWord(stored["scheduleFrom"], ["due", "completion"]);
  const end = readEnd(stored["end"]);
  const count = isAbsent(stored["count"]) ? 0 : readWholeNumber(stored["count"], 0);
  const completedUntil = isAbsent(stored["completedUntil"]) ? null : validDateKey(stored["completedUntil"]);
  const days = readDays(stored, frequency, start);
  // Count is compared with null because 0 is a sound count, whereas an interval of 0 is not.
  if (!frequency || !start || !interval || !scheduleFrom || !end || count === null || !days) return null;
  // Null is a sound value here, so damage shows only against what was stored: "yesterday" reads as
  // null although something was there.
  if (!isAbsent(stored["completedUntil"]) && completedUntil === null) return null;
  // The order of these members becomes the order in the note's JSON, with the member for the days
  // last.
  const rule: TaskRepeatRule = {
    version: 1,
    enabled: true,
    frequency,
    interval,
    scheduleFrom,
    start,
    end,
    count,
    completedUntil,
    ...days,
  };
  // Catches what single fields can't show, such as an end on 2025-12-31 for a start on 2026-01-01.
  return validateTaskRepeatRule(rule).ok ? rule : null;
}

function readEnd(value: unknown): RepeatEnd | null {
  if (isAbsent(value)) return { type: "never" };
  const { type, date, count } = asPlainObject(value);
  if (type === "never") return { type };
  if (type === "date") return validDateKey(date) === null ? null : { type, date: date as DateKey };
  // An unknown type ends up as null too, so it is refused instead of being taken for "never".
  const occurrences = type === "count" ? readWholeNumber(count, 1) : null;
  return occurrences === null ? null : { type: "count", count: occurrences };
}

/** The one member that says on which days a rule falls, or null when the stored ones don't fit it. */
function readDays(
  stored: Readonly<Record<string, unknown>>,
  frequency: RepeatFrequency | null,
  start: DateKey | null,
): Pick<TaskRepeatRule, "weekdays" | "monthDay" | "ordinalWeekday"> | null {
  const hasWeekdays = !isAbsent(stored["weekdays"]);
  const hasMonthDay = !isAbsent(stored["monthDay"]);
  const hasOrdinal = !isAbsent(stored["ordinalWeekday"]);
  if (hasWeekdays) {
    const weekdays = readWeekdays(stored["weekdays"]);
    // Weekdays next to a day of the month or an ordinal are a contradiction, and the whole rule is
    // refused rather than one of them dropped.
    return weekdays && frequency === "weekly" && !hasMonthDay && !hasOrdinal ? { weekdays } : null;
  }
  // An empty object means a sound rule that needs no such member, as in a weekly rule without
  // weekdays. Null means that the stored members don't fit.
  if (frequency !== "monthly") return hasMonthDay || hasOrdinal ? null : {};
  if (hasOrdinal) {
    const { ordinal, weekday } = asPlainObject(stored["ordinalWeekday"]);
    const place = readWholeNumber(ordinal, -1, 5);
    const token = readWeekday(weekday);
    // The range from -1 to 5 lets 0 through, and the truth test on the place rejects it.
    return place && token && !hasMonthDay ? { ordinalWeekday: { ordinal: place, weekday: token } } : null;
  }
  // Without a stored day the start decides: 2026-01-31 gives 31. An unreadable start gives null
  // here.
  const monthDay = hasMonthDay ? readWholeNumber(stored["monthDay"], 1, 31) : start && dayOfMonth(start);
  return monthDay ? { monthDay } : null;
}

/**
 * `ok` is true exactly when `errors` is empty.
 */
export interface Validation {
  readonly ok: boolean;
  readonly errors: readonly string[];
}

/** Names everything that is wrong with a rule, by its fields. */
export function validateTaskRepeatRule(rule: TaskRepeatRule): Validation {
  const errors: string[] = [];
  // Collects instead of stopping, so one call reports all problems in the order of the checks.
  const expect = (isFine: boolean, message: string) => {
    if (!isFine) errors.push(message);
  };
  const { end, weekdays, monthDay, ordinalWeekday, frequency } = rule;
  expect(rule.enabled === true, "enabled must be true");
  expect(rule.version === 1, "version must be 1");
  expect(FREQUENCIES.includes(frequency), "frequency is invalid");
  expect(isWhole(rule.interval, 1), "interval must be a positive integer");
  expect(validDateKey(rule.start) !== null, "start must be YYYY-MM-DD");
  expect(isWhole(rule.count, 0), "count must be a non-negative integer");
  expect(
    rule.completedUntil === null || validDateKey(rule.completedUntil) !== null,
    "completedUntil must be null or YYYY-MM-DD",
  );
  expect(["due", "completion"].includes(rule.scheduleFrom), "scheduleFrom must be due or completion");
  // A missing end falls through to the last branch and is reported as an invalid type.
  if (end?.type === "date") expect(validDateKey(end.date) !== null, "end.date must be YYYY-MM-DD");
  else if (end?.type === "count") expect(isWhole(end.count, 1), "end.count must be a positive integer");
  else expect(end?.type === "never", "end.type is invalid");
  if (!isAbsent(weekdays)) {
    // A single value is wrapped, so the checks below can still run on it and name it.
    const list: readonly unknown[] = Array.isArray(weekdays) ? weekdays : [weekdays];
    expect(frequency === "weekly", "weekdays require weekly frequency");
    expect(list.length > 0, "weekdays cannot be empty");
    expect(new Set(list).size === list.length, "weekdays must be unique");
    for (const weekday of list) expect(isWeekday(weekday), `invalid weekday: ${String(weekday)}`);
  }
  if (!isAbsent(monthDay)) {
    expect(frequency === "monthly", "monthDay requires monthly frequency");
    expect(isWhole(monthDay, 1) && monthDay <= 31, "monthDay must be an integer between 1 and 31");
  }
  if (!isAbsent(ordinalWeekday)) {
    const { ordinal, weekday } = asPlainObject(ordinalWeekday) as Partial<OrdinalWeekday>;
    expect(frequency === "monthly", "ordinalWeekday requires monthly frequency");
    expect(ORDINALS.includes(ordinal!), "ordinalWeekday.ordinal must be one of -1, 1, 2, 3, 4, 5");
    expect(isWeekday(weekday), "ordinalWeekday.weekday is invalid");
  }
  // Exactly one of the two must be there. The reader sees to that by taking the day from the start
  // when neither is stored.
  if (frequency === "monthly") {
    const [hasDay, hasOrdinal] = [!isAbsent(monthDay), !isAbsent(ordinalWeekday)];
    expect(!(hasDay && hasOrdinal), "monthly rule cannot contain both monthDay and ordinalWeekday");
    expect(hasDay || hasOrdinal, "monthly rule requires monthDay or ordinalWeekday");
  }
  // Compares only two sound dates, so a malformed one isn't reported a second time as too early.
  // An end on the start day itself is fine.
  if (end?.type === "date" && validDateKey(end.date) && validDateKey(rule.start)) {
    expect(end.date >= rule.start, "end date cannot be earlier than start");
  }
  return { ok: errors.length === 0, errors };
}

/** What lists show of a `repeat`: that it is switched on, and how often, even when the rest of it can't be read. */
export function repeatSummary(repeat: unknown): {
  readonly isRecurring: boolean;
  readonly repeatFrequency: string | null;
} {
  const stored = readStoredMap(repeat);
  if (stored?.["enabled"] !== true) return { isRecurring: false, repeatFrequency: null };
  const frequency = stored["frequency"];
  // The frequency is passed on unchecked: "fortnightly" is shown as it stands, though no rule can
  // be read from it.
  return { isRecurring: true, repeatFrequency: typeof frequency === "string" ? frequency : null };
}

/** Whether a task comes back once it is done. "unreadable" is a rule that is on, and that nobody here understands. */
export type TaskRepeatState = "none" | "repeats" | "unreadable";

/**
 * The one answer to "does this task repeat?". Its rule may stand in the note itself or among its custom values, as an
 * object or as JSON text.
 */
export function taskRepeatState(task: unknown): TaskRepeatState {
  const note = asPlainObject(task);
  if (note["type"] !== "task") return "none";
  // The note's own value goes first, then `custom`, then `customProperties`. A null doesn't stop
  // the search, but a rule that is off or unreadable does, so it hides those further down.
  const holder = [note, note["custom"], note["customProperties"]].find(
    (record) => !isAbsent(asPlainObject(record)["repeat"]),
  );
  const rule = asPlainObject(holder)["repeat"];
  // Being off has to be ruled out first, since the reader gives null both for a rule that is off
  // and for one it can't read.
  if (readStoredMap(rule)?.["enabled"] !== true) return "none";
  return normalizeTaskRepeatRule(rule) ? "repeats" : "unreadable";
}

/** Whether a task that gets this status has one occurrence done instead of being closed. */
export function completesRepeatingTask(task: unknown, status: unknown): boolean {
  return status === "done" && taskRepeatState(task) === "repeats";
}

/**
 * Zero, false and an empty text count as present, so they are checked instead of being replaced by
 * a default.
 */
function isAbsent(value: unknown): value is null | undefined {
  return value === undefined || value === null;
}

/**
 * Refuses numbers in text form, fractions, NaN and integers too large to be exact.
 */
function isWhole(value: unknown, min: number): boolean {
  return Number.isSafeInteger(value) && (value as number) >= min;
}

/**
 * Matches the exact token: "mo" fails here, though the reader turns it into "MO" beforehand.
 */
function isWeekday(value: unknown): value is WeekdayToken {
  return WEEKDAY_TOKENS.includes(value as WeekdayToken);
}

/**
 * Needs a date that was already found valid.
 */
function dayOfMonth(date: DateKey): number {
  return datePartsOf(numberOfDateKey(date)).day;
}
