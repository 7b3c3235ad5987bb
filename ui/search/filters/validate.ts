import { keepsDigits } from "../../../shared/json/values";
import { MANY_DIGITS } from "../../note/properties/number-text";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import { numberOf } from "../dates/match";
import { validateDateOperand } from "../dates/parse-operand";
import { resolveDateInterval, resolveSearchDateOverlapRange } from "../dates/resolve";
import type { FilterField } from "./fields";
import {
  DATE_OPERATORS,
  type FilterForm,
  isRangeOperator,
  NO_VALUE_OPERATORS,
  NUMBER_OPERATORS,
  OCCURS_OPERATORS,
  OCCURS_PERIODS,
} from "./operators";

export interface RuleCheck {
  readonly valid: boolean;
  /** What to tell the person; empty when the rule is fine. */
  readonly error: string;
}

const REVERSED_DATES = "End date must be on or after the start date.";

export function validateFilterRule(
  rule: FieldComparison,
  field: Pick<FilterField, "type">,
  context?: SearchDateContext,
): RuleCheck {
  const error = problemOf(rule, field, context);
  return { valid: error === "", error };
}

function problemOf(rule: FieldComparison, { type }: Pick<FilterField, "type">, context?: SearchDateContext): string {
  const { operator, property } = rule;
  if (type !== "occurs" && NO_VALUE_OPERATORS.has(operator)) return "";
  if (type !== "occurs" && operator === "is overdue") return property === "due" ? "" : "Choose a valid date operator.";
  return PROBLEMS[type](rule, context);
}

const NO_PROBLEM = () => "";
const PROBLEMS: Readonly<Record<FilterForm["type"], (rule: FieldComparison, context?: SearchDateContext) => string>> = {
  text: NO_PROBLEM,
  tags: NO_PROBLEM,
  "multi-select": NO_PROBLEM,
  number: (rule) => (rule.operator === "contains" ? "" : numberProblem(rule)),
  date: dateProblem,
  occurs: occursProblem,
};

function occursProblem({ operator, value, value2 }: FieldComparison, context?: SearchDateContext): string {
  if (!OCCURS_OPERATORS.includes(operator)) return "Choose a valid occurrence period.";
  const first = validateDateOperand(OCCURS_PERIODS.get(operator) ?? value);
  if (!first.ok) return first.error;
  if (!isRangeOperator(operator)) return "";
  const last = validateDateOperand(value2);
  if (!last.ok) return last.error;
  return resolveSearchDateOverlapRange(first.operand, last.operand, context) ? "" : REVERSED_DATES;
}

function numberProblem({ operator, value, value2 }: FieldComparison): string {
  if (!NUMBER_OPERATORS.has(operator)) return "Choose a valid number operator.";
  const first = numberOf(value);
  if (first === null) return "Enter a finite number.";
  if (![value, value2].every((text) => keepsDigits(String(text)))) return MANY_DIGITS;
  if (operator !== "between") return "";
  const last = numberOf(value2);
  if (last === null) return "Enter a finite end number.";
  return last < first ? "End number must be greater than or equal to the start number." : "";
}

function dateProblem({ operator, value, value2 }: FieldComparison, context?: SearchDateContext): string {
  if (!DATE_OPERATORS.has(operator)) return "Choose a valid date operator.";
  const first = validateDateOperand(value);
  if (!first.ok) return first.error;
  if (operator !== "between") return "";
  const last = validateDateOperand(value2);
  if (!last.ok) return last.error;
  const start = resolveDateInterval(first.operand, context);
  const end = resolveDateInterval(last.operand, context);
  if (!start || !end) return "The date range could not be resolved.";
  return end.end < start.start ? REVERSED_DATES : "";
}
