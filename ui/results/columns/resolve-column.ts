import { localDayOf, toInputDateTime } from "../../editor/properties/date-times";
import type { BuiltinPropertyConfig, PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedProperty } from "../../note/properties/derived";
import { columnWidthSettings, listOptionsOf } from "../../note/properties/list-options";
import { listedDefinition } from "../../note/properties/listed-properties";
import { ownValue } from "../../note/properties/plain-data";
import { builtinPropertyDefinition, currentPropertyDefinitions } from "../../note/properties/services";
import { linkedText } from "../../note/text/plain-links";
import { noteTypeDescendants } from "../../note/types/family";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { isChecked } from "../../note/yes-no";
import { formatViewDate } from "../../records/search/date-display";
import { formulaDependencies } from "../../search/formulas/compile";
import { displayText } from "../../search/formulas/values";
import { derivedColumnId, isLookupSortable, terminalValueType } from "../../search/relations/columns";
import { describeRollup } from "../../search/relations/labels";
import { resolveDerivedSpec } from "../../search/relations/resolve";
import type { DerivedValue, ResolvedSpec } from "../../search/relations/spec";
import { getSettings } from "../../vault/settings/settings";
import type { CellEditorKind, SearchColumnDef, SearchDerivedColumns, ViewRow } from "../contract/columns";
import type { SearchViewData } from "../contract/options";
import { propertyNameOf } from "../group-values";
import { builtinColumn } from "./builtin-columns";
import { computeCalculatedValue } from "./calculated";

/** What is shown in place of a value whose note is gone, or isn't shared. */
export const MISSING_VALUE_LABELS = { missing: "Missing file", unreadable: "Not shared" } as const;

export type TitleSource = Pick<SearchViewData, "getFile">;

export interface ResolveContext {
  readonly data: TitleSource | null;
  readonly derivedColumns?: SearchDerivedColumns;
  readonly defs?: PropertyDefinitions;
}

/** Under which a row carries the value of a lookup or rollup that is a property. */
export function namedDerivedId(name: string): string {
  return `named:${name}`;
}

/** The lookup or rollup that a property is. */
export function derivedSpecOfProperty(definition: PropertyDefinition): unknown {
  const { type, path, via, filter, calc, field } = definition;
  return { kind: type, path, via, filter, calc, field };
}

/** Resolves a relation against the vault's properties and types. */
export function resolveSpec(raw: unknown, defs: PropertyDefinitions): ResolvedSpec | null {
  const { definitions } = getNoteTypeRegistry().getSnapshot();
  return resolveDerivedSpec(raw, defs, { sourceTypesFor: (type) => noteTypeDescendants(type, { definitions }) });
}

/** What a column key means. */
export function resolveSearchColumn(key: string, context: ResolveContext): SearchColumnDef {
  const { derivedColumns, defs = currentPropertyDefinitions() } = context;
  const derivedId = derivedColumnId(key);
  if (derivedId !== null) return resolveDerivedColumn(key, derivedId, ownValue(derivedColumns ?? {}, derivedId), defs);
  const builtin = builtinColumn(key);
  if (builtin) {
    const { label: usualLabel, get, isDate, ...column } = builtin;
    const known = builtinPropertyDefinition(key);
    const definition = known ?? { key, label: usualLabel };
    const config = definition as BuiltinPropertyConfig & Pick<PropertyDefinition, "type">;
    return {
      ...columnWidthSettings(definition),
      ...column,
      label: usualLabel,
      source: "builtin",
      definition,
      readOnly: column.readOnly ?? false,
      get: isDate
        ? (row) => shownDate(get(row), key === "due" && row.type === "task" ? taskFormat(config) : config)
        : get,
    };
  }
  const name = propertyNameOf(key);
  const definition = listedDefinition(defs, name);
  if (definition && isDerivedProperty(definition)) {
    const column = resolveDerivedColumn(key, namedDerivedId(name), derivedSpecOfProperty(definition), defs);
    const label = definition.label || name;
    return { ...column, ...columnWidthSettings(definition), definition, dataKey: name, label, spokenLabel: label };
  }
  return resolveCustomColumn(key, name, definition, context.data, defs);
}

