import { compareText } from "../../../shared/json/values";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import { onThisClock } from "../../records/search/date-display";
import { momentOf, numberOf } from "../dates/match";
import { displayText, isEmptyValue } from "../formulas/values";
import { compareDerivedValues, compareInLocale, derivedColumnId } from "../relations/columns";
import { type SortKey, valueKindOf } from "../value-kinds";
import { customKey, type FilterRow, fieldDefinition, type RowDerivedAccess, type RowFields, rowValue } from "./rows";

export interface SortRule {
  readonly property: string;
  readonly direction: "asc" | "desc" | string;
}

/** One rule ready to sort by: keys are read once per row, and compared many times. */
interface Sorter {
  keyOf(row: FilterRow): SortKey;
  compare(a: SortKey, b: SortKey): number;
}

/** A row with what the rules read of it. */
export interface KeyedRow<Row> {
  readonly row: Row;
  readonly keys: readonly SortKey[];
}

/** The rules made ready for many rows: keys are read once, and compared many times. */
export interface RowSorting {
  keyed<Row extends FilterRow>(row: Row): KeyedRow<Row>;
  compare(a: KeyedRow<FilterRow>, b: KeyedRow<FilterRow>): number;
}

export function createRowSorting(
  rules: readonly SortRule[],
  resolver: RowDerivedAccess | null = null,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): RowSorting {
  const sorters = rules.map((rule) => sorterOf(rule, { defs, derived: resolver }));
  return {
    keyed: (row) => ({ row, keys: sorters.map((sorter) => sorter.keyOf(row)) }),
    compare(a, b) {
      // A loop without an iterator: this runs a million times for a large vault.
      for (let index = 0; index < sorters.length; index++) {
        const order = sorters[index]!.compare(a.keys[index]!, b.keys[index]!);
        if (order !== 0) return order;
      }
      return compareIds(a.row, b.row);
    },
  };
}

/** A file without an id of its own goes by its path, in which "Note 9" comes before "Note 10". */
function compareIds(a: FilterRow, b: FilterRow): number {
  return compareInLocale(a.id, b.id) || compareText(a.id, b.id);
}

/** A rank behind every value of a list. */
const UNLISTED = 9;

function sorterOf({ property, direction }: SortRule, fields: RowFields): Sorter {
  const read = (row: FilterRow) => rowValue(row, property, fields);
  /** Rows without a key stay at the end in both directions. */
  const endingWithMissing = (keyOf: Sorter["keyOf"]): Sorter => ({
    keyOf,
    compare: (a, b) => compareDerivedValues(a, b, direction),
  });
  const reversible = (keyOf: Sorter["keyOf"], compare = compareKeys): Sorter => ({
    keyOf,
    compare: direction === "desc" ? (a, b) => compare(b, a) : compare,
  });

  const columnId = derivedColumnId(property);
  if (columnId !== null) return endingWithMissing((row) => fields.derived?.sortKey(row, columnId) ?? null);
  if (customKey(property) !== null) return reversible(customSortKey(property, fields, read));
  switch (property) {
    case "status":
      return reversible((row) => rankIn(TASK_STATUSES, displayText(read(row))));
    case "priority":
      return reversible((row) => rankIn(PRIORITIES, displayText(read(row)) || "medium"));
    case "due":
      return reversible((row) => onThisClock(displayText(read(row))) || "9999", compareAsWritten);
    case "start":
    case "end":
    case "date":
    case "fileModified":
    case "lastModified":
      return endingWithMissing((row) => momentOf(read(row)) ?? plainKey(read(row)));
    case "duration":
      return endingWithMissing((row) => durationOf(row, fields) ?? plainKey(read(row)));
    default:
      return reversible((row) => displayText(read(row)));
  }
}

function customSortKey(property: string, fields: RowFields, read: (row: FilterRow) => unknown): Sorter["keyOf"] {
  const definition = fieldDefinition(property, fields);
  const sortKey = valueKindOf(definition).order(definition);
  return (row) => {
    const value = read(row);
    // What is no number counts as none.
    return isEmptyValue(value) ? null : (sortKey(value, displayText(value)) ?? 0);
  };
}

function rankIn(values: readonly string[], value: string): number {
  const rank = values.indexOf(value);
  return rank < 0 ? UNLISTED : rank;
}

function durationOf(row: FilterRow, fields: RowFields): number | null {
  if (rowValue(row, "type", fields) !== "event") return null;
  const start = momentOf(rowValue(row, "start", fields));
  const end = momentOf(rowValue(row, "end", fields));
  return start === null || end === null ? null : end - start;
}

/** Of what is no date or time: the year of a book, or a film's minutes. */
function plainKey(value: unknown): SortKey {
  return isEmptyValue(value) ? null : (numberOf(value) ?? displayText(value));
}

function compareKeys(a: SortKey, b: SortKey): number {
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  return typeof a === "string" || typeof b === "string" ? compareInLocale(String(a), String(b)) : Number(a) - Number(b);
}

function compareAsWritten(a: SortKey, b: SortKey): number {
  return compareText(String(a), String(b));
}
