/*
 * Translates a saved view into what the search works with, and turns the totals it asks for into
 * text. presentView is the base: it collects the values to be worked out and rewrites the keys of
 * filters, sorts and grouping, and both the search's options and the list of dependencies are
 * built on its result. Totals take a second path: footerTotalsOf decides what is asked, totalOf
 * answers it for a group's rows, and formatFooterValue words the answer. Property definitions come
 * from the installed services unless a caller passes them, so those services have to be in place
 * first.
 */
import type { PropertyDefinition, PropertyDefinitions, StoredPropertyType } from "../../note/properties/definition";
import { isDerivedProperty, isFormulaProperty } from "../../note/properties/derived";
import { propertyKindOf, valueTypeOf } from "../../note/properties/kinds";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { type Reference, referenceNames } from "../../note/properties/references";
import { currentPropertyDefinitions, readReference } from "../../note/properties/services";
import type { FieldComparison, SearchViewDefinition } from "../../records/search/search-config";
import type { SortRule } from "../../search/filters/sort";
import { derivedDependencies } from "../../search/live/arrangement";
import type { DerivedDependencies } from "../../search/live/row-changes";
import { reduceAggregate } from "../../search/relations/aggregate";
import { derivedColumnId, isLookupSortable, terminalValueType } from "../../search/relations/columns";
import { collectFormulaRelations } from "../../search/relations/formula-relations";
import { AGGREGATE_CALCULATIONS, type AggregateCalculation, type ResolvedSpec } from "../../search/relations/spec";
import type { SearchTotal } from "../../search/result";
import { VALUE_KINDS } from "../../search/value-kinds";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchViewOptions } from "../contract/options";
import type { ViewPresentationOptions } from "../contract/session";
import { propertyNameOf } from "../group-values";
import { builtinColumn } from "./builtin-columns";
import { computeCalculatedValue } from "./calculated";
import { derivedSpecOfProperty, namedDerivedId, resolveSpec } from "./resolve-column";
import { shownDate } from "./value-text";
import { readRowValue } from "./values";

type Specs = Readonly<Record<string, ResolvedSpec>>;

/** A view as the search sees it: the keys of its rules in the search's own form, and the values to work out. */
export interface Presentation {
  readonly filters: readonly FieldComparison[];
  readonly sorts: readonly SortRule[];
  /**
   * Keyed by the id alone, such as "named:City"; the rules name the same value as
   * "derived:named:City".
   */
  readonly derived: Specs;
  /** The grouping's key in the same form. */
  readonly groupBy: string | null;
}

/** Rows are sorted by a reference as people read it: by the title it leads to. */
const titleOfReference = (name: string) => `title-of:${name}`;

export function presentView(
  definition: SearchViewDefinition,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): Presentation {
  // Has to be filled before engineKey is used, because a key whose spec isn't found here is taken
  // for one the search can't use.
  const derived: Record<string, ResolvedSpec> = {};
  const add = (id: string, raw: unknown) => {
    // The first spec under an id stays, so a value that is shown and sorted by is resolved once.
    // One that can't be resolved is not stored and yields null.
    const spec = Object.hasOwn(derived, id) ? derived[id] : resolveSpec(raw, defs);
    if (spec) derived[id] = spec;
    return spec ?? null;
  };
  // The view's own columns are all taken in, shown or not, as rules may name any of them.
  for (const [id, raw] of Object.entries(definition.derivedColumns ?? {})) add(id, raw);
  const groupBy = groupKeyOf(definition);
  for (const key of [...shownKeys(definition), ...definition.filter.map(({ property }) => property), groupBy ?? ""]) {
    // Keys of derived columns were handled above, and built-in columns have nothing to work out.
    if (key === "" || derivedColumnId(key) !== null || builtinColumn(key)) continue;
    const name = propertyNameOf(key);
    const property = ownValue(defs, name);
    if (property && isDerivedProperty(property)) add(namedDerivedId(name), derivedSpecOfProperty(property));
    // A formula may gather values from other notes; each such relation becomes an entry of its own
    // beside the column's.
    for (const [id, relation] of collectFormulaRelations(property, defs)) add(id, relation);
  }
  /** The key under which the search finds a field. Null for a column that it can't order or test. */
  const engineKey = (key: string): string | null => {
    // "custom:City" and "City" both become "named:City" where City is defined as a lookup, rollup
    // or the like.
    const columnId = derivedColumnId(key) ?? (isDerivedName(key, defs) ? namedDerivedId(propertyNameOf(key)) : null);
    if (columnId !== null) {
      const spec = derived[columnId];
      // Null here makes the callers drop the rule instead of handing the search a key it can't
      // order by.
      return spec && isLookupSortable(spec) ? `derived:${columnId}` : null;
    }
    return builtinColumn(key) || key === "occurs" || key.startsWith("custom:") ? key : `custom:${key}`;
  };
  const sorts = definition.sort.flatMap(({ key, dir }): SortRule[] => {
    const name = propertyNameOf(key);
    // A sort by Client becomes one by "derived:title-of:Client", looked up along Client, then
    // title. If that can't be resolved, the sort goes on below with the plain key.
    if (!builtinColumn(key) && propertyKindOf(ownValue(defs, name)).refersTo === "note") {
      const spec = add(titleOfReference(name), { kind: "lookup", path: [name, "title"] });
      if (spec) return [{ property: `derived:${titleOfReference(name)}`, direction: dir }];
    }
    const property = engineKey(key);
    return property === null ? [] : [{ property, direction: dir }];
  });
  const filters = definition.filter.flatMap((rule) => {
    const property = engineKey(rule.property);
    // A rule whose key is already in the search's form is passed on as the same object; others are
    // copied, so the saved view is not changed.
    return property === null ? [] : [property === rule.property ? rule : { ...rule, property }];
  });
  return { filters, sorts, derived, groupBy: groupBy === null ? null : engineKey(groupBy) };
}

