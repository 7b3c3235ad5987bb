import { asPlainObject } from "../../../shared/json/values";
import type { FrontmatterValue } from "../../note/text/records";
import { noteTypeOf } from "../../note/types/type-names";
import { addDaysToDateKey, type DateKey } from "./date-keys";
import { readStoredMap } from "./read-values";
import type { HabitSchedule, SchedulePause } from "./types";

/**
 * What a schedule knows of its pauses once the present one ends on another day, or there is none any more. `isResting`
 * tells of a habit that has rested without an end until now.
 */
export function pausesAfter(
  before: SchedulePause,
  pausedUntil: DateKey | null,
  today: DateKey,
  isResting: boolean,
): { readonly pausedFrom: DateKey | undefined; readonly earlierPauses: readonly string[] } {
  const { pausedUntil: last, earlierPauses = [] } = before;
  const first = last === null ? undefined : before.pausedFrom;
  // A pause whose first day nobody noted covers all days before it. It goes on, so that none of them counts as missed.
  const goesOn = last === null ? isResting : last >= today || first === undefined;
  if (pausedUntil === last || (pausedUntil !== null && goesOn)) return { pausedFrom: first, earlierPauses };

  const yesterday = addDaysToDateKey(today, -1);
  const end = last !== null && last < yesterday ? last : yesterday;
  return {
    pausedFrom: pausedUntil !== null && pausedUntil >= today ? today : undefined,
    earlierPauses: first !== undefined && first <= end ? [...earlierPauses, `${first}/${end}`] : earlierPauses,
  };
}

/**
 * The pause that a habit has had until today which rested without an end. Nobody noted its first day, so that it covers all
 * since the last check-in.
 */
export function restSince(
  checkIns: Iterable<{ readonly date: DateKey | null }>,
  schedule: HabitSchedule,
  today: DateKey,
): readonly string[] {
  let first = schedule.kind === "interval" ? schedule.anchorDate : schedule.start;
  for (const { date } of checkIns) if (date !== null && date >= first) first = addDaysToDateKey(date, 1);
  return first < today ? [`${first}/${addDaysToDateKey(today, -1)}`] : [];
}

/** Whether a value that is written has a habit go on. That notes on which days it rested: `resumeHabit`. */
export function resumesHabit(note: unknown, property: string, value: unknown): boolean {
  return property === "status" && value === "active" && noteTypeOf(asPlainObject(note)) === "habit";
}

/**
 * An earlier schedule, as notes hold it, with the days on which the habit has rested, and in the zone in which its days are
 * counted now.
 */
export function withPausesOf(
  earlier: FrontmatterValue | undefined,
  present: FrontmatterValue | undefined,
): FrontmatterValue | undefined {
  const [before, now] = [readStoredMap(earlier), readStoredMap(present)];
  if (!before || !now) return present ?? earlier;
  const pausesIn = ({ earlierPauses }: Readonly<Record<string, unknown>>) =>
    Array.isArray(earlierPauses) ? earlierPauses : [];
  const earlierPauses = [...new Set([...pausesIn(before), ...pausesIn(now)])].sort();
  const { pausedUntil, pausedFrom, timezone } = now;
  const recorded = {
    timezone,
    pausedUntil,
    pausedFrom,
    earlierPauses: earlierPauses.length > 0 ? earlierPauses : undefined,
  };
  const schedule = Object.entries({ ...before, ...recorded }).filter(([, value]) => value !== undefined);
  return Object.fromEntries(schedule) as FrontmatterValue;
}

/** A schedule, as notes hold it, for a habit that has never rested. */
export function withoutPauses(schedule: FrontmatterValue | undefined): FrontmatterValue | undefined {
  const stored = readStoredMap(schedule);
  if (!stored) return schedule;
  const { pausedFrom: _, earlierPauses: __, ...kept } = stored;
  return { ...kept, pausedUntil: null } as FrontmatterValue;
}
