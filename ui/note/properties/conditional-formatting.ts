/*
 * Decides how a property's value looks by testing it against the stored rules in order. Rules are
 * cleaned first by conditionalRulesOf, which remembers the result for each stored list. Then
 * conditionalStyleFor finds the family of the property and takes the style of the first rule that
 * evaluateConditionRule accepts. Emptiness is tested for all families alike; other operators go to
 * the family's own function, after the value is converted to text, number or day key. What can't
 * be converted leads to false, not to an error.
 */
import { dayKeyOfValue } from "../../../shared/day-keys";
import { isPlainObject } from "../../../shared/json/values";
import { isChecked, readYesNo } from "../yes-no";
import { conditionalTypeOf } from "./capabilities";
import type { ConditionalRule, ConditionalStyle, ConditionalType, PropertyDefinition } from "./definition";
import { propertyKindOf } from "./kinds";

/** The look of the first rule that holds for the value, or nothing. */
export function conditionalStyleFor(
  value: unknown,
  definition: Pick<PropertyDefinition, "type" | "valueType"> | undefined,
  rules: readonly ConditionalRule[] | null | undefined,
): ConditionalStyle | undefined {
  const family = conditionalTypeOf(definition);
  return rules?.find((rule) => evaluateConditionRule(value, rule, family))?.style;
}

/**
 * Keyed by the stored array itself, so an entry can go when its definition does. A list changed in
 * place would still give the old rules; a change has to come as a new array.
 */
const usableRules = new WeakMap<readonly unknown[], readonly ConditionalRule[]>();

/** The rules by which a property's values look different: none for choices, which have looks of their own. */
export function conditionalRulesOf(definition: PropertyDefinition | null | undefined): readonly ConditionalRule[] {
  const stored = definition?.conditionalFormatting?.rules;
  if (!Array.isArray(stored) || propertyKindOf(definition).hasOptions) return [];
  let rules = usableRules.get(stored);
  if (!rules) {
    rules = normalizeConditionalRules(stored);
    usableRules.set(stored, rules);
  }
  return rules;
}

/** Whether a rule holds. Odd values and conditions of another family just don't. */
export function evaluateConditionRule(
  value: unknown,
  rule: ConditionalRule,
  family: ConditionalType,
  today: string = localDay(),
): boolean {
  // These two operators are settled before any conversion, so they work the same in every family,
  // and zero or false is never empty.
  const isEmpty = isEmptyValue(value);
  if (rule.operator === "is-empty") return isEmpty;
  if (rule.operator === "is-not-empty") return !isEmpty;
  return RULE_HOLDS[family](value, rule, today);
}

/**
 * One function for each family. Converting here keeps the rule functions free of odd types: they
 * get a text, or a number or day that may be null.
 */
const RULE_HOLDS: Readonly<Record<ConditionalType, (value: unknown, rule: ConditionalRule, today: string) => boolean>> =
  {
    text: (value, rule) => textRuleHolds(comparableText(value), rule),
    number: (value, rule) => numberRuleHolds(numberOf(value), rule),
    // A bare number is not read as a moment in time, so no date condition holds for it.
    date: (value, rule, today) => dateRuleHolds(typeof value === "number" ? null : dayKeyOfValue(value), rule, today),
    // An empty value counts as unchecked, not as unknown.
    checkbox: (value, { operator }) =>
      operator === "checked" ? isChecked(value) : readYesNo(value) === false || isEmptyValue(value),
  };

/** The usable rules of a stored list, in order. */
export function normalizeConditionalRules(rules: unknown): ConditionalRule[] {
  if (!Array.isArray(rules)) return [];
  return rules.filter(isPlainObject).flatMap((rule) => {
    const { operator, value, value2, style } = rule;
    if (typeof operator !== "string" || operator === "") return [];
    // Operands become text whatever the file holds, so a stored 3 is compared as "3" and a missing
    // one as a blank.
    return [{ operator, value: textOf(value), value2: textOf(value2), style: normalizeStyle(style) }];
  });
}

function normalizeStyle(style: unknown): ConditionalStyle {
  const { color, bg, bold, italic } = isPlainObject(style) ? style : {};
  // Unset parts are left out instead of being undefined, and only a real true switches bold or
  // italic on.
  return {
    ...(typeof color === "string" && color !== "" ? { color } : {}),
    ...(typeof bg === "string" && bg !== "" ? { bg } : {}),
    ...(bold === true ? { bold } : {}),
    ...(italic === true ? { italic } : {}),
  };
}

