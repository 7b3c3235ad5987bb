import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { valueTypeOf } from "../../note/properties/kinds";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { CREATABLE_NOTE_TYPES, isBuiltinNoteType, NOTE_TYPE_LABELS } from "../../note/types/builtins";
import type { ResolvedNoteType } from "../../note/types/note-type";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { type FolderDecision, resolveNewNoteFolder } from "../../note-actions/new-note-plan";
import { newRowDefaults } from "../../search/filters/new-row";
import { type CreationDefaults, queryCreationDefaults } from "../../search/language/analyze";
import { parseSearchQuery } from "../../search/language/parse";
import { compareInLocale, derivedColumnId } from "../../search/relations/columns";
import { valueFromText } from "../../search/value-kinds";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";

export type FieldValues = Readonly<Record<string, unknown>>;

/** What a note made from the view is, and what it needs to be found by it. */
export interface NewRowContext {
  readonly type: string;
  /** The view's own settings name the type. */
  readonly saved: boolean;
  readonly valid: boolean;
  readonly resolvedType: ResolvedNoteType;
  readonly query: CreationDefaults;
  /** The values that the query and the filters ask for. */
  readonly values: FieldValues;
}

/** `groupType` is that of the group in which the note is made, and goes before the view's own. */
export function newRowContext(view: SearchView, groupType?: unknown): NewRowContext {
  const { config, active } = view;
  const query = viewCreationDefaults(view);
  const { custom, ...own } = newRowDefaults(active.filter, view.dateContext);
  const saved = Object.hasOwn(config, "newRowType");
  const ofGroup = typeof groupType === "string" && canCreateNoteType(groupType) ? groupType : undefined;
  const type = ofGroup ?? config.newRowType ?? query.noteType ?? "note";
  return {
    type,
    saved,
    valid: canCreateNoteType(type),
    resolvedType: getNoteTypeRegistry().resolve(type),
    query,
    values: mergeFieldSets(own as FieldValues, custom, query.values),
  };
}

/** What the view's query says exactly of the notes that it finds. */
export function viewCreationDefaults(view: SearchView): CreationDefaults {
  const { expression } = parseSearchQuery(view.effectiveQuery({ includeQuickSearch: false }));
  const definitions = currentPropertyDefinitions();
  const names = new Map(Object.keys(definitions).map((name) => [name.toLowerCase(), name]));
  return queryCreationDefaults(expression, {
    canonicalizeCustomField: (key) => names.get(key.toLowerCase()) ?? key,
    isDateField: (key) => valueTypeOf(valueNamed(definitions, key)) === "date",
    isCreatableNoteType: canCreateNoteType,
  });
}

export function canCreateNoteType(type: string): boolean {
  return CREATABLE_NOTE_TYPES.includes(type) || getNoteTypeRegistry().isCreatable(type);
}

export interface TypeChoice {
  readonly value: string;
  readonly label: string;
  readonly invalid?: true;
}

/** The types that new rows can have. One that is set but gone is listed as well. */
export function newRowTypeChoices(currentType?: string): TypeChoice[] {
  const registry = getNoteTypeRegistry();
  const builtin = CREATABLE_NOTE_TYPES.map((value) => ({ value, label: NOTE_TYPE_LABELS[value] ?? value }));
  const custom: TypeChoice[] = Object.keys(registry.getNoteTypes())
    .filter((value) => !isBuiltinNoteType(value) && canCreateNoteType(value))
    .sort(compareInLocale)
    .map((value) => ({ value, label: registry.resolve(value).label || value }));
  const isKnown = !currentType || [...builtin, ...custom].some(({ value }) => value === currentType);
  const missing: TypeChoice[] = isKnown
    ? []
    : [{ value: currentType, label: `Unavailable (${currentType})`, invalid: true }];
  return [...builtin, ...missing, ...custom];
}

/** Where a new row's note goes: the view's folder, the type's, that of the query, or the one for all notes. */
export function resolveNewRowFolder(view: SearchView, type: string, query: CreationDefaults): FolderDecision {
  const { newRowSubdir } = view.config;
  const registry = getNoteTypeRegistry();
  const resolvedType = registry.resolve(type);
  const definition = ownValue(registry.getNoteTypes(), type);
  const hasOwnFolder =
    resolvedType.custom &&
    ((definition !== undefined && "folder" in definition) || typeof resolvedType.folder === "string");
  const meant = resolveNewNoteFolder({
    ...(newRowSubdir !== undefined && { viewNewRowSubdir: newRowSubdir }),
    ...(newRowSubdir === undefined && !hasOwnFolder && query.subdir !== undefined && { dialogFolder: query.subdir }),
    typeFolder: view.data.getSubdirForType(type),
  });
  const folder = view.data.getSubdirForType(type, meant.folder);
  return { ...meant, folder, subdir: folder };
}

/**
 * Later values win; tags are gathered. All are as notes hold them: under their own names, and none that is worked out
 * of others.
 */
export function mergeFieldSets(...sets: readonly (FieldValues | null | undefined)[]): FieldValues {
  const definitions = currentPropertyDefinitions();
  const merged: Record<string, unknown> = {};
  const tags = new Set<unknown>();
  for (const set of sets) {
    for (const [key, value] of Object.entries(set ?? {})) {
      const name = propertyNameOf(key);
      const definition = valueNamed(definitions, name);
      if (name === "tags") {
        if (Array.isArray(value)) for (const tag of value) if (tag !== "") tags.add(tag);
      } else if (value !== undefined && derivedColumnId(key) === null && !isDerivedPropertyDefinition(definition)) {
        // Queries and groups have words for everything.
        merged[name] = valueFromText(definition, value);
      }
    }
  }
  return tags.size > 0 ? { ...merged, tags: [...tags] } : merged;
}
