/*
 * Turns a derived column of one view into a stored property and lists it under a note type. The
 * interactive path asks for a name, has both parts stored, and then rewrites the view so that its
 * column, sort, filter and group use the property. The storing step gets its data access through a
 * request object and makes its own refusals, each with a code, before it writes anything. It
 * writes twice, the definition and then the type, so a failure in between leaves a definition that
 * a second attempt with the same name and label takes up.
 */
import { failureMessage } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { copyPlain, ownValue } from "../../note/properties/plain-data";
import { validatePropertyDefinition } from "../../note/properties/property-keys";
import { currentPropertyDefinitions, getPropertyDefinitionStore } from "../../note/properties/services";
import type { NoteTypeFileSnapshot, NoteTypeSaveRequest } from "../../note/types/note-type";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { normaliseRelationSpec } from "../../search/relations/normalise";
import { checkRelationSpec } from "../../search/relations/resolve";
import type { RelationSpec } from "../../search/relations/spec";
import { TOAST_EXPORT_MS, TOAST_FAILURE_MS } from "../constants";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { dominantNoteType } from "./relations";

export type SaveColumnErrorCode =
  "name-required" | "name-taken" | "invalid-spec" | "invalid-name" | "type-unknown" | "types-need-repair";

export class SaveColumnError extends Error {
  override readonly name = "SaveColumnError";

  constructor(
    readonly code: SaveColumnErrorCode,
    message: string,
  ) {
    super(message);
  }
}

const FAILURE_MS = 6000;

/** Makes a lookup or rollup of this view a property that every note of its type shows, in any view. */
export async function saveColumnToType(view: SearchView, column: TableColumn): Promise<void> {
  const { derivedId } = column;
  const spec = derivedId === undefined ? undefined : ownValue(view.active.derivedColumns ?? {}, derivedId);
  // A column whose id has no entry among the view's derived columns has nothing to save, and ends
  // without a toast.
  if (derivedId === undefined || !spec) return;
  const type = dominantNoteType(view);
  if (type === null) {
    view.showToast(
      "This view lists more than one note type, so it is not clear which type to save to.",
      TOAST_EXPORT_MS,
    );
    return;
  }
  const resolvedType = getNoteTypeRegistry().resolve(type);
  const label = column.labelOverride ?? column.label;
  const answer = await view.dialogs.prompt({
    heading: `Save to ${resolvedType.label}`,
    message: `Saves “${label}” as a read-only property of every ${resolvedType.label} note, usable in any view.`,
    defaultValue: propertyNameFor(label),
    placeholder: "property_name",
    confirmText: "Save",
    cancelText: "Cancel",
  });
  // Null is a cancelled prompt. The view may also have gone while the prompt was open, and then
  // nothing is stored.
  if (answer === null || view.isDestroyed) return;
  try {
    const store = getPropertyDefinitionStore();
    const saved = await saveDerivedColumnAsProperty({
      data: view.data,
      saveDefinition: (name, definition) => store.savePropertyDefinition(name, definition),
      defs: currentPropertyDefinitions(),
      spec,
      key: answer.trim(),
      label,
      type,
      isBuiltinType: resolvedType.builtin,
    });
    // Reached only when both writes have succeeded, so after a failure the view still has its
    // derived column to try again with.
    view.editActiveView((active) => withSavedColumn(active, derivedId, saved.key));
    view.showToast(`Saved “${label}” to ${resolvedType.label}.`, TOAST_FAILURE_MS);
  } catch (error) {
    view.showToast(failureMessage("Could not save the column to the type.", error), FAILURE_MS);
  }
}

/** A view that shows the property in place of its own column, and sorts, filters and groups by it. */
export function withSavedColumn(
  definition: SearchViewDefinition,
  derivedId: string,
  property: string,
): SearchViewDefinition {
  const { [derivedId]: _, ...derivedColumns } = definition.derivedColumns ?? {};
  const before = `derived:${derivedId}`;
  // Sort, filter and group name the property with a prefix, a column by its bare name. With id
  // "d1" and property "hours", the sort key "derived:d1" becomes "custom:hours", but the column
  // key becomes "hours". Other keys pass through.
  const renamed = (key: string) => (key === before ? `custom:${property}` : key);
  const { group } = definition;
  return {
    ...definition,
    derivedColumns,
    columns: definition.columns.map((entry) => {
      if (entry.key !== before) return entry;
      // The label is part of the saved definition by now, and an override left here would go on
      // taking its place.
      const { labelOverride: __, ...others } = entry;
      return { ...others, key: property };
    }),
    sort: definition.sort.map((level) => ({ ...level, key: renamed(level.key) })),
    filter: definition.filter.map((rule) => ({ ...rule, property: renamed(rule.property) })),
    group: group?.["key"] === before ? { ...group, key: renamed(before) } : group,
  };
}

