/*
 * Turns a note's stored values into a classified list of property fields, either as a whole schema
 * or for one key. Both ways first merge the values into one record, with the registry and field
 * context read anew on each call, and both end in the same classification step. In between, the
 * full build gathers specs from several sources, drops repeated keys and sorts them, while the
 * single lookup tries the sources in turn and stops at the first match. The lookup tables of a
 * schema are filled last, from fields that are already classified, so later changes to a field's
 * class would not reach them.
 */
import { BUILTIN_PROPERTY_FIELDS, isFreeName } from "../types/builtins";
import type { ResolvedNoteType } from "../types/note-type";
import { ownTypeProperties } from "../types/own-properties";
import type { NoteTypeRegistry } from "../types/registry-contract";
import { getNoteTypeRegistry } from "../types/shared-registry";
import { noteTypeFieldOptions } from "../types/type-field-options";
import { builtinFieldFor, builtinFieldSpecs, extraBuiltinFieldSpecs } from "./builtin-fields";
import { isDerivedProperty, isFormulaProperty } from "./derived";
import { derivedPropertyFields } from "./derived-values";
import { classifyPropertyField, isReservedPropertyKey, PropertyFieldClass } from "./field-class";
import type { PropertyFieldContext } from "./field-context";
import type { PropertyFieldSpec } from "./field-spec";
import { applyBuiltinPropertyConfig, customPropertyFieldSpecs, propertyFieldSpecFromDefinition } from "./field-specs";
import { emptyRecord, valueNamed } from "./plain-data";
import { isCustomPropertyKey, NOTE_TEXT_KEY } from "./property-keys";
import type { DerivedValueSource } from "./relation-engine";
import { propertyFieldContext } from "./services";

type Values = Readonly<Record<string, unknown>>;
type SchemaRegistry = Pick<NoteTypeRegistry, "resolve" | "getNoteTypes" | "getDescendants">;

export interface ClassifiedField extends PropertyFieldSpec {
  readonly classification: PropertyFieldClass;
}

/** The properties of one note, in order, each with what may be done to it. */
export interface NotePropertySchema {
  readonly mode: "panel" | "field";
  readonly fields: readonly ClassifiedField[];
  /**
   * The same array as fields. In panel mode, hidden and unsupported fields are left out; in field
   * mode nothing is.
   */
  readonly rows: readonly ClassifiedField[];
  readonly byKey: ReadonlyMap<string, ClassifiedField>;
  readonly addressable: ReadonlyMap<string, ClassifiedField>;
  /**
   * Holds rows that are neither ADDRESSABLE nor UNSUPPORTED, so a title row lands here too.
   */
  readonly readOnly: ReadonlyMap<string, ClassifiedField>;
  readonly unsupported: ReadonlySet<string>;
  readonly unknown: ReadonlySet<string>;
  /**
   * Wider than byKey: it also covers fields that got no row, and reserved keys that the note holds
   * without one.
   */
  readonly classifications: ReadonlyMap<string, PropertyFieldClass>;
  classifyKey(key: string): PropertyFieldClass;
}

export interface NotePropertySchemaOptions {
  readonly noteType?: string;
  readonly frontmatter?: Values | null;
  /**
   * Laid over the frontmatter, so it wins where both hold a key.
   */
  readonly customValues?: Values | null;
  readonly readOnly?: boolean;
  /** "panel" for the rows of a note's panel, "field" to find any property by its key. */
  readonly mode?: "panel" | "field";
  readonly savedOrder?: readonly string[] | null;
  /** Also what somebody gave the note's type and the note has no value for, so that it can be filled in. */
  readonly withEmptyTypeProperties?: boolean;
  readonly noteTypeRegistry?: SchemaRegistry;
  readonly noteId?: string | null;
  /** Evaluates lookups and rollups in place of the open vault. */
  readonly data?: DerivedValueSource;
}

export function buildNotePropertySchema(options: NotePropertySchemaOptions = {}): NotePropertySchema {
  const { mode = "panel", savedOrder = null } = options;
  // The type is gone at run time, and the default replaces only undefined, so null or a misspelt
  // mode ends here.
  if (mode !== "panel" && mode !== "field") throw new Error(`Unknown note property schema mode: ${String(mode)}`);
  const note = readNote(options);
  const { noteType, declaredType, values, context, registry } = note;
  // Of two fields with one key the first counts: built-in before custom, custom before computed.
  const found = new Map<string, PropertyFieldSpec>();
  for (const field of [
    ...builtinFieldSpecs(noteType, values),
    ...extraBuiltinFieldSpecs(noteType, values),
    ...customPropertyFieldSpecs(values, context, { includeCalculated: true }),
    ...derivedFields(note),
    ...(options.withEmptyTypeProperties ? emptyTypeFields(note) : []),
  ]) {
    // Setting a key again would keep its place in the map but swap in the later spec, so the check
    // is what makes the first one count.
    if (!found.has(field.key)) found.set(field.key, field);
  }
  if (mode === "field") {
    // A key can be looked up before the note has a value for it, so the built-in fields still
    // missing are added here. Those that builtinFieldFor gives nothing for stay out.
    for (const key of Object.keys(BUILTIN_PROPERTY_FIELDS)) {
      const field = found.has(key) ? null : builtinFieldFor(noteType, values, key);
      if (field) found.set(key, field);
    }
  }
  const ordered = orderPropertyFields([...found.values()], { noteType: declaredType, savedOrder, registry });
  return schemaOf(mode, classifyFields(ordered, note), Object.keys(values));
}

