import { dateOfDayKey, dayKeyOf, dayNumberOf, isBareDay } from "../../../shared/day-keys";
import { readNumber } from "../../../shared/json/values";
import { parseHeldNumber } from "../../note/properties/number-text";
import type { CustomProperties } from "../../vault/index/records";
import type { normalizeSearchDateContext } from "./context";
import { eventOverlapsDayRange } from "./event-overlap";
import type { ComparisonOperator, DateOperand, LocalInterval, SearchDateRange } from "./operand";
import { resolveDateInterval } from "./resolve";

type ContextInput = Parameters<typeof normalizeSearchDateContext>[0];

export interface DateRule {
  readonly op: ComparisonOperator | string;
  readonly operand?: DateOperand | null;
  readonly operand2?: DateOperand | null;
  /** Read when there is no operand. */
  readonly value?: string;
  readonly value2?: string;
  /** Resolved already. */
  readonly interval?: LocalInterval | null;
  readonly interval2?: LocalInterval | null;
}

/** Whether the value of a date field lies where the rule says. After a month begins when it is over. */
export function matchesDateOperand(value: unknown, rule: DateRule, context?: ContextInput): boolean {
  const moment = momentOf(value);
  if (moment === null) return false;
  const interval = rule.interval ?? resolveDateInterval(rule.operand ?? rule.value, context);
  if (!interval) return false;
  const start = interval.start.getTime();
  const end = interval.end.getTime();
  switch (rule.op) {
    case "..": {
      const last = rule.interval2 ?? resolveDateInterval(rule.operand2 ?? rule.value2, context);
      return last !== null && moment >= start && moment <= last.end.getTime();
    }
    case "=":
      return moment >= start && moment <= end;
    case "!=":
      return moment < start || moment > end;
    case ">":
      return moment > end;
    case "<":
      return moment < start;
    case ">=":
      return moment >= start;
    case "<=":
      return moment <= end;
    default:
      return false;
  }
}

/**
 * The moment of a stored date in milliseconds, or null. A day is its local midnight, also when words follow it;
 * other texts are no dates, though the platform would make something of many.
 */
export function momentOf(value: unknown): number | null {
  if (value instanceof Date) return finite(value.getTime());
  if (typeof value === "number") return finite(new Date(value).getTime());
  if (typeof value !== "string") return null;
  const text = value.trim();
  const midnight = dateOfDayKey(text.slice(0, 10));
  if (!midnight) return null;
  return isBareDay(text) ? midnight.getTime() : (finite(Date.parse(text)) ?? midnight.getTime());
}

function finite(time: number): number | null {
  return Number.isNaN(time) ? null : time;
}

export interface NumberRule {
  readonly op: ComparisonOperator | string;
  readonly operand?: number | null;
  readonly operand2?: number | null;
}

export function matchesNumberOperand(value: unknown, { op, operand, operand2 }: NumberRule): boolean {
  const number = numberOf(value);
  if (number === null || !isFiniteNumber(operand)) return false;
  switch (op) {
    case "=":
      return number === operand;
    case "!=":
      return number !== operand;
    case ">":
      return number > operand;
    case ">=":
      return number >= operand;
    case "<":
      return number < operand;
    case "<=":
      return number <= operand;
    case "..":
      return isFiniteNumber(operand2) && number >= operand && number <= operand2;
    default:
      return false;
  }
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** A value that is a number or reads as one, or null. Blank text is no number, and neither is a checkbox. */
export function numberOf(value: unknown): number | null {
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  if (typeof value !== "string" || value.trim() === "") return null;
  const number = readNumber(value);
  return Number.isFinite(number) ? number : null;
}

/** The number that a query names, where people also write "3,5". It means the same in every window. */
export function queriedNumber(value: unknown): number | null {
  return numberOf(value) ?? numberOf(typeof value === "string" ? parseHeldNumber(value) : null);
}

interface EventRow {
  readonly start?: unknown;
  readonly end?: unknown;
  readonly allDay?: unknown;
  readonly custom?: CustomProperties;
}

/** Whether an event touches the days. One that doesn't say is all-day when it starts on a day without a time. */
export function matchesSearchDateOverlap(
  { start, end, allDay, custom }: EventRow,
  range: Partial<SearchDateRange> | null | undefined,
): boolean {
  if (!range?.startDate || !range.endDateInclusive || !range.timeZone) return false;
  const isAllDay = typeof allDay === "boolean" ? allDay : typeof start === "string" && dayNumberOf(start) !== null;
  // Outside calendars give the day after the last one; people write the last one.
  const lastDay =
    isAllDay && custom?.["calendarManaged"] !== true && typeof end === "string" ? dayNumberOf(end.slice(0, 10)) : null;
  return eventOverlapsDayRange(
    { start, end: lastDay === null ? end : dayKeyOf(lastDay + 1), allDay: isAllDay },
    range.startDate,
    range.endDateInclusive,
    range.timeZone,
  );
}
