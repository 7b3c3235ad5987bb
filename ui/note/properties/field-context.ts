import type { BuiltinPropertyConfig, ListOption, PropertyDefinition, PropertyDefinitions, Theme } from "./definition";
import type { CalculatedResult } from "./field-spec";

/** Answers a lookup or rollup of one note; `pending` turns true while an answer isn't ready. */
export type DerivedValueResolver = ((relation: unknown) => unknown) & { readonly pending?: boolean };

/** The formula engine. */
export interface PropertyCalculations {
  evaluateCalculatedProperty(
    key: string,
    definition: PropertyDefinition,
    context: {
      readonly defs: PropertyDefinitions;
      readonly getValue: (key: string) => unknown;
      readonly related?: DerivedValueResolver;
    },
  ): CalculatedResult;
  createDerivedValueResolver(
    noteId: unknown,
    context: { readonly defs: PropertyDefinitions },
  ): DerivedValueResolver | undefined;
}

/** What the rows of properties are built from. */
export interface PropertyFieldContext {
  readonly definitions: PropertyDefinitions;
  getBuiltinPropertyConfig(key: string): BuiltinPropertyConfig | null;
  readonly theme: Theme;
  readonly calculations?: PropertyCalculations;
  addListOption?(key: string, text: string): Promise<ListOption>;
}
