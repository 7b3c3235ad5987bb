import { isPlainObject } from "../../../shared/json/values";
import { BANNER_KEY, BUILTIN_VALUE_COLORS } from "../types/builtins";
import { builtinPropertyCapabilities, isConfigurableBuiltin } from "./capabilities";
import { conditionalStyleFor, normalizeConditionalRules } from "./conditional-formatting";
import type {
  BuiltinPropertyConfig,
  ColorPair,
  ListOption,
  PropertyDefinition,
  PropertyDefinitions,
  Theme,
} from "./definition";
import { isDerivedProperty } from "./derived";
import type { CalculatedResult, PropertyFieldSpec, PropertyFieldType } from "./field-spec";
import { hasColors, hasSeparateColors, listOptionStyleMaps, listOptionsOf, resolveOptionColors } from "./list-options";
import { ownValue, recordFrom } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

/** The banner is an image without anybody having defined it. */
const BANNER: PropertyDefinition = { type: "image", label: "Banner" };

type Values = Readonly<Record<string, unknown>>;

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

/** The field that edits a property of each defined type. Lookups and rollups have none. */
export const FIELD_TYPES: Readonly<Record<string, PropertyFieldType>> = recordFrom(
  Object.entries({
    text: "wikitext",
    number: "number",
    date: "formatted-date",
    checkbox: "checkbox",
    list: "list-select",
    reference: "reference",
    image: "image",
    calculated: "calculated",
  } as const),
);

const PENDING: CalculatedResult = Object.freeze({ ok: true, value: null, display: "", error: null });

/** The row of a custom property on a note that holds `values`. */
export function propertyFieldSpecFromDefinition(
  key: string,
  given: PropertyDefinition | null | undefined,
  values: Values,
  context: PropertyFieldContext,
): PropertyFieldSpec {
  const definition: PropertyDefinition = isPlainObject(given) ? given : key === BANNER_KEY ? BANNER : {};
  const spec: PropertyFieldSpec = {
    key,
    label: definition.label || key,
    type: fieldTypeFor(definition, ownValue(values, key)),
    removable: true,
    ...settingsOfType(key, definition, values, context),
  };
  const rules = definition.type === "list" ? [] : normalizeConditionalRules(definition.conditionalFormatting?.rules);
  if (rules.length === 0) return spec;
  const styleFor = (value: unknown) => conditionalStyleFor(value, definition, rules);
  const current = spec.calculatedResult ? spec.calculatedResult.value : ownValue(values, key);
  return { ...spec, conditionalStyleForValue: styleFor, conditionalStyle: styleFor(current) };
}

/** They show one value of several, if any. */
const FOR_ONE_VALUE: readonly PropertyFieldType[] = [
  "list-select",
  "formatted-date",
  "number",
  "checkbox",
  "reference",
  "image",
];

/** A text field would write a list back as text, and a field for one value would replace several by it. */
function fieldTypeFor({ type }: PropertyDefinition, value: unknown): PropertyFieldType {
  const defined = FIELD_TYPES[type ?? ""] ?? "wikitext";
  if (!Array.isArray(value)) return defined;
  return defined === "wikitext" || (value.length > 1 && FOR_ONE_VALUE.includes(defined)) ? "list" : defined;
}

