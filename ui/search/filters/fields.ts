import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { BUILTIN_PROPERTY_FIELDS, PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import { valueKindOf } from "../value-kinds";
import { DATE_OPERATORS, type FilterForm, NO_VALUE_OPERATORS, OCCURS_PERIODS } from "./operators";

/** What the filter menu offers for a property. */
export interface FilterField extends FilterForm {
  readonly key: string;
  readonly label: string;
  readonly options?: readonly string[];
  readonly optionLabels?: Readonly<Record<string, string>>;
}

export function filterFieldFor(key: string, label: string, definition: PropertyDefinition | undefined): FilterField {
  const { filter, choices } = valueKindOf(definition);
  const offered = choices?.(definition);
  return {
    key,
    label,
    ...filter,
    ...(offered && { options: offered.map(([value]) => value), optionLabels: Object.fromEntries(offered) }),
  };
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
