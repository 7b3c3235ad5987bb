import { MONTHS } from "./scrubber-marks";

const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"] as const;

/** "Thu 5 Mar 2026". Worked out from the numbers alone, so that no time zone shifts the day. */
export function dayLabel(key: string): string {
  const day = dayNumber(key);
  if (day === null) return key;
  const date = new Date(day * DAY_MS);
  return `${WEEKDAYS[date.getUTCDay()]} ${date.getUTCDate()} ${MONTHS[date.getUTCMonth()]} ${date.getUTCFullYear()}`;
}

/** The days without an entry between two that have one. */
export function daysBetween(newer: string, older: string): number {
  const [last, first] = [dayNumber(newer), dayNumber(older)];
  return last === null || first === null ? 0 : Math.max(0, last - first - 1);
}

const DAY_MS = 86_400_000;

function dayNumber(key: string): number | null {
  const match = /^(\d{4})-(\d{2})-(\d{2})$/.exec(key);
  if (!match) return null;
  const time = Date.UTC(Number(match[1]), Number(match[2]) - 1, Number(match[3]));
  return Number.isNaN(time) ? null : time / DAY_MS;
}
