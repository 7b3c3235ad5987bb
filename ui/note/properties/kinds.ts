import { datedValue } from "../../../shared/day-keys";
import type { CatalogValueType } from "../types/builtins";
import { readYesNo } from "../yes-no";
import type { ConditionalType, PropertyDefinition, PropertyType, StoredPropertyType } from "./definition";
import type { PropertyFieldContext } from "./field-context";
import type { CalculatedResult, PropertyFieldSpec, PropertyFieldType } from "./field-spec";
import { hasSeparateColors, optionStyleMaps, storedOptionsOf } from "./list-option";
import { ownValue, recordFrom } from "./plain-data";

/** What there is to know of a kind of property without a screen and without a vault. */
export interface PropertyKind {
  /** Its name where people choose a kind. */
  readonly label: string;
  /** People can choose it for a property of their own. */
  readonly isOffered: boolean;
  /** Where the values come from: notes hold them, a formula gives them, or they are read from related notes. */
  readonly source: "notes" | "formula" | "relation";
  /** The control for what a note holds there. */
  readonly field: PropertyFieldType;
  /** What the control needs to know of the definition. */
  readonly fieldSettings?: (definition: PropertyDefinition, note: FieldRequest) => Partial<PropertyFieldSpec>;
  /** What imports and audits take its values for. */
  readonly catalogType: CatalogValueType;
  /** The family of conditions by which rules colour its values. Text, unless said otherwise. */
  readonly conditions?: ConditionalType;
  /** Its values are choices, which have looks of their own and take none from rules. */
  readonly hasOptions?: true;
  /** What its values lead to. */
  readonly refersTo?: "note" | "file";
  /** A value as it is meant, however another program has written it. */
  readonly read?: (value: unknown) => unknown;
  /** The settings of a property that somebody just began to use, told by its values. */
  readonly settingsFrom?: (values: readonly unknown[]) => Partial<PropertyDefinition>;
  /** Why a definition can't be stored, as a sentence for people. */
  readonly problemOf?: (definition: PropertyDefinition) => string | null;
  /** What a person reads who may change its name and nothing else. */
  readonly renameHint?: string;
}

/** The note for which a control is made. */
export interface FieldRequest {
  readonly key: string;
  readonly values: Readonly<Record<string, unknown>>;
  readonly context: PropertyFieldContext;
}

/**
 * Every kind of property, in the order of menus. The layers above know more of each: how its values are found and ordered
 * (`VALUE_KINDS`), what people can set up (`kindSettings` of the panel that defines properties) and how cells show them
 * (`CELL_KINDS`).
 */
export const PROPERTY_KINDS: Readonly<Record<PropertyType, PropertyKind>> = {
  text: { label: "Text", isOffered: true, source: "notes", field: "wikitext", catalogType: "text" },
  number: {
    label: "Number",
    isOffered: true,
    source: "notes",
    field: "number",
    fieldSettings: numberSettings,
    catalogType: "number",
    conditions: "number",
    read: readNumber,
  },
  date: {
    label: "Date",
    isOffered: true,
    source: "notes",
    field: "formatted-date",
    fieldSettings: ({ format, customFormat }) => ({ dateFormat: format, dateCustomFormat: customFormat }),
    catalogType: "date",
    conditions: "date",
  },
  checkbox: {
    label: "Checkbox",
    isOffered: true,
    source: "notes",
    field: "checkbox",
    catalogType: "boolean",
    conditions: "checkbox",
    read: (value) => readYesNo(value) ?? value,
  },
  list: {
    label: "List",
    isOffered: true,
    source: "notes",
    field: "list-select",
    fieldSettings: optionSettings,
    catalogType: "list",
    hasOptions: true,
    settingsFrom: (values) => ({ options: optionsFrom(values), allowNewOptions: true }),
  },
  reference: {
    label: "Reference",
    isOffered: true,
    source: "notes",
    field: "reference",
    fieldSettings: ({ query }) => ({ referenceQuery: query?.trim() || ANY_NOTE }),
    catalogType: "reference",
    refersTo: "note",
    settingsFrom: () => ({ query: ANY_NOTE }),
    problemOf: ({ query }) =>
      typeof query === "string" && query.trim() !== "" ? null : "Say which notes can be chosen.",
  },
  image: {
    label: "Image",
    isOffered: true,
    source: "notes",
    field: "image",
    catalogType: "image",
    refersTo: "file",
  },
  calculated: {
    label: "Calculated",
    isOffered: true,
    source: "formula",
    field: "calculated",
    fieldSettings: calculatedSettings,
    catalogType: "text",
  },
  wikitext: { label: "Text", isOffered: false, source: "notes", field: "wikitext", catalogType: "unknown" },
  lookup: {
    label: "Lookup",
    isOffered: false,
    source: "relation",
    field: "wikitext",
    catalogType: "unknown",
    renameHint:
      "This property shows a value from related notes. Rename it here; change what it reads by adding a new column from a view’s Related notes picker.",
  },
  rollup: {
    label: "Rollup",
    isOffered: false,
    source: "relation",
    field: "wikitext",
    catalogType: "unknown",
    renameHint:
      "This property totals related notes. Rename it here; change what it calculates by adding a new column from a view.",
  },
};