function isDerivedName(key: string, defs: PropertyDefinitions): boolean {
  // A built-in column wins over a property of the same name.
  return !builtinColumn(key) && isDerivedProperty(ownValue(defs, propertyNameOf(key)));
}

/** What a view groups its rows by. Boards of earlier versions keep it among their options. */
export function groupKeyOf({ group, options, type }: SearchViewDefinition): string | null {
  // The view's own group comes first, and the option is read for boards only. A blank key, or one
  // that isn't a text, counts as no grouping.
  const key = group?.["key"] ?? (type === "board" ? options?.["groupBy"] : null);
  return typeof key === "string" && key.trim() !== "" ? key : null;
}

/** The keys of all that a view shows, sorts by or counts, in any layout. */
function shownKeys({ columns, sort, options }: SearchViewDefinition): string[] {
  // Options can hold anything, so what isn't a list is passed over, and so are entries that aren't
  // texts.
  const listed = [options?.["cardProperties"], options?.["expandedCardProperties"]].flatMap((keys) =>
    Array.isArray(keys) ? keys.filter((key): key is string => typeof key === "string") : [],
  );
  // A hidden column drops out here but still comes in through a sort rule that names it.
  return [...columns.filter(({ visible }) => visible !== false), ...sort].map(({ key }) => key).concat(listed);
}

/** All that the view's search is given besides its text. */
export function presentationOptionsOf(
  definition: SearchViewDefinition,
  { includePrivate, noteId }: Pick<SearchViewOptions, "includePrivate" | "noteId">,
  resolve: (key: string) => SearchColumnDef,
): ViewPresentationOptions {
  // Empty parts are left out of the result altogether. The grouping's key is not among the
  // options.
  const { filters, sorts, derived } = presentView(definition);
  const totals = footerTotalsOf(definition, resolve);
  return {
    ...(includePrivate && { includePrivate }),
    ...(noteId && { contextNoteId: noteId }),
    presentationFilters: filters,
    presentationSortRules: sorts,
    ...(Object.keys(derived).length > 0 && { derivedColumns: derived }),
    ...(Object.keys(totals).length > 0 && { totals }),
  };
}

/** What the lookups, rollups and references of the shown rows hang on. */
export function derivedDependenciesOf(
  definition: SearchViewDefinition,
  rows: readonly ViewRow[],
): DerivedDependencies | null {
  const { derived, filters, sorts, groupBy } = presentView(definition);
  const dependencyIds = new Set<string>();
  // Without derived values the rows have no ids to gather, so walking them is spared.
  if (Object.keys(derived).length > 0) {
    for (const row of rows) {
      for (const value of Object.values(row.derived ?? {})) for (const id of value.ids ?? []) dependencyIds.add(id);
    }
  }
  const keys = [...filters, ...sorts].map(({ property }) => property);
  // When a rule or the grouping uses a derived value, a change in another note can move rows or
  // let them in, and not only alter a cell.
  const orderSensitive = [...keys, groupBy].some((key) => derivedColumnId(key) !== null);
  // References that lead nowhere have a null key and fall out.
  const titleIds = new Set(shownReferences(definition, rows).flatMap(({ key }) => key ?? []));
  const dependencies = derivedDependencies(derived, { dependencyIds, orderSensitive });
  // Titles can matter even where nothing is derived, and then the empty set of dependencies serves
  // as the base. Null means that the rows hang on no other note.
  return titleIds.size > 0 ? { ...(dependencies ?? NO_DEPENDENCIES), titleIds } : dependencies;
}

function shownReferences(definition: SearchViewDefinition, rows: readonly ViewRow[]): readonly Reference[] {
  // These names are in lower case, so a key is lowered before it is looked up.
  const references = referenceNames(currentPropertyDefinitions());
  const names = shownKeys(definition)
    .map(propertyNameOf)
    .filter((name) => references.has(name.toLowerCase()));
  return names.flatMap((name) => rows.flatMap((row) => readReference(valueNamed(row.custom, name), row.id)));
}

const NONE: ReadonlySet<string> = new Set();
const NO_DEPENDENCIES: DerivedDependencies = {
  dependencyIds: NONE,
  hopKeys: NONE,
  pathKeys: NONE,
  rollupProperties: NONE,
  orderSensitive: false,
};

// Totals

