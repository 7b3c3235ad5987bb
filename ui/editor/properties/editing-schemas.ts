/*
 * Finds the field that edits a property and decides whether a value may be written to it. A caller
 * describes what it knows in a context; resolveEditingNoteType turns that into a resolved type,
 * whose properties collectPropertyFieldSchemas maps to fields, and validatePropertyValue then
 * checks values against such a field. Nothing is kept between calls, but some lookups reach the
 * shared registry, the built-in fields and the property services.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { ListOption, PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec, PropertyFieldType } from "../../note/properties/field-spec";
import { propertyFieldSpecFromDefinition } from "../../note/properties/field-specs";
import { PROPERTY_KINDS } from "../../note/properties/kinds";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { notePropertyField } from "../../note/properties/schema";
import { propertyFieldContext } from "../../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import type { NoteTypeDefinitions, NoteTypeRegistrySnapshot, ResolvedNoteType } from "../../note/types/note-type";
import type { NoteTypeContext, NoteTypeRegistry } from "../../note/types/registry-contract";
import { resolveNoteType } from "../../note/types/resolve";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { validateFieldValue } from "./field-values";

type Registry = Partial<NoteTypeRegistry>;
type Values = Readonly<Record<string, unknown>>;

/**
 * What is known about the notes that are being written. Whoever plans notes knows different things, so every member may
 * be missing; of two for the same thing, the first counts.
 */
export interface PropertyEditingContext extends Pick<NoteTypeContext, "builtinDeclarations" | "builtinFields"> {
  readonly noteTypeRegistry?: Registry;
  readonly registry?: Registry;
  readonly resolvedType?: ResolvedNoteType;
  readonly noteTypeSnapshot?: NoteTypeRegistrySnapshot;
  readonly snapshot?: NoteTypeRegistrySnapshot;
  readonly definitions?: NoteTypeDefinitions;
  readonly noteTypes?: NoteTypeDefinitions;
  readonly propertyDefinitions?: PropertyDefinitions;
  readonly propertyDefs?: PropertyDefinitions;
  readonly fieldSchemas?: GivenFields;
  readonly propertyFields?: GivenFields;
  readonly fields?: GivenFields;
  /**
   * Asked for each property of the type that has no given field. Null or undefined passes the
   * question on to the other sources.
   */
  readonly resolveField?: (
    key: string,
    of: { readonly noteType: string; readonly propertyDefinitions: PropertyDefinitions },
  ) => PropertyFieldSpec | null | undefined;
  readonly frontmatter?: Values;
  readonly customValues?: Values;
  readonly validateValue?: (field: PropertyFieldSpec, value: unknown) => string | null | undefined;
  readonly typeChain?: readonly string[];
  readonly targetTypes?: readonly string[];
}

type GivenFields = readonly PropertyFieldSpec[] | Readonly<Record<string, PropertyFieldSpec>>;

export function propertyDefinitionsOf(context: PropertyEditingContext): PropertyDefinitions {
  // The first source present is used whole; sources are not merged. An empty object in
  // propertyDefinitions therefore hides the definitions of a registry.
  return (
    context.propertyDefinitions ??
    context.propertyDefs ??
    context.noteTypeSnapshot?.propertyDefinitions ??
    registryOf(context)?.getPropertyDefinitions?.() ??
    {}
  );
}

export function resolveEditingNoteType(context: PropertyEditingContext, type: string): ResolvedNoteType {
  // Returned whatever type is asked for, so a context that carries it should be used for that one
  // type.
  if (context.resolvedType) return context.resolvedType;
  const registry = registryOf(context);
  // Registries here are partial. One without resolve falls through to the snapshot and
  // definitions.
  if (registry?.resolve) return registry.resolve(type);
  const snapshot = context.noteTypeSnapshot ?? context.snapshot;
  const definitions = context.definitions ?? context.noteTypes ?? snapshot?.definitions;
  // The shared registry answers only when the context brings none of these. Property definitions
  // alone are enough to resolve locally, so that they count.
  if (!snapshot && !definitions && !context.propertyDefinitions) return getNoteTypeRegistry().resolve(type);
  const { builtinDeclarations, builtinFields } = context;
  return resolveNoteType(type, {
    ...(snapshot && { snapshot }),
    ...(definitions && { definitions }),
    ...(builtinDeclarations && { builtinDeclarations }),
    ...(builtinFields && { builtinFields }),
    propertyDefinitions: propertyDefinitionsOf(context),
  });
}

/** The control that edits a stored type of property. Lookups and rollups have none. */
export function controlTypeForDefinition(definition: PropertyDefinition | null | undefined): PropertyFieldType | null {
  // An unknown kind and a known one that isn't offered both give null, which fieldSpecForKey takes
  // to mean that there is no field.
  const kind = ownValue(PROPERTY_KINDS, definition?.type ?? "");
  return kind?.isOffered ? kind.field : null;
}

