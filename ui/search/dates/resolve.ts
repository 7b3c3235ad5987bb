import { calendarDayNumber, dateOfDayKey, dayKeyInZone, dayKeyOf, dayNumberOf } from "../../../shared/day-keys";
import { weekdayOfNumber } from "../../records/routines/date-keys";
import type { SearchDateContext } from "../../records/search/date-groups";
import { normalizeSearchDateContext } from "./context";
import type { DateOperand, LocalInterval, SearchDateRange } from "./operand";
import { parseDateOperand } from "./parse-operand";

type ContextInput = Parameters<typeof normalizeSearchDateContext>[0];

/** First and last day, as day numbers. */
interface Days {
  readonly first: number;
  readonly last: number;
}

/** The days of an operand on this device's clock, or null when it names none. */
export function resolveDateInterval(
  operandOrText: DateOperand | string | null | undefined,
  context?: ContextInput,
): LocalInterval | null {
  const operand = asOperand(operandOrText);
  if (!operand) return null;
  const clock = normalizeSearchDateContext(context);
  const known = intervalsOf(clock).get(operand);
  if (known !== undefined) return known;
  const days = daysOf(operand, calendarDayNumber(clock.now), clock.weekStart, "from-first-day");
  const start = days && dateOfDayKey(dayKeyOf(days.first));
  const next = days && dateOfDayKey(dayKeyOf(days.last));
  next?.setDate(next.getDate() + 1);
  const interval = start && next ? { start, end: new Date(next.getTime() - 1) } : null;
  intervalsOf(clock).set(operand, interval);
  return interval;
}

// A search asks for the same few operands once per row.
const intervals = new WeakMap<SearchDateContext, WeakMap<DateOperand, LocalInterval | null>>();

function intervalsOf(context: SearchDateContext): WeakMap<DateOperand, LocalInterval | null> {
  let known = intervals.get(context);
  if (!known) {
    known = new WeakMap();
    intervals.set(context, known);
  }
  return known;
}

/** The days of an operand in the context's time zone, or null when it names none. */
export function resolveSearchDateRange(
  operandOrText: DateOperand | string | null | undefined,
  context?: ContextInput,
): SearchDateRange | null {
  const operand = asOperand(operandOrText);
  if (!operand) return null;
  const { now, weekStart, timeZone } = normalizeSearchDateContext(context);
  const today = dayNumberOf(dayKeyInZone(now, timeZone));
  const days = today === null ? null : daysOf(operand, today, weekStart, "calendar");
  return days && { startDate: dayKeyOf(days.first), endDateInclusive: dayKeyOf(days.last), timeZone };
}

/** The days from one operand through another, or of the one alone. Null when they run backwards. */
export function resolveSearchDateOverlapRange(
  operand: DateOperand | string | null | undefined,
  operand2?: DateOperand | string | null,
  context?: ContextInput,
): SearchDateRange | null {
  const first = resolveSearchDateRange(operand, context);
  const last = operand2 === null || operand2 === undefined ? first : resolveSearchDateRange(operand2, context);
  if (!first || !last || last.endDateInclusive < first.startDate) return null;
  return { ...first, endDateInclusive: last.endDateInclusive };
}

/**
 * The days that an `occurs:` asks for. After a day means from the next one on, and before it up to the one before;
 * with "=" in the operator the day itself counts.
 */
export function resolveOccursRange(
  { op, dateOperand, dateOperand2 }: OccursOperands,
  context?: ContextInput,
): SearchDateRange | null {
  if (op === "..") return dateOperand2 ? resolveSearchDateOverlapRange(dateOperand, dateOperand2, context) : null;
  const days = resolveSearchDateRange(dateOperand, context);
  if (!days) return null;
  const { startDate, endDateInclusive } = days;
  const next = (day: string, by: number) => dayKeyOf((dayNumberOf(day) ?? 0) + by);
  switch (op) {
    case ">":
      return { ...days, startDate: next(endDateInclusive, 1), endDateInclusive: dayKeyOf(LAST_DAY) };
    case ">=":
      return { ...days, endDateInclusive: dayKeyOf(LAST_DAY) };
    case "<":
      return { ...days, startDate: dayKeyOf(FIRST_DAY), endDateInclusive: next(startDate, -1) };
    case "<=":
      return { ...days, startDate: dayKeyOf(FIRST_DAY) };
    default:
      return days;
  }
}

