/*
 * Turns one field word of a query into a leaf of the query tree. The key, in lower case, selects a
 * value form, the form selects the parser that splits the value into operator and operands, and
 * the key then decides the shape of the node. Keys outside the table are properties and become
 * metadata nodes under a "custom:" name. Problems go into the caller's diagnostics list instead of
 * being thrown, and a node is returned even then, so a node alone does not mean that the value was
 * understood.
 */
import { formatDateOperand, parseDateOperand, validateDateOperand } from "../dates/parse-operand";
import {
  type FieldValue,
  isReversedIsoDateRange,
  parseComparisonText,
  parseDateOperatorText,
  parseNumberFilterText,
  parseTextOperatorText,
  plainNumbersFor,
  whereSuggestionFor,
  whereSuggestionForDates,
} from "./field-values";
import type {
  DateOverlapNode,
  LinkNode,
  MentionNode,
  MetadataNode,
  PresenceNode,
  QueryDiagnostic,
  QueryOperands,
  TextRange,
  TitleNode,
} from "./query";
import { queryError } from "./tokenize";

type FieldLeaf = MetadataNode | DateOverlapNode | MentionNode | TitleNode | PresenceNode | LinkNode;

/** A field of a query as written: its key, the value behind the colon, and where both stand. */
export interface FieldWord {
  /**
   * Keeps its case, because a property's node is named after it. Lookups of built-in fields lower
   * it themselves.
   */
  readonly sourceField: string;
  readonly text: string;
  readonly quoted: boolean;
  /** Written between the colon and a quoted value. */
  readonly quotedOperator?: "~" | "^" | "$";
  readonly range: TextRange;
}

/**
 * "text" reads a leading `~`, `^` or `$`, "comparison" reads `>`, `>=`, `<` and `<=`, "date" also
 * knows words and ranges, and "plain" takes the value whole. A property has no form, so undefined
 * stands for it.
 */
type ValueForm = "text" | "plain" | "comparison" | "date";

/** The fields that every note can have, with what their values look like. */
const BUILT_IN_FIELDS: ReadonlyMap<string, ValueForm> = new Map<string, ValueForm>([
  ["tag", "text"],
  ["mention", "text"],
  ["path", "text"],
  ["title", "text"],
  ["type", "plain"],
  ["status", "plain"],
  ["priority", "comparison"],
  ["created", "date"],
  ["updated", "date"],
  ["due", "date"],
  ["date", "date"],
  ["start", "date"],
  ["end", "date"],
  ["occurs", "date"],
  ["has", "plain"],
  ["linkedfrom", "plain"],
]);

export function isBuiltInField(key: string): boolean {
  return BUILT_IN_FIELDS.has(key.toLowerCase());
}

/** Whether a quoted value may follow `~`, `^` or `$`. */
export function takesQuotedOperator(key: string): boolean {
  // Keys outside the table fall back to "text", so properties take these operators too, while
  // `type` and `priority` do not.
  return (BUILT_IN_FIELDS.get(key.toLowerCase()) ?? "text") === "text";
}

/** The condition that a field states. What is wrong with its value is added to the diagnostics. */
export function readFieldWord(word: FieldWord, diagnostics: QueryDiagnostic[]): FieldLeaf {
  const { sourceField, quoted, range } = word;
  const key = sourceField.toLowerCase();
  const form = BUILT_IN_FIELDS.get(key);
  const value = readValue(word, form);
  const report = (code: string, message: string) => diagnostics.push(queryError(code, message, range));
  // An empty value in quotes is meant as such, so `status:""` passes and `status:` is reported. A
  // property without a value skips the number check, which keeps it to one error.
  if (value.value === "" && !quoted) {
    report("missing-value", `${sourceField}: is missing a value.`);
  } else if (form === undefined) {
    checkNumbers(sourceField, value, report);
    // A range with an end that is neither a number nor a doubtful one comes back as text with "=",
    // which is how a range of dates arrives here.
    const meant = value.op === "=" && !quoted ? whereSuggestionForDates(sourceField, value.value) : null;
    if (meant !== null) {
      const message = `${sourceField}: finds this very text. For all days from one to the other, write ${meant}`;
      // The severity stands after the spread so that it wins over any that queryError sets.
      diagnostics.push({ ...queryError("date-range-as-text", message, range), severity: "warning" });
    }
  }
  switch (key) {
    case "has":
      return { type: "presence", field: value.value, quoted, range };
    case "linkedfrom": {
      const isThis = value.value.toLowerCase() === "this";
      // An unquoted empty value already has its missing-value error and gets no second one.
      if (!isThis && value.value !== "") {
        report("invalid-link-source", `linkedfrom: knows only "this", the note that holds the search.`);
      }
      return { type: "link", value: isThis ? "this" : value.value, quoted, range };
    }
    case "title":
    case "mention":
      return { type: key, op: value.op, value: value.value, quoted, range };
  }
  // Other forms pass the whole value on as operands. The node makers pick the operands out of it,
  // so its error never reaches a node.
  const operands = form === "date" ? readDates(sourceField, value, report) : value;
  if (key === "occurs") return makeDateOverlapNode(value, operands, quoted, range);
  // `Due:` gives "due", but `Effort:` gives "custom:Effort", with its case kept.
  const field = form === undefined ? `custom:${sourceField}` : key;
  return makeMetadataNode(field, sourceField, value, operands, quoted, range);
}

type Report = (code: string, message: string) => void;

/**
 * The mark goes after the operator has been split off, so `tag:^#wo` becomes "^" with "wo". Just
 * one mark is removed.
 */
