import type { PropertyDefinition, RelationPropertyType } from "./definition";
import { propertyKindOf } from "./kinds";

type Definition = PropertyDefinition | null | undefined;

/** True for calculated, lookup and rollup properties, whose value is computed and never stored in a note. */
export function isDerivedPropertyDefinition(definition: Definition): boolean {
  return propertyKindOf(definition).source !== "notes";
}

/** True for lookups and rollups, which read their value from related notes. */
export function isDerivedProperty(definition: Definition): boolean {
  return propertyKindOf(definition).source === "relation";
}

/** Which way a lookup or rollup reads related notes; null for every other property. */
export function relationTypeOf(definition: Definition): RelationPropertyType | null {
  return isDerivedProperty(definition) ? (definition?.type as RelationPropertyType) : null;
}

/** True for properties whose value a formula gives. */
export function isFormulaProperty(definition: Definition): definition is PropertyDefinition {
  return propertyKindOf(definition).source === "formula";
}
