import type { PropertyDefinition, PropertyDefinitions } from "./definition";

/** A lookup or rollup made ready to evaluate. Only the relation engine looks further inside. */
export interface ResolvedRelation {
  readonly kind: "lookup" | "rollup";
  readonly path?: readonly string[];
  readonly via?: { readonly property: string };
}

export interface DerivedResult {
  readonly status: string;
  readonly value?: unknown;
  /** The notes that the value was read from. */
  readonly ids?: readonly string[];
}
export type DerivedResults = Readonly<Record<string, DerivedResult>> | ReadonlyMap<string, DerivedResult>;

/** What computes lookups and rollups. */
export interface RelationEngine {
  resolveDerivedSpec(
    definition: unknown,
    definitions: PropertyDefinitions,
    options: { readonly sourceTypesFor: (type: string) => readonly string[] },
  ): ResolvedRelation | null | undefined;
  derivedValueType(relation: ResolvedRelation): string;
  derivedDisplayText(result: DerivedResult | undefined): string;
  /** The relations that a formula uses, by a key of their own. */
  collectFormulaRelations(
    definition: PropertyDefinition,
    definitions: PropertyDefinitions,
  ): Iterable<readonly [string, unknown]>;
}

/** Where the values of lookups and rollups come from. */
export interface DerivedValueSource {
  /** Null while the data it needs isn't ready. */
  evaluateDerived?(
    noteId: string,
    relations: Readonly<Record<string, ResolvedRelation>>,
  ): DerivedResults | null | undefined;
}
