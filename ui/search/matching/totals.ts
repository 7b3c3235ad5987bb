import { isPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { isAggregateCalculation, reduceAggregate } from "../relations/aggregate";
import type { DerivedAccess } from "../relations/columns";
import { derivedColumnId } from "../relations/columns";
import type { FieldSource } from "../relations/note-fields";
import type { AggregateCalculation } from "../relations/spec";
import type { SearchTotal } from "../result";

export interface TotalSpec {
  readonly calc: AggregateCalculation;
  /** The field key of the column. */
  readonly property: string;
}

export interface Aggregates {
  readonly isAggregateCalculation: typeof isAggregateCalculation;
  readonly reduceAggregate: typeof reduceAggregate;
}

/** The totals under a table, by the keys that its configuration gives them. What makes no sense is left out. */
export function collectTotalsSpecs(totals: unknown, aggregates: Aggregates): ReadonlyMap<string, TotalSpec> {
  const specs = new Map<string, TotalSpec>();
  for (const [key, total] of isPlainObject(totals) ? Object.entries(totals) : []) {
    if (key === "" || !isPlainObject(total)) continue;
    const { calc, property } = total;
    if (typeof property !== "string" || property === "" || !aggregates.isAggregateCalculation(calc)) continue;
    specs.set(key, { calc, property });
  }
  return specs;
}

export function computeSearchTotals(
  rows: readonly FieldSource[],
  totals: ReadonlyMap<string, TotalSpec>,
  { reduceAggregate }: Aggregates,
  derived: Required<DerivedAccess<{ readonly id: string }>> | null,
): Record<string, SearchTotal> {
  const results: [string, SearchTotal][] = [];
  for (const [key, { calc, property }] of totals) {
    const columnId = derivedColumnId(property);
    const read = (row: FieldSource): unknown => {
      if (columnId !== null) return derived?.value(row, columnId) ?? null;
      if (property.startsWith(CUSTOM)) return ownValue(row.custom, property.slice(CUSTOM.length)) ?? null;
      return row[property as keyof FieldSource] ?? null;
    };
    const { value, skipped } = reduceAggregate(calc, rows.map(read));
    const isIncomplete = columnId !== null && rows.some((row) => derived?.completeness(row, columnId));
    results.push([key, { calc, value, partial: isIncomplete || skipped > 0 }]);
  }
  return Object.fromEntries(results);
}

const CUSTOM = "custom:";