export const CALCULATION_LABELS: Readonly<Record<AggregateCalculation, string>> = {
  count: "Count",
  countFilled: "Filled",
  sum: "Sum",
  avg: "Average",
  min: "Min",
  max: "Max",
  earliest: "Earliest",
  latest: "Latest",
  percentChecked: "Checked",
};

export function columnValueType({ source, key, derivedSpec, definition }: SearchColumnDef): StoredPropertyType {
  // A derived column has the type of the value at the end of its path, or text when its spec is
  // missing.
  if (source === "derived") return derivedSpec ? terminalValueType(derivedSpec) : "text";
  if (source === "builtin") return builtinColumn(key)?.isDate ? "date" : key === "habitQuantity" ? "number" : "text";
  return valueTypeOf(definition as PropertyDefinition | undefined);
}

export function footerCalculations(column: SearchColumnDef): readonly AggregateCalculation[] {
  // What a formula gathers from other notes isn't there yet when the search adds up.
  if (column.source === "calculated" && hasRelations(column.definition)) return [];
  // A property that nobody defined may hold numbers.
  const type = column.source === "custom" && !column.definition ? "number" : columnValueType(column);
  // Counting works for any type; the rest depends on the kind of value.
  return ["count", "countFilled", ...(VALUE_KINDS[type].totals ?? [])];
}

function hasRelations(definition: SearchColumnDef["definition"]): boolean {
  return collectFormulaRelations(definition as PropertyDefinition, currentPropertyDefinitions()).size > 0;
}

export interface TotalRequest {
  readonly calc: AggregateCalculation;
  readonly property: string;
}

export function footerTotalsOf(
  { type, columns }: SearchViewDefinition,
  resolve: (key: string) => SearchColumnDef,
): Readonly<Record<string, TotalRequest>> {
  const totals: Record<string, TotalRequest> = {};
  for (const { key, visible, footer } of type === "table" ? columns : []) {
    // A footer that isn't one of the known calculations finds nothing, and its column gets no
    // total.
    const calc = AGGREGATE_CALCULATIONS.find((known) => known === footer);
    if (visible === false || !calc) continue;
    const column = resolve(key);
    // A saved footer may no longer suit its column, such as a sum on the title, and is then passed
    // over.
    if (!footerCalculations(column).includes(calc)) continue;
    const { derivedId, source, dataKey } = column;
    // Derived columns go by their id, built-in ones by their own key, and all others by the
    // property's name with its prefix, so "Price" asks for "custom:Price".
    const property =
      derivedId !== undefined ? `derived:${derivedId}` : source === "builtin" ? key : `custom:${dataKey}`;
    totals[key] = { calc, property };
  }
  return totals;
}

export function formatFooterValue(total: SearchTotal | undefined, column: SearchColumnDef): string {
  // Zero is a value and is shown as such; only a missing one becomes a dash.
  if (!total || total.value === null || total.value === undefined) return "—";
  return footerText(total, column) + (total.partial ? " (partial)" : "");
}

function footerText({ calc, value }: SearchTotal, { definition }: SearchColumnDef): string {
  // The value is already in percent, so 66.7 becomes "67%".
  if (calc === "percentChecked") return `${Math.round(Number(value))}%`;
  if (calc === "earliest" || calc === "latest") {
    return shownDate(value);
  }
  if (typeof value !== "number") return String(value);
  const decimals = (definition as { readonly decimals?: unknown } | undefined)?.decimals;
  // The number formatter throws on digits outside its range, so 25 is cut to 20 and -1 raised to
  // 0. Without a whole number there are at most two decimals. This is only an upper limit: 9 stays
  // "9".
  const maximumFractionDigits = Number.isInteger(decimals) ? Math.min(20, Math.max(0, Number(decimals))) : 2;
  return value.toLocaleString(undefined, { maximumFractionDigits });
}

/** One total over the rows of a group. */
export function totalOf(rows: readonly ViewRow[], { calc, property }: TotalRequest): SearchTotal {
  const columnId = derivedColumnId(property);
  const defs = currentPropertyDefinitions();
  const name = propertyNameOf(property);
  // A built-in column never takes the definition of a property that shares its name.
  const definition = builtinColumn(property) ? undefined : ownValue(defs, name);
  let isIncomplete = false;
  const values = rows.map((row) => {
    // Rows don't carry a formula's result, so it is computed here from each row: prices 1 and 2 at
    // a rate of 3 give 3 and 6.
    if (isFormulaProperty(definition)) return computeCalculatedValue(row, definition, name, defs).value;
    if (columnId === null) return readRowValue(row, property);
    const value = ownValue(row.derived, columnId);
    // One incomplete value marks the whole total as partial, whether or not that value can be
    // counted.
    if (value?.completeness) isIncomplete = true;
    // A value that is missing or not ready counts as empty.
    return value?.status === "ok" ? value.value : null;
  });
  const { value, skipped } = reduceAggregate(calc, values);
  // An average of 1, 2 and "x" gives 1.5 with one value skipped, so it is partial.
  return { calc, value, partial: isIncomplete || skipped > 0 };
}
