/*
 * Counts how many notes use each registered property and lists the properties that notes hold
 * without a definition. The definitions are loaded first, then the fields are read from the same
 * store, and one pass over the notes adds to a map of counts by key. Both halves of the result
 * come from the same list of notes.
 */
import { Slices } from "../../shared/slices";
import { detectUnregisteredProperties, type UnregisteredProperty } from "../../ui/note/properties/infer";
import { propertiesIn } from "../../ui/note/properties/listed-properties";
import { getPropertyDefinitionStore } from "../../ui/note/properties/services";
import { isBuiltinProperty } from "../../ui/note/types/builtins";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

/** A property that the vault knows, with the number of notes that use it. */
export interface UsedProperty {
  readonly key: string;
  readonly label: string;
  readonly type: string;
  readonly isBuiltin: boolean;
  /** A built-in property with a look that can be changed. */
  readonly canConfigure: boolean;
  readonly count: number;
}

export interface PropertyUsage {
  readonly registered: readonly UsedProperty[];
  readonly unregistered: readonly UnregisteredProperty[];
}

/** Counts in slices, as a vault can have any number of notes. */
export async function readPropertyUsage(data: Pick<VaultDataLayer, "listFiles">): Promise<PropertyUsage> {
  const store = getPropertyDefinitionStore();
  const definitions = await store.loadDefs();
  const fields = store.listPropertyFields();
  // Each field starts at zero, so a property that no note uses still appears in the result.
  const counts = new Map(fields.map(({ key }) => [key, 0]));
  const builtins = fields.filter(({ builtin }) => builtin).map(({ key }) => key);
  const add = (key: string) => {
    const count = counts.get(key);
    // A key without an entry isn't registered and is passed over here.
    if (count !== undefined) counts.set(key, count + 1);
  };
  const slices = new Slices();
  const notes = data.listFiles();
  for (const meta of notes) {
    const custom: Readonly<Record<string, unknown>> = meta.custom ?? {};
    for (const key of builtins) {
      const own = (meta as unknown as Readonly<Record<string, unknown>>)[key];
      // The note's own value goes before the custom one. Only null or undefined falls through, so
      // an own empty string hides a custom value and isn't counted.
      if (isGiven(own ?? custom[key])) add(key);
    }
    // Built-in keys are skipped, or the loop above and this one would both count the same note.
    for (const [key] of propertiesIn(meta)) if (!isBuiltinProperty(key)) add(key);
    if (slices.due()) await slices.rest();
  }
  return {
    registered: fields.map(({ key, label, type, builtin, configurable }) => ({
      key,
      label: label || key,
      type: type || "text",
      isBuiltin: builtin,
      canConfigure: configurable,
      count: counts.get(key) ?? 0,
    })),
    unregistered: await detectUnregisteredProperties(notes, definitions),
  };
}

function isGiven(value: unknown): boolean {
  // Zero and false count as given; an empty list doesn't.
  return value !== undefined && value !== null && value !== "" && !(Array.isArray(value) && value.length === 0);
}
