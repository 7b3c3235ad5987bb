import { BUILTIN_PROPERTY_FIELDS } from "../types/builtins";
import type { PropertyDefinition, PropertyDefinitions, PropertyType } from "./definition";
import type { PropertyFieldSpec } from "./field-spec";
import { ownValue } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

/** Values that no cell of a list can show. */
const STRUCTURED: ReadonlySet<PropertyFieldSpec["type"]> = new Set(["repeat", "habit-schedule", "icon"]);

const LISTED_TYPES: Partial<Readonly<Record<PropertyFieldSpec["type"], PropertyType>>> = {
  number: "number",
  date: "date",
  datetime: "date",
  checkbox: "checkbox",
  reference: "reference",
};

/** Whether lists offer a property that notes hold. Recipes have a rating, and so may a book from another program. */
export function isListedProperty(key: string): boolean {
  const field = ownValue(BUILTIN_PROPERTY_FIELDS, key);
  return field ? field.hidden !== true && !STRUCTURED.has(field.type) : isCustomPropertyKey(key);
}

/** What a property is: as the vault defines it, else as the application knows it. */
export function listedDefinition(defs: PropertyDefinitions, key: string): PropertyDefinition | undefined {
  const own = ownValue(defs, key);
  const field = own ? undefined : ownValue(BUILTIN_PROPERTY_FIELDS, key);
  if (!field) return own;
  const { label, type, referenceQuery } = field;
  return { label, type: LISTED_TYPES[type] ?? "text", ...(referenceQuery && { query: referenceQuery }) };
}
