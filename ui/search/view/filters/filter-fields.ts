import { currentPropertyDefinitions } from "../../../note/properties/services";
import { BUILTIN_FILTER_FIELDS, buildCustomFilterFields, type FilterField, filterFieldFor } from "../../filters/fields";
import { customKey, rowValue } from "../../filters/rows";
import { isEmptyValue } from "../../formulas/values";
import { derivedFilterDefinition } from "../../relations/columns";
import { propertyNamesOf } from "../columns/values";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";

export interface FilterFieldGroups {
  /** Those that some loaded row has a value for. */
  readonly here: readonly FilterField[];
  readonly others: readonly FilterField[];
}

/** What the shown view can be filtered by: built-in fields, the properties of the vault, and the view's own columns. */
export function filterFields(view: SearchView): readonly FilterField[] {
  const { filter: custom } = buildCustomFilterFields(currentPropertyDefinitions());
  return [...BUILTIN_FILTER_FIELDS, ...custom, ...derivedFilterFields(view)];
}

/** The same, with those first that say something here. It looks through the rows: only for what is about to be shown. */
export function filterFieldGroups(view: SearchView): FilterFieldGroups {
  const names = propertyNamesOf(view.rows);
  const here = new Set<FilterField>();
  const others: FilterField[] = [];
  for (const field of filterFields(view)) {
    const name = customKey(field.key);
    if ((name === null || names.has(name)) && fieldHasValues(field, view.rows)) here.add(field);
    else others.push(field);
  }
  return { here: [...here], others };
}

/** The lookups and rollups among the view's columns. */
export function derivedFilterFields(view: SearchView): FilterField[] {
  const { active, parts } = view;
  const keys = [
    ...active.columns.map(({ key }) => key),
    ...Object.keys(active.derivedColumns ?? {}).map((id) => `derived:${id}`),
  ];
  return [...new Set(keys)].flatMap((key) => {
    const { source, derivedSpec, sortable, label, dataKey } = parts.columns.resolve(key);
    if (source !== "derived" || !derivedSpec || !sortable) return [];
    return [filterFieldFor(dataKey ? `custom:${dataKey}` : key, label, derivedFilterDefinition(derivedSpec))];
  });
}

export function fieldHasValues({ key }: Pick<FilterField, "key">, rows: readonly ViewRow[]): boolean {
  if (key === "occurs") return rows.some(({ start, end }) => Boolean(start || end));
  if (key.startsWith("derived:")) return true;
  return rows.some((row) => !isEmptyValue(rowValue(row, key, { derived: null })));
}
