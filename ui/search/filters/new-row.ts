import { calendarDayNumber, dayKeyOf } from "../../../shared/day-keys";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { listPropertyOptionValues } from "../../note/properties/list-options";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { withoutHash } from "../../note/text/inline-tags";
import { PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import { numberOf } from "../dates/match";
import { resolveDateInterval } from "../dates/resolve";
import { displayText } from "../formulas/values";
import { listOf } from "./apply";
import { NUMBER_OPERATORS } from "./fields";
import { customKey } from "./rows";

/** Values that a new row needs to pass the filters. Each is there only when a rule implies it. */
export interface NewRowDefaults {
  status?: string;
  priority?: string;
  due?: string;
  tags?: readonly string[];
  title?: string;
  readonly custom: Readonly<Record<string, unknown>>;
}

export function newRowDefaults(
  rules: readonly FieldComparison[],
  context?: SearchDateContext,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): NewRowDefaults {
  const custom = new Map<string, unknown>();
  const defaults: Omit<NewRowDefaults, "custom"> = {};
  for (const rule of rules) {
    const { property, operator, value } = rule;
    const key = customKey(property);
    if (key !== null) {
      const implied = customDefault(rule, ownValue(defs, key), context);
      if (implied !== undefined) custom.set(key, implied);
      continue;
    }
    if (property === "status" || property === "priority") {
      const implied = choiceDefault(rule, property === "status" ? TASK_STATUSES : PRIORITIES);
      if (implied !== undefined) defaults[property] = implied;
    } else if (property === "due") {
      const day = dateDefault(rule, context);
      if (day !== undefined) defaults.due = day;
    } else if (property === "tags") {
      const tags = listOf(value).map(withoutHash);
      if (tags.length > 0 && operator === "contains any") defaults.tags = tags.slice(0, 1);
      if (tags.length > 0 && operator === "contains all") defaults.tags = tags;
    } else if (property === "title" && operator === "contains" && displayText(value) !== "") {
      defaults.title = displayText(value);
    }
  }
  return { ...defaults, custom: recordFrom(custom) };
}

function choiceDefault({ operator, value }: FieldComparison, choices: readonly string[]): string | undefined {
  const values = listOf(value);
  if (operator === "is") return values[0];
  return operator === "is not" ? choices.find((choice) => !values.includes(choice)) : undefined;
}

function dateDefault({ operator, value }: FieldComparison, context?: SearchDateContext): string | undefined {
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

function customDefault(
  rule: FieldComparison,
  definition: PropertyDefinitions[string] | undefined,
  context?: SearchDateContext,
): unknown {
  const { operator, value } = rule;
  switch (definition?.type) {
    case "date":
      return dateDefault(rule, context);
    case "number":
      return NUMBER_OPERATORS.has(operator) ? (numberOf(value) ?? undefined) : undefined;
    case "checkbox": {
      const choice = choiceDefault(rule, []);
      return choice === undefined ? undefined : choice === "true";
    }
    case "list":
      if (operator !== "contains") return choiceDefault(rule, listPropertyOptionValues(definition));
  }
  if (operator === "is") return listOf(value)[0];
  return operator === "contains" && displayText(value) !== "" ? displayText(value) : undefined;
}
