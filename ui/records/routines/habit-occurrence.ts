/*
 * Turns stored values of unknown shape into habit check-ins, or null where that fails. A value is
 * tried in the present form, with date and status, and then in the first one, with due and
 * completionId. Both readers share the steps that make the id and read the details. A missing date
 * or time rejects the whole check-in, while a note that breaks the rules is only left out. Edits
 * of the log use the same note reader, but throw on the problem it reports.
 */
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { MAX_HABIT_NOTE_LENGTH } from "./constants";
import type { DateKey } from "./date-keys";
import { normalizeHabitTarget, readHabitAmount, readHabitUnit } from "./habit-target";
import { isoTime, readTime } from "./read-values";
import { validHabitDate } from "./time-zones";
import type { HabitOccurrence } from "./types";

/** Reads a stored check-in, of this version or the first one. Null for anything else. */
export function readHabitOccurrence(stored: unknown, habitId: string): HabitOccurrence | null {
  const fields = asPlainObject(stored);
  return readCurrent(fields, habitId) ?? readFirstVersion(fields, habitId);
}

/** The sound check-ins of a stored list. */
export function normalizeHabitLogRecords(list: unknown): HabitOccurrence[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((stored) => {
    const record = readHabitOccurrence(stored, "");
    if (!record) return [];
    // The reader of the present form doesn't carry legacyVersion over, so a check-in marked with
    // it and stored with date and status would lose the mark without this.
    return stored.legacyVersion === 1 ? { ...record, legacyVersion: 1 as const } : record;
  });
}

function readCurrent(fields: Readonly<Record<string, unknown>>, habitId: string): HabitOccurrence | null {
  const date = validHabitDate(fields["date"]);
  const status = fields["status"];
  // One readable time is enough. When only completedAt can be read, it also becomes createdAt and
  // updatedAt, since timeOf falls back to it.
  const updated = readTime(fields["updatedAt"]) ?? readTime(fields["completedAt"]) ?? readTime(fields["skippedAt"]);
  if (date === null || (status !== "completed" && status !== "skipped") || updated === null) return null;
  const timeOf = (field: string) => isoTime(readTime(fields[field]) ?? updated);
  return {
    id: occurrenceId(habitId, date, fields["id"]),
    date,
    status,
    createdAt: timeOf("createdAt"),
    updatedAt: isoTime(updated),
    ...(status === "completed" ? { completedAt: timeOf("completedAt") } : { skippedAt: timeOf("skippedAt") }),
    ...readDetails(fields, fields["value"]),
  };
}

function readFirstVersion(fields: Readonly<Record<string, unknown>>, habitId: string): HabitOccurrence | null {
  const date = validHabitDate(fields["due"]);
  const completed = readTime(fields["completedAt"]);
  const completionId = fields["completionId"];
  if (typeof completionId !== "string" || completionId.trim() === "" || date === null || completed === null) {
    return null;
  }
  // Target is blanked below because a target would displace the unit in readDetails.
  const time = isoTime(completed);
  return {
    id: occurrenceId(habitId, date, null),
    date,
    status: "completed",
    createdAt: time,
    updatedAt: time,
    completedAt: time,
    ...readDetails({ ...fields, target: null }, fields["quantity"]),
    legacyVersion: 1,
  };
}

/** A copied habit has the check-ins of the first one in its text, but they are its own. */
function occurrenceId(habitId: string, date: DateKey, stored: unknown): string {
  // For habit "h2" and 2024-03-05 the id is "h2:2024-03-05", even when "h1:2024-03-05" is stored.
  // The stored id survives only when no habit id is given.
  return habitId === "" && typeof stored === "string" && stored !== "" ? stored : `${habitId}:${date}`;
}

function readDetails(
  fields: Readonly<Record<string, unknown>>,
  amount: unknown,
): Pick<HabitOccurrence, "value" | "note" | "target" | "unit"> {
  const value = readHabitAmount(amount);
  const note = readHabitNote(fields["note"]);
  const target = isPlainObject(fields["target"]) ? normalizeHabitTarget(fields["target"]).target : null;
  // A check-in has a target or a unit of its own, not both; buildRecord keeps the same rule.
  const unit = target ? null : readHabitUnit(fields["unit"]);
  return {
    ...(value === null ? {} : { value }),
    ...(typeof note === "string" ? { note } : {}),
    ...(target ? { target } : {}),
    ...(unit ? { unit } : {}),
  };
}

/** The text of a note, null for none, or what is wrong with it. */
export function readHabitNote(value: unknown): string | null | { readonly problem: string } {
  if (value === undefined || value === null) return null;
  if (typeof value !== "string") return { problem: "note must be a string" };
  // Line breaks are unified and the ends trimmed before the length is checked, so neither a
  // carriage return nor outer space uses up the limit.
  const note = value.replace(/\r\n?/g, "\n").trim();
  if (note.length > MAX_HABIT_NOTE_LENGTH) {
    return { problem: `note must be ${MAX_HABIT_NOTE_LENGTH} characters or fewer` };
  }
  return note === "" ? null : note;
}
