import { isCellError } from "../normalized-table";
import { parseDecimal, type TabularScalar } from "./values";

export type CellConversion = "text" | "number" | "boolean" | "date";
/** What an empty cell does to its property. */
export type BlankPolicy = "ignore" | "set-empty" | "clear";

export type ConvertedCell =
  | { readonly kind: "ignore" }
  | { readonly kind: "invalid" }
  /** Null takes the property away. */
  | { readonly kind: "value"; readonly value: TabularScalar | null };

const IGNORED: ConvertedCell = Object.freeze({ kind: "ignore" });
const INVALID: ConvertedCell = Object.freeze({ kind: "invalid" });

/** The value that a cell gives a property. A blank is no empty cell, and no dash stands for one. */
export function convertCell(text: unknown, conversion: CellConversion, blank: BlankPolicy): ConvertedCell {
  if (typeof text !== "string" || isCellError(text)) return INVALID;
  if (text === "") return blank === "ignore" ? IGNORED : { kind: "value", value: blank === "clear" ? null : "" };
  const value = conversion === "text" ? text : READERS[conversion](text);
  return value === null ? INVALID : { kind: "value", value };
}

const READERS = {
  number: parseDecimal,
  date: parseTabularDateText,
  boolean(text: string): boolean | null {
    const folded = text.trim().toLocaleLowerCase("en-US");
    return ["true", "yes", "y"].includes(folded) ? true : ["false", "no", "n"].includes(folded) ? false : null;
  },
};

/**
 * A day as YYYY-MM-DD, with a time on the clock or without, or a whole UTC time as programs write it. Every other form could
 * mean two days.
 */
export function parseTabularDateText(given: string): string | null {
  const text = given.trim();
  if (!/^\d{4}-\d{2}-\d{2}(?:T\d{2}:\d{2}(?::\d{2}(?:\.\d{3}Z)?)?)?$/.test(text)) return null;
  const time = Date.parse(text.length === 10 || text.endsWith("Z") ? text : `${text}Z`);
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text) ? text : null;
}
