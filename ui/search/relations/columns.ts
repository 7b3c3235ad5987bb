import { compareNames } from "../../../shared/name-order";
import type { PropertyDefinition } from "../../note/properties/definition";
import { listPropertyOptionValues } from "../../note/properties/list-options";
import { isChecked } from "../../note/yes-no";
import { displayText, isEmptyValue, toNumber } from "../formulas/values";
import { type FieldValueType, fieldValueType } from "./note-fields";
import type { Completeness, DerivedValue, ResolvedSpec } from "./spec";

const DERIVED = "derived:";

/** The id of the derived column that a field key names, or null for any other key. */
export function derivedColumnId(fieldKey: unknown): string | null {
  return typeof fieldKey === "string" && fieldKey.startsWith(DERIVED) && fieldKey.length > DERIVED.length
    ? fieldKey.slice(DERIVED.length)
    : null;
}

/** What kind of values a lookup or rollup gives. */
export function terminalValueType(resolved: ResolvedSpec): FieldValueType {
  if (resolved.kind === "lookup") return fieldValueType(resolved.terminal) ?? "text";
  return resolved.calc === "earliest" || resolved.calc === "latest" ? "date" : "number";
}

/** Pictures and long texts have no order. */
export function isLookupSortable(resolved: ResolvedSpec): boolean {
  const type = resolved.kind === "lookup" ? resolved.terminal.def?.type : undefined;
  return type !== "image" && type !== "wikitext";
}

/** Sorts before and after others of its column; null stands behind them all. */
export type SortKey = number | string | boolean | null;

export function derivedSortKey(resolved: ResolvedSpec, result: DerivedValue | null | undefined): SortKey {
  if (result?.status !== "ok" || isEmptyValue(result.value)) return null;
  const { value } = result;
  const type = terminalValueType(resolved);
  switch (type) {
    case "number": {
      const number = toNumber(value);
      return Number.isNaN(number) ? null : number;
    }
    case "checkbox":
      return isChecked(value);
    case "date":
      return displayText(value);
    case "reference":
      return (result.title ?? result.display).toLowerCase();
    case "list": {
      const first = displayText(Array.isArray(value) ? value[0] : value);
      const options = resolved.kind === "lookup" ? listPropertyOptionValues(resolved.terminal.def) : [];
      if (options.length === 0) return first.toLowerCase();
      const rank = options.indexOf(first);
      return rank < 0 ? options.length : rank;
    }
    default:
      return result.display.toLowerCase();
  }
}

/** "Task 9" comes before "Task 10", as in the file browser. */
export const compareInLocale = compareNames;

/** Orders sort keys. Rows without one come last in both directions. */
export function compareDerivedValues(
  a: SortKey | undefined,
  b: SortKey | undefined,
  direction: "asc" | "desc" | string = "asc",
): number {
  const isMissing = (key: SortKey | undefined) => key === null || key === undefined;
  if (isMissing(a) || isMissing(b)) return Number(isMissing(a)) - Number(isMissing(b));
  const isCountable = typeof a === typeof b && typeof a !== "string";
  const order = isCountable ? Number(a) - Number(b) : compareInLocale(String(a), String(b));
  return direction === "desc" ? -order : order;
}

/** The definition by which a derived column is filtered. */
export function derivedFilterDefinition(resolved: ResolvedSpec): PropertyDefinition {
  const type = terminalValueType(resolved);
  if (resolved.kind === "rollup") return { type };
  if (type === "reference") return { type: "text" };
  return { ...resolved.terminal.def, type };
}

/** The value that people see and compare: of a reference the title it leads to. */
export function shownValue(resolved: ResolvedSpec, result: DerivedValue | null | undefined): unknown {
  if (result?.status !== "ok") return null;
  return terminalValueType(resolved) === "reference" ? (result.title ?? result.display) : result.value;
}

/** How filters, sorts and groups read the derived columns of a search. */
export interface DerivedAccess<Row = DerivedRow> {
  value(row: Row, columnId: string): unknown;
  sortKey(row: Row, columnId: string): SortKey;
  def(columnId: string): PropertyDefinition | null;
  completeness?(row: Row, columnId: string): Completeness | null;
}

interface DerivedRow {
  readonly id: string;
  readonly derived?: Readonly<Record<string, DerivedValue>>;
}

/** The same over rows that carry their values. Null without columns. */
export function createDerivedValueAccessor(
  resolvedById: Readonly<Record<string, ResolvedSpec | null | undefined>>,
): DerivedAccess | null {
  const columns = new Map(Object.entries(resolvedById).flatMap(([id, spec]) => (spec ? [[id, spec] as const] : [])));
  if (columns.size === 0) return null;
  const withSpec = <T>(id: string, read: (spec: ResolvedSpec) => T): T | null => {
    const spec = columns.get(id);
    return spec ? read(spec) : null;
  };
  return {
    value: (row, id) => withSpec(id, (spec) => shownValue(spec, row.derived?.[id])),
    sortKey: (row, id) => withSpec(id, (spec) => derivedSortKey(spec, row.derived?.[id])),
    def: (id) => withSpec(id, derivedFilterDefinition),
    completeness: (row, id) => withSpec(id, () => row.derived?.[id]?.completeness ?? null),
  };
}