function readValue(word: FieldWord, form: ValueForm | undefined): FieldValue {
  const value = readWrittenValue(word, form);
  // Tags are kept without the mark that they have in a text.
  return word.sourceField.toLowerCase() === "tag" ? { ...value, value: value.value.replace(/^#/, "") } : value;
}

/**
 * Dates come first because their words and comparisons count inside quotes as well. For other
 * fields quotes make the text literal: `effort:">5"` looks for the text ">5" and compares no
 * numbers.
 */
function readWrittenValue({ text, quoted, quotedOperator }: FieldWord, form: ValueForm | undefined): FieldValue {
  if (form === "date") return parseDateOperatorText(text);
  if (quoted) return { op: quotedOperator ?? "=", value: text };
  if (form === undefined) return parseNumberFilterText(text);
  if (form === "comparison") return parseComparisonText(text);
  if (form === "plain") return { op: "=", value: text };
  return parseTextOperatorText(text);
}

function checkNumbers(field: string, value: FieldValue, report: Report): void {
  if (value.error === "operand") {
    const meant = whereSuggestionFor(field, value.op, value.value);
    report("invalid-number-operand", `${field}: compares with a number here. Did you mean ${meant}?`);
  } else if (value.error === "doubtful") {
    // The parser has split the operator off, so the text is put together again for the message:
    // `effort:>1,250` offers `effort:>1250` and `effort:>1.250`.
    const text = value.op === ".." ? `${value.value}..${value.value2}` : value.op + value.value;
    const [whole, decimal] = plainNumbersFor(text);
    const message = `${field}:${text} can mean two numbers. Write ${field}:${whole} or ${field}:${decimal}`;
    report("invalid-number-operand", message);
  } else if (value.error === "range-order") {
    report("invalid-number-range", reversedRange(field));
  }
}

/** The dates of a value. A property in place of a date gets the condition that compares both. */
function readDates(field: string, value: FieldValue, report: Report): QueryOperands {
  const { op, value: first, value2, error } = value;
  if (first === "" && value2 === undefined) return {};
  // Returns before the dates are checked, so a `between:` without ".." gets this one error.
  if (error === "range") {
    report("invalid-date-range", `between: is missing its second date, as in ${field}:between:${first}..today.`);
    return {};
  }
  // Each end is checked by itself, so two bad ends give two errors.
  for (const text of value2 === undefined ? [first] : [first, value2]) {
    const checked = validateDateOperand(text);
    if (checked.ok) continue;
    // `due:<start` and `due:after:start` both qualify, since the word has become ">" by now. The
    // ends of a range get no such hint.
    const isProperty = /^[<>]/.test(op) && /^[\p{L}_]/u.test(text);
    const meant = isProperty ? ` Did you mean ${whereSuggestionFor(field, op, text)}?` : "";
    report("invalid-date-operand", checked.error + meant);
  }
  const dateOperand = parseDateOperand(first) ?? undefined;
  const dateOperand2 = value2 === undefined ? undefined : (parseDateOperand(value2) ?? undefined);
  // Judges a range only if both ends are ISO dates, as in `due:2024-05..2024-01`. With an end such
  // as "today" the order can differ from day to day.
  if (isReversedIsoDateRange(dateOperand, dateOperand2)) report("invalid-date-range", reversedRange(field));
  return {
    ...(value2 !== undefined && { value2 }),
    ...(dateOperand && { dateOperand }),
    ...(dateOperand2 && { dateOperand2 }),
  };
}

/**
 * Serves numbers and dates alike. Equal ends are no error, so `effort:5..5` passes.
 */
function reversedRange(field: string): string {
  return `The ${field}: range is reversed. Its end must be on or after its start.`;
}

export function makeMetadataNode(
  field: string,
  sourceField: string,
  { op, value }: Pick<FieldValue, "op" | "value">,
  operands: QueryOperands,
  quoted: boolean,
  range: TextRange,
): MetadataNode {
  // The prefix alone marks a property, so callers must pass the field with "custom:" in front.
  const custom = field.startsWith("custom:");
  return { type: "metadata", field, sourceField, custom, op, value, quoted, range, ...copyOperands(operands) };
}

export function makeDateOverlapNode(
  { op, value }: Pick<FieldValue, "op" | "value">,
  { value2, dateOperand, dateOperand2 }: QueryOperands,
  quoted: boolean,
  range: TextRange,
): DateOverlapNode {
  // Names the three operands one by one, which keeps numbers out of the node.
  const operands = copyOperands({ value2, dateOperand, dateOperand2 });
  return { type: "date-overlap", field: "occurs", op, value, quoted, range, ...operands };
}

/** The operands that are there, and nothing else of the record they stand in. */
export function copyOperands(
  source: { readonly [Key in keyof QueryOperands]: QueryOperands[Key] | undefined },
): QueryOperands {
  const { value2, dateOperand, dateOperand2, numberOperand, numberOperand2 } = source;
  // Compares with undefined instead of testing for truth, so that the 0 of `effort:0..5` survives.
  // Absent operands leave no key behind.
  return {
    ...(value2 !== undefined && { value2 }),
    ...(dateOperand !== undefined && { dateOperand }),
    ...(dateOperand2 !== undefined && { dateOperand2 }),
    ...(numberOperand !== undefined && { numberOperand }),
    ...(numberOperand2 !== undefined && { numberOperand2 }),
  };
}

/** The text of a date in a query: its one form when it is understood, else as written. */
export function dateText(operand: Parameters<typeof formatDateOperand>[0], written: string): string {
  // An empty result falls back to the written text too, which `??` would not do.
  return formatDateOperand(operand) || written;
}
