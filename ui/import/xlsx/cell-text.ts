import { OfficePackageError } from "../ooxml/errors";
import type { NumberFormat } from "./number-formats";

/** A cell as its part holds it. Texts are null where the element is missing. */
export interface SheetCell {
  reference: string;
  /** Counts from 1. */
  column: number;
  type: string;
  style: string | null;
  value: string | null;
  formula: string | null;
  inline: string;
}

export interface CellContext {
  readonly date1904: boolean;
  readonly styles: readonly NumberFormat[];
  sharedString(index: number): string | undefined;
}

/** Signs that XML has no place for are written by their numbers, as in "one_x000D_" for a line that ends as on Windows. */
export function decodeSigns(text: string): string {
  if (!text.includes("_x")) return text;
  return text.replace(/_x([\da-f]{4})_/gi, (_, number: string) => String.fromCharCode(Number.parseInt(number, 16)));
}

const bad = (code = "unsupported-cell-value"): never => {
  throw new OfficePackageError(code);
};

/**
 * The text of a cell. Formulas are never worked out: what counts is the value that the spreadsheet program saved.
 * A strict reading refuses a cell that it can't represent exactly; a lenient one shows what there is.
 */
export function cellText(cell: SheetCell, context: CellContext, isStrict: boolean): string {
  const { formula, value, type } = cell;
  if (type === "inlineStr") return decodeSigns(cell.inline);
  if (value === null) return isStrict && formula !== null ? bad() : "";
  switch (type) {
    case "s":
      return (/^\d+$/.test(value) ? context.sharedString(Number(value)) : undefined) ?? bad();
    case "b":
      return value === "1" ? "true" : value === "0" ? "false" : bad();
    case "str":
      return decodeSigns(value);
    case "d":
      return isoDateText(value);
    case "e":
      return isStrict ? bad() : value;
    case "n":
      return numberText(value, cell.style, context, isStrict);
    default:
      return bad();
  }
}

const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/;

function numberText(value: string, style: string | null, { styles, date1904 }: CellContext, isStrict: boolean): string {
  const number = DECIMAL.test(value.trim()) ? Number(value) : Number.NaN;
  if (!Number.isFinite(number)) bad();
  const format = style === null ? undefined : styles[Number(style)];
  if (format?.date) return serialDateText(number, format.time, date1904);
  const seconds = Math.round(number * 86_400);
  // A format of hours and minutes alone shows the time of a moment without its day.
  if (format?.time && number >= 0) return clockText(seconds % 86_400);
  return format?.span && !isStrict && number >= 0 ? clockText(seconds) : String(number);
}

const DAY = 86_400_000;

function clockText(seconds: number): string {
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return parts.map((part) => String(part).padStart(2, "0")).join(":");
}

const LAST_INSTANT = 8.64e15;

/** The day that a number stands for, in one of the two ways in which workbooks count days. */
export function serialDateText(serial: number, hasTime: boolean, date1904: boolean): string {
  const day = Math.floor(serial);
  // One way knows a 29 February 1900, which never was, so that all days after it have moved.
  if (serial < 0 || (!date1904 && day === 60)) bad("invalid-date");
  const offset = !date1904 && day > 60 ? day - 1 : day;
  const origin = date1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 31);
  // A fraction of a day never is a whole number of seconds to the last digit.
  const clock = origin + offset * DAY + Math.round((serial - day) * 86_400) * 1000;
  if (Math.abs(clock) > LAST_INSTANT) bad("invalid-date");
  const text = clockTimeText(clock);
  return hasTime || serial - day > 2 ** -52 ? text : text.slice(0, text.indexOf("T"));
}

/** A cell has no zone: five o'clock is so wherever the table is read. Given as the time at which clocks show it in UTC. */
function clockTimeText(clock: number): string {
  return new Date(clock).toISOString().replace(/(?::00)?\.\d+Z$/, "");
}

const ISO_DATE = /^(\d{4}-\d{2}-\d{2})(?:T\d{2}:\d{2}:\d{2}(?:\.\d{1,3})?(Z|[+-]\d{2}:\d{2})?)?$/;

function isoDateText(value: string): string {
  const [, day = "", zone] = ISO_DATE.exec(value) ?? [];
  const midnight = Date.parse(`${day}T00:00:00Z`);
  if (Number.isNaN(midnight) || !new Date(midnight).toISOString().startsWith(day)) bad("invalid-date");
  if (value === day) return day;
  const time = Date.parse(zone ? value : `${value}Z`);
  if (Number.isNaN(time)) bad("invalid-date");
  return zone ? new Date(time).toISOString() : clockTimeText(time);
}