interface OccursOperands {
  readonly op: string;
  readonly dateOperand?: DateOperand;
  readonly dateOperand2?: DateOperand;
}

function asOperand(operandOrText: DateOperand | string | null | undefined): DateOperand | null {
  return typeof operandOrText === "string" ? parseDateOperand(operandOrText) : (operandOrText ?? null);
}

/**
 * A year moved by months no longer begins in January: on the device's clock it lasts a year from its first day,
 * in a time zone it is the calendar year of that day.
 */
type MovedYear = "from-first-day" | "calendar";

function daysOf(
  { base, offset }: DateOperand,
  today: number,
  weekStart: SearchDateContext["weekStart"],
  movedYear: MovedYear,
): Days | null {
  const days = baseDays(base, today, weekStart);
  if (!days) return null;
  if (!offset || offset.amount === 0) return inCalendar(days);
  const amount = offset.sign === "-" ? -offset.amount : offset.amount;
  if (offset.unit === "d" || offset.unit === "w") {
    const by = offset.unit === "w" ? amount * 7 : amount;
    return inCalendar({ first: days.first + by, last: days.last + by });
  }
  const first = addMonths(days.first, offset.unit === "y" ? amount * 12 : amount);
  if (first === null) return null;
  const precision = base.kind === "iso" ? base.precision : base.value === "thismonth" ? "month" : "day";
  if (precision === "month") return monthOf(first);
  if (precision === "year") {
    if (movedYear === "calendar") return yearOf(dayKeyOf(first).slice(0, 4));
    const next = addMonths(first, 12);
    return next === null ? null : { first, last: next - 1 };
  }
  return inCalendar({ first, last: first + days.last - days.first });
}

function baseDays(base: DateOperand["base"], today: number, weekStart: SearchDateContext["weekStart"]): Days | null {
  if (base.kind === "iso") {
    if (base.precision === "year") return yearOf(base.value);
    const first = dayNumberOf(base.precision === "month" ? `${base.value}-01` : base.value);
    if (first === null) return null;
    return base.precision === "month" ? monthOf(first) : { first, last: first };
  }
  switch (base.value) {
    case "today":
      return { first: today, last: today };
    case "yesterday":
      return { first: today - 1, last: today - 1 };
    case "tomorrow":
      return { first: today + 1, last: today + 1 };
    case "last7d":
      return { first: today - 7, last: today };
    case "last30d":
      return { first: today - 30, last: today };
    case "thisweek": {
      const first = today - ((weekdayOfNumber(today) - (weekStart === "monday" ? 1 : 0) + 7) % 7);
      return { first, last: first + 6 };
    }
    case "thismonth":
      return monthOf(today);
    default:
      return null;
  }
}

function monthOf(day: number): Days | null {
  const first = dayNumberOf(`${dayKeyOf(day).slice(0, 7)}-01`);
  if (first === null) return null;
  const last = new Date(first * DAY_MS);
  last.setUTCMonth(last.getUTCMonth() + 1, 0);
  return { first, last: last.getTime() / DAY_MS };
}

function yearOf(year: string): Days | null {
  const first = dayNumberOf(`${year}-01-01`);
  const last = dayNumberOf(`${year}-12-31`);
  return first === null || last === null ? null : { first, last };
}

const DAY_MS = 86_400_000;
// Day texts have four digits for the year.
const FIRST_DAY = dayNumberOf("0000-01-01") ?? 0;
const LAST_DAY = dayNumberOf("9999-12-30") ?? 0;

function inCalendar(days: Days): Days | null {
  return days.first >= FIRST_DAY && days.last <= LAST_DAY ? days : null;
}

/** The same day of another month, or that month's last day when it is shorter. */
function addMonths(day: number, months: number): number | null {
  const from = new Date(day * DAY_MS);
  const moved = new Date(from);
  moved.setUTCDate(1);
  moved.setUTCMonth(moved.getUTCMonth() + months);
  const end = new Date(moved);
  end.setUTCMonth(end.getUTCMonth() + 1, 0);
  moved.setUTCDate(Math.min(from.getUTCDate(), end.getUTCDate()));
  const number = moved.getTime() / DAY_MS;
  return number >= FIRST_DAY && number <= LAST_DAY ? number : null;
}
