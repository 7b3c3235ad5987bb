/*
 * Works out which fields the filter of a view can name, and what type each has. The full list
 * joins several sources and takes in names from stored rules, so that a rule can find its field
 * even when its property has no definition. The grouped form feeds the names found in the loaded
 * rows into that same list, then splits it by whether the rows have something to show. Nothing is
 * kept between calls: each one reads the definitions, the view and, where needed, the rows again.
 */
import { isListedProperty, listedDefinition } from "../../note/properties/listed-properties";
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { FieldComparison } from "../../records/search/search-config";
import { numberOf } from "../../search/dates/match";
import {
  BUILTIN_FILTER_FIELDS,
  buildCustomFilterFields,
  type FilterField,
  filterFieldFor,
} from "../../search/filters/fields";
import { NUMBER_OPERATORS } from "../../search/filters/operators";
import { customKey, rowValue } from "../../search/filters/rows";
import { isEmptyValue } from "../../search/formulas/values";
import { compareInLocale, derivedFilterDefinition } from "../../search/relations/columns";
import { builtinColumn, isBesideColumn } from "../columns/builtin-columns";
import { propertyNamesOf } from "../columns/values";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { withColumnNames } from "../fields/column-names";

export interface FilterFieldGroups {
  /** Those that some loaded row has a value for. */
  readonly here: readonly FilterField[];
  /**
   * The rest, in the order of the full list. A field stands in one group only.
   */
  readonly others: readonly FilterField[];
}

/**
 * What the shown view can be filtered by: built-in fields, the properties of the vault, the view's own columns, and
 * those properties that nobody defined, when they are named here or by a filter.
 */
export function filterFields(view: SearchView, names: Iterable<string> = []): readonly FilterField[] {
  const definitions = currentPropertyDefinitions();
  const { filter: custom } = buildCustomFilterFields(definitions);
  const undefinedNames = new Set(names);
  // Rules count as well as the names passed in, or the chip of a stored comparison on an undefined
  // property would have no field.
  for (const rule of storedRules(view)) {
    const name = customKey(rule.property);
    if (name !== null) undefinedNames.add(name);
  }
  // A name with a definition is left to the custom fields, and one that a built-in column claims
  // is dropped unless it may stand beside that column.
  const found = [...undefinedNames]
    .filter(
      (name) =>
        !valueNamed(definitions, name) && (!builtinColumn(name) || isBesideColumn(name)) && isListedProperty(name),
    )
    .map((name) => undefinedField(view, name))
    .sort((a, b) => compareInLocale(a.label, b.label));
  return [...BUILTIN_FILTER_FIELDS, ...custom, ...found, ...derivedFilterFields(view)];
}

/**
 * Includes the presets that this view is not linked to, since the preset editor can open any of
 * them.
 */
function storedRules({ active, config }: SearchView): readonly FieldComparison[] {
  return [active.filter, ...config.filterPresets.map(({ filters }) => filters)].flat();
}

/** Compared as numbers when its values are. */
function undefinedField(view: SearchView, name: string): FilterField {
  const key = `custom:${name}`;
  const { label } = view.parts.columns.resolve(key);
  // Names that get here have no definition in the vault, hence the empty record.
  const known = listedDefinition({}, name);
  if (known) return filterFieldFor(key, label, known);
  // Blank values are left out, so that 3, blank and 7 still count as numbers.
  const values = view.rows.map(({ custom }) => valueNamed(custom, name)).filter((value) => !isEmptyValue(value));
  // The length test matters because `every` is true for an empty list. Without values, a stored
  // rule with a number operator decides instead.
  const isNumeric =
    values.length > 0
      ? values.every((value) => numberOf(value) !== null)
      : storedRules(view).some(({ property, operator }) => property === key && NUMBER_OPERATORS.has(operator));
  return filterFieldFor(key, label, isNumeric ? { type: "number" } : undefined);
}

/** The same, with those first that say something here. It looks through the rows: only for what is about to be shown. */
export function filterFieldGroups(view: SearchView): FilterFieldGroups {
  const names = propertyNamesOf(view.rows);
  const here = new Set<FilterField>();
  const others: FilterField[] = [];
  for (const field of withColumnNames(view, filterFields(view, names))) {
    const name = customKey(field.key);
    // A custom field whose name no row carries is put aside without a look at the values.
    if ((name === null || names.has(name)) && fieldHasValues(field, view.rows)) here.add(field);
    else others.push(field);
  }
  return { here: [...here], others };
}

/** The lookups and rollups among the view's columns. */
export function derivedFilterFields(view: SearchView): FilterField[] {
  const { active, parts } = view;
  // Derived columns count even when they are not among the shown ones; the set below drops a key
  // that stands in both lists.
  const keys = [
    ...active.columns.map(({ key }) => key),
    ...Object.keys(active.derivedColumns ?? {}).map((id) => `derived:${id}`),
  ];
  return [...new Set(keys)].flatMap((key) => {
    const { source, derivedSpec, sortable, label, dataKey } = parts.columns.resolve(key);
    if (source !== "derived" || !derivedSpec || !sortable) return [];
    // A derived column with a data key is filtered as the custom property of that key, not under
    // its own.
    return [filterFieldFor(dataKey ? `custom:${dataKey}` : key, label, derivedFilterDefinition(derivedSpec))];
  });
}

/**
 * The order of the tests matters. "occurs" is made of two dates, either of which is enough.
 * Derived fields are taken to have values unseen, because the row lookup at the end is given no
 * derived data.
 */
export function fieldHasValues({ key }: Pick<FilterField, "key">, rows: readonly ViewRow[]): boolean {
  if (key === "occurs") return rows.some(({ start, end }) => Boolean(start || end));
  if (key.startsWith("derived:")) return true;
  return rows.some((row) => !isEmptyValue(rowValue(row, key, { defs: {}, derived: null })));
}
