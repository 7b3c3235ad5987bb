import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { listPropertyOptionValues } from "../../note/properties/list-options";
import { BUILTIN_PROPERTY_FIELDS, PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import type { ComparisonOperator } from "../dates/operand";

/** What the filter menu offers for a property. */
export interface FilterField {
  readonly key: string;
  readonly label: string;
  readonly type: "multi-select" | "date" | "number" | "text" | "tags" | "occurs";
  readonly operators: readonly string[];
  readonly options?: readonly string[];
  readonly optionLabels?: Readonly<Record<string, string>>;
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

export function filterFieldFor(key: string, label: string, definition: PropertyDefinition | undefined): FilterField {
  switch (definition?.type) {
    case "list": {
      const options = listPropertyOptionValues(definition);
      const optionLabels = Object.fromEntries(options.map((option) => [option, option]));
      const operators = ["is", "is not", ...NO_VALUE_OPERATORS];
      return { key, label, type: "multi-select", operators, options, optionLabels };
    }
    case "checkbox": {
      const optionLabels = { true: "Yes", false: "No" };
      return { key, label, type: "multi-select", operators: ["is"], options: ["true", "false"], optionLabels };
    }
    case "date":
      return { key, label, type: "date", operators: [...DATE_OPERATORS.keys(), ...NO_VALUE_OPERATORS] };
    case "number":
      return { key, label, type: "number", operators: [...NUMBER_OPERATORS.keys(), ...NO_VALUE_OPERATORS] };
    default:
      return { key, label, type: "text", operators: ["contains", "does not contain", ...NO_VALUE_OPERATORS] };
  }
}

const DATE_CHOICES = [...DATE_OPERATORS.keys(), ...NO_VALUE_OPERATORS];

/** The fields that every note can have. */
export const BUILTIN_FILTER_FIELDS: readonly FilterField[] = [
  { key: "title", label: "Title", type: "text", operators: ["contains", "does not contain"] },
  choiceField("status", TASK_STATUSES),
  choiceField("priority", PRIORITIES),
  { key: "due", label: "Due", type: "date", operators: [...DATE_CHOICES, "is overdue"] },
  {
    key: "tags",
    label: "Tags",
    type: "tags",
    operators: ["contains any", "contains all", "contains none", ...NO_VALUE_OPERATORS],
  },
  { key: "occurs", label: "Occurs", type: "occurs", operators: [...OCCURS_PERIODS.keys(), "custom range"] },
  { key: "date", label: "Date", type: "date", operators: DATE_CHOICES },
  { key: "start", label: "Start", type: "date", operators: DATE_CHOICES },
  { key: "end", label: "End", type: "date", operators: DATE_CHOICES },
  { key: "created", label: "Created", type: "date", operators: DATE_CHOICES },
  { key: "updated", label: "Updated", type: "date", operators: DATE_CHOICES },
  { key: "fileModified", label: "File modified", type: "date", operators: DATE_CHOICES },
];

function choiceField(key: string, options: readonly string[]): FilterField {
  const { label = key, optionLabels = {} } = BUILTIN_PROPERTY_FIELDS[key] ?? {};
  return { key, label, type: "multi-select", operators: ["is", "is not"], options, optionLabels };
}

interface FieldChoice {
  readonly key: string;
  readonly label: string;
}

/** What the menus offer for the properties of the vault. Those that are worked out are offered as columns. */
export function buildCustomFilterFields(defs: PropertyDefinitions): {
  readonly sort: FieldChoice[];
  readonly group: FieldChoice[];
  readonly filter: FilterField[];
} {
  const stored = Object.entries(defs).filter(([, definition]) => !isDerivedPropertyDefinition(definition));
  const filter = stored.map(([name, definition]) =>
    filterFieldFor(`custom:${name}`, definition.label || name, definition),
  );
  const choices = () => filter.map(({ key, label }) => ({ key, label }));
  return { sort: choices(), group: choices(), filter };
}