/** Whether a property counts as empty: nothing, blank text or a list without items. False and zero are values. */
export function isEmptyValue(value: unknown): boolean {
  if (value === null || value === undefined) return true;
  if (typeof value === "string") return value.trim() === "";
  // Only the length counts: a list that holds one blank text is not empty.
  return Array.isArray(value) && value.length === 0;
}

function numberRuleHolds(shown: number | null, rule: ConditionalRule): boolean {
  const operand = numberOf(rule.value);
  // Without two numbers nothing holds, not even "neq".
  if (shown === null || operand === null) return false;
  switch (rule.operator) {
    case "eq":
      return shown === operand;
    case "neq":
      return shown !== operand;
    case "gt":
      return shown > operand;
    case "gte":
      return shown >= operand;
    case "lt":
      return shown < operand;
    case "lte":
      return shown <= operand;
    case "between": {
      // Both ends belong to the range. Ends in the wrong order aren't swapped: from 10 to 5 holds
      // for no number, 7 included.
      const upper = numberOf(rule.value2);
      return upper !== null && operand <= shown && shown <= upper;
    }
    default:
      return false;
  }
}

/**
 * Days are compared as text, which gives calendar order because year, month and day have fixed
 * widths.
 */
function dateRuleHolds(day: string | null, rule: ConditionalRule, today: string): boolean {
  if (day === null) return false;
  const { value, value2 } = rule;
  switch (rule.operator) {
    case "date-today":
      return day === today;
    case "date-before-today":
      return day < today;
    case "date-after-today":
      return day > today;
    case "date-before":
      // A condition whose limit isn't filled in holds for no day.
      return value !== "" && day < value;
    case "date-after":
      return value !== "" && day > value;
    case "date-between":
      return value !== "" && value2 !== "" && value <= day && day <= value2;
    case "date-past-days":
    case "date-next-days": {
      const days = numberOf(value);
      // A negative count would turn the window round, so it holds for nothing.
      if (days === null || days < 0) return false;
      // Today belongs to both windows. With today 2024-03-01 and 7 days, the past window starts at
      // 2024-02-23 and so spans eight days; a count of 0 leaves today alone.
      return rule.operator === "date-past-days"
        ? addDays(today, -days) <= day && day <= today
        : today <= day && day <= addDays(today, days);
    }
    default:
      return false;
  }
}

function textRuleHolds(shown: string, rule: ConditionalRule): boolean {
  // Both sides are trimmed and put in lower case, so " Done " is "done". A blank operand is
  // contained in every text.
  const operand = comparableText(rule.value);
  switch (rule.operator) {
    case "is":
      return shown === operand;
    case "is-not":
      return shown !== operand;
    case "contains":
      return shown.includes(operand);
    case "starts-with":
      return shown.startsWith(operand);
    default:
      return false;
  }
}

function numberOf(value: unknown): number | null {
  // Number() would make 0 of a blank text, an empty list or null, and 1 of true, so these are
  // turned away first.
  if (typeof value !== "number" && (typeof value !== "string" || value.trim() === "")) return null;
  const number = Number(value);
  return Number.isNaN(number) ? null : number;
}

/** Today, as the clock on the wall has it. */
export function localDay(): string {
  return dayText(new Date());
}

function dayText(date: Date): string {
  // The padding keeps day texts comparable: "2024-3-1" would sort after "2024-12-01".
  const part = (number: number, length: number) => String(number).padStart(length, "0");
  return `${part(date.getFullYear(), 4)}-${part(date.getMonth() + 1, 2)}-${part(date.getDate(), 2)}`;
}

/** Counts in UTC, where no day has 23 or 25 hours. A count beyond the calendar gives the calendar's end. */
function addDays(day: string, days: number): string {
  const date = new Date(`${day}T00:00:00Z`);
  // Dates below 1 roll back into earlier months: 1 March less 7 sets day -6, which is 23 February
  // in a leap year.
  date.setUTCDate(date.getUTCDate() + Math.floor(days));
  // An invalid date would make toISOString throw, and years after 9999 are written with a sign and
  // six digits, which breaks the comparison as text.
  if (Number.isNaN(date.getTime()) || date.getUTCFullYear() > 9999) return days < 0 ? "0000-01-01" : "9999-12-31";
  return date.toISOString().slice(0, 10);
}

function comparableText(value: unknown): string {
  return textOf(value).trim().toLocaleLowerCase();
}

function textOf(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}
