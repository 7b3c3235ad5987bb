import { fromHeldText } from "../../note/properties/number-text";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import type { FilterField } from "../../search/filters/fields";
import { type FilterForm, isRangeOperator, NO_VALUE_OPERATORS, OCCURS_PERIODS } from "../../search/filters/operators";
import { validateFilterRule } from "../../search/filters/validate";
import { displayText } from "../../search/formulas/values";

/** A comparison while it is being made. */
export interface ComparisonDraft {
  readonly field: FilterField;
  readonly operator: string;
  readonly value?: unknown;
  readonly value2?: unknown;
}

/** How number fields were once searched. It still works, but isn't offered anew. */
export const LEGACY_NUMBER_OPERATOR = "contains";

export function takesValue(operator: string): boolean {
  return !NO_VALUE_OPERATORS.has(operator) && !OCCURS_PERIODS.has(operator) && operator !== "is overdue";
}

export function draftFor(field: FilterField): ComparisonDraft {
  const operator = field.operators[0] ?? "is";
  return takesValue(operator) ? { field, operator, value: DEFAULT_VALUES[field.type] } : { field, operator };
}

export function draftOf(field: FilterField, { operator, value, value2 }: FieldComparison): ComparisonDraft {
  return { field, operator, value, value2 };
}

/** The draft under another operator. What was typed stays where the operator has a use for it. */
export function withOperator(draft: ComparisonDraft, operator: string): ComparisonDraft {
  const { field, operator: before } = draft;
  if (!takesValue(operator)) return { field, operator };
  const value = takesValue(before) ? draft.value : DEFAULT_VALUES[field.type];
  if (!isRangeOperator(operator)) return { field, operator, value };
  return { field, operator, value, value2: isRangeOperator(before) ? draft.value2 : "" };
}

export function comparisonOf({ field, operator, value, value2 }: ComparisonDraft): FieldComparison {
  return {
    property: field.key,
    operator,
    ...(takesValue(operator) && { value }),
    ...(isRangeOperator(operator) && { value2 }),
  };
}

export interface DraftCheck {
  readonly isValid: boolean;
  /** Empty also for a draft that is merely not finished. */
  readonly error: string;
}

export function checkDraft(draft: ComparisonDraft, dateContext?: SearchDateContext): DraftCheck {
  const { valid, error } = validateFilterRule(comparisonOf(draft), draft.field, dateContext);
  // A choice of nothing would find nothing, or everything. Whoever is still typing needn't be told.
  const { operator, value, value2 } = draft;
  const isChosen = !takesValue(operator) || !(isBlank(value) || (isRangeOperator(operator) && isBlank(value2)));
  return { isValid: valid && isChosen, error: isChosen ? error : "" };
}

function isBlank(value: unknown): boolean {
  return Array.isArray(value) ? value.length === 0 : displayText(value).trim() === "";
}

const DEFAULT_VALUES: Readonly<Record<FilterForm["type"], unknown>> = {
  text: "",
  number: "",
  date: "today",
  occurs: "today",
  tags: [],
  "multi-select": [],
};

/** A comparison as a person reads it: "Status is To do, Done". */
export function describeComparison(
  { property, operator, value, value2 }: FieldComparison,
  field?: FilterField,
): string {
  const label = field?.label ?? property.replace(/^custom:/, "");
  if (!takesValue(operator)) return `${label} ${operator}`;
  const textOf = (one: unknown) => {
    const text = field?.type === "number" ? fromHeldText(displayText(one)) : displayText(one);
    if (field?.type === "tags") return /^[#@]/.test(text) ? text : `#${text}`;
    return field?.optionLabels?.[text] ?? text;
  };
  const text = (Array.isArray(value) ? value : [value]).map(textOf).join(", ");
  return [label, operator, text, ...(isRangeOperator(operator) ? ["and", textOf(value2)] : [])]
    .filter((part) => part !== "")
    .join(" ");
}
