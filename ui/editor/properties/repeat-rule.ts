/*
 * Translates between a stored repeat rule of uncertain shape, the texts and numbers of the
 * dialog's form, and a complete rule that can be saved; it also words a stored rule briefly.
 * Stored values are first recognised as a rule, then each field is coerced on its own, so one bad
 * field doesn't spoil the others. The way back coerces the form's values again, since controls can
 * hold anything typed. Missing days are mostly derived from the start date. Presets exist only in
 * the form and are worked out anew from the rule's fields.
 */
import { isPlainObject } from "../../../shared/json/values";
import {
  type DateKey,
  datePartsOf,
  daysInMonth,
  numberOfDateKey,
  validDateKey,
  WEEKDAY_TOKENS,
  type WeekdayToken,
  weekdayTokenOf,
} from "../../records/routines/date-keys";
import { WEEKDAY_LABELS } from "../../records/routines/habit-schedule-text";
import { readStoredMap } from "../../records/routines/read-values";
import { dueParts } from "../../records/routines/task-occurrence-plan";
import type { OrdinalWeekday, RepeatEnd, RepeatFrequency, TaskRepeatRule } from "../../records/routines/types";

/**
 * Applies to stored and typed intervals alike: 1500 becomes 999.
 */
export const MAX_INTERVAL = 999;
export const MAX_END_COUNT = 100_000;
/**
 * Caps the recorded progress, which is separate from the number of times after which a rule ends.
 */
const MAX_COUNT = 1_000_000;
/**
 * Must keep the order of WEEKDAY_TOKENS, because areWorkdays compares the joined texts.
 */
const WORKDAYS: readonly WeekdayToken[] = ["MO", "TU", "WE", "TH", "FR"];

/** Which occurrence of a weekday in a month, in the order of the menu. */
export const ORDINAL_LABELS: ReadonlyMap<number, string> = new Map([
  [1, "First"],
  [2, "Second"],
  [3, "Third"],
  [4, "Fourth"],
  [5, "Fifth"],
  [-1, "Last"],
]);

const REPEAT_PRESETS = [
  "none",
  "daily",
  "weekdays",
  "weekly",
  "monthly-day",
  "monthly-ordinal",
  "yearly",
  "custom",
] as const;
export type RepeatPreset = (typeof REPEAT_PRESETS)[number];

export const FREQUENCIES = ["daily", "weekly", "monthly", "yearly"] as const;

/** What the dialog of a repeat rule holds. Its controls give texts, so numbers may be texts. */
export interface RepeatRuleForm {
  /**
   * Only "custom" uses customFrequency and customInterval; the other presets imply both.
   */
  readonly preset: RepeatPreset;
  readonly start: string;
  readonly scheduleFrom: TaskRepeatRule["scheduleFrom"];
  readonly endType: RepeatEnd["type"];
  readonly endDate: string;
  readonly endCount: number | string;
  readonly customFrequency: string;
  readonly customInterval: number | string;
  readonly weekdays: readonly WeekdayToken[];
  readonly monthlyMode: "monthDay" | "ordinal";
  readonly monthDay: number | string;
  readonly ordinal: number | string;
  readonly ordinalWeekday: string;
}

/**
 * Only the frequency is known to be a text, and not even a known one. All other fields need
 * coercing before use.
 */
type StoredRule = Readonly<Record<string, unknown>> & { readonly frequency: string };

/** Reads a stored rule leniently, so that one with a fault can still be shown and mended. */
export function parseRepeatRuleValue(value: unknown): StoredRule | null {
  const stored = readStoredMap(value);
  // Only the boolean true enables a rule; the text "true" doesn't. An unknown frequency such as
  // "hourly" passes, and is shown as custom.
  return stored?.["enabled"] === true && typeof stored["frequency"] === "string" ? (stored as StoredRule) : null;
}

/** A repeat rule in a few words. */
export function summarizeRepeatRule(value: unknown): string {
  const rule = parseRepeatRuleValue(value);
  if (!rule) return "Does not repeat";
  const interval = intervalOf(rule);
  // An interval of 1 takes the single word, others are spelled out: 3 with "months" gives "Every 3
  // months".
  const every = (once: string, unit: string) => (interval === 1 ? once : `Every ${interval} ${unit}`);
  switch (rule.frequency) {
    case "daily":
      return every("Daily", "days");
    case "weekly": {
      const days = normalizeWeekdays(rule["weekdays"]);
      // The short word holds only for every week; with an interval of 2 the five days are listed
      // instead.
      if (interval === 1 && areWorkdays(days)) return "Weekdays";
      const labels = days.map((day) => WEEKDAY_LABELS[day]).join(", ");
      // Without any valid day the labels are empty, and so is the whole addition: the text stays
      // "Weekly".
      return every("Weekly", "weeks") + (labels && ` on ${labels}`);
    }
    case "monthly":
      return `${every("Monthly", "months")} (${monthPlaceOf(rule)})`;
    case "yearly":
      return every("Yearly", "years");
    default:
      return "Custom repeat";
  }
}

