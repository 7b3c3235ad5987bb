import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { ownValue } from "../../note/properties/plain-data";
import { BUILTIN_META_KEYS, BUILTIN_PROPERTY_FIELDS, isBuiltinProperty } from "../../note/types/builtins";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import type { NoteMeta } from "../../vault/index/records";
import { evaluateCalculatedProperty } from "../formulas/calculated";
import type { FormulaOptions, FormulaResult } from "../formulas/formula";
import type { RelationField } from "./spec";

/** What relations read of a note or a row: its own fields, and its properties. */
export type FieldSource = Partial<Pick<NoteMeta, "type" | "title" | "custom">> & { readonly id: string };

export type FieldValueType = "number" | "date" | "checkbox" | "list" | "reference" | "text";

/** The value that a note has under a key of its header. */
export function noteFieldValue(note: FieldSource, key: string): unknown {
  if (key === "type") return declaredTypeOfMeta(note);
  const own = BUILTIN_META_KEYS.has(key) ? note[key as keyof FieldSource] : undefined;
  return own ?? ownValue(note.custom, key);
}

/** The id of the note that a reference property points to, or null. */
export function referenceIn(note: FieldSource, property: string): string | null {
  return asReference(ownValue(note.custom, property));
}

export function asReference(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

export function relationField(key: string, defs: PropertyDefinitions): RelationField {
  const builtin = isBuiltinProperty(key);
  return { key, builtin, def: builtin ? null : (ownValue(defs, key) ?? null) };
}

/** What kind of values a field holds, or null for a property that nobody defined. */
export function fieldValueType({ key, builtin, def }: RelationField): FieldValueType | null {
  if (builtin) return BUILTIN_KINDS[BUILTIN_PROPERTY_FIELDS[key]?.type ?? "text"] ?? "text";
  return def ? definedValueType(def) : null;
}

const BUILTIN_KINDS: Readonly<Record<string, FieldValueType>> = {
  number: "number",
  date: "date",
  datetime: "date",
  checkbox: "checkbox",
  reference: "reference",
  list: "list",
  tags: "list",
};

function definedValueType({ type, valueType = "number" }: PropertyDefinition): FieldValueType {
  const kind = type === "calculated" ? (valueType === "boolean" ? "checkbox" : valueType) : type;
  return kind === "number" || kind === "date" || kind === "checkbox" || kind === "list" || kind === "reference"
    ? kind
    : "text";
}

/** The calculated field of a related note. */
export function calculateField(
  note: FieldSource,
  { key, def }: RelationField,
  defs: PropertyDefinitions = {},
  options: FormulaOptions = {},
): FormulaResult {
  const getValue = (name: string) => noteFieldValue(note, name);
  return evaluateCalculatedProperty(key, def ?? {}, { defs, getValue }, options);
}
