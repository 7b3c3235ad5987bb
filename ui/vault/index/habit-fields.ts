import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import { noteTypeOf } from "../../note/types/type-names";
import { HABIT_GRID_WEEKS, habitOccurrenceVersion } from "../../records/routines/constants";
import { addDaysToDateKey, type DateKey, dateKeysInRange, weekOfDateKey } from "../../records/routines/date-keys";
import { habitDayStatus, habitPeriod, habitPeriodProgress } from "../../records/routines/habit-days";
import { latestOfEachDay, readHabitLogItems } from "../../records/routines/habit-log";
import type { HabitLogItem } from "../../records/routines/habit-log-items";
import { normalizeHabitLogRecords } from "../../records/routines/habit-occurrence";
import { habitTargetFromFields } from "../../records/routines/habit-target";
import { systemTimeZone } from "../../records/routines/habit-today";
import { resolveHabitSchedule } from "../../records/routines/legacy-habit";
import { dateInTimeZone, isValidTimeZone, validHabitDate } from "../../records/routines/time-zones";
import type {
  HabitLifecycle,
  HabitOccurrence,
  HabitOccurrencesByDate,
  HabitSchedule,
} from "../../records/routines/types";
import type { AllHabitFields, HabitFields, HabitRecent, NoteMeta } from "./records";

const RECENT_VERSION = 1;
/** More than the recent days can have check-ins. */
const RECENT_RECORD_LIMIT = 128;

/** What lists and calendars need of a habit's note. Without the body, its check-ins are unknown. */
export function deriveHabitFields(frontmatter: NoteFrontmatter, body?: string): HabitFields {
  const { id, habitSchedule, repeat, due, status, habitMode: mode, habitQuantity, habitUnit } = frontmatter;
  if (noteTypeOf(frontmatter) !== "habit" || typeof id !== "string") return {};
  const ownZone = timezoneOf(frontmatter);
  const resolved = resolveHabitSchedule({
    habitSchedule,
    repeat,
    timezone: ownZone ?? systemTimeZone(),
    due: typeof due === "string" ? due : null,
  });
  const { schedule } = resolved;
  const timezone = resolved.source === "canonical" ? resolved.schedule.timezone : ownZone;
  const recent = buildHabitRecent(id, schedule, timezone ?? systemTimeZone(), body);
  return {
    ...(schedule && { habitSchedule: schedule }),
    ...(resolved.source === "canonical" ? { habitScheduleSource: "canonical" } : legacyFields(resolved.legacy)),
    ...(timezone !== null && { habitTimezone: timezone }),
    ...(schedule?.pausedUntil && { habitPausedUntil: schedule.pausedUntil }),
    habitLifecycle: habitLifecycleOf(status),
    habitTarget: habitTargetFromFields({ habitMode: mode, habitQuantity, habitUnit }),
    ...(recent && { habitRecent: recent }),
  };
}

type LegacyRecurrence = Extract<ReturnType<typeof resolveHabitSchedule>, { source: "legacy" }>["legacy"];

function legacyFields(legacy: LegacyRecurrence): HabitFields {
  const { kind } = legacy;
  return {
    habitScheduleSource: kind === "unscheduled" || kind === "invalid" ? kind : "legacy",
    habitScheduleLegacyKind: kind,
    ...("reason" in legacy && { habitScheduleLegacyReason: legacy.reason }),
    ...("mapping" in legacy && { habitScheduleLegacyMapping: legacy.mapping }),
  };
}

function habitLifecycleOf(status: unknown): HabitLifecycle {
  return status === "paused" || status === "archived" ? status : "active";
}

/** Null for habits from before schedules, which mostly name no zone: their days begin wherever the person is. */
function timezoneOf({ timezone, habitSchedule }: NoteFrontmatter): string | null {
  const scheduled = isPlainObject(habitSchedule) ? habitSchedule["timezone"] : undefined;
  return [timezone, scheduled].find(isValidTimeZone)?.trim() ?? null;
}

