import { lowerCaseName, ownValue } from "../../note/properties/plain-data";
import type { CustomProperties } from "../../vault/index/records";

/** A property of a note. People write the same key in different letter cases; the exact one stands first. */
export function customValue(custom: CustomProperties | undefined, key: string): unknown {
  if (!custom) return undefined;
  if (Object.hasOwn(custom, key)) return custom[key];
  const name = lowerCaseName(key);
  const isPlain = /^[\0-\x7f]*$/.test(name);
  // Faster than a map of all keys, which only this one question would use.
  for (const other in custom) {
    if ((!isPlain || other.length === key.length) && lowerCaseName(other) === name) return ownValue(custom, other);
  }
  return undefined;
}

/** A value as comparisons with a query's text see it. */
export function fieldText(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (Array.isArray(value)) return value.map(fieldText).join(",");
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
