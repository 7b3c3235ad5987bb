import { BUILTIN_PROPERTY_FIELDS, isFreeName } from "../types/builtins";
import type { PropertyDefinition, PropertyDefinitions } from "./definition";
import { FIELD_KINDS, fieldKindOf } from "./field-kinds";
import { ownValue } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

/** Whether lists offer a property that notes hold. Recipes have a rating, and so may a book from another program. */
export function isListedProperty(key: string): boolean {
  const field = ownValue(BUILTIN_PROPERTY_FIELDS, key);
  return field ? field.hidden !== true && fieldKindOf(field).values !== null : isCustomPropertyKey(key);
}

/** What a record tells of a note's properties. */
export interface PropertyRecord {
  readonly custom?: Readonly<Record<string, unknown>> | null;
  /** Keys that stand only within other properties. */
  readonly innerKeys?: readonly string[];
}

/** The properties that lists can offer. What stands within another one is found by its name, but is none itself. */
export function propertiesIn({ custom, innerKeys }: PropertyRecord): readonly (readonly [string, unknown])[] {
  const all = Object.entries(custom ?? {});
  return innerKeys ? all.filter(([key]) => !innerKeys.includes(key)) : all;
}

/** What a property is: as the vault defines it, else as the application knows it. */
export function listedDefinition(defs: PropertyDefinitions, key: string): PropertyDefinition | undefined {
  const own = ownValue(defs, key);
  const field = own ? undefined : ownValue(BUILTIN_PROPERTY_FIELDS, key);
  if (!field) return own;
  const { label, type, referenceQuery } = field;
  const kind = FIELD_KINDS[type].values ?? "text";
  // In most notes others than the application have written it, such as the difficulty of a walk.
  if (kind !== "date" && isFreeName(key)) return undefined;
  return { label, type: kind, ...(referenceQuery && { query: referenceQuery }) };
}