function monthPlaceOf(rule: StoredRule): string {
  const place = rule["ordinalWeekday"];
  if (!isPlainObject(place)) {
    // A rule that names no day falls on that of its start.
    const start = normalizeIsoDate(rule["start"]);
    // Without a usable start either, this falls back on day 1.
    return `day ${wholeNumber(rule["monthDay"], start === null ? 1 : dayOfMonth(start), 1, 31)}`;
  }
  // A missing place counts as 1, and one outside the menu, such as 9, is worded as "First".
  const ordinal = ORDINAL_LABELS.get(Math.trunc(Number(place["ordinal"] ?? 1))) ?? "First";
  return `${ordinal} ${WEEKDAY_LABELS[asWeekday(place["weekday"]) ?? "MO"]}`;
}

export function repeatPresetOf(rule: StoredRule | null): RepeatPreset {
  if (!rule) return "none";
  // Presets stand for an interval of 1, so a rule for every 2 days can only be shown as custom.
  if (intervalOf(rule) !== 1) return "custom";
  switch (rule.frequency) {
    case "weekly":
      return areWorkdays(normalizeWeekdays(rule["weekdays"])) ? "weekdays" : "weekly";
    case "monthly":
      // An ordinalWeekday object decides the kind, even if the rule also has a monthDay.
      return isPlainObject(rule["ordinalWeekday"]) ? "monthly-ordinal" : "monthly-day";
    case "daily":
    case "yearly":
      return rule.frequency;
    default:
      return "custom";
  }
}

/** What the dialog opens with. A task without a rule proposes days that fit its due date. */
export function repeatFormFromRule(value: unknown, due: unknown, today: DateKey): RepeatRuleForm {
  const rule = parseRepeatRuleValue(value);
  // The rule's own start wins, then the day of the due date without its time, then today. The
  // proposals below build on this day.
  const start = normalizeIsoDate(rule?.["start"]) ?? dueParts(due).day ?? today;
  const end = isPlainObject(rule?.["end"]) ? rule["end"] : {};
  const place = rule?.["ordinalWeekday"];
  const stored = isPlainObject(place) ? place : {};
  // Place and weekday fall back separately, so a stored weekday survives a faulty place beside it.
  const proposed = ordinalWeekdayOfDate(start);
  const weekdays = normalizeWeekdays(rule?.["weekdays"]);
  return {
    preset: repeatPresetOf(rule),
    start,
    scheduleFrom: rule?.["scheduleFrom"] === "completion" ? "completion" : "due",
    endType: end["type"] === "date" || end["type"] === "count" ? end["type"] : "never",
    endDate: normalizeIsoDate(end["date"]) ?? start,
    endCount: wholeNumber(end["count"], 1, 1, MAX_END_COUNT),
    customFrequency: rule?.frequency ?? "daily",
    customInterval: rule ? intervalOf(rule) : 1,
    weekdays: weekdays.length > 0 ? weekdays : [weekdayTokenOf(start)],
    monthlyMode: isPlainObject(place) ? "ordinal" : "monthDay",
    monthDay: wholeNumber(rule?.["monthDay"], dayOfMonth(start), 1, 31),
    ordinal: asOrdinal(stored["ordinal"]) ?? proposed.ordinal,
    ordinalWeekday: asWeekday(stored["weekday"]) ?? proposed.weekday,
  };
}

/** The rule that the form describes, with the progress of the one it was opened with; null for no repetition. */
export function repeatRuleFromForm(form: RepeatRuleForm, before: unknown, today: DateKey): TaskRepeatRule | null {
  // The first test also catches an empty menu value, which the type doesn't foresee.
  if (!form.preset || form.preset === "none") return null;
  const start = normalizeIsoDate(form.start) ?? today;
  // Only count and completedUntil carry over from the old rule; everything else comes from the
  // form.
  const previous = parseRepeatRuleValue(before);
  const frequency = frequencyOf(form) ?? "daily";
  return {
    version: 1,
    enabled: true,
    frequency,
    interval: form.preset === "custom" ? wholeNumber(form.customInterval, 1, 1, MAX_INTERVAL) : 1,
    scheduleFrom: form.scheduleFrom === "completion" ? "completion" : "due",
    start,
    end: endOf(form, start),
    count: wholeNumber(previous?.["count"], 0, 0, MAX_COUNT),
    completedUntil: normalizeIsoDate(previous?.["completedUntil"]),
    ...daysOf(form, frequency, start),
  };
}

/** How often the form's rule repeats; null for none, or for a frequency that nobody knows. */
export function frequencyOf({ preset, customFrequency }: RepeatRuleForm): RepeatFrequency | null {
  // Searching the list turns a free text into a known frequency without a cast, and anything else
  // into null.
  if (preset === "custom") return FREQUENCIES.find((frequency) => frequency === customFrequency) ?? null;
  if (preset === "weekdays") return "weekly";
  if (preset === "monthly-day" || preset === "monthly-ordinal") return "monthly";
  // The names left here, daily, weekly and yearly, are frequencies themselves.
  return preset === "none" ? null : preset;
}

