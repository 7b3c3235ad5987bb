import { isPlainObject } from "../../../shared/json/values";
import { BANNER_KEY, BUILTIN_VALUE_COLORS, isFreeName } from "../types/builtins";
import { builtinPropertyCapabilities, isConfigurableBuiltin } from "./capabilities";
import { conditionalRulesOf, conditionalStyleFor, localDay } from "./conditional-formatting";
import type { ColorPair, PropertyDefinition, Theme } from "./definition";
import { isDerivedProperty, isFormulaProperty } from "./derived";
import type { PropertyFieldContext } from "./field-context";
import { FIELD_KINDS } from "./field-kinds";
import type { PropertyFieldSpec, PropertyFieldType } from "./field-spec";
import { inferPropertyDefinition } from "./infer";
import { type PropertyKind, propertyKindOf, valueTypeOf } from "./kinds";
import { hasColors, hasSeparateColors, resolveOptionColors } from "./list-option";
import { listOptionsOf } from "./list-options";
import { ownValue, valueNamed } from "./plain-data";
import { isCustomPropertyKey } from "./property-keys";

/** The banner is an image without anybody having defined it. */
const BANNER: PropertyDefinition = { type: "image", label: "Banner" };

type Values = Readonly<Record<string, unknown>>;

/**
 * The row of a custom property on a note that holds `values`. What no definition describes is shown as what it is: a folder
 * of somebody else has none.
 */
export function propertyFieldSpecFromDefinition(
  key: string,
  given: PropertyDefinition | null | undefined,
  values: Values,
  context: PropertyFieldContext,
): PropertyFieldSpec {
  const undefinedAs = () => (key === BANNER_KEY ? BANNER : inferPropertyDefinition(key, [ownValue(values, key)]));
  const definition: PropertyDefinition = isPlainObject(given) ? given : undefinedAs();
  const kind = propertyKindOf(definition);
  const spec: PropertyFieldSpec = {
    key,
    label: definition.label || key,
    type: fieldTypeFor(kind, ownValue(values, key)),
    removable: true,
    // The vault's settings have this name for what the application fills.
    ...(isFreeName(key) && { editable: false }),
    ...kind.fieldSettings?.(definition, { key, values, context }),
  };
  const rules = conditionalRulesOf(definition);
  if (rules.length === 0) return spec;
  const styleFor = (value: unknown) => conditionalStyleFor(value, definition, rules);
  const current = spec.calculatedResult ? spec.calculatedResult.value : ownValue(values, key);
  return { ...spec, conditionalStyleForValue: styleFor, conditionalStyle: styleFor(current) };
}

/** A text field would write a list back as text, and a field for one value would replace several by it. */
function fieldTypeFor({ field, source }: PropertyKind, value: unknown): PropertyFieldType {
  const { isText, takesSeveral } = FIELD_KINDS[field];
  if (!Array.isArray(value) || source === "formula" || takesSeveral) return field;
  return isText || value.length > 1 ? "list" : field;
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
    const definition = valueNamed(definitions, key);
    if (!(isCustomPropertyKey(key) || isFreeName(key)) || isDerivedProperty(definition)) continue;
    specs.set(key, propertyFieldSpecFromDefinition(key, definition, values, context));
  }
  if (options.includeCalculated) {
    for (const [key, definition] of Object.entries(definitions)) {
      if (!isFormulaProperty(definition) || specs.has(key)) continue;
      specs.set(key, propertyFieldSpecFromDefinition(key, definition, values, context));
    }
  }
  return [...specs.values()];
}

/** Built-in rows with the display settings that the vault gives them. */
export function applyBuiltinPropertyConfig(
  fields: readonly PropertyFieldSpec[],
  context: PropertyFieldContext,
  noteType: string,
): PropertyFieldSpec[] {
  return fields.map((field) => {
    const config = context.getBuiltinPropertyConfig(field.key);
    if (!config || isFreeName(field.key, noteType)) return field;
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
  const definition = valueNamed(context.definitions, key);
  const option = listOptionsOf(definition).find((candidate) => candidate.value === value);
  const chosen = option && resolveOptionColors(option, theme, hasSeparateColors(definition));
  if (hasColors(chosen)) return chosen;
  const configured = ownValue(context.getBuiltinPropertyConfig(key)?.optionColors, value);
  return hasColors(configured) ? configured : (ownValue(ownValue(BUILTIN_VALUE_COLORS, key), value) ?? null);
}

/** What a property starts with when a note gains it; undefined for properties that store nothing. */
export function defaultPropertyValue(type: string | undefined, definition?: PropertyDefinition | null): unknown {
  const { source, field } = propertyKindOf({ type });
  if (source !== "notes") return undefined;
  const own = definition?.defaultValue;
  return own !== undefined && own !== null && own !== "" ? own : FIELD_KINDS[field].empty;
}

/** The same as a note takes it: a date that starts with "today" has the day on which it is written. */
export function startingPropertyValue(definition: PropertyDefinition, today = localDay()): unknown {
  const value = defaultPropertyValue(definition.type, definition);
  return value === "today" && valueTypeOf(definition) === "date" ? today : value;
}
