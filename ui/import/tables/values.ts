import { keepsDigits } from "../../../shared/json/values";

/** A single value, by which rows and notes find each other. */
export type TabularScalar = string | number | boolean;

/** What a property can hold; null for an empty one. */
export type TabularValue =
  null | TabularScalar | readonly TabularValue[] | { readonly [name: string]: TabularValue | undefined };

export type IdentityType = "string" | "number" | "boolean";

export const MAX_IDENTITY_CODE_UNITS = 128;

const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/;

/** The number that a text is, in the one form that is read without guessing; null for any other. */
export function parseDecimal(text: string): number | null {
  const trimmed = text.trim();
  const value = DECIMAL.test(trimmed) && keepsDigits(trimmed) ? Number(trimmed) : Number.NaN;
  // Adding 0 turns -0 into 0.
  return Number.isFinite(value) ? value + 0 : null;
}

/** What identifies a row, from its cell. Null for a cell that can't identify one. */
export function parseIdentityScalar(text: string, type: IdentityType): TabularScalar | null {
  const trimmed = text.trim();
  if (trimmed === "" || trimmed.length > MAX_IDENTITY_CODE_UNITS) return null;
  switch (type) {
    case "string":
      return trimmed.normalize("NFC");
    case "number":
      return parseDecimal(trimmed);
    case "boolean": {
      const folded = trimmed.toLocaleLowerCase("en-US");
      return folded === "true" ? true : folded === "false" ? false : null;
    }
  }
}

/** The same rule for a value that has a type already. */
export function normalizeIdentityScalar(value: unknown, type: IdentityType): TabularScalar | null {
  if (typeof value !== type) return null;
  if (typeof value === "string") return parseIdentityScalar(value, "string");
  if (typeof value === "number") return Number.isFinite(value) ? value + 0 : null;
  return value as boolean;
}

/** Equal for what counts as one identity. The text 42 and the number 42 are two. */
export function scalarKey(value: TabularScalar): string {
  switch (typeof value) {
    case "string":
      return `s:${JSON.stringify(value.normalize("NFC"))}`;
    case "number":
      return `n:${value + 0}`;
    default:
      return value ? "b:1" : "b:0";
  }
}

/**
 * What other programs may have written for a value, itself first. Without quotation marks a text of digits is a number
 * in a note's header, which has no zeros in front.
 */
export function alikeScalars(value: TabularScalar): readonly TabularScalar[] {
  if (typeof value !== "string") return [value, String(value)];
  if (value === "true" || value === "false") return [value, value === "true"];
  const number = parseDecimal(value);
  const isNumber = number !== null && (String(number) === value || /^0\d+$/.test(value));
  // Numbers of more digits stand for several texts.
  return isNumber && Math.abs(number) <= Number.MAX_SAFE_INTEGER ? [value, number] : [value];
}

/** Equal for values that say the same, whatever the order of their members. */
export function tabularValueKey(value: TabularValue | undefined): string {
  if (value === undefined) return "absent";
  if (value === null) return "null";
  if (typeof value !== "object") return scalarKey(value);
  if (Array.isArray(value)) return `[${value.map(tabularValueKey).join()}]`;
  const members = Object.entries(value as Readonly<Record<string, TabularValue>>)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${tabularValueKey(member)}`);
  return `{${members.join()}}`;
}

export function sameTabularValue(a: TabularValue | undefined, b: TabularValue | undefined): boolean {
  return a === b || tabularValueKey(a) === tabularValueKey(b);
}