/** The one property of a note that a key names, as its panel would show it; null when there is none to show. */
export function notePropertyField(
  key: unknown,
  options: {
    readonly noteType?: string;
    readonly type?: string;
    readonly frontmatter?: Values | null;
    readonly values?: Values | null;
    readonly customValues?: Values | null;
    readonly customPropertySnapshot?: Values | null;
    readonly readOnly?: boolean;
    readonly noteTypeRegistry?: SchemaRegistry;
  } = {},
): ClassifiedField | null {
  if (typeof key !== "string") return null;
  // An option that is null falls through to its second name just as a missing one does. No note id
  // is passed on, so derived fields depend on the id among the values.
  const note = readNote({
    noteType: options.noteType ?? options.type,
    frontmatter: options.frontmatter ?? options.values,
    customValues: options.customValues ?? options.customPropertySnapshot,
    readOnly: options.readOnly,
    noteTypeRegistry: options.noteTypeRegistry,
  });
  // Tables ask for every cell, so only this one field is built.
  const spec =
    builtinFieldFor(note.noteType, note.values, key) ??
    customFieldFor(key, note) ??
    derivedFields(note).find((field) => field.key === key);
  const field = spec && classifyFields([spec], note)[0];
  // A title gives null here, although the panel schema keeps a row for it.
  return field && !UNSHOWN.has(field.classification) ? field : null;
}

/** A note as the schema sees it. */
interface SchemaNote {
  readonly noteType: string;
  /** The type that the note names, custom ones included. */
  readonly declaredType: string;
  readonly id: string | null;
  readonly values: Values;
  readonly readOnly: boolean;
  readonly registry: SchemaRegistry;
  readonly context: PropertyFieldContext;
  readonly data?: DerivedValueSource;
}

function readNote(options: NotePropertySchemaOptions): SchemaNote {
  const { noteType = "note", readOnly = false, data } = options;
  const values = emptyRecord<unknown>();
  // Frontmatter comes first and custom values second, so a later entry overwrites: status "a" in
  // the first and "b" in the second gives "b".
  for (const [key, value] of [options.frontmatter, options.customValues].flatMap((record) =>
    Object.entries(record ?? {}),
  )) {
    // An undefined custom value leaves the frontmatter's value standing, whereas null replaces it
    // and counts as held.
    if (value !== undefined) values[key] = value;
  }
  // With noteType "note" and a stored type of "recipe", noteType stays "note" and picks the
  // built-in fields, while declaredType becomes "recipe" and decides order, type properties and
  // type options. An empty or non-text type falls back to noteType.
  const declared = values["type"];
  const id = options.noteId ?? values["id"];
  return {
    noteType,
    declaredType: typeof declared === "string" && declared !== "" ? declared : noteType,
    id: typeof id === "string" ? id : null,
    values,
    readOnly,
    registry: options.noteTypeRegistry ?? getNoteTypeRegistry(),
    context: propertyFieldContext(),
    data,
  };
}

function derivedFields({ id, declaredType, registry, context, data }: SchemaNote): PropertyFieldSpec[] {
  return derivedPropertyFields(id, declaredType, { registry, defs: context.definitions, data });
}

/** Nothing of them can be removed: they are in no note yet. */
function emptyTypeFields({ noteType, declaredType, values, registry, context }: SchemaNote): PropertyFieldSpec[] {
  return ownTypeProperties(registry.resolve(declaredType)).flatMap((key) => {
    // A key held with null is not empty in this sense and is skipped.
    if (Object.hasOwn(values, key)) return [];
    const field =
      builtinFieldFor(noteType, values, key) ??
      propertyFieldSpecFromDefinition(key, valueNamed(context.definitions, key), values, context);
    return { ...field, removable: false };
  });
}

/** The row of a custom property that the note holds or that a formula gives it. */
function customFieldFor(key: string, { values, context }: SchemaNote): PropertyFieldSpec | null {
  const definition = valueNamed(context.definitions, key);
  // A formula needs no stored value, so its row appears even when the note lacks the key.
  const isShown = Object.hasOwn(values, key) || isFormulaProperty(definition);
  // Derived properties are turned away here, so that notePropertyField goes on to derivedFields
  // for them.
  return isShown && (isCustomPropertyKey(key) || isFreeName(key)) && !isDerivedProperty(definition)
    ? propertyFieldSpecFromDefinition(key, definition, values, context)
    : null;
}