export interface SaveColumnRequest {
  readonly data: {
    getNoteTypeDefs(): Promise<NoteTypeFileSnapshot>;
    putNoteTypeDefs(request: NoteTypeSaveRequest): Promise<unknown>;
  };
  readonly saveDefinition: (name: string, definition: PropertyDefinition) => Promise<void>;
  readonly defs: PropertyDefinitions;
  readonly spec: unknown;
  readonly key: string;
  readonly label: string;
  readonly type: string | null;
  readonly isBuiltinType: boolean;
}

/** Stores the definition first, then gives it to the type. Doing it again after a failure goes on where it ended. */
export async function saveDerivedColumnAsProperty(
  request: SaveColumnRequest,
): Promise<{ readonly key: string; readonly definition: PropertyDefinition }> {
  const { data, defs, type } = request;
  const key = request.key.trim();
  if (key === "") throw new SaveColumnError("name-required", "Enter a property name.");
  const spec = normaliseRelationSpec(request.spec);
  const definition = spec && definitionFor(spec, request.label.trim() || key);
  // Three cases follow from this: no entry, an entry equal to the new definition, which is taken
  // as a retry, and a different one, which is refused. The label is compared too, so a retry under
  // another label counts as a taken name.
  const taken = ownValue(defs, key);
  // What an earlier attempt has left behind is no other property.
  if (taken && !(definition && jsonEqual(copyPlain(taken), definition))) {
    throw new SaveColumnError("name-taken", `A property called “${key}” already exists.`);
  }
  if (!definition) throw new SaveColumnError("invalid-spec", "This column cannot be saved as a property.");
  const problem = validatePropertyDefinition(key, definition);
  if (problem) throw new SaveColumnError("invalid-name", problem);
  if (!checkRelationSpec(spec, defs).ok) {
    throw new SaveColumnError("invalid-spec", "This column refers to properties that no longer exist.");
  }
  if (type === null) {
    throw new SaveColumnError("type-unknown", "Choose a view that lists one note type before saving to a type.");
  }
  const registry = await data.getNoteTypeDefs();
  // Stops ahead of both writes, so a registry in either state is not replaced.
  if (registry.state === "malformed" || registry.state === "unreadable") {
    throw new SaveColumnError("types-need-repair", "The type registry needs repair in Settings → Types first.");
  }
  const custom = ownValue(registry.definitions, type);
  if (!request.isBuiltinType && !custom) {
    throw new SaveColumnError("type-unknown", `The note type “${type}” is not defined.`);
  }
  // Skipped on a retry. It comes before the type is written, so that the type does not list a key
  // whose definition failed to be stored.
  if (!taken) await request.saveDefinition(key, definition);
  // Adds the key once: to [a, b] the key "b" changes nothing, and "c" gives [a, b, c]. A missing
  // list counts as empty.
  const withKey = (properties: readonly { readonly key: string }[] = []) =>
    properties.some((entry) => entry.key === key) ? properties : [...properties, { key }];
  const { definitions, builtinOverrides, sourceRevision: baseRevision } = registry;
  if (request.isBuiltinType) {
    const own = ownValue(builtinOverrides, type);
    // A built-in type gets the key through its override, which keeps its other fields, or is made
    // with the properties alone if there was none. The custom definitions go back as they were
    // read.
    await data.putNoteTypeDefs({
      baseRevision,
      next: definitions,
      builtinOverrides: { ...builtinOverrides, [type]: { ...own, properties: withKey(own?.properties) } },
    });
  } else {
    // The check above has thrown for a type that is neither built in nor defined, so `custom` is
    // set here.
    const next = { ...definitions, [type]: { ...custom!, properties: withKey(custom!.properties) } };
    await data.putNoteTypeDefs({ baseRevision, next });
  }
  return { key, definition };
}

function definitionFor({ kind, ...spec }: RelationSpec, label: string): PropertyDefinition {
  return copyPlain({ type: kind, label, ...spec }) as PropertyDefinition;
}

/** "Sum of Hours" suggests "sum_of_hours". */
function propertyNameFor(label: string): string {
  // " (Net €)" becomes "_net_" and then "net". A label without letters or digits gives an empty
  // suggestion.
  return label
    .normalize("NFC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, "_")
    .replace(/^_+|(?<!_)_+$/g, "");
}
