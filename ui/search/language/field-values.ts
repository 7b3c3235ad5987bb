import { queriedNumber } from "../dates/match";
import type { DateOperand } from "../dates/operand";
import { parseDateOperand } from "../dates/parse-operand";
import { resolveDateInterval, resolveSearchDateRange } from "../dates/resolve";
import { formulaString } from "../formulas/tokenize";
import type { QueryOperands, QueryOperator } from "./query";

/** The value of a field taken apart, or what is wrong with it. */
export interface FieldValue extends QueryOperands {
  readonly op: QueryOperator;
  readonly value: string;
  /**
   * "operand": no number follows a comparison. "doubtful": one that could be two. "range": one end is missing.
   * "range-order": it runs backwards.
   */
  readonly error?: "operand" | "doubtful" | "range" | "range-order";
}

const TEXT_OPERATOR = /^[~^$]/;
const COMPARISON = /^(?:>=|<=|>|<)/;
/** 1250 to some, and 1.25 to others. */
const DOUBTFUL_NUMBER = /(?<![\d,]|\d\.)([1-9]\d{0,2}),(\d{3})(?![\d,]|\.\d)/;

/** `~part`, `^start`, `$end` or the value itself. */
export function parseTextOperatorText(text: string): FieldValue {
  const op = TEXT_OPERATOR.exec(text)?.[0] as QueryOperator | undefined;
  return op ? { op, value: text.slice(1) } : { op: "=", value: text };
}

/** `>=high` and the like, or the value itself. */
export function parseComparisonText(text: string): FieldValue {
  const op = COMPARISON.exec(text)?.[0] as QueryOperator | undefined;
  return op ? { op, value: text.slice(op.length) } : { op: "=", value: text };
}

/** A date, a comparison with one, or a range: `after:today`, `<2024`, `between:2024-05..today`. */
export function parseDateOperatorText(text: string): FieldValue {
  const word = /^(after|before|between):/i.exec(text);
  const rest = word ? text.slice(word[0].length) : text;
  const name = word?.[1]?.toLowerCase();
  if (name === "after" || name === "before") return { op: name === "after" ? ">" : "<", value: rest };
  const compared = parseComparisonText(rest);
  if (!word && compared.op !== "=") return compared;
  const ends = splitRange(rest);
  if (ends) return { op: "..", ...ends };
  return word ? { op: "..", value: rest, error: "range" } : compared;
}

/** The value of a property: text, a comparison with a number, or a range of numbers. */
export function parseNumberFilterText(text: string): FieldValue {
  const asText = parseTextOperatorText(text);
  if (asText.op !== "=") return asText;
  const compared = parseComparisonText(text);
  if (compared.op !== "=") {
    const numberOperand = queriedNumber(compared.value);
    if (numberOperand !== null) return { ...compared, numberOperand };
    return { ...compared, error: isDoubtful(compared.value) ? "doubtful" : "operand" };
  }
  const ends = splitRange(text);
  if (!ends) return asText;
  const [numberOperand, numberOperand2] = [queriedNumber(ends.value), queriedNumber(ends.value2)];
  if (numberOperand === null || numberOperand2 === null) {
    const isRange = [ends.value, ends.value2].every((end) => isDoubtful(end) || queriedNumber(end) !== null);
    return isRange ? { op: "..", ...ends, error: "doubtful" } : asText;
  }
  const range: FieldValue = { op: "..", ...ends, numberOperand, numberOperand2 };
  return numberOperand > numberOperand2 ? { ...range, error: "range-order" } : range;
}

function isDoubtful(text: string): boolean {
  return DOUBTFUL_NUMBER.exec(text)?.[0] === text.replace(/^[+-]/, "");
}

/** Both ways to write numbers that could be two. */
export function plainNumbersFor(text: string): readonly [string, string] {
  const numbers = new RegExp(DOUBTFUL_NUMBER, "g");
  return [text.replace(numbers, "$1$2"), text.replace(numbers, "$1.$2")];
}

function splitRange(text: string): { readonly value: string; readonly value2: string } | null {
  const at = text.indexOf("..");
  return at < 0 ? null : { value: text.slice(0, at), value2: text.slice(at + 2) };
}

const ANY_CONTEXT = { now: new Date(0), weekStart: "sunday", timeZone: "UTC" } as const;

/** Whether two dates that mean the same days on every day run backwards. */
export function isReversedIsoDateRange(a: DateOperand | undefined, b: DateOperand | undefined): boolean {
  if (a?.base.kind !== "iso" || b?.base.kind !== "iso") return false;
  const first = resolveDateInterval(a, ANY_CONTEXT);
  const last = resolveDateInterval(b, ANY_CONTEXT);
  return first !== null && last !== null && first.start > last.end;
}

const KEY = "[\\p{L}_][\\p{L}\\p{M}\\p{N}_-]*";
const ONLY_KEY = new RegExp(`^${KEY}$`, "u");
const KEY_AND_NUMBER = new RegExp(`^(${KEY}?)([-+*/])(\\d+(?:\\.\\d*)?|\\.\\d+)$`, "u");

/** Whether a name can stand before its colon without quotes. */
export function isPlainField(name: string): boolean {
  return ONLY_KEY.test(name);
}

/** A word that begins with the key of a field. Addresses such as https://… are words like any other. */
export const FIELD_WORD = new RegExp(`^(${KEY}):(?!//)(.*)$`, "su");

/** The condition that somebody probably meant who compared a property with something other than a number. */
export function whereSuggestionFor(field: string, op: string, operand: string): string {
  const prop = (name: string) => `prop(${formulaString(name)})`;
  const where = (right: string) => `where:"${prop(field)} ${op} ${right}"`;
  const day = dayInFormula(op, operand);
  if (day !== null) return where(day);
  if (ONLY_KEY.test(operand)) return where(prop(operand));
  const sum = KEY_AND_NUMBER.exec(operand);
  if (sum) return where(`${prop(sum[1]!)} ${sum[2]} ${sum[3]}`);
  return `where:"prop('x') > prop('y') + 10"`;
}

/** The conditions that ask for the days of a range, for fields that take none. Null for what is no range of dates. */
export function whereSuggestionForDates(field: string, text: string): string | null {
  const ends = splitRange(text);
  const isRange = ends && [ends.value, ends.value2].every((end) => parseDateOperand(end) !== null);
  return isRange
    ? `${whereSuggestionFor(field, ">=", ends.value)} ${whereSuggestionFor(field, "<=", ends.value2)}`
    : null;
}

/** A date as formulas know it, which compare single days: after a month begins when it is over. Null for what is none. */
function dayInFormula(op: string, text: string): string | null {
  const operand = parseDateOperand(text);
  if (operand?.base.value === "today" && !operand.offset) return "today()";
  const range = resolveSearchDateRange(operand);
  return range && formulaString(op === ">" || op === "<=" ? range.endDateInclusive : range.startDate);
}