function classifyFields(fields: readonly PropertyFieldSpec[], note: SchemaNote): ClassifiedField[] {
  const { noteType, declaredType, values, readOnly, registry, context } = note;
  // The vault's settings are applied before classification, so the class is worked out from the
  // configured field.
  return applyBuiltinPropertyConfig(fields, context, noteType).map((given) => {
    // What was written under this name would take the place of the note's text.
    const field = given.key === NOTE_TEXT_KEY ? { ...given, ...FIXED } : given;
    const classification = classifyPropertyField(field, noteType, values, readOnly);
    const classified = {
      ...field,
      classification,
      // What somebody wrote there, the calendar would undo a moment later.
      ...(classification === PropertyFieldClass.POLICY_MANAGED && {
        ...FIXED,
        calendarEvent: { type: "event", start: values["start"], custom: { calendarManaged: true } },
      }),
    };
    return field.key === "type" ? withTypeOptions(classified, declaredType, registry) : classified;
  });
}

/** Title and type first, then the order a person chose, then the type's own, then the rest as they came. */
export function orderPropertyFields<T extends { readonly key: string }>(
  fields: readonly T[],
  options: {
    readonly noteType?: string;
    readonly savedOrder?: readonly string[] | null;
    readonly registry?: Pick<NoteTypeRegistry, "resolve">;
    readonly resolvedType?: ResolvedNoteType;
  } = {},
): T[] {
  const resolved = options.resolvedType ?? (options.registry ?? getNoteTypeRegistry()).resolve(options.noteType);
  // If two fields share a key, the last one is kept. buildNotePropertySchema has already removed
  // such repeats.
  const byKey = new Map(fields.map((field) => [field.key, field] as const));
  // A set keeps the first place of each key. Fields c, b, type, a, title with saved order a, x and
  // the type's own b give type, title, a, x, b, c. Title and type keep the order they came in, and
  // a saved order cannot move them down.
  const order = new Set([
    ...fields.map((field) => field.key).filter((key) => key === "title" || key === "type"),
    ...(options.savedOrder ?? []),
    ...resolved.properties.map((entry) => entry.key),
    ...byKey.keys(),
  ]);
  // Saved or type keys without a field, like x above, drop out here.
  return [...order].flatMap((key) => byKey.get(key) ?? []);
}

/**
 * Differs from NO_PANEL_ROW by TITLE: a title has a row in the schema but is no answer for
 * notePropertyField.
 */
const UNSHOWN: ReadonlySet<PropertyFieldClass> = new Set([
  PropertyFieldClass.TITLE,
  PropertyFieldClass.HIDDEN,
  PropertyFieldClass.UNSUPPORTED,
]);
const NO_PANEL_ROW: ReadonlySet<PropertyFieldClass> = new Set([
  PropertyFieldClass.HIDDEN,
  PropertyFieldClass.UNSUPPORTED,
]);

function schemaOf(
  mode: "panel" | "field",
  classified: readonly ClassifiedField[],
  heldKeys: readonly string[],
): NotePropertySchema {
  const { ADDRESSABLE, UNSUPPORTED, UNKNOWN } = PropertyFieldClass;
  const rows = mode === "field" ? classified : classified.filter((field) => !NO_PANEL_ROW.has(field.classification));
  const byKey = new Map(rows.map((field) => [field.key, field] as const));
  const only = (test: (field: ClassifiedField) => boolean) =>
    new Map(rows.filter(test).map((field) => [field.key, field] as const));
  // Empty at first in panel mode, whose rows were already stripped of unsupported fields; the loop
  // below then adds the reserved keys.
  const unsupported = new Set(only((field) => field.classification === UNSUPPORTED).keys());
  const classifications = new Map(classified.map((field) => [field.key, field.classification] as const));
  for (const key of heldKeys) {
    // A held key that is reserved but has no row is reported as unsupported. This also replaces
    // the class of a hidden field in panel mode, if its key is reserved.
    if (byKey.has(key) || !isReservedPropertyKey(key)) continue;
    unsupported.add(key);
    classifications.set(key, UNSUPPORTED);
  }
  return {
    mode,
    fields: rows,
    rows,
    byKey,
    addressable: only((field) => field.classification === ADDRESSABLE),
    readOnly: only((field) => field.classification !== ADDRESSABLE && field.classification !== UNSUPPORTED),
    unsupported,
    unknown: new Set(),
    classifications,
    // The row's class comes first, then that of a field without a row; a key found in neither is
    // UNKNOWN.
    classifyKey: (key) => byKey.get(key)?.classification ?? classifications.get(key) ?? UNKNOWN,
  };
}

function withTypeOptions(field: ClassifiedField, type: string, registry: SchemaRegistry): ClassifiedField {
  // Taken out of the rest so that a false value cannot undo a readOnly already set on the field.
  const { readOnly, ...choice } = noteTypeFieldOptions(type, { registry });
  if (!readOnly) return { ...field, ...choice };
  // Only ADDRESSABLE is lowered. A hidden type field must stay HIDDEN, or it would gain a panel
  // row.
  const classification =
    field.classification === PropertyFieldClass.ADDRESSABLE ? PropertyFieldClass.READ_ONLY : field.classification;
  return { ...field, ...choice, ...FIXED, classification };
}

/**
 * Spread after the field's own values, since whatever comes later in the object wins. It can stand
 * below its uses because they run only when the functions are called, after the module has loaded.
 */
const FIXED = { readOnly: true, removable: false, editable: false } as const;
