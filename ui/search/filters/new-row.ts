import type { PropertyDefinitions } from "../../note/properties/definition";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { withoutHash } from "../../note/text/inline-tags";
import { PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import { displayText, listOf } from "../formulas/values";
import { valueKindOf } from "../value-kinds";
import { impliedChoice, impliedDay } from "./implied-values";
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
      const definition = ownValue(defs, key);
      const implied = valueKindOf(definition).implied(rule, definition, context);
      if (implied !== undefined) custom.set(key, implied);
      continue;
    }
    if (property === "status" || property === "priority") {
      const implied = impliedChoice(rule, property === "status" ? TASK_STATUSES : PRIORITIES);
      if (implied !== undefined) defaults[property] = implied;
    } else if (property === "due") {
      const day = impliedDay(rule, context);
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
