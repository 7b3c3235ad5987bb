import { datedValue } from "../../../shared/day-keys";
import type { BuiltinPropertyConfig, PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedProperty } from "../../note/properties/derived";
import { propertyKindOf, valueTypeOf } from "../../note/properties/kinds";
import { columnWidthSettings } from "../../note/properties/list-options";
import { listedDefinition } from "../../note/properties/listed-properties";
import { ownValue } from "../../note/properties/plain-data";
import {
  builtinPropertyDefinition,
  currentPropertyDefinitions,
  propertyFieldContext,
} from "../../note/properties/services";
import { isFreeName } from "../../note/types/builtins";
import { noteTypeDescendants } from "../../note/types/family";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { FILE_FIELDS } from "../../search/filters/rows";
import { formulaDependencies } from "../../search/formulas/compile";
import { shownText } from "../../search/formulas/values";
import { noteFieldValue } from "../../search/matching/fields";
import { derivedColumnId, isLookupSortable, terminalValueType } from "../../search/relations/columns";
import { describeRollup } from "../../search/relations/labels";
import { resolveDerivedSpec } from "../../search/relations/resolve";
import type { DerivedValue, ResolvedSpec } from "../../search/relations/spec";
import { getSettings } from "../../vault/settings/settings";
import type { SearchColumnDef, SearchDerivedColumns, ViewRow } from "../contract/columns";
import { propertyNameOf } from "../group-values";
import { builtinColumn, propertyInPlace } from "./builtin-columns";
import { computeCalculatedValue } from "./calculated";
import { CELL_KINDS } from "./cell-kinds";
import { MISSING_VALUE_LABELS, shownDate } from "./value-text";

export interface ResolveContext {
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
      get(row) {
        const own = get(row);
        if (own === "") return shownText(propertyInPlace(row, key));
        if (!isDate) return own;
        return shownDate(datedValue(key, own, row), key === "due" && row.type === "task" ? taskFormat(config) : config);
      },
    };
  }
  const name = propertyNameOf(key);
  const definition = listedDefinition(defs, name);
  if (definition && isDerivedProperty(definition)) {
    const column = resolveDerivedColumn(key, namedDerivedId(name), derivedSpecOfProperty(definition), defs);
    const label = definition.label || name;
    return { ...column, ...columnWidthSettings(definition), definition, dataKey: name, label, spokenLabel: label };
  }
  return resolveCustomColumn(key, name, definition, defs);
}

function resolveCustomColumn(
  key: string,
  name: string,
  definition: PropertyDefinition | undefined,
  defs: PropertyDefinitions,
): SearchColumnDef {
  const column = { ...columnWidthSettings(definition), key, dataKey: name, label: ownLabel(name, definition) };
  const read = (row: ViewRow) => noteFieldValue(row, name);
  if (!definition) return { ...column, source: "custom", get: (row) => shownText(read(row)) };
  const { source, field, fieldSettings } = propertyKindOf(definition);
  if (source === "formula") {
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
  const { text } = CELL_KINDS[valueTypeOf(definition)];
  const { options, referenceQuery } =
    fieldSettings?.(definition, { key: name, values: {}, context: propertyFieldContext() }) ?? {};
  return {
    ...column,
    source: "custom",
    definition,
    editorType: field,
    ...(options && { options }),
    ...(referenceQuery && { referenceQuery }),
    ...(definition.readOnly === true && { readOnly: true }),
    get: (row) => text(read(row), definition, row.id),
  };
}

function ownLabel(name: string, definition: PropertyDefinition | undefined): string {
  // The file has a column of the same name.
  if (FILE_FIELDS.has(name)) return definition?.label || `${name} (property)`;
  // In most notes such a name is somebody's own.
  return isFreeName(name) ? name : definition?.label || name;
}

/** Tasks have a date format of their own in the settings. That of the property still goes before it. */
function taskFormat(config: BuiltinPropertyConfig): Pick<PropertyDefinition, "format" | "customFormat"> {
  const { taskDateFormat, taskDateCustomFormat } = getSettings().general;
  return config.format ? config : { format: taskDateFormat, customFormat: taskDateCustomFormat };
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
  if (!spec) return value.display;
  const type = terminalValueType(spec);
  if (spec.kind === "rollup") {
    if (type !== "date") return value.display;
    return shownDate(value.value) + (value.completeness === "partial" ? " (partial)" : "");
  }
  const { value: held, title, display } = value;
  // The search has found the titles, and says what went wrong with a formula.
  if (title !== undefined || held === null) return title ?? display;
  const { text } = CELL_KINDS[type];
  // Of several notes each has a value.
  return [held]
    .flat()
    .map((one) => text(one, spec.terminal.def ?? {}, ""))
    .join(", ");
}
