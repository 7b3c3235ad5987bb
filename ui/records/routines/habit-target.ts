import { asPlainObject } from "../../../shared/json/values";
import { MAX_HABIT_AMOUNT, MAX_HABIT_UNIT_LENGTH } from "./constants";
import type { DateKey } from "./date-keys";
import { readFiniteNumber } from "./read-values";
import type { HabitOccurrence, HabitOccurrencesByDate, HabitTarget, HabitTargetMode } from "./types";

const MODES: readonly HabitTargetMode[] = ["doneOnly", "atLeast", "exact", "atMost"];

/** An amount that a target asks for or a check-in reached, or null for anything else. */
export function readHabitAmount(value: unknown): number | null {
  const amount = readFiniteNumber(value);
  return amount !== null && amount >= 0 && amount <= MAX_HABIT_AMOUNT ? amount : null;
}

/** A short text on one line, or null for anything else. A missing unit is the empty text. */
export function readHabitUnit(value: unknown): string | null {
  if (value === undefined || value === null) return "";
  if (typeof value !== "string" || /[\n\r\u2028\u2029]/.test(value.trim())) return null;
  return value.trim().length <= MAX_HABIT_UNIT_LENGTH ? value.trim() : null;
}

/** Reads what a check-in must reach, or says what is wrong with it. */
export function normalizeHabitTarget(input: unknown): {
  readonly target: HabitTarget | null;
  readonly errors: readonly string[];
} {
  const stored = asPlainObject(input);
  const quantity = readHabitAmount(stored["quantity"]);
  const unit = readHabitUnit(stored["unit"]);
  const isUnset = stored["mode"] === undefined || stored["mode"] === null || stored["mode"] === "";
  const mode = isUnset
    ? quantity === null
      ? "doneOnly"
      : "atLeast"
    : MODES.find((candidate) => candidate === stored["mode"]);
  const errors: string[] = [];
  if (!mode) errors.push("mode must be doneOnly, atLeast, exact, or atMost");
  if (unit === null) errors.push("unit is invalid");
  if (!mode || unit === null) return { target: null, errors };
  if (mode === "doneOnly") return { target: { mode, quantity: null, unit }, errors };
  if (quantity !== null) return { target: { mode, quantity, unit }, errors };
  return { target: null, errors: [`quantity must be a finite number between 0 and ${MAX_HABIT_AMOUNT}`] };
}

/** The target of a habit, read from its note's header or its record in the index: at least once when it has none. */
export function habitTargetFromFields(habit: unknown): HabitTarget {
  const fields = asPlainObject(habit);
  const { mode, quantity, unit } = asPlainObject(fields["habitTarget"]);
  const { target } = normalizeHabitTarget({
    mode: mode ?? fields["habitMode"],
    quantity: quantity ?? fields["habitQuantity"],
    unit: unit ?? fields["habitUnit"],
  });
  return target ?? { mode: "atLeast", quantity: 1, unit: "" };
}

/** The same as a note's header holds it. What is undefined isn't there. */
export function habitTargetToFields({ mode, quantity, unit }: HabitTarget) {
  return { habitMode: mode, habitQuantity: quantity ?? undefined, habitUnit: unit || undefined };
}

/** Whether a check-in counts, and why. */
export interface HabitOccurrenceEvaluation {
  readonly status: "completed" | "skipped";
  readonly satisfied: boolean;
  readonly state: "completed" | "partial" | "skipped";
  readonly reason:
    | "skipped"
    | "legacyCompleted"
    | "missingTarget"
    | "doneOnly"
    | "missingValue"
    | "atLeast"
    | "exact"
    | "atMost";
}

type JudgedOccurrence = Pick<HabitOccurrence, "status" | "legacyVersion" | "target" | "value">;

export function evaluateHabitOccurrence(record: JudgedOccurrence): HabitOccurrenceEvaluation {
  const { status } = record;
  if (status === "skipped") return { status, satisfied: false, state: "skipped", reason: "skipped" };
  const judge = (satisfied: boolean, reason: HabitOccurrenceEvaluation["reason"]): HabitOccurrenceEvaluation => ({
    status,
    satisfied,
    state: satisfied ? "completed" : "partial",
    reason,
  });
  // The first version kept no targets, and whoever checked in then was done.
  if (record.legacyVersion === 1 && !record.target) return judge(true, "legacyCompleted");
  const { target } = record.target ? normalizeHabitTarget(record.target) : { target: null };
  if (!target) return judge(false, "missingTarget");
  if (target.mode === "doneOnly") return judge(true, "doneOnly");
  if (target.quantity === null) return judge(false, "missingTarget");
  const value = typeof record.value === "number" ? readHabitAmount(record.value) : null;
  if (value === null) return judge(false, "missingValue");
  if (target.mode === "atLeast") return judge(value >= target.quantity, "atLeast");
  if (target.mode === "exact") return judge(value === target.quantity, "exact");
  return judge(value <= target.quantity, "atMost");
}

/** What the check-ins of some days come to. Days without one add nothing. */
export function tallyHabitOccurrences(
  dates: readonly DateKey[],
  occurrences: HabitOccurrencesByDate,
): { readonly satisfiedDates: readonly DateKey[]; readonly skipped: number; readonly partial: number } {
  const satisfiedDates: DateKey[] = [];
  let [skipped, partial] = [0, 0];
  for (const date of dates) {
    const record = occurrences.get(date);
    const state = record && evaluateHabitOccurrence(record).state;
    if (state === "completed") satisfiedDates.push(date);
    else if (state === "skipped") skipped += 1;
    else if (state === "partial") partial += 1;
  }
  return { satisfiedDates, skipped, partial };
}
