import { calendarDayNumber, dateOfDayKey, dayKeyOf } from "../../../shared/day-keys";
import { isPlainObject } from "../../../shared/json/values";
import { MAX_HABIT_AMOUNT, MAX_HABIT_RANGE_DAYS } from "./constants";
import { type DateKey, daysBetween } from "./date-keys";
import { habitTargetFromFields, normalizeHabitTarget, readHabitAmount } from "./habit-target";
import { isoTime, readTime } from "./read-values";
import { habitDateKey } from "./time-zones";
import type { HabitTarget } from "./types";

// What callers hand to the commands that complete tasks and habits, checked before anything is read or written.

/** When something was done, now if nobody says, and the local day of that time: due dates are local days too. */
export function completionTimestamp(
  input?: unknown,
  now: number = Date.now(),
): { readonly timestamp: string; readonly date: DateKey } {
  const isMissing = input === undefined || input === null || input === "";
  // Who names a day means that day here, not its beginning in another part of the world.
  const day = typeof input === "string" ? dateOfDayKey(input) : null;
  const time = isMissing ? now : readTime(day ?? input);
  if (time === null) throw new TypeError("completedAt must be a valid timestamp");
  return { timestamp: isoTime(time), date: localDateKey(time) };
}

/** The local day of a time. */
export function localDateKey(time: number): DateKey {
  return dayKeyOf(calendarDayNumber(new Date(time)));
}

export function normalizeHabitOccurrenceRange(range: unknown): { readonly from: DateKey; readonly to: DateKey } {
  if (!isPlainObject(range)) throw new TypeError("range must be an object");
  const from = habitDateKey(range["from"], "from");
  const to = habitDateKey(range["to"], "to");
  if (from > to) throw new RangeError("from must be before or equal to to");
  if (daysBetween(from, to) > MAX_HABIT_RANGE_DAYS) {
    throw new RangeError("habit occurrence range must be five years or less");
  }
  return { from, to };
}

/** A check-in as it is to be written into a habit's log. */
export interface HabitOccurrenceEdit {
  readonly status: "completed" | "skipped";
  readonly occurredAt?: string;
  readonly target: HabitTarget;
  readonly value?: number;
  readonly note?: unknown;
}

/** Completes what a caller says of a check-in by what the habit's note says of the habit. */
export function normalizeHabitOccurrenceEdit(habit: unknown, input: unknown): HabitOccurrenceEdit {
  if (!isPlainObject(input)) throw new TypeError("input must be an object");
  const { status, targetOverride, note } = input;
  if (status !== "completed" && status !== "skipped") throw new TypeError("status must be completed or skipped");
  const isGiven = (value: unknown) => value !== undefined && value !== null;

  const override = isGiven(targetOverride) ? normalizeHabitTarget(targetOverride) : null;
  if (override && !override.target) throw new TypeError(`targetOverride is invalid: ${override.errors.join(", ")}`);
  const target = override?.target ?? habitTargetFromFields(habit);
  const occurredAt = isGiven(input["occurredAt"]) ? readTime(input["occurredAt"]) : undefined;
  if (occurredAt === null) throw new TypeError("occurredAt must be a valid time");
  // Checking in without saying how much means: as much as was planned.
  const isAmountGiven = status === "completed" && isGiven(input["value"]);
  const value = isAmountGiven ? readHabitAmount(input["value"]) : (target.quantity ?? undefined);
  if (value === null) throw new TypeError(`value must be a number between 0 and ${MAX_HABIT_AMOUNT}`);
  return {
    status,
    target,
    ...(occurredAt === undefined ? {} : { occurredAt: isoTime(occurredAt) }),
    ...(status === "skipped" || value === undefined ? {} : { value }),
    ...(note === undefined ? {} : { note }),
  };
}
