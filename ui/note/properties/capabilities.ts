/*
 * Holds two tables and the lookups on them: which display settings each built-in property accepts,
 * and which conditions each family of values offers. The settings are written as groups of keys
 * and flattened once, on load, into a record by key. For conditions, a definition is first reduced
 * to its value type, then to a family, and the family picks the list of operators. The two meet in
 * conditionalType, which names the family for a built-in property.
 */
import { CREATABLE_NOTE_TYPES, HABIT_STATUSES, MEAL_STATUSES, TASK_STATUSES } from "../types/builtins";
import type { BuiltinPropertyCapabilities, ConditionalType } from "./definition";
import { PROPERTY_KINDS, valueTypeOf } from "./kinds";
import { ownValue, recordFrom } from "./plain-data";

/**
 * The keys are one string, split at each single blank; a double blank would add an empty key.
 */
type CapabilityGroup = readonly [capabilities: BuiltinPropertyCapabilities, keys: string];

/**
 * Every key of a group is paired with the same capabilities object, so a change to one would reach
 * the others. Settings are independent of each other: "date" accepts a format but no column
 * widths, while "due" accepts both.
 */
const GROUPS: readonly CapabilityGroup[] = [
  [{ table: true }, "icon tags repeat course scaledFrom recipe leftoversOf"],
  [
    { table: true, conditionalType: "text" },
    "title habitUnit cuisine aisle emailFrom emailTo emailCc emailSource duration",
  ],
  [{ table: true, conditionalType: "text", optionColors: true }, "priority habitMode slot"],
  [
    { table: true, conditionalType: "text", optionColors: true, optionValues: [...CREATABLE_NOTE_TYPES, "event"] },
    "type",
  ],
  [
    {
      table: true,
      conditionalType: "text",
      optionColors: true,
      optionValues: [...TASK_STATUSES, ...HABIT_STATUSES],
    },
    "status",
  ],
  [{ table: true, conditionalType: "text", optionColors: true, optionValues: MEAL_STATUSES }, "mealStatus"],
  [
    { table: true, dateFormat: true, conditionalType: "date" },
    "due start end lastCooked from to emailDate created updated",
  ],
  [{ dateFormat: true, conditionalType: "date" }, "date lastReview"],
  [{ table: true, conditionalType: "number" }, "habitQuantity servings prepTime cookTime totalTime rating timesCooked"],
  [{ conditionalType: "number" }, "stability difficulty reps lapses"],
  [
    { conditionalType: "text" },
    "timezone location calendarLabel calendarStatus providerEventUrl meetingJoinUrl front back language yieldUnit " +
      "generatedAt aliases defaultUnit emailMessageId",
  ],
  [{ conditionalType: "text", optionColors: true }, "state"],
  [{ conditionalType: "checkbox" }, "allDay private"],
  [{ table: true, conditionalType: "checkbox" }, "staple"],
];

/** Which display settings each built-in property accepts. */
export const BUILTIN_PROPERTY_CAPABILITIES: Readonly<Record<string, BuiltinPropertyCapabilities>> = recordFrom(
  GROUPS.flatMap(([capabilities, keys]) => keys.split(" ").map((key) => [key, capabilities] as const)),
);

/**
 * Lets callers take settings from the result without a null check; for an unknown key each one
 * reads as undefined.
 */
const NO_CAPABILITIES: BuiltinPropertyCapabilities = {};

export function builtinPropertyCapabilities(key: string): BuiltinPropertyCapabilities {
  return ownValue(BUILTIN_PROPERTY_CAPABILITIES, key) ?? NO_CAPABILITIES;
}

/** Whether the property has any display setting to change. */
export function isConfigurableBuiltin(key: string): boolean {
  // Being in a group is enough, because every group sets at least one capability; "icon" has only
  // its column widths. A group with empty capabilities would break this.
  return Object.hasOwn(BUILTIN_PROPERTY_CAPABILITIES, key);
}

/** One condition of conditional formatting, as its menu offers it. */
export interface ConditionOperator {
  /**
   * Rules carry this string as their operator. For built-in properties, a rule whose operator is
   * not in the family's list is dropped, so renaming a value loses the rules that use it.
   */
  readonly value: string;
  readonly label: string;
  /** The condition needs nothing to compare with. */
  readonly noValue?: true;
}

/**
 * Shared by text, number and date. A checkbox goes without, having only checked and unchecked.
 */
const EMPTINESS: readonly ConditionOperator[] = [
  { value: "is-empty", label: "is empty", noValue: true },
  { value: "is-not-empty", label: "is not empty", noValue: true },
];

/** The conditions of each family, in the order of the menu. */
export const CONDITION_OPERATORS: Readonly<Record<ConditionalType, readonly ConditionOperator[]>> = {
  text: [
    { value: "is", label: "is" },
    { value: "is-not", label: "is not" },
    { value: "contains", label: "contains" },
    { value: "starts-with", label: "starts with" },
    ...EMPTINESS,
  ],
  number: [
    { value: "eq", label: "equals" },
    { value: "neq", label: "does not equal" },
    { value: "gt", label: "is greater than" },
    { value: "gte", label: "is at least" },
    { value: "lt", label: "is less than" },
    { value: "lte", label: "is at most" },
    { value: "between", label: "is between" },
    ...EMPTINESS,
  ],
  date: [
    { value: "date-today", label: "is today", noValue: true },
    { value: "date-before-today", label: "is before today", noValue: true },
    { value: "date-after-today", label: "is after today", noValue: true },
    { value: "date-before", label: "is before" },
    { value: "date-after", label: "is after" },
    { value: "date-between", label: "is between" },
    { value: "date-past-days", label: "is within the past days" },
    { value: "date-next-days", label: "is within the next days" },
    ...EMPTINESS,
  ],
  checkbox: [
    { value: "checked", label: "is checked", noValue: true },
    { value: "unchecked", label: "is unchecked", noValue: true },
  ],
};

/**
 * The type alone does not settle the family of a formula: "calculated" with the valueType
 * "boolean" takes the checkbox conditions, and without a valueType those of numbers.
 */
type TypedDefinition = { readonly type?: string; readonly valueType?: string };

/** The family of conditions that fits a property. */
export function conditionalTypeOf(definition: TypedDefinition | string | undefined): ConditionalType {
  // A bare string such as "list" stands for a definition with that type; undefined goes through as
  // it is and ends as text.
  const type = valueTypeOf(typeof definition === "string" ? { type: definition } : definition);
  // A kind that names no conditions of its own is compared as text.
  return PROPERTY_KINDS[type].conditions ?? "text";
}

/**
 * Hands out the table's own array, in the order of the menu, so callers must copy it before
 * sorting or adding to it.
 */
export function conditionOperatorsFor(definition: TypedDefinition | string | undefined): readonly ConditionOperator[] {
  return CONDITION_OPERATORS[conditionalTypeOf(definition)];
}
