import { datedValue } from "../../../shared/day-keys";
import type { PropertyDefinitions, StoredPropertyType } from "../../note/properties/definition";
import { FIELD_KINDS } from "../../note/properties/field-kinds";
import { PROPERTY_KINDS, valueTypeOf } from "../../note/properties/kinds";
import { ownValue } from "../../note/properties/plain-data";
import { BUILTIN_PROPERTY_FIELDS, isBuiltinProperty } from "../../note/types/builtins";
import { evaluateCalculatedProperty } from "../formulas/calculated";
import type { FormulaOptions, FormulaResult } from "../formulas/formula";
import { type FieldSource, noteFieldValue } from "../matching/fields";
import type { RelationField } from "./spec";

export function relationField(key: string, defs: PropertyDefinitions): RelationField {
  const builtin = isBuiltinProperty(key);
  return { key, builtin, def: builtin ? null : (ownValue(defs, key) ?? null) };
}

/** What kind of values a field holds, or null for a property that nobody defined. */
export function fieldValueType({ key, builtin, def }: RelationField): StoredPropertyType | null {
  if (builtin) return FIELD_KINDS[BUILTIN_PROPERTY_FIELDS[key]?.type ?? "text"].values ?? "text";
  return def && valueTypeOf(def);
}

/** Whether the values of a field name notes, which people know by their titles. */
export function refersToNotes(field: RelationField): boolean {
  return PROPERTY_KINDS[fieldValueType(field) ?? "text"].refersTo === "note";
}

/** The calculated field of a related note. */
export function calculateField(
  note: FieldSource,
  { key, def }: RelationField,
  defs: PropertyDefinitions = {},
  options: FormulaOptions = {},
): FormulaResult {
  const getValue = (name: string) => datedValue(name, noteFieldValue(note, name), note);
  return evaluateCalculatedProperty(key, def ?? {}, { defs, getValue }, options);
}
