import { BUILTIN_PROPERTY_FIELDS } from "../types/builtins";
import type { ResolvedNoteType } from "../types/note-type";
import type { NoteTypeRegistry } from "../types/registry-contract";
import { getNoteTypeRegistry } from "../types/shared-registry";
import { noteTypeFieldOptions } from "../types/type-field-options";
import { builtinFieldFor, builtinFieldSpecs, extraBuiltinFieldSpecs } from "./builtin-fields";
import { derivedPropertyFields } from "./derived-values";
import { classifyPropertyField, isReservedPropertyKey, PropertyFieldClass } from "./field-class";
import type { PropertyFieldSpec } from "./field-spec";
import { applyBuiltinPropertyConfig, customPropertyFieldSpecs } from "./field-specs";
import { recordFrom } from "./plain-data";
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
  readonly rows: readonly ClassifiedField[];
  readonly byKey: ReadonlyMap<string, ClassifiedField>;
  readonly addressable: ReadonlyMap<string, ClassifiedField>;
  readonly readOnly: ReadonlyMap<string, ClassifiedField>;
  readonly unsupported: ReadonlySet<string>;
  readonly unknown: ReadonlySet<string>;
  readonly classifications: ReadonlyMap<string, PropertyFieldClass>;
  classifyKey(key: string): PropertyFieldClass;
}

export interface NotePropertySchemaOptions {
  readonly noteType?: string;
  readonly frontmatter?: Values | null;
  readonly customValues?: Values | null;
  readonly readOnly?: boolean;
  /** "panel" for the rows of a note's panel, "field" to find any property by its key. */
  readonly mode?: "panel" | "field";
  readonly savedOrder?: readonly string[] | null;
  readonly noteTypeRegistry?: SchemaRegistry;
  readonly noteId?: string | null;
  /** Evaluates lookups and rollups in place of the open vault. */
  readonly data?: DerivedValueSource;
}

export function buildNotePropertySchema(options: NotePropertySchemaOptions = {}): NotePropertySchema {
  const { noteType = "note", readOnly = false, mode = "panel", savedOrder = null } = options;
  if (mode !== "panel" && mode !== "field") throw new Error(`Unknown note property schema mode: ${String(mode)}`);
  const registry = options.noteTypeRegistry ?? getNoteTypeRegistry();
  const frontmatter = heldValues(options.frontmatter);
  const values = recordFrom(Object.entries({ ...frontmatter, ...heldValues(options.customValues) }));
  const declared = values["type"];
  const declaredType = typeof declared === "string" && declared !== "" ? declared : noteType;
  const context = propertyFieldContext();
  const classify = (field: PropertyFieldSpec): ClassifiedField => ({
    ...field,
    classification: classifyPropertyField(field, noteType, values, readOnly),
  });

  const id = options.noteId ?? frontmatter["id"];
  const derived = derivedPropertyFields(typeof id === "string" ? id : null, declaredType, {
    registry,
    defs: context.definitions,
    data: options.data,
  });
  // Of two fields with one key the first counts: built-in before custom, custom before computed.
  const found = new Map<string, PropertyFieldSpec>();
  for (const field of [
    ...builtinFieldSpecs(noteType, values),
    ...extraBuiltinFieldSpecs(noteType, values),
    ...customPropertyFieldSpecs(values, context, { includeCalculated: true }),
    ...derived,
  ]) {
    if (!found.has(field.key)) found.set(field.key, field);
  }
  if (mode === "field") {
    for (const key of Object.keys(BUILTIN_PROPERTY_FIELDS)) {
      const field = found.has(key) ? null : builtinFieldFor(noteType, values, key);
      if (field) found.set(key, field);
    }
  }

  const classified = applyBuiltinPropertyConfig([...found.values()], context).map(classify);
  const ordered = orderPropertyFields(classified, { noteType: declaredType, savedOrder, registry }).map((field) =>
    field.key === "type" ? withTypeOptions(field, declaredType, registry) : field,
  );
  return schemaOf(mode, ordered, Object.keys(values));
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
  } = {},
): ClassifiedField | null {
  if (typeof key !== "string") return null;
  const field = buildNotePropertySchema({
    noteType: options.noteType ?? options.type,
    frontmatter: options.frontmatter ?? options.values,
    customValues: options.customValues ?? options.customPropertySnapshot,
    readOnly: options.readOnly,
    mode: "field",
  }).byKey.get(key);
  return field && !UNSHOWN.has(field.classification) ? field : null;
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
  const byKey = new Map(fields.map((field) => [field.key, field] as const));
  const order = new Set([
    ...fields.map((field) => field.key).filter((key) => key === "title" || key === "type"),
    ...(options.savedOrder ?? []),
    ...resolved.properties.map((entry) => entry.key),
    ...byKey.keys(),
  ]);
  return [...order].flatMap((key) => byKey.get(key) ?? []);
}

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
  const unsupported = new Set(only((field) => field.classification === UNSUPPORTED).keys());
  const classifications = new Map(classified.map((field) => [field.key, field.classification] as const));
  for (const key of heldKeys) {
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
    classifyKey: (key) => byKey.get(key)?.classification ?? classifications.get(key) ?? UNKNOWN,
  };
}

function withTypeOptions(field: ClassifiedField, type: string, registry: SchemaRegistry): ClassifiedField {
  const { readOnly, ...choice } = noteTypeFieldOptions(type, { registry });
  if (!readOnly) return { ...field, ...choice };
  const classification =
    field.classification === PropertyFieldClass.ADDRESSABLE ? PropertyFieldClass.READ_ONLY : field.classification;
  return { ...field, ...choice, readOnly: true, removable: false, editable: false, classification };
}

/** The values that a record really holds. */
function heldValues(record: Values | null | undefined): Record<string, unknown> {
  return recordFrom(Object.entries(record ?? {}).filter(([, value]) => value !== undefined));
}
