import { Slot } from "../../../shared/slot";
import { BUILTIN_PROPERTY_FIELDS } from "../types/builtins";
import { builtinPropertyCapabilities } from "./capabilities";
import type { BuiltinPropertyCapabilities, BuiltinPropertyConfig, PropertyDefinitions, Theme } from "./definition";
import { PropertyDefinitionStore } from "./definition-store";
import type { PropertyCalculations, PropertyFieldContext } from "./field-context";
import { ownValue } from "./plain-data";
import { type ReadReference, titleOfMissing, writtenReferences } from "./references";
import type { DerivedValueSource, RelationEngine } from "./relation-engine";

/** What properties need of the rest of the application. */
export interface PropertyServices {
  readonly store: PropertyDefinitionStore;
  currentTheme(): Theme;
  readonly calculations?: PropertyCalculations;
  readonly relations?: RelationEngine;
  readonly derivedValues?: DerivedValueSource;
  readonly readReference?: ReadReference;
  /** What a reference property holds for a file, named by its key or its title. */
  referenceTo?(name: string): string | null;
  /** The meal planner's slots, in the person's order. */
  mealPlanningSlots?(): readonly string[];
  mealSlotLabel?(slot: string): string;
}

const installed = new Slot<PropertyServices>();

/** Makes these the services of the open vault. The answer takes them back. */
export function installPropertyServices(services: PropertyServices): () => void {
  return installed.put(services);
}

/** The property definitions of the open vault, which everything uses that isn't handed a store. */
export function getPropertyDefinitionStore(): PropertyDefinitionStore {
  return (installed.current ?? NO_VAULT).store;
}

/** The custom definitions of the open vault as last loaded. */
export function currentPropertyDefinitions(): PropertyDefinitions {
  return getPropertyDefinitionStore().getPropertyDefinitionsSnapshot();
}

export function getRelationEngine(): RelationEngine | null {
  return installed.current?.relations ?? null;
}

export function getDerivedValueSource(): DerivedValueSource | null {
  return installed.current?.derivedValues ?? null;
}

/** The files that the value of a reference property names, in the open vault. Whatever shows or compares it reads it so. */
export const readReference: ReadReference = (value, sourceKey) => {
  const read = installed.current?.readReference ?? readWithoutVault;
  return read(value, sourceKey);
};

const readWithoutVault: ReadReference = (value) =>
  writtenReferences(value).map((written) => ({ written, key: null, title: titleOfMissing(written) }));

/** What a reference property holds for a file that is named by its key or its title, or null where there is none. */
export function referenceTo(name: string): string | null {
  return installed.current?.referenceTo?.(name) ?? null;
}

/** The slots a meal can be planned for, with their names. */
export function getMealSlots(): readonly { readonly slot: string; readonly label: string }[] {
  const slots = installed.current?.mealPlanningSlots?.() ?? [];
  return slots.map((slot) => ({ slot, label: installed.current?.mealSlotLabel?.(slot) ?? slot }));
}

/** What rows of properties are built from, as of now. */
export function propertyFieldContext(
  { store, currentTheme, calculations } = installed.current ?? NO_VAULT,
): PropertyFieldContext {
  return {
    definitions: store.getPropertyDefinitionsSnapshot(),
    getBuiltinPropertyConfig: (key) => store.getBuiltinPropertyConfig(key),
    theme: currentTheme(),
    calculations,
    addListOption: (key, text) => store.addListOptionFromEditor(key, text),
  };
}

/** A built-in property as settings and cards show it: its row, what may be set, and what the vault has set. */
export type BuiltinPropertyDefinition = BuiltinPropertyCapabilities &
  BuiltinPropertyConfig & { readonly key: string; readonly label: string; readonly type: string };

export function builtinPropertyDefinition(
  key: string,
  store: Pick<PropertyDefinitionStore, "getBuiltinPropertyConfig"> = getPropertyDefinitionStore(),
): BuiltinPropertyDefinition | null {
  const field = ownValue(BUILTIN_PROPERTY_FIELDS, key);
  if (!field) return null;
  const { label, type } = field;
  // The stored colours by value take the place of the mark that colours are possible.
  return {
    key,
    label,
    type,
    ...builtinPropertyCapabilities(key),
    ...store.getBuiltinPropertyConfig(key),
  } as BuiltinPropertyDefinition;
}

const noVault = () => Promise.reject(new Error("No vault is open."));
const NO_VAULT: PropertyServices = {
  store: new PropertyDefinitionStore({
    getPropertyDefs: async () => ({}),
    changePropertyDefs: noVault,
    registerPropertyDefs: noVault,
  }),
  currentTheme: () => "dark",
};
