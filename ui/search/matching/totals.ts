import { isPlainObject } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import { ownValue } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { rowValue } from "../filters/rows";
import type { isAggregateCalculation, reduceAggregate } from "../relations/aggregate";
import type { DerivedAccess } from "../relations/columns";
import { derivedColumnId } from "../relations/columns";
import type { calculateField } from "../relations/note-fields";
import type { AggregateCalculation } from "../relations/spec";
import type { SearchTotal } from "../result";
import { type FieldSource, noteFieldValue } from "./fields";

export interface TotalSpec {
  readonly calc: AggregateCalculation;
  /** The field key of the column. */
  readonly property: string;
}

export interface Aggregates {
  readonly isAggregateCalculation: typeof isAggregateCalculation;
  readonly reduceAggregate: typeof reduceAggregate;
  readonly calculateField: typeof calculateField;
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

export async function computeSearchTotals(
  rows: readonly FieldSource[],
  totals: ReadonlyMap<string, TotalSpec>,
  { reduceAggregate, calculateField }: Aggregates,
  derived: Required<DerivedAccess<{ readonly id: string }>> | null,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): Promise<Record<string, SearchTotal>> {
  const results: [string, SearchTotal][] = [];
  const slices = new Slices();
  for (const [key, { calc, property }] of totals) {
    const columnId = derivedColumnId(property);
    const name = property.startsWith(CUSTOM) ? property.slice(CUSTOM.length) : null;
    const def = name === null ? undefined : ownValue(defs, name);
    const read = (row: FieldSource): unknown => {
      if (columnId !== null) return derived?.value(row, columnId) ?? null;
      if (name === null) return rowValue(row, property, { defs, derived: null }) ?? null;
      if (!isFormulaProperty(def)) return noteFieldValue(row, name) ?? null;
      return calculateField(row, { key: name, builtin: false, def }, defs).value;
    };
    const values: unknown[] = [];
    for (const row of rows) {
      values.push(read(row));
      if (slices.due()) await slices.rest();
    }
    const { value, skipped } = reduceAggregate(calc, values);
    const isIncomplete = columnId !== null && rows.some((row) => derived?.completeness(row, columnId));
    results.push([key, { calc, value, partial: isIncomplete || skipped > 0 }]);
  }
  return Object.fromEntries(results);
}

const CUSTOM = "custom:";
