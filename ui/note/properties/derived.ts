import type { PropertyDefinition } from "./definition";

/** True for calculated, lookup and rollup properties, whose value is computed and never stored in a note. */
export function isDerivedPropertyDefinition(definition: PropertyDefinition | null | undefined): boolean {
  return definition?.type === "calculated" || isDerivedProperty(definition);
}

/** True for lookups and rollups, which read their value from related notes. */
export function isDerivedProperty(definition: PropertyDefinition | null | undefined): boolean {
  return definition?.type === "lookup" || definition?.type === "rollup";
}