function resolveCustomColumn(
  key: string,
  name: string,
  definition: PropertyDefinition | undefined,
  data: TitleSource | null,
  defs: PropertyDefinitions,
): SearchColumnDef {
  const column = { ...columnWidthSettings(definition), key, dataKey: name, label: definition?.label || name };
  const read = (row: ViewRow) => ownValue(row.custom, name);
  if (!definition) return { ...column, source: "custom", get: (row) => plainText(read(row)) };
  if (definition.type === "calculated") {
    const { expression = "" } = definition;
    return {
      ...column,
      source: "calculated",
      definition,
      readOnly: true,
      expression,
      dependencies: formulaDependencies(expression),
      get: (row) => computeCalculatedValue(row, definition, name, defs).display,
    };
  }
  const options = listOptionsOf(definition).map(({ value }) => value);
  return {
    ...column,
    source: "custom",
    definition,
    editorType: EDITORS[definition.type ?? ""] ?? "wikitext",
    ...(options.length > 0 && { options: ["", ...options] }),
    ...(definition.type === "reference" && { referenceQuery: definition.query || "type:note" }),
    ...(definition.readOnly === true && { readOnly: true }),
    get: (row) => customText(read(row), definition, data),
  };
}

const EDITORS: Readonly<Record<string, CellEditorKind>> = {
  text: "wikitext",
  number: "number",
  date: "formatted-date",
  checkbox: "checkbox",
  list: "select",
  reference: "reference",
  image: "image",
};

function customText(value: unknown, definition: PropertyDefinition, data: TitleSource | null): string {
  if (value === undefined || value === null || value === "") return definition.type === "checkbox" ? "☐" : "";
  switch (definition.type) {
    case "date":
      return shownDate(localDayOf(value), definition);
    case "checkbox":
      return isChecked(value) ? "☑" : "☐";
    case "reference":
      return [value]
        .flat()
        .map((one) => data?.getFile(String(one))?.title ?? linkedText(one) ?? MISSING_VALUE_LABELS.missing)
        .join(", ");
    default:
      return plainText(value);
  }
}

export function plainText(value: unknown): string {
  return Array.isArray(value) ? value.map(displayText).join(", ") : displayText(value);
}

/** Tasks have a date format of their own in the settings. That of the property still goes before it. */
function taskFormat(config: BuiltinPropertyConfig): Pick<PropertyDefinition, "format" | "customFormat"> {
  const { taskDateFormat, taskDateCustomFormat } = getSettings().general;
  return config.format ? config : { format: taskDateFormat, customFormat: taskDateCustomFormat };
}

/**
 * A date as the property's own format has it, else as the person reads dates. A moment has the day that it has here: in
 * the evening or the morning, that of UTC is another one.
 */
export function shownDate(
  value: unknown,
  { type, format, customFormat }: Pick<PropertyDefinition, "type" | "format" | "customFormat"> = {},
): string {
  const { general } = getSettings();
  const shown = (type === "datetime" && toInputDateTime(value)) || value;
  return formatViewDate(shown, general, format || undefined, customFormat || undefined);
}

function resolveDerivedColumn(
  key: string,
  derivedId: string,
  raw: unknown,
  defs: PropertyDefinitions,
): SearchColumnDef {
  const spec = raw === undefined ? null : resolveSpec(raw, defs);
  const label = spec ? derivedLabel(spec, defs) : derivedId;
  return {
    key,
    label,
    spokenLabel: label.replaceAll(" › ", ", then "),
    source: "derived",
    readOnly: true,
    derivedId,
    derivedSpec: spec,
    sortable: spec !== null && isLookupSortable(spec),
    get: (row) => formatDerivedValue(ownValue(row.derived, derivedId), spec),
  };
}

export function derivedLabel(spec: ResolvedSpec, defs: PropertyDefinitions): string {
  if (spec.kind === "rollup") {
    const { via, calc, field } = spec;
    return describeRollup({ via, calc, ...(field && { field: field.key }) }, defs);
  }
  return spec.path.map((key) => builtinColumn(key)?.label ?? (ownValue(defs, key)?.label || key)).join(" › ");
}

/** The text of a lookup's or rollup's value. */
export function formatDerivedValue(value: DerivedValue | undefined, spec: ResolvedSpec | null): string {
  if (!value) return "";
  if (value.status === "missing" || value.status === "unreadable") return MISSING_VALUE_LABELS[value.status];
  if (value.status !== "ok") return "";
  const type = spec ? terminalValueType(spec) : "text";
  if (spec?.kind === "rollup") {
    if (type !== "date") return value.display;
    return shownDate(value.value) + (value.completeness === "partial" ? " (partial)" : "");
  }
  if (type === "date") return shownDate(value.value, spec?.terminal.def ?? {});
  if (type === "checkbox") return isChecked(value.value) ? "☑" : "☐";
  return value.display;
}
