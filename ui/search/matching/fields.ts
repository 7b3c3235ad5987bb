import { lowerCaseName, ownValue, valueNamed } from "../../note/properties/plain-data";
import { BUILTIN_META_KEYS } from "../../note/types/builtins";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import type { CustomProperties, NoteMeta } from "../../vault/index/records";
import { isEmptyValue } from "../formulas/values";

/** What relations read of a note or a row: its own fields, and its properties. */
export type FieldSource = Partial<Pick<NoteMeta, "type" | "title">> & {
  readonly id: string;
  readonly custom?: CustomProperties | null | undefined;
};

/** The value that a note has under a key of its header. What its own field can't hold stands among the properties. */
export function noteFieldValue(note: FieldSource, key: string): unknown {
  if (key === "type") return declaredTypeOfMeta(note);
  const own = BUILTIN_META_KEYS.has(key) ? note[key as keyof FieldSource] : undefined;
  return isEmptyValue(own) ? (valueNamed(note.custom, key) ?? own) : own;
}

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
