import { calendarDayNumber, dayKeyOf } from "../../../shared/day-keys";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import { numberOf } from "../dates/match";
import { resolveDateInterval } from "../dates/resolve";
import { displayText, listOf } from "../formulas/values";
import { NUMBER_OPERATORS } from "./operators";

// What a new note needs to pass a filter. Undefined where the filter asks for no one value.

export function impliedText({ operator, value }: FieldComparison): string | undefined {
  if (operator === "is") return listOf(value)[0];
  return operator === "contains" && displayText(value) !== "" ? displayText(value) : undefined;
}

export function impliedChoice(rule: FieldComparison, choices: readonly string[]): string | undefined {
  const values = listOf(rule.value);
  return rule.operator === "is not" ? choices.find((choice) => !values.includes(choice)) : impliedText(rule);
}

export function impliedNumber({ operator, value }: FieldComparison): number | undefined {
  return NUMBER_OPERATORS.has(operator) ? (numberOf(value) ?? undefined) : undefined;
}

export function impliedDay({ operator, value }: FieldComparison, context?: SearchDateContext): string | undefined {
  const shift = DAYS_FROM_OPERAND[operator];
  const interval = resolveDateInterval(operator === "is overdue" ? "today" : displayText(value), context);
  if (shift === undefined || !interval) return undefined;
  // After a week begins when it is over.
  return dayKeyOf(calendarDayNumber(operator === "after" ? interval.end : interval.start) + shift);
}

const DAYS_FROM_OPERAND: Readonly<Record<string, number | undefined>> = {
  "is overdue": -1,
  before: -1,
  is: 0,
  "on or before": 0,
  "on or after": 0,
  between: 0,
  after: 1,
};