function settingsOfType(
  key: string,
  definition: PropertyDefinition,
  values: Values,
  context: PropertyFieldContext,
): Partial<PropertyFieldSpec> {
  switch (definition.type) {
    case "number": {
      const min = boundOf(definition.min);
      const max = boundOf(definition.max);
      return {
        decimals: definition.decimals ?? 0,
        ...(min === undefined ? {} : { min }),
        ...(max === undefined ? {} : { max }),
      };
    }
    case "date":
      return { dateFormat: definition.format, dateCustomFormat: definition.customFormat };
    case "list": {
      const options = listOptionsOf(definition);
      const { optionColors, optionIcons } = listOptionStyleMaps(definition, context.theme);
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
    case "reference":
      return { referenceQuery: definition.query?.trim() || "type:note" };
    case "calculated":
      return {
        readOnly: true,
        valueType: definition.valueType ?? "number",
        expression: definition.expression ?? "",
        calculatedResult: calculate(key, definition, values, context),
      };
    default:
      return {};
  }
}

function calculate(
  key: string,
  definition: PropertyDefinition,
  values: Values,
  { calculations, definitions: defs }: PropertyFieldContext,
): CalculatedResult {
  if (!calculations) return PENDING;
  const id = ownValue(values, "id");
  const related = typeof id === "string" ? calculations.createDerivedValueResolver(id, { defs }) : undefined;
  const getValue = (name: string) => ownValue(values, name);
  const result = calculations.evaluateCalculatedProperty(key, definition, { defs, getValue, related });
  return related?.pending ? PENDING : result;
}

/** The rows of a note's custom properties, in the note's order. Lookups and rollups show with the note's type. */
export function customPropertyFieldSpecs(
  record: Values,
  context: PropertyFieldContext,
  options: { readonly values?: Values; readonly includeCalculated?: boolean } = {},
): PropertyFieldSpec[] {
  const { definitions } = context;
  const values = options.values ?? record;
  const specs = new Map<string, PropertyFieldSpec>();
  for (const key of Object.keys(record)) {
    const definition = ownValue(definitions, key);
    if (!isCustomPropertyKey(key) || isDerivedProperty(definition)) continue;
    specs.set(key, propertyFieldSpecFromDefinition(key, definition, values, context));
  }
  if (options.includeCalculated) {
    for (const [key, definition] of Object.entries(definitions)) {
      if (definition.type !== "calculated" || specs.has(key)) continue;
      specs.set(key, propertyFieldSpecFromDefinition(key, definition, values, context));
    }
  }
  return [...specs.values()];
}

/** Built-in rows with the display settings that the vault gives them. */
export function applyBuiltinPropertyConfig(
  fields: readonly PropertyFieldSpec[],
  context: PropertyFieldContext,
): PropertyFieldSpec[] {
  return fields.map((field) => {
    const config = context.getBuiltinPropertyConfig(field.key);
    if (!config) return field;
    const { dateFormat, conditionalType } = builtinPropertyCapabilities(field.key);
    const rules = config.conditionalFormatting?.rules;
    return {
      ...field,
      ...(isConfigurableBuiltin(field.key) ? { configurable: true } : {}),
      ...(dateFormat && field.type === "date"
        ? { type: "formatted-date" as const, dateFormat: config.format, dateCustomFormat: config.customFormat }
        : {}),
      ...(config.optionColors ? { optionColors: config.optionColors } : {}),
      ...(conditionalType && rules
        ? { conditionalStyleForValue: (value: unknown) => conditionalStyleFor(value, { type: conditionalType }, rules) }
        : {}),
    };
  });
}

/** The colours of one value, from its choice, the settings of a built-in property or the application itself. */
export function propertyValueColors(
  key: string,
  value: unknown,
  context: PropertyFieldContext,
  theme: Theme = context.theme,
): ColorPair | null {
  if (typeof value !== "string") return null;
  const definition = ownValue(context.definitions, key);
  const option = listOptionsOf(definition).find((candidate) => candidate.value === value);
  const chosen = option && resolveOptionColors(option, theme, hasSeparateColors(definition));
  if (hasColors(chosen)) return chosen;
  const configured = ownValue(context.getBuiltinPropertyConfig(key)?.optionColors, value);
  return hasColors(configured) ? configured : (ownValue(ownValue(BUILTIN_VALUE_COLORS, key), value) ?? null);
}

/** What a property starts with when a note gains it; undefined for properties that store nothing. */
export function defaultPropertyValue(type: string | undefined, definition?: PropertyDefinition | null): unknown {
  if (type === "calculated" || type === "lookup" || type === "rollup") return undefined;
  const own = definition?.defaultValue;
  if (own !== undefined && own !== null && own !== "") return own;
  return type === "checkbox" ? false : "";
}

function boundOf(bound: unknown): number | undefined {
  if (bound === undefined || bound === null || bound === "") return undefined;
  const number = Number(bound);
  return Number.isNaN(number) ? undefined : number;
}
