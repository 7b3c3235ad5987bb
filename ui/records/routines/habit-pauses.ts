import { addDaysToDateKey, type DateKey } from "./date-keys";
import type { SchedulePause } from "./types";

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
