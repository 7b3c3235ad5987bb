/*
 * Checks the schedule stored in a note and builds a typed one from it, gathering messages instead
 * of stopping at the first bad field. It works in two stages: the fields common to all kinds come
 * first, and those of the kind are read only when the first stage found nothing wrong. Both stages
 * report into one shared list of errors, which decides at the end whether the schedule is handed
 * out. Past pauses are treated more leniently, and unreadable ones are dropped without a message.
 */
import { MAX_HABIT_INTERVAL_DAYS } from "./constants";
import { readStoredMap, readWeekday, readWeekdays, readWholeNumber } from "./read-values";
import { isValidTimeZone, validHabitDate } from "./time-zones";
import type { HabitSchedule, HabitScheduleKind } from "./types";

const KINDS: readonly HabitScheduleKind[] = ["daily", "weekdays", "interval", "timesPerWeek", "monthDays"];

export interface NormalizedHabitSchedule {
  /**
   * Null exactly when errors holds at least one message, so checking either member is enough.
   */
  readonly schedule: HabitSchedule | null;
  /** Each message names the field that it is about. */
  readonly errors: readonly string[];
}

/** Reads the `habitSchedule` of a note, or says what is wrong with it. */
export function normalizeHabitSchedule(input: unknown): NormalizedHabitSchedule {
  const stored = readStoredMap(input);
  if (!stored) return { schedule: null, errors: ["schedule must be an object"] };
  const errors: string[] = [];
  /** Reports a field that couldn't be read. */
  const need = <Value>(value: Value | null, message: string): Value => {
    // The null is passed on under the type of a sound value, so that reading can continue and find
    // further errors. What is built from it must not leave this function while errors has entries.
    if (value === null) errors.push(message);
    return value as Value;
  };

  const kind = KINDS.find((candidate) => candidate === stored["kind"]) ?? null;
  const zone = stored["timezone"];
  const pause = stored["pausedUntil"];
  need(readWholeNumber(stored["version"], 1, 1), "version must be 1");
  need(kind, "kind is invalid");
  const timezone = need(isValidTimeZone(zone) ? zone.trim() : null, "timezone must be a valid IANA timezone");
  // A missing pausedUntil and a null one both mean no pause; anything else that isn't a valid date
  // is an error.
  const pausedUntil = pause === undefined || pause === null ? null : validHabitDate(pause);
  if (pausedUntil === null && pause !== undefined && pause !== null) {
    errors.push("pausedUntil must be null or YYYY-MM-DD");
  }
  // Without a kind nobody can tell which other fields are needed. A note with a wrong version and
  // a wrong start therefore hears only of the version at first.
  if (!kind || errors.length > 0) return { schedule: null, errors };
  // An unreadable first day counts as not noted and doesn't make the schedule invalid, unlike a
  // bad pausedUntil. Both members are left out of the result when there is nothing to keep.
  const pausedFrom = validHabitDate(stored["pausedFrom"]);
  const earlierPauses = readPauses(stored["earlierPauses"]);
  const pauses = { pausedUntil, ...(pausedFrom && { pausedFrom }), ...(earlierPauses.length > 0 && { earlierPauses }) };

  const dateOf = (field: "start" | "anchorDate") =>
    need(validHabitDate(stored[field]), `${field} must be a date in the form YYYY-MM-DD`);
  const readKind = (): HabitSchedule => {
    switch (kind) {
      case "daily":
        return { version: 1, kind, timezone, start: dateOf("start"), ...pauses };
      case "weekdays": {
        const start = dateOf("start");
        const isList = Array.isArray(stored["weekdays"]) && stored["weekdays"].length > 0;
        // The reader gives null for either fault, so the message is chosen beforehand by looking
        // at the list itself.
        const problem = isList ? "weekdays contains an invalid weekday" : "weekdays must be a non-empty array";
        const weekdays = need(readWeekdays(stored["weekdays"]), problem);
        return { version: 1, kind, timezone, start, weekdays, ...pauses };
      }
      case "interval": {
        const anchorDate = dateOf("anchorDate");
        const problem = `everyDays must be an integer between 1 and ${MAX_HABIT_INTERVAL_DAYS}`;
        const everyDays = need(readWholeNumber(stored["everyDays"], 1, MAX_HABIT_INTERVAL_DAYS), problem);
        return { version: 1, kind, timezone, anchorDate, everyDays, ...pauses };
      }
      case "timesPerWeek": {
        const start = dateOf("start");
        const count = need(readWholeNumber(stored["count"], 1, 7), "count must be an integer between 1 and 7");
        const weekStart = need(readWeekday(stored["weekStart"]), "weekStart must be a weekday token");
        return { version: 1, kind, timezone, start, count, weekStart, ...pauses };
      }
      case "monthDays": {
        const start = dateOf("start");
        const isList = Array.isArray(stored["monthDays"]) && stored["monthDays"].length > 0;
        const problem = isList
          ? "monthDays must contain integers between 1 and 31"
          : "monthDays must be a non-empty array";
        const monthDays = need(readMonthDays(stored["monthDays"]), problem);
        return { version: 1, kind, timezone, start, monthDays, ...pauses };
      }
    }
  };
  // This has to run before errors is looked at again, because reading the fields of the kind may
  // add to it.
  const schedule = readKind();
  return { schedule: errors.length > 0 ? null : schedule, errors };
}

/** The pauses of a list that are written as one day, a stroke and another day. */
function readPauses(value: unknown): readonly string[] {
  const listed = Array.isArray(value) ? value.filter((pause) => typeof pause === "string") : [];
  return listed.filter((pause) => {
    const days = pause.split("/");
    // Keeps "2024-01-01/2024-01-05", the form that pausesAfter and restSince write, and drops a
    // single day or three parts. The order of the two days isn't checked.
    return days.length === 2 && days.every(validHabitDate);
  });
}

/** The days of a list, each once and in order, or null when it holds anything else or nothing. */
function readMonthDays(value: unknown): number[] | null {
  if (!Array.isArray(value) || value.length === 0) return null;
  const days = new Set(value.map((day) => readWholeNumber(day, 1, 31)));
  // One bad entry puts null in the set and rejects the whole list: [31, 1, 1] gives [1, 31], but
  // [1, 40] gives null. The comparison is numeric because the default sort would put 10 before 2.
  return days.has(null) ? null : ([...days] as number[]).sort((a, b) => a - b);
}

/** The schedule that a note holds, or null when it holds none that can be read. */
export function parseHabitSchedule(value: unknown): HabitSchedule | null {
  // Drops the messages; callers that must tell what is wrong use normalizeHabitSchedule.
  return normalizeHabitSchedule(value).schedule;
}
