import { dateOfDayKey, dayNumberOf } from "../../shared/day-keys";
import { formatDatePattern } from "../../ui/records/search/date-display";

/** "Thu 5 Mar 2026". */
export function dayLabel(key: string): string {
  const day = dateOfDayKey(key);
  return day === null ? key : formatDatePattern(day, "ddd D MMM YYYY");
}

/** The days without an entry between two that have one. */
export function daysBetween(newer: string, older: string): number {
  const [last, first] = [dayNumberOf(newer), dayNumberOf(older)];
  return last === null || first === null ? 0 : Math.max(0, last - first - 1);
}
