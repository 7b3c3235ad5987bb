import type { ComparisonOperator } from "../dates/operand";

/** How a menu asks for the values of a field. */
export interface FilterForm {
  readonly type: "multi-select" | "date" | "number" | "text" | "tags" | "occurs";
  readonly operators: readonly string[];
}

export const NO_VALUE_OPERATORS: ReadonlySet<string> = new Set(["is empty", "is not empty"]);

export const DATE_OPERATORS: ReadonlyMap<string, ComparisonOperator> = new Map([
  ["is", "="],
  ["before", "<"],
  ["after", ">"],
  ["on or before", "<="],
  ["on or after", ">="],
  ["between", ".."],
]);

export const NUMBER_OPERATORS: ReadonlyMap<string, ComparisonOperator> = new Map([
  ["is", "="],
  ["at least", ">="],
  ["at most", "<="],
  ["between", ".."],
]);

/** The periods in which an event can occur, as dates of the search language. */
export const OCCURS_PERIODS: ReadonlyMap<string, string> = new Map([
  ["today", "today"],
  ["this week", "thisweek"],
  ["this month", "thismonth"],
]);
export const OCCURS_OPERATORS: readonly string[] = [...OCCURS_PERIODS.keys(), "custom range", "is", "between"];

/** Operators with an end beside the value. */
export function isRangeOperator(operator: string): boolean {
  return operator === "between" || operator === "custom range";
}
