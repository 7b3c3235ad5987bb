/*
 * Supplies what is needed to make a note type from files: the parents to choose from, an inventory
 * of the custom properties in the given rows, and the writing itself. The inventory keeps sample
 * values, which come back in the request and serve to infer definitions for properties that aren't
 * registered. Creation has a fixed order: read the stored types, validate the draft, register new
 * properties, write the types against the revision that was read, and wait until the registry
 * knows the new one.
 */
import { validateNoteTypeDraft } from "../../editor/pane/note-type-draft";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { inferPropertyDefinition, inferPropertyType } from "../../note/properties/infer";
import { propertiesIn } from "../../note/properties/listed-properties";
import { valueNamed } from "../../note/properties/plain-data";
import { isCustomPropertyKey } from "../../note/properties/property-keys";
import type { NoteTypeDefinitions, NoteTypeRegistrySnapshot } from "../../note/types/note-type";
import type { NoteTypeRegistry } from "../../note/types/registry-contract";
import { typePropertyKeys } from "../../note/types/type-change-plan";
import type { ViewRow } from "../contract/columns";
import type { InventoryItem, NewTypeRequest } from "../contract/dialogs";
import type { SearchViewData } from "../contract/options";

/** Values by which the type of a property is guessed. */
const MAX_SAMPLES = 50;

/**
 * Compares by the rules of the default locale and without regard to case, so “book” and “Book”
 * tie.
 */
const byLabel = new Intl.Collator(undefined, { sensitivity: "base" });

export function parentTypeOptions(
  definitions: NoteTypeDefinitions,
): readonly { readonly value: string; readonly label: string }[] {
  const custom = Object.entries(definitions).map(([value, { label }]) => ({ value, label: label || value }));
  // “Note” is put in front after the others are sorted, so it stays first whatever the labels are.
  return [{ value: "note", label: "Note" }, ...custom.sort((a, b) => byLabel.compare(a.label, b.label))];
}

export function inventoryCustomProperties(
  rows: readonly Pick<ViewRow, "custom" | "innerKeys">[],
  { parent, snapshot }: { readonly parent: string; readonly snapshot: NoteTypeRegistrySnapshot },
): InventoryItem[] {
  const { definitions, propertyDefinitions } = snapshot;
  // A parent for which no keys are found provides nothing, and all properties then count as the
  // files' own.
  const provided = typePropertyKeys(definitions, parent) ?? new Set<string>();
  const found = new Map<string, { count: number; readonly values: unknown[] }>();
  for (const row of rows) {
    for (const [key, value] of propertiesIn(row)) {
      // Derived properties are left out along with the keys that aren't custom.
      if (!isCustomPropertyKey(key) || isDerivedPropertyDefinition(valueNamed(propertyDefinitions, key))) continue;
      const known = found.get(key) ?? { count: 0, values: [] };
      known.count += 1;
      // Only the samples are limited, not the count: a property in 80 rows has a count of 80 and
      // 50 samples.
      if (known.values.length < MAX_SAMPLES) known.values.push(value);
      found.set(key, known);
    }
  }
  return [...found]
    .map(([key, { count, values }]): InventoryItem => {
      const definition = valueNamed(propertyDefinitions, key);
      // Suggested are properties that all rows have and the parent doesn't provide. Among 12 rows,
      // a count of 12 starts ticked and one of 11 doesn't.
      const isInherited = provided.has(key);
      return {
        key,
        label: definition?.label || key,
        count,
        kind: definition?.type ?? inferPropertyType(values),
        registered: definition !== undefined,
        ...(isInherited && { inheritedFrom: parent }),
        selected: !isInherited && count === rows.length,
        values,
      };
    })
    .sort((a, b) => b.count - a.count || byLabel.compare(a.label, b.label));
}

export interface NewTypePorts {
  readonly data: Pick<SearchViewData, "getNoteTypeDefs" | "putNoteTypeDefs" | "registerPropertyDefs">;
  readonly propertyDefinitions: PropertyDefinitions;
  readonly registry: NoteTypeRegistry;
}

/** Makes a type that has some of the files' properties. Fails with a sentence for the person. */
export async function createNoteTypeFromFiles(
  { slug, label: name, parent, properties }: NewTypeRequest,
  { data, propertyDefinitions, registry }: NewTypePorts,
): Promise<string> {
  // Read now and not taken from an earlier snapshot, since `sourceRevision` has to belong to the
  // very definitions that are extended and written back below.
  const { state, definitions, sourceRevision } = await data.getNoteTypeDefs();
  // The write below puts the whole set of types, so it must not start from a set that couldn't be
  // read.
  if (state === "malformed" || state === "unreadable") {
    throw new Error("The type registry needs repair in Settings → Types before a new type can be added.");
  }
  // `Object.hasOwn` looks at stored types alone; with `in`, an id such as “constructor” would seem
  // taken.
  if (Object.hasOwn(definitions, slug)) throw new Error(`A type called “${slug}” already exists.`);
  const inferred: PropertyDefinitions = Object.fromEntries(
    properties
      .filter(({ key, registered }) => !registered && !Object.hasOwn(propertyDefinitions, key))
      .map(({ key, values }) => [key, inferPropertyDefinition(key, values)]),
  );
  const label = name.trim();
  const keys = properties.map(({ key }) => ({ key }));
  // The inferred definitions are merged in because the draft may name properties that aren't
  // registered until after this check.
  const [problem] = validateNoteTypeDraft(
    slug,
    { label, parent, properties: keys },
    { definitions, propertyDefinitions: { ...propertyDefinitions, ...inferred } },
  );
  if (problem) throw new Error(problem);
  // Properties come before the type, so that the stored type doesn't name keys that have no
  // definition yet.
  if (Object.keys(inferred).length > 0) await data.registerPropertyDefs(inferred);
  // The parent “note” is the base and isn't written down; any other goes into `extends`.
  const type = { label, properties: keys, ...(parent !== "note" && { extends: parent }) };
  await data.putNoteTypeDefs({ baseRevision: sourceRevision, next: { ...definitions, [slug]: type } });
  await untilKnown(registry, slug);
  return slug;
}

/** The registry hears of its file like everybody else. */
function untilKnown(registry: NoteTypeRegistry, type: string): Promise<void> {
  return new Promise((resolve) => {
    let leave = () => {};
    const look = () => {
      if (!Object.hasOwn(registry.getNoteTypes(), type)) return;
      leave();
      resolve();
    };
    leave = registry.subscribe(look, { emitCurrent: false });
    // Looks once by hand, as `emitCurrent: false` asks for no call about the present state and the
    // type may be known already. Subscribing first means that no change falls in between.
    look();
    registry.refresh();
  });
}
