import { dayKeyInZone, dayNumberOf } from "../../../shared/day-keys";

export interface EventSpan {
  readonly start?: unknown;
  readonly end?: unknown;
  readonly allDay?: boolean;
}

const HAS_ZONE = /(?:Z|[+-]\d{2}:?\d{2})$/i;

/**
 * Whether an event touches the days of a time zone. The end is the moment at which it is over: an event until
 * midnight doesn't touch the next day. Without an end after its start an event is one day or one moment.
 */
export function eventOverlapsDayRange(
  { start, end, allDay }: EventSpan,
  startDate: string,
  endDateInclusive: string,
  timeZone: string,
): boolean {
  if (typeof start !== "string") return false;
  if (allDay) {
    const first = start.slice(0, 10);
    if (dayNumberOf(first) === null) return false;
    const until = typeof end === "string" ? end.slice(0, 10) : "";
    const isLonger = dayNumberOf(until) !== null && until > first;
    return first <= endDateInclusive && (isLonger ? until > startDate : first >= startDate);
  }
  const first = dayOf(start, 0, timeZone);
  if (first === null || first > endDateInclusive) return false;
  const isLonger = typeof end === "string" && timeOf(end) > timeOf(start);
  const last = isLonger ? dayOf(end, -1, timeZone) : first;
  return last !== null && last >= startDate;
}

/** The day of a moment, some milliseconds later. A time without a zone is the time on the clock, in every zone. */
function dayOf(text: string, later: number, timeZone: string): string | null {
  const isZoned = text.length > 10 && HAS_ZONE.test(text.slice(10));
  const time = Date.parse(isZoned || text.length <= 10 ? text : `${text.replace(" ", "T")}Z`);
  if (Number.isNaN(time)) return null;
  const moment = new Date(time + later);
  return isZoned ? dayKeyInZone(moment, timeZone) : moment.toISOString().slice(0, 10);
}

function timeOf(text: string): number {
  return Date.parse(text.length <= 10 ? `${text}T00:00` : text);
}
