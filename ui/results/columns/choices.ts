/*
 * Lists the fields that a view offers for sorting and for grouping its rows. Both lists join
 * built-in keys, taken from a fixed set where some row has a value, with properties found in the
 * rows as "custom:" keys and with derived columns. choicesOf then drops duplicates, looks up the
 * labels and sorts by them.
 */
import { isListedProperty } from "../../note/properties/listed-properties";
import { ownValue } from "../../note/properties/plain-data";
import { isInternalPropertyKey } from "../../note/properties/property-keys";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { valueKindOf } from "../../search/value-kinds";
import type { FieldChoice, SearchColumnDef, ViewRow } from "../contract/columns";
import { hasOwnColumn, isBesideColumn } from "./builtin-columns";
import { hasRowValue, propertyNamesOf } from "./values";

const SORTABLE = [
  "title",
  "type",
  "folder",
  "status",
  "priority",
  "due",
  "start",
  "end",
  "duration",
  "date",
  "created",
  "updated",
  "fileModified",
  "habitQuantity",
];
const GROUPABLE = ["status", "priority", "due", "tags", "type", "folder", "start", "end", "date", "created", "updated"];

type Choice = FieldChoice & { readonly key: string };
type Resolve = (key: string) => SearchColumnDef;

/** The fields by which the rows can be sorted. */
export function sortKeyCandidates(
  definition: SearchViewDefinition,
  rows: readonly ViewRow[],
  resolve: Resolve,
): readonly Choice[] {
  const builtin = SORTABLE.filter((key) => rows.some((row) => hasRowValue(row, key)));
  // What a view is sorted by stays a choice, whatever it shows at the moment.
  const present = definition.sort.map(({ key }) => key);
  return choicesOf([...builtin, ...propertiesOf(rows), ...derivedKeys(definition, resolve), ...present], resolve);
}

/** The fields by which the rows can be grouped, after the choice of none. */
export function groupKeyCandidates(
  definition: SearchViewDefinition,
  rows: readonly ViewRow[],
  resolve: Resolve,
): readonly FieldChoice[] {
  const defs = currentPropertyDefinitions();
  const builtin = GROUPABLE.filter((key) => rows.some((row) => hasRowValue(row, key)));
  // An event's duration makes no groups, but a film's does.
  const properties = propertiesOf(rows, isBesideColumn).filter((key) => {
    // Cuts the prefix off again, "custom:genre" to "genre", to find the definition. Hidden
    // properties and those of an unordered kind are left out.
    const property = ownValue(defs, key.slice("custom:".length));
    return property?.hidden !== true && !valueKindOf(property).isUnordered;
  });
  const choices = choicesOf([...builtin, ...properties, ...derivedKeys(definition, resolve)], resolve);
  // Put in front after the sorting, so it stays first whatever the labels are.
  return [{ key: null, label: "No grouping" }, ...choices];
}

/**
 * With isBesideColumn as isOffered, a property "duration" counts even where no event has a
 * duration. Without it, hasOwnColumn wants a row in which both the event's duration and the
 * property have a value.
 */
function propertiesOf(rows: readonly ViewRow[], isOffered = (_name: string) => false): string[] {
  return [...propertyNamesOf(rows)]
    .filter((name) => hasOwnColumn(name, rows) || isOffered(name))
    .filter((name) => isListedProperty(name) && !isInternalPropertyKey(name))
    .map((name) => `custom:${name}`);
}

function derivedKeys({ columns, derivedColumns }: SearchViewDefinition, resolve: Resolve): string[] {
  const keys = [...Object.keys(derivedColumns ?? {}).map((id) => `derived:${id}`), ...columns.map(({ key }) => key)];
  return keys.flatMap((key) => {
    const { source, derivedSpec, sortable, dataKey } = resolve(key);
    if (source !== "derived" || !derivedSpec || !sortable) return [];
    // A derived column with a dataKey goes by its "custom:" key, so choicesOf merges it with a
    // property of the same name.
    return [dataKey ? `custom:${dataKey}` : key];
  });
}

function choicesOf(keys: readonly string[], resolve: Resolve): Choice[] {
  // Labels that differ only in case or accents fall back to the order of their keys, so the result
  // doesn't depend on the order in which keys came in.
  return [...new Set(keys)]
    .map((key) => ({ key, label: resolve(key).label }))
    .sort((a, b) => a.label.localeCompare(b.label, undefined, { sensitivity: "base" }) || (a.key < b.key ? -1 : 1));
}
