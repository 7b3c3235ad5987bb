/*
 * Turns a written date into a base with an optional offset, and such an operand back into text.
 * The offset is cut from the end first, and what is left must be a base as a whole, so stray text
 * makes the date unreadable. Nothing here needs the current day; days are worked out from the
 * operand later.
 */
import { dayNumberOf } from "../../../shared/day-keys";
import { type DateOffset, type DateOperand, type DateUnit, RELATIVE_DATES, type RelativeDate } from "./operand";

/**
 * The unit at the end is required, so the "-31" of "2024-05-31" is not taken for an offset.
 */
const OFFSET = /([+-])(\d+)([dwmy])$/i;

/** Reads a date as people write it in queries, or gives null. */
export function parseDateOperand(text: unknown): DateOperand | null {
  if (typeof text !== "string" || text === "") return null;
  const match = OFFSET.exec(text);
  // "today+1w+1d" loses just "+1d" here, and "today+1w" is no base, so a second offset gives null.
  const base = readBase(match ? text.slice(0, match.index) : text);
  if (!base) return null;
  if (!match) return { base, offset: null };
  const [, sign, digits, unit] = match as unknown as [string, DateOffset["sign"], string, string];
  const amount = Number(digits);
  // Digits too large for an exact number are refused. A safe but huge amount passes here and fails
  // when its days fall outside the calendar.
  return Number.isSafeInteger(amount) ? { base, offset: { sign, amount, unit: unit.toLowerCase() as DateUnit } } : null;
}

function readBase(text: string): DateOperand["base"] | null {
  const name = text.toLowerCase();
  if (isRelativeDate(name)) return { kind: "relative", value: name };
  if (dayNumberOf(text) !== null) return { kind: "iso", value: text, precision: "day" };
  if (/^\d{4}-(?:0[1-9]|1[0-2])$/.test(text)) return { kind: "iso", value: text, precision: "month" };
  if (/^\d{4}$/.test(text)) return { kind: "iso", value: text, precision: "year" };
  return null;
}

function isRelativeDate(name: string): name is RelativeDate {
  return (RELATIVE_DATES as readonly string[]).includes(name);
}

export type DateOperandCheck =
  | { readonly ok: true; readonly operand: DateOperand; readonly error: null }
  | { readonly ok: false; readonly operand: null; readonly error: string };

/** Reads a date, or says what one looks like. */
export function validateDateOperand(text: unknown): DateOperandCheck {
  const operand = parseDateOperand(text);
  if (operand) return { ok: true, operand, error: null };
  const written = typeof text === "string" && text !== "" ? ` "${text}"` : "";
  return {
    ok: false,
    operand: null,
    error: `There is no date${written}. Write one like 2026-05-31, today or today+2w.`,
  };
}

/** The one text of a date, which reads back as the same date. Empty for a malformed one. */
export function formatDateOperand(operand: DateOperand | null | undefined): string {
  const base = operand?.base?.value;
  if (!operand || typeof base !== "string" || base === "") return "";
  const { offset } = operand;
  // Lower case makes "Today" and "today" one text; ISO bases are digits and hyphens, which it
  // leaves alone.
  if (!offset) return base.toLowerCase();
  const { sign, amount, unit } = offset;
  // The types don't hold for an operand built elsewhere, so the parts are checked before they are
  // joined into text.
  const isSound =
    (sign === "+" || sign === "-") && Number.isSafeInteger(amount) && amount >= 0 && /^[dwmy]$/i.test(String(unit));
  return isSound ? `${base}${sign}${amount}${unit}`.toLowerCase() : "";
}

/** Whether the days it means depend on the current day. */
export function isRelativeOperand(operand: DateOperand | null | undefined): boolean {
  return operand?.base.kind === "relative";
}