/** The check-ins of the weeks that a habit's calendar shows. */
export function buildHabitRecent(
  habitId: string,
  schedule: HabitSchedule | null,
  timezone: string,
  body: string | undefined,
): HabitRecent | null {
  const today = dateInTimeZone(Date.now(), timezone);
  if (body === undefined || today === null) return null;
  const { from, to } = recentDays(schedule, today);
  // Only these weeks are read. A log of ten years has hundreds of others.
  const items = readHabitLogItems(body, habitId);
  const within = items.filter(({ date }) => date === null || (date >= from && date <= to));
  const recent = latestOfEachDay(within.flatMap(({ record }) => record ?? []));
  const kept = recent.slice(0, RECENT_RECORD_LIMIT);
  const earlierDays = schedule ? streakBefore(from, schedule, items) : 0;
  return {
    ...head(from, to, kept),
    ...(earlierDays > 0 && { earlierStreak: { before: from, days: earlierDays } }),
    omittedBefore: items.some((item) => item.date !== null && item.date < from && item.record !== null),
    omittedAfter: items.some((item) => item.date !== null && item.date > to && item.record !== null),
    truncated: recent.length > kept.length,
    malformedRecordsOmitted: within.some(({ record }) => record === null),
  };
}

/** Only as much of the log is read as the streak is long. */
function streakBefore(first: DateKey, schedule: HabitSchedule, items: readonly HabitLogItem[]): number {
  const byDate = new Map<DateKey, HabitLogItem[]>();
  for (const item of items) {
    if (item.date !== null && item.date < first) byDate.set(item.date, [...(byDate.get(item.date) ?? []), item]);
  }
  if (schedule.kind === "timesPerWeek") return weeksBefore(first, schedule, byDate);
  let days = 0;
  for (let date = addDaysToDateKey(first, -1), left = byDate.size; left > 0; date = addDaysToDateKey(date, -1)) {
    const written = byDate.get(date) ?? [];
    left -= written.length > 0 ? 1 : 0;
    if (written.length === 1 && isPlainlyDone(written[0]!)) {
      days += 1;
      continue;
    }
    const state = habitDayStatus(schedule, date, { today: first, occurrences: occurrencesOf(written) });
    if (state === "completed") days += 1;
    else if (state !== "notDue" && state !== "paused") break;
  }
  return days;
}

/** The weeks in a row that reached their count, up to the one before a week's first day. */
function weeksBefore(
  first: DateKey,
  schedule: Extract<HabitSchedule, { kind: "timesPerWeek" }>,
  byDate: ReadonlyMap<DateKey, readonly HabitLogItem[]>,
): number {
  let weeks = 0;
  let left = byDate.size;
  for (let to = addDaysToDateKey(first, -1); left > 0; to = addDaysToDateKey(to, -7)) {
    const from = addDaysToDateKey(to, -6);
    const written = dateKeysInRange(from, to).flatMap((date) => {
      const items = byDate.get(date);
      return items ? [items] : [];
    });
    left -= written.length;
    let plain = 0;
    for (const items of written) {
      if (plain < schedule.count && items.length === 1 && isPlainlyDone(items[0]!)) plain += 1;
    }
    if (from >= schedule.start && plain >= schedule.count) {
      weeks += 1;
      continue;
    }
    const progress = habitPeriodProgress(schedule, to, { today: first, occurrences: occurrencesOf(written.flat()) });
    if (progress?.isComplete) weeks += 1;
    else if (progress?.required !== 0) break;
  }
  return weeks;
}

function occurrencesOf(items: readonly HabitLogItem[]): HabitOccurrencesByDate {
  const records = latestOfEachDay(items.flatMap(({ record }) => record ?? []));
  return new Map(records.map((record) => [record.date, record]));
}

/** Ten years of check-ins nearly all read like this, and to take each of them apart takes a tenth of a second. */
function isPlainlyDone({ raw }: HabitLogItem): boolean {
  return raw.includes("\n    status: completed\n") && raw.includes("\n    target:\n      mode: doneOnly");
}

/** From the period in which the calendar's first week begins to the end of this week. */
function recentDays(schedule: HabitSchedule | null, today: DateKey): { from: DateKey; to: DateKey } {
  const week = weekOfDateKey(today, "monday");
  const first = addDaysToDateKey(week.from, -7 * (HABIT_GRID_WEEKS.usual - 1));
  return { from: (schedule && habitPeriod(schedule, first)?.from) || first, to: week.to };
}

function head(
  from: DateKey,
  to: DateKey,
  records: readonly HabitOccurrence[],
): Pick<HabitRecent, "version" | "from" | "to" | "recordLimit" | "sourceVersion" | "records" | "legacyRecords"> {
  return {
    version: RECENT_VERSION,
    from,
    to,
    recordLimit: RECENT_RECORD_LIMIT,
    sourceVersion: habitOccurrenceVersion,
    records,
    legacyRecords: records.filter((record) => record.legacyVersion === 1).length,
  };
}

