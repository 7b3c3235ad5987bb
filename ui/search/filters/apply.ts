import type { PropertyDefinitions } from "../../note/properties/definition";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { withoutHash } from "../../note/text/inline-tags";
import { taskState } from "../../records/routines/task-state";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { FieldComparison } from "../../records/search/search-config";
import { normalizeSearchDateContext } from "../dates/context";
import { matchesDateOperand, matchesNumberOperand, matchesSearchDateOverlap, numberOf } from "../dates/match";
import { resolveDateInterval, resolveSearchDateOverlapRange } from "../dates/resolve";
import { displayText, isEmptyValue, listOf } from "../formulas/values";
import { derivedColumnId } from "../relations/columns";
import { DATE_OPERATORS, isRangeOperator, NO_VALUE_OPERATORS, NUMBER_OPERATORS, OCCURS_PERIODS } from "./operators";
import {
  customKey,
  type FieldKind,
  type FilterRow,
  fieldForm,
  fieldKind,
  type RowDerivedAccess,
  type RowFields,
  rowValue,
} from "./rows";

type Test = (row: FilterRow) => boolean;

/** The rows that satisfy every rule, in their order. A rule that isn't finished leaves nothing out. */
export function applyFilters<Row extends FilterRow>(
  rows: readonly Row[],
  rules: readonly FieldComparison[],
  dateContext?: SearchDateContext,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
  resolver: RowDerivedAccess | null = null,
): readonly Row[] {
  if (rules.length === 0) return rows;
  const context = normalizeSearchDateContext(dateContext);
  const fields: RowFields = { defs, derived: resolver };
  const tests = rules.flatMap((rule) => compileRule(rule, fields, context) ?? []);
  return rows.filter((row) => tests.every((test) => test(row)));
}

/** The test of a rule, or null for one whose operator or value makes no sense. */
function compileRule(rule: FieldComparison, fields: RowFields, context: SearchDateContext): Test | null {
  const { property, operator, value, value2 } = rule;
  const kind = comparedKind(rule, fields, context);
  const read = (row: FilterRow) => rowValue(row, kind === "occurs" ? "start" : property, fields);
  if (NO_VALUE_OPERATORS.has(operator)) {
    // Without its column the search can't tell.
    if (derivedColumnId(property) !== null && !fields.derived) return () => false;
    return (row) => isEmptyValue(read(row)) === (operator === "is empty");
  }
  if (kind === "occurs") {
    const end = isRangeOperator(operator) ? displayText(value2) : null;
    const range = resolveSearchDateOverlapRange(OCCURS_PERIODS.get(operator) ?? displayText(value), end, context);
    return range && ((row) => matchesSearchDateOverlap(row as Parameters<typeof matchesSearchDateOverlap>[0], range));
  }
  if (kind === "date") {
    if (operator === "is overdue" && property === "due") {
      return (row) => taskState({ status: rowValue(row, "status", fields), due: read(row) }, context) === "late";
    }
    const op = DATE_OPERATORS.get(operator);
    const interval = resolveDateInterval(displayText(value), context);
    const interval2 = op === ".." ? resolveDateInterval(displayText(value2), context) : interval;
    if (!op || !interval || !interval2 || interval2.end < interval.start) return null;
    return (row) => matchesDateOperand(read(row), { op, interval, interval2 }, context);
  }
  if (kind === "number" && operator !== "contains") {
    const op = NUMBER_OPERATORS.get(operator);
    const [operand, operand2] = [numberOf(value), numberOf(value2)];
    if (!op || operand === null || (op === ".." && (operand2 === null || operand2 < operand))) return null;
    return (row) => matchesNumberOperand(read(row), { op, operand, operand2 });
  }
  return compileFieldRule(rule, fields, read);
}

/**
 * As what a field is compared. A rule outlives the definition of its property, and its type: then it is compared as what
 * it is compared with, or the view would show everything, as if it had no filter.
 */
function comparedKind(rule: FieldComparison, fields: RowFields, context: SearchDateContext): FieldKind {
  const { property, operator, value } = rule;
  const kind = fieldKind(property, fields);
  if (customKey(property) === null) return kind;
  const isChoice = Array.isArray(value) || fieldForm(property, fields) === "multi-select";
  if (operator.includes("contain") || (isChoice && operator.startsWith("is"))) return null;
  if (kind !== null) return kind;
  if (NUMBER_OPERATORS.has(operator) && numberOf(value) !== null) return "number";
  return DATE_OPERATORS.has(operator) && resolveDateInterval(displayText(value), context) ? "date" : null;
}

function compileFieldRule(rule: FieldComparison, fields: RowFields, read: (row: FilterRow) => unknown): Test | null {
  const { property, operator, value } = rule;
  switch (property) {
    case "status":
    case "priority": {
      const values = new Set(listOf(value));
      const usual = property === "status" ? "todo" : "medium";
      return (row) => values.has(displayText(read(row)) || usual) === (operator === "is");
    }
    case "tags":
      return compileTagRule(operator, listOf(value).map(withoutHash), read);
    case "title":
      return compileTextRule(operator, displayText(value), read);
  }
  if (derivedColumnId(property) !== null) {
    if (!fields.derived) return () => false;
  } else if (customKey(property) === null) {
    return null;
  }
  return compileValueRule(rule, read);
}

function compileTagRule(operator: string, sought: readonly string[], read: (row: FilterRow) => unknown): Test | null {
  if (sought.length === 0) return null;
  const test = (decide: (has: (tag: string) => boolean) => boolean): Test => {
    return (row) => {
      const tags = new Set(listOf(read(row)).map(withoutHash));
      return decide((tag) => tags.has(tag));
    };
  };
  switch (operator) {
    case "contains any":
      return test((has) => sought.some(has));
    case "contains all":
      return test((has) => sought.every(has));
    case "contains none":
      return test((has) => !sought.some(has));
    default:
      return null;
  }
}

function compileValueRule({ operator, value }: FieldComparison, read: (row: FilterRow) => unknown): Test | null {
  if (operator === "is" || operator === "is not") {
    const values = new Set(listOf(value));
    if (values.size === 0) return null;
    return (row) => {
      const own = read(row);
      // A list of several values is each of them.
      const chosen = Array.isArray(own) ? own.map(displayText) : [displayText(own)];
      return chosen.some((choice) => values.has(choice)) === (operator === "is");
    };
  }
  return compileTextRule(operator, displayText(value), read);
}

function compileTextRule(operator: string, text: string, read: (row: FilterRow) => unknown): Test | null {
  if (text === "" || (operator !== "contains" && operator !== "does not contain")) return null;
  const sought = text.toLowerCase();
  return (row) => displayText(read(row)).toLowerCase().includes(sought) === (operator === "contains");
}
