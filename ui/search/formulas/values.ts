import { calendarDayNumber, dayKeyOf, dayKeyOfValue, dayNumberOf } from "../../../shared/day-keys";
import { isPlainObject } from "../../../shared/json/values";
import { showNumber } from "../../note/properties/number-text";
import { numberOf } from "../dates/match";

// Formulas know numbers, texts, true and false, lists, and nothing. A calendar day is its text, "YYYY-MM-DD",
// as in the notes themselves, so a date that leaves a formula needs no translation.

/** Nothing, no text, no items, and the result of sums that had no numbers. */
export function isEmptyValue(value: unknown): boolean {
  return (
    value === null ||
    value === undefined ||
    value === "" ||
    (Array.isArray(value) && value.length === 0) ||
    (typeof value === "number" && Number.isNaN(value))
  );
}

/** The number of the day on which a value falls here, whatever follows the day in it, or null. */
export function dayOf(value: unknown): number | null {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : calendarDayNumber(value);
  // Most texts are no dates, and every comparison asks.
  if (typeof value !== "string" || value.charCodeAt(4) !== HYPHEN || value.charCodeAt(7) !== HYPHEN) return null;
  return dayNumberOf(value.length === 10 ? value : (dayKeyOfValue(value) ?? ""));
}
const HYPHEN = 45;

/** What arithmetic makes of a value: nothing counts as 0, and what is no number spoils the result. */
export function toNumber(value: unknown): number {
  if (typeof value === "boolean") return value ? 1 : 0;
  if (typeof value === "number") return value;
  return numberOf(value) ?? (isEmptyValue(value) ? 0 : Number.NaN);
}

export function isTruthy(value: unknown): boolean {
  // Foreign notes hold checkboxes as texts.
  return !isEmptyValue(value) && value !== false && value !== 0 && value !== "false";
}

/** A value as people read it. */
export function displayText(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "boolean") return value ? "true" : "false";
  if (isEmptyValue(value)) return "";
  if (typeof value === "number") return String(withoutTraces(value));
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? "" : dayKeyOf(calendarDayNumber(value));
  if (Array.isArray(value)) return value.map(displayText).join(", ");
  if (!isPlainObject(value)) return String(value);
  return Object.entries(value)
    .map(([name, member]) => `${name}: ${displayText(member)}`)
    .join(", ");
}

/** The same on screen, where numbers stand as the fields have them in which they are typed. */
export function shownText(value: unknown): string {
  const isNumber = typeof value === "number" && !Number.isNaN(value);
  return isNumber ? showNumber(withoutTraces(value)) : displayText(value);
}

/** Fifteen digits hide what binary fractions add: 0.1 + 0.2 reads as 0.3. A whole number of more digits has none. */
function withoutTraces(value: number): number {
  return Math.abs(value) < 1e15 ? Number(value.toPrecision(15)) : value;
}

/** The values of a list, or the one value, as texts. */
export function listOf(value: unknown): readonly string[] {
  return (Array.isArray(value) ? value : [value]).map(displayText).filter((text) => text !== "");
}

type ComparisonName = "==" | "!=" | "<" | "<=" | ">" | ">=";

/** Compares by day when both are dates, by size when both are numbers, else as they are. */
export function compareValues(op: string, left: unknown, right: unknown, strict: boolean): boolean {
  const result = tryCompare(op, left, right, strict);
  if (typeof result !== "boolean") throw result;
  return result;
}

/** The same with its error as an answer. To throw one for each note of a vault takes longer than all else. */
export function tryCompare(op: string, left: unknown, right: unknown, strict: boolean): boolean | Error {
  // The most common case, asked once per row.
  if (typeof left === "number" && typeof right === "number" && !Number.isNaN(left + right))
    return holds(op, left, right);
  if (strict && (isEmptyValue(left) || isEmptyValue(right))) return EMPTY;
  const leftDay = dayOf(left);
  const rightDay = dayOf(right);
  if (leftDay !== null && rightDay !== null) return holds(op, leftDay, rightDay);
  if (strict && (leftDay === null) !== (rightDay === null)) return INCOMPATIBLE;
  const leftNumber = numberOf(left);
  const rightNumber = numberOf(right);
  if (leftNumber !== null && rightNumber !== null) return holds(op, leftNumber, rightNumber);
  const kind = kindOf(left);
  const isSameKind = kind === kindOf(right);
  if (strict) {
    const isComparable = isSameKind && (kind === "string" || kind === "boolean");
    if (!isComparable || leftNumber !== null || rightNumber !== null) return INCOMPATIBLE;
  }
  // Values of different kinds differ, and neither comes first.
  if (!isSameKind) return op === "!=";
  if (kind === "string" || kind === "boolean") return holds(op, left as string, right as string);
  return holds(op, displayText(left), displayText(right));
}

/** Whether a value is a text that equals nothing but itself: no date, which is compared by its day, and no number. */
export function isPlainText(value: unknown): boolean {
  return typeof value === "string" && value !== "" && dayOf(value) === null && numberOf(value) === null;
}

// Made once: making an error takes long, too.
const EMPTY = new Error("Cannot compare empty values");
const INCOMPATIBLE = new Error("Cannot compare incompatible values");

function kindOf(value: unknown): string {
  if (value === undefined || value === null) return "empty";
  return Array.isArray(value) ? "list" : typeof value;
}

function holds<T extends number | string>(op: string, left: T, right: T): boolean {
  switch (op as ComparisonName) {
    case "==":
      return left === right;
    case "!=":
      return left !== right;
    case "<":
      return left < right;
    case "<=":
      return left <= right;
    case ">":
      return left > right;
    case ">=":
      return left >= right;
    default:
      throw new Error(`Unknown operator ${op}`);
  }
}