/** A stored summary, without what is unsound in it. Null when it doesn't say which days it covers. */
export function restoreHabitRecent(stored: unknown): HabitRecent | null {
  if (!isPlainObject(stored)) return null;
  const [from, to] = [validHabitDate(stored["from"]), validHabitDate(stored["to"])];
  if (from === null || to === null || from > to) return null;
  const listed = Array.isArray(stored["records"]) ? stored["records"] : [];
  const { before, days } = asPlainObject(stored["earlierStreak"]);
  const kept = normalizeHabitLogRecords(listed)
    .filter(({ date }) => date >= from && date <= to)
    .slice(0, RECENT_RECORD_LIMIT);
  return {
    ...head(from, to, kept),
    ...(before === from && Number.isSafeInteger(days) && { earlierStreak: { before: from, days: days as number } }),
    omittedBefore: stored["omittedBefore"] === true,
    omittedAfter: stored["omittedAfter"] === true,
    truncated: stored["truncated"] === true || listed.length > kept.length,
    malformedRecordsOmitted: stored["malformedRecordsOmitted"] === true,
  };
}

/** Where lists of fields have a habit's: those whose changes listeners hear of, that formulas name, that merged notes keep. */
type HabitFieldUse = "changes" | "formulas" | "merging";

const HABIT_FIELDS: Readonly<Record<keyof HabitFields, readonly HabitFieldUse[]>> = {
  habitSchedule: ["changes", "merging"],
  habitScheduleSource: ["changes"],
  habitScheduleLegacyKind: [],
  habitScheduleLegacyReason: [],
  habitScheduleLegacyMapping: [],
  habitTimezone: ["changes", "formulas", "merging"],
  habitPausedUntil: ["changes", "formulas", "merging"],
  habitLifecycle: ["changes", "formulas", "merging"],
  habitTarget: ["changes"],
  habitRecent: ["changes"],
};

export function habitFieldsFor(use: HabitFieldUse): readonly (keyof HabitFields)[] {
  return (Object.keys(HABIT_FIELDS) as (keyof HabitFields)[]).filter((field) => HABIT_FIELDS[field].includes(use));
}

/** What a row or a note that is read whole says of its habit. Written out: lists make thousands of these. */
export function habitFieldsOf(record: HabitFields): AllHabitFields {
  return {
    habitSchedule: record.habitSchedule ?? null,
    habitScheduleSource: record.habitScheduleSource ?? null,
    habitScheduleLegacyKind: record.habitScheduleLegacyKind ?? null,
    habitScheduleLegacyReason: record.habitScheduleLegacyReason ?? null,
    habitScheduleLegacyMapping: record.habitScheduleLegacyMapping ?? null,
    habitTimezone: record.habitTimezone ?? null,
    habitPausedUntil: record.habitPausedUntil ?? null,
    habitLifecycle: record.habitLifecycle ?? null,
    habitTarget: record.habitTarget ?? null,
    habitRecent: record.habitRecent ?? null,
  };
}

/** The habit fields of a stored record by the rules of now; undefined for those that it must not have. */
export function migrateHabitFields(stored: NoteMeta): {
  readonly [Key in keyof HabitFields]: HabitFields[Key] | undefined;
} {
  if (stored.type !== "habit") return NO_HABIT_FIELDS;
  const { id, type, status, due, habitMode, habitQuantity, habitUnit, custom } = stored;
  const { habitSchedule, habitScheduleSource } = stored;
  const header = {
    id,
    type,
    status,
    due,
    habitMode,
    habitQuantity,
    habitUnit,
    // One that was worked out from an old rule holds the zone in which the computer was then.
    habitSchedule:
      ownValue(custom, "habitSchedule") ?? (habitScheduleSource === "canonical" ? habitSchedule : undefined),
    repeat: ownValue(custom, "repeat"),
    timezone: ownValue(custom, "timezone"),
  };
  const recent = restoreHabitRecent(stored.habitRecent);
  return {
    ...NO_HABIT_FIELDS,
    ...deriveHabitFields(header as NoteFrontmatter),
    ...(recent && { habitRecent: recent }),
  };
}

const NO_HABIT_FIELDS = Object.fromEntries(Object.keys(HABIT_FIELDS).map((field) => [field, undefined]));
