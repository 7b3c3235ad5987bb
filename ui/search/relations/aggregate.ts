import { isChecked } from "../../note/yes-no";
import { momentOf, numberOf } from "../dates/match";
import { displayText, isEmptyValue } from "../formulas/values";
import { AGGREGATE_CALCULATIONS, type AggregateCalculation } from "./spec";

export interface Aggregate {
  readonly value: unknown;
  /** How many values could not be used. */
  readonly skipped: number;
}

export function isAggregateCalculation(calc: unknown): calc is AggregateCalculation {
  return (AGGREGATE_CALCULATIONS as readonly unknown[]).includes(calc);
}

/** Works one value out of many. Null when they hold nothing to work with. */
export function reduceAggregate(calc: string, given: unknown): Aggregate {
  const values: readonly unknown[] = Array.isArray(given) ? given : [];
  if (!isAggregateCalculation(calc)) throw new TypeError(`Unknown aggregate calculation: ${calc}`);
  switch (calc) {
    case "count":
      return { value: values.length, skipped: 0 };
    case "countFilled":
      return { value: values.filter((value) => !isEmptyValue(value)).length, skipped: 0 };
    case "percentChecked": {
      const checked = values.filter(isChecked).length;
      return { value: values.length === 0 ? null : (checked / values.length) * 100, skipped: 0 };
    }
    case "earliest":
    case "latest":
      return reduceDates(calc, values);
    default:
      return reduceNumbers(calc, values);
  }
}

function reduceNumbers(calc: "sum" | "avg" | "min" | "max", values: readonly unknown[]): Aggregate {
  let [count, skipped, sum, least, most] = [0, 0, 0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const value of values) {
    if (isEmptyValue(value)) continue;
    const number = numberOf(value);
    if (number === null) {
      skipped += 1;
      continue;
    }
    count += 1;
    sum += number;
    least = Math.min(least, number);
    most = Math.max(most, number);
  }
  if (calc === "sum") return { value: sum, skipped };
  if (count === 0) return { value: null, skipped };
  return { value: calc === "avg" ? sum / count : calc === "min" ? least : most, skipped };
}

function reduceDates(calc: "earliest" | "latest", values: readonly unknown[]): Aggregate {
  let skipped = 0;
  let best: { readonly value: unknown; readonly moment: number } | null = null;
  for (const value of values) {
    if (isEmptyValue(value)) continue;
    const moment = typeof value === "number" ? null : momentOf(value);
    if (moment === null) skipped += 1;
    else if (!best || (calc === "earliest" ? moment < best.moment : moment > best.moment)) best = { value, moment };
  }
  return { value: best && displayText(best.value), skipped };
}