/** Whether a monthly rule falls on a day of the month or on a weekday. */
export function monthlyModeOf({ preset, monthlyMode }: RepeatRuleForm): "monthDay" | "ordinal" {
  // The two presets overrule the menu, whose hidden value may differ. Other presets get the menu's
  // value too, so callers must check for a monthly frequency first.
  if (preset === "monthly-ordinal") return "ordinal";
  return preset === "monthly-day" ? "monthDay" : monthlyMode;
}

function endOf({ endType, endDate, endCount }: RepeatRuleForm, start: DateKey): RepeatEnd {
  // An unreadable last day becomes the start, which would end the series at once; the dialog
  // checks the field before it gets this far.
  if (endType === "date") return { type: "date", date: normalizeIsoDate(endDate) ?? start };
  if (endType === "count") return { type: "count", count: wholeNumber(endCount, 1, 1, MAX_END_COUNT) };
  return { type: "never" };
}

/**
 * Returns only the fields that suit the frequency, so a rule changed from monthly to weekly keeps
 * no monthDay.
 */
function daysOf(
  form: RepeatRuleForm,
  frequency: RepeatFrequency,
  start: DateKey,
): Pick<TaskRepeatRule, "weekdays" | "monthDay" | "ordinalWeekday"> {
  if (frequency === "weekly") {
    if (form.preset === "weekdays") return { weekdays: WORKDAYS };
    const chosen = normalizeWeekdays(form.weekdays);
    // A weekly rule needs at least one day, so an empty choice takes the weekday of the start:
    // 2024-03-29 gives FR.
    return { weekdays: chosen.length > 0 ? chosen : [weekdayTokenOf(start)] };
  }
  if (frequency !== "monthly") return {};
  // Either monthDay or ordinalWeekday is set, never both, since repeatPresetOf tells the two kinds
  // apart by the latter.
  if (monthlyModeOf(form) === "monthDay") return { monthDay: wholeNumber(form.monthDay, dayOfMonth(start), 1, 31) };
  const proposed = ordinalWeekdayOfDate(start);
  return {
    ordinalWeekday: {
      ordinal: asOrdinal(form.ordinal) ?? proposed.ordinal,
      weekday: asWeekday(form.ordinalWeekday) ?? proposed.weekday,
    },
  };
}

/** The place of a date's weekday in its month: 29 March 2024 is the last Friday. */
export function ordinalWeekdayOfDate(date: unknown): OrdinalWeekday {
  const key = normalizeIsoDate(date);
  if (!key) return { ordinal: 1, weekday: "MO" };
  const { year, month, day } = datePartsOf(numberOfDateKey(key));
  // If a week later lies outside the month, the weekday is the last one: 25 March gives 32, more
  // than 31, so -1 although it is also the fourth. 15 March gives 22, so 15 / 7 rounds up to 3. A
  // fifth weekday is therefore always called the last.
  return { ordinal: day + 7 > daysInMonth(year, month) ? -1 : Math.ceil(day / 7), weekday: weekdayTokenOf(key) };
}

export function normalizeIsoDate(value: unknown): DateKey | null {
  // Spaces around the date are tolerated; anything but a text gives null.
  return typeof value === "string" ? validDateKey(value.trim()) : null;
}

function normalizeWeekdays(value: unknown): WeekdayToken[] {
  // Filtering the fixed list, not the input, sorts the days and drops duplicates and unknown ones:
  // FR, MO, MO becomes MO, FR.
  return Array.isArray(value) ? WEEKDAY_TOKENS.filter((token) => value.includes(token)) : [];
}

function areWorkdays(days: readonly WeekdayToken[]): boolean {
  // Works only on days from normalizeWeekdays, as another order or a duplicate would make the
  // texts differ.
  return days.join() === WORKDAYS.join();
}

function asWeekday(value: unknown): WeekdayToken | null {
  return WEEKDAY_TOKENS.find((token) => token === value) ?? null;
}

function asOrdinal(value: unknown): number | null {
  const ordinal = Number(value);
  // Accepts menu texts as well as numbers, so "-1" gives -1. A missing value becomes NaN, which is
  // no key of the map, and so gives null.
  return value !== "" && value !== null && ORDINAL_LABELS.has(ordinal) ? ordinal : null;
}

function intervalOf(rule: StoredRule): number {
  return wholeNumber(rule["interval"], 1, 1, MAX_INTERVAL);
}

function dayOfMonth(date: DateKey): number {
  return datePartsOf(numberOfDateKey(date)).day;
}

/** A stored or typed number within its bounds; anything that is none takes the default. */
export function wholeNumber(value: unknown, fallback: number, min: number, max: number): number {
  // Blank text must not count as a number: Number turns it into 0, which would be raised to the
  // minimum instead of taking the default.
  const isNumber = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  const number = isNumber ? Math.trunc(Number(value)) : Number.NaN;
  // Numbers out of range are clamped, not replaced: with bounds 1 and 999, 0 gives 1 and 1500
  // gives 999, while "2.9" was already cut to 2. The default itself is returned unclamped.
  return Number.isNaN(number) ? fallback : Math.max(min, Math.min(number, max));
}
