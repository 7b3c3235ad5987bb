import { Slices } from "../../../shared/slices";
import { isBuiltinProperty } from "../types/builtins";
import { isEmptyValue } from "./conditional-formatting";
import type { PropertyDefinition, PropertyDefinitions } from "./definition";
import { propertyKindOf } from "./kinds";
import { type PropertyRecord, propertiesIn } from "./listed-properties";
import { recordFrom } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

const DATE_TEXT = /^\d{4}-\d{2}-\d{2}(?:[T ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/;

/** The types that values tell by themselves. */
export const INFERRED_TYPES = ["checkbox", "number", "date", "text"] as const;
export type InferredPropertyType = (typeof INFERRED_TYPES)[number];

/** The type that fits all the values. */
export function inferPropertyType(samples: readonly unknown[]): InferredPropertyType {
  const values = filledValues(samples);
  if (values.length === 0) return "text";
  if (values.every((value) => typeof value === "boolean")) return "checkbox";
  if (values.every((value) => (typeof value === "number" && Number.isFinite(value)) || isDecimal(value)))
    return "number";
  const areDates = values.every((value) => value instanceof Date && !Number.isNaN(value.getTime()));
  const areDateTexts = values.every((value) => typeof value === "string" && DATE_TEXT.test(value.trim()));
  return areDates || areDateTexts ? "date" : "text";
}

/** A number with zeros at its end, as in 52.50. Other digits that are spelt in their own way, such as 01234, are texts. */
function isDecimal(value: unknown): boolean {
  return typeof value === "string" && /^-?(?:0|[1-9]\d{0,8})\.\d{0,8}0$/.test(value);
}

/** A definition for a property of which only values are known. */
export function inferPropertyDefinition(
  label: string,
  samples: readonly unknown[],
  type: string = inferPropertyType(samples),
): PropertyDefinition {
  return { type, label, ...propertyKindOf({ type }).settingsFrom?.(filledValues(samples)) };
}

/** Definitions for the properties of a note's header that the vault doesn't know yet. */
export function inferPropertyDefinitions(
  frontmatter: Readonly<Record<string, unknown>>,
  known: PropertyDefinitions,
): PropertyDefinitions {
  return recordFrom(
    Object.entries(frontmatter)
      .filter(([key]) => !Object.hasOwn(known, key) && isCustomPropertyKey(key))
      .map(([key, value]) => [key, inferPropertyDefinition(key, [value])] as const),
  );
}

/** A property found in notes and defined nowhere. */
export interface UnregisteredProperty {
  readonly key: string;
  readonly values: readonly unknown[];
  /** How many files hold the key. */
  readonly count: number;
  readonly suggestedType: string;
}

/**
 * The properties that index records hold and no definition describes, in the order of their keys. Looks in slices, as a
 * vault can have any number of notes.
 */
export async function detectUnregisteredProperties(
  records: Iterable<PropertyRecord>,
  definitions: PropertyDefinitions,
): Promise<UnregisteredProperty[]> {
  const found = new Map<string, unknown[]>();
  const slices = new Slices();
  for (const record of records) {
    for (const [key, value] of propertiesIn(record)) {
      if (isBuiltinProperty(key) || Object.hasOwn(definitions, key) || !isCustomPropertyKey(key)) continue;
      const values = found.get(key);
      if (values) values.push(value);
      else found.set(key, [value]);
    }
    if (slices.due()) await slices.rest();
  }
  const unregistered: UnregisteredProperty[] = [];
  for (const [key, values] of found) {
    unregistered.push({ key, values, count: values.length, suggestedType: inferPropertyType(values) });
    if (slices.due()) await slices.rest();
  }
  return unregistered.sort((a, b) => a.key.localeCompare(b.key));
}

function filledValues(samples: readonly unknown[]): unknown[] {
  return samples.flat(Number.POSITIVE_INFINITY).filter((value) => !isEmptyValue(value));
}
