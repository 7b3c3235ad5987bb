import { compareNames } from "../../../shared/name-order";
import type { PropertyDefinition, StoredPropertyType } from "../../note/properties/definition";
import { isEmptyValue } from "../formulas/values";
import { type SortKey, VALUE_KINDS } from "../value-kinds";
import { fieldValueType, refersToNotes } from "./note-fields";
import type { Completeness, DerivedValue, ResolvedSpec } from "./spec";

const DERIVED = "derived:";

/** The id of the derived column that a field key names, or null for any other key. */
export function derivedColumnId(fieldKey: unknown): string | null {
  return typeof fieldKey === "string" && fieldKey.startsWith(DERIVED) && fieldKey.length > DERIVED.length
    ? fieldKey.slice(DERIVED.length)
    : null;
}

/** What kind of values a lookup or rollup gives. */
export function terminalValueType(resolved: ResolvedSpec): StoredPropertyType {
  if (resolved.kind === "lookup") return fieldValueType(resolved.terminal) ?? "text";
  return resolved.calc === "earliest" || resolved.calc === "latest" ? "date" : "number";
}

export function isLookupSortable(resolved: ResolvedSpec): boolean {
  return !VALUE_KINDS[terminalValueType(resolved)].isUnordered;
}

export function derivedSortKey(resolved: ResolvedSpec, result: DerivedValue | null | undefined): SortKey {
  if (result?.status !== "ok" || isEmptyValue(result.value)) return null;
  const { value, title, display } = result;
  const definition = resolved.kind === "lookup" ? resolved.terminal.def : null;
  return VALUE_KINDS[terminalValueType(resolved)].order(definition)(value, (title ?? display).toLowerCase());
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
  return { ...(resolved.kind === "lookup" && resolved.terminal.def), type: terminalValueType(resolved) };
}

/** The value that people see and compare: of a reference the title it leads to. */
export function shownValue(resolved: ResolvedSpec, result: DerivedValue | null | undefined): unknown {
  if (result?.status !== "ok") return null;
  return resolved.kind === "lookup" && refersToNotes(resolved.terminal)
    ? (result.title ?? result.display)
    : result.value;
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