/** The kinds that people can choose, and those of them that notes, and so imports, can be given values of. */
export const OFFERED_TYPES = (Object.keys(PROPERTY_KINDS) as PropertyType[]).filter(
  (type) => PROPERTY_KINDS[type].isOffered,
);
export const FILLABLE_TYPES = OFFERED_TYPES.filter((type) => PROPERTY_KINDS[type].source === "notes");

type KindDefinition = Pick<PropertyDefinition, "type" | "valueType">;

/** The kind of a property. One that nobody has defined holds text, as does one of a kind that isn't known here. */
export function propertyKindOf(definition: KindDefinition | null | undefined): PropertyKind {
  return ownValue(PROPERTY_KINDS, definition?.type ?? "") ?? PROPERTY_KINDS.text;
}

/** The kind of the values that a property has: of a formula, what it gives. */
export function valueTypeOf(definition: KindDefinition | null | undefined): StoredPropertyType {
  const { type = "text", valueType = "number" } = definition ?? {};
  const isFormula = propertyKindOf(definition).source === "formula";
  const given = !isFormula ? type : valueType === "boolean" ? "checkbox" : valueType;
  return isStoredType(given) ? given : "text";
}

function isStoredType(type: string): type is StoredPropertyType {
  return ownValue(PROPERTY_KINDS, type)?.source === "notes";
}

/** A property's value as its definition means it. */
export function asDefined(definition: KindDefinition | null | undefined, value: unknown): unknown {
  const { read } = propertyKindOf(definition);
  return read ? read(value) : value;
}

/** Digits count, however a note spells them. */
function readNumber(value: unknown): unknown {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : Number.NaN;
  return Number.isNaN(number) ? value : number;
}

// Controls

const ANY_NOTE = "type:note";
const MAX_INFERRED_OPTIONS = 100;
const PENDING: CalculatedResult = Object.freeze({ ok: true, value: null, display: "", error: null });

function numberSettings(definition: PropertyDefinition): Partial<PropertyFieldSpec> {
  const min = boundOf(definition.min);
  const max = boundOf(definition.max);
  return {
    decimals: definition.decimals ?? 0,
    ...(min === undefined ? {} : { min }),
    ...(max === undefined ? {} : { max }),
  };
}

function boundOf(bound: unknown): number | undefined {
  if (bound === undefined || bound === null || bound === "") return undefined;
  const number = Number(bound);
  return Number.isNaN(number) ? undefined : number;
}

function optionSettings(definition: PropertyDefinition, { key, context }: FieldRequest): Partial<PropertyFieldSpec> {
  const options = storedOptionsOf(definition);
  const { optionColors, optionIcons } = optionStyleMaps(options, context.theme, hasSeparateColors(definition));
  const { addListOption } = context;
  const allowNewOptions = definition.allowNewOptions === true;
  return {
    options: ["", ...options.map((option) => option.value)],
    optionLabels: recordFrom(options.map((option) => [option.value, option.label || option.value] as const)),
    ...(Object.keys(optionColors).length > 0 ? { optionColors } : {}),
    ...(Object.keys(optionIcons).length > 0 ? { optionIcons } : {}),
    allowNewOptions,
    ...(allowNewOptions && addListOption ? { onAddOption: (text: string) => addListOption(key, text) } : {}),
  };
}

/** One choice for each text, whatever its letter case: written as the first. */
function optionsFrom(values: readonly unknown[]): readonly { readonly value: string }[] {
  const byLowerCase = new Map<string, string>();
  for (const value of values) {
    if (typeof value !== "string") continue;
    const text = value.toLocaleLowerCase();
    if (!byLowerCase.has(text)) byLowerCase.set(text, value);
  }
  return [...byLowerCase.values()].slice(0, MAX_INFERRED_OPTIONS).map((value) => ({ value }));
}

function calculatedSettings(definition: PropertyDefinition, request: FieldRequest): Partial<PropertyFieldSpec> {
  return {
    readOnly: true,
    valueType: definition.valueType ?? "number",
    expression: definition.expression ?? "",
    calculatedResult: calculate(definition, request),
  };
}

function calculate(definition: PropertyDefinition, { key, values, context }: FieldRequest): CalculatedResult {
  const { calculations, definitions: defs } = context;
  if (!calculations) return PENDING;
  const id = ownValue(values, "id");
  const related = typeof id === "string" ? calculations.createDerivedValueResolver(id, { defs }) : undefined;
  const event = { type: ownValue(values, "type"), start: ownValue(values, "start"), custom: values };
  const getValue = (name: string) => datedValue(name, ownValue(values, name), event);
  const result = calculations.evaluateCalculatedProperty(key, definition, { defs, getValue, related });
  return related?.pending ? PENDING : result;
}