/** The field of one property, for dialogs that edit several notes or new ones. */
export function editingFieldSpec(
  key: string,
  definition: PropertyDefinition | null | undefined,
  { builtinField }: { readonly builtinField?: Partial<PropertyFieldSpec> | null } = {},
): PropertyFieldSpec {
  // A built-in field replaces the definition entirely, and a key of its own would override the one
  // passed in, since it is spread last.
  if (builtinField) return { key, ...builtinField } as PropertyFieldSpec;
  // Whoever allows new options attaches what adds them.
  const { onAddOption: _, ...spec } = propertyFieldSpecFromDefinition(key, definition, {}, propertyFieldContext());
  // Computed kinds are locked here, whatever their definition says about being read-only.
  return fieldKindOf(spec).isComputed ? { ...spec, readOnly: true } : spec;
}

export function fieldSpecForKey(key: string, context: PropertyEditingContext): PropertyFieldSpec | null {
  const builtin = ownValue(BUILTIN_PROPERTY_FIELDS, key);
  // Built-in fields win over definitions of the same key. The copy lets a caller set members
  // without changing the shared table, though nested objects are still shared.
  if (builtin) return { ...builtin };
  const definition = valueNamed(propertyDefinitionsOf(context), key);
  return isPlainObject(definition) && controlTypeForDefinition(definition) ? editingFieldSpec(key, definition) : null;
}

/** The fields of all properties of a type; null for one that nobody knows. Those that the context gives come first. */
export function collectPropertyFieldSchemas(
  context: PropertyEditingContext,
  type: string,
  resolved: Pick<ResolvedNoteType, "properties">,
): Map<string, PropertyFieldSpec | null> {
  const schemas = new Map<string, PropertyFieldSpec | null>();
  const given = context.fieldSchemas ?? context.propertyFields ?? context.fields ?? {};
  // Items of an array have no name to fall back on, so one without its own key is dropped below.
  const entries = Array.isArray(given) ? given.map((field) => ["", field] as const) : Object.entries(given);
  for (const [name, field] of entries) {
    // The key inside a field beats the name it is filed under: { a: { key: "b" } } ends up under
    // "b", while { a: { label: "A" } } stays under "a".
    const key = isPlainObject(field) ? field["key"] || name : "";
    if (typeof key === "string" && key !== "") schemas.set(key, field);
  }
  const propertyDefinitions = propertyDefinitionsOf(context);
  for (const { key } of resolved.properties) {
    // Given fields are already in the map, including those for keys that the type doesn't list.
    if (schemas.has(key)) continue;
    const field =
      context.resolveField?.(key, { noteType: type, propertyDefinitions }) ??
      knownField(key, type, context) ??
      fieldSpecForKey(key, context);
    // Stored even when it is null, so get gives null for a listed property without a field, but
    // undefined for a key that was never listed or given.
    schemas.set(key, field);
  }
  return schemas;
}

function knownField(key: string, noteType: string, context: PropertyEditingContext): PropertyFieldSpec | null {
  const { frontmatter = {}, customValues = {}, noteTypeRegistry } = context;
  // A failure here counts as not knowing the field, so collecting goes on to the property
  // definitions instead of breaking off for the whole type.
  try {
    return notePropertyField(key, {
      noteType,
      frontmatter,
      customValues,
      ...(noteTypeRegistry && { noteTypeRegistry: noteTypeRegistry as NoteTypeRegistry }),
    });
  } catch {
    return null;
  }
}

/** Says what is wrong with a value that is about to be written, or null. */
export function validatePropertyValue(
  field: PropertyFieldSpec,
  value: unknown,
  context: PropertyEditingContext = {},
): string | null {
  // A validator in the context replaces all checks below, and an empty message from it counts as
  // no problem.
  if (context.validateValue) return context.validateValue(field, value) || null;
  const problem = validateFieldValue(field, value);
  if (problem) return problem;
  // Options are checked only for choices that have a value. Only a strict true in allowNewOptions
  // lifts the limit.
  if (
    !fieldKindOf(field).isChoice ||
    value === "" ||
    value === null ||
    value === undefined ||
    field.allowNewOptions === true
  )
    return null;
  const options: readonly (string | ListOption)[] = Array.isArray(field.options) ? field.options : [];
  const values = options.map((option) => (typeof option === "string" ? option : option.value));
  // A choice with no options accepts anything. The value is compared as text, so the number 3
  // matches the option "3".
  return values.length === 0 || values.includes(String(value))
    ? null
    : `Choose a value from the ${field.label || field.key} options.`;
}

/** The type and those it extends, from "note" on. */
export function noteTypeChain(
  type: string,
  resolved: Partial<Pick<ResolvedNoteType, "chain">> | null,
  context: PropertyEditingContext,
): readonly string[] {
  // An empty chain counts as none, so the one of the resolved type is tried next.
  const known = [context.typeChain ?? context.targetTypes, resolved?.chain].find((chain) => chain && chain.length > 0);
  // Copied, so the caller doesn't hold the array of the context or the resolved type.
  if (known) return [...known];
  // With no chain known, the type is taken to extend "note" directly: "book" gives "note", "book".
  return type === "note" ? ["note"] : ["note", type];
}

function registryOf(context: PropertyEditingContext): Registry | undefined {
  return context.noteTypeRegistry ?? context.registry;
}
