import type { PropertyDefinition, StoredPropertyType } from "../note/properties/definition";
import { asDefined, valueTypeOf } from "../note/properties/kinds";
import { listPropertyOptionValues } from "../note/properties/list-options";
import { readReference, referenceTo } from "../note/properties/services";
import { isChecked, readYesNo } from "../note/yes-no";
import { onThisClock } from "../records/search/date-display";
import type { SearchDateContext } from "../records/search/date-groups";
import type { FieldComparison } from "../records/search/search-config";
import { numberOf, queriedNumber } from "./dates/match";
import { impliedChoice, impliedDay, impliedNumber, impliedText } from "./filters/implied-values";
import { DATE_OPERATORS, type FilterForm, NO_VALUE_OPERATORS, NUMBER_OPERATORS } from "./filters/operators";
import { displayText, listOf } from "./formulas/values";
import type { AggregateCalculation } from "./relations/spec";

/** Sorts before and after others of its column; null stands behind them all. */
export type SortKey = number | string | boolean | null;

/** `shown` is the value as people read it. */
export type ReadSortKey = (value: unknown, shown: string) => SortKey;

type Definition = PropertyDefinition | null | undefined;

/** One of several values that a note can have under a property. */
export interface ValuePart {
  /** Of one value the same in all notes, however they write it. */
  readonly key: string;
  /** As people read it. */
  readonly label: string;
}

/** How the values of a property are found, ordered and gathered. */
export interface ValueKind {
  /** How a filter asks for them. */
  readonly filter: FilterForm;
  /** The values of a note one by one, where it can have several: it is found by each, and stands in the group of each. */
  readonly parts?: (value: unknown, noteId: string) => readonly ValuePart[];
  /** All values that there can be, each with its name. */
  readonly choices?: (definition: Definition) => readonly (readonly [value: string, label: string])[];
  /** What a query can ask of values that are too many to choose from. */
  readonly examples?: readonly string[];
  /** The value that a new note needs to pass a filter. */
  readonly implied: (rule: FieldComparison, definition: Definition, context?: SearchDateContext) => unknown;
  /** Gives what notes are ordered by. */
  readonly order: (definition: Definition) => ReadSortKey;
  /** Pictures and long texts neither order notes nor gather them. */
  readonly isUnordered?: true;
  /** What can be worked out of many values, beside their number. */
  readonly totals?: readonly AggregateCalculation[];
  /** The value that a text names, where notes don't hold it as a text. */
  readonly fromText?: (text: unknown) => unknown;
}

/** Behind the name of a date in a query. */
export const SEARCH_DATE_COMPLETIONS = [
  "yesterday",
  "today",
  "tomorrow",
  "last7d",
  "last30d",
  "thisweek",
  "thismonth",
  "today+7d",
  "today-1w",
  "thismonth+1m",
  "today+1y",
] as const;

const TEXT: ValueKind = {
  filter: { type: "text", operators: ["contains", "does not contain", ...NO_VALUE_OPERATORS] },
  implied: impliedText,
  order: () => (_, shown) => shown,
};

/** Every kind of value that a property can have. */
export const VALUE_KINDS: Readonly<Record<StoredPropertyType, ValueKind>> = {
  text: TEXT,
  wikitext: { ...TEXT, isUnordered: true },
  image: { ...TEXT, isUnordered: true },
  reference: {
    ...TEXT,
    parts: (value, noteId) =>
      readReference(value, noteId).map(({ key, written, title }) => ({ key: key ?? written, label: title })),
    implied: (rule) => referenceTo(impliedText(rule) ?? "") ?? undefined,
    fromText: (text) => (typeof text === "string" ? (referenceTo(text) ?? text) : text),
  },
  number: {
    filter: { type: "number", operators: [...NUMBER_OPERATORS.keys(), ...NO_VALUE_OPERATORS] },
    examples: [">100", ">=100", "<0", "<=100", "50..100"],
    implied: impliedNumber,
    order: () => numberOf,
    totals: ["sum", "avg", "min", "max"],
    fromText: (text) => queriedNumber(text) ?? text,
  },
  date: {
    filter: { type: "date", operators: [...DATE_OPERATORS.keys(), ...NO_VALUE_OPERATORS] },
    examples: SEARCH_DATE_COMPLETIONS,
    implied: (rule, _, context) => impliedDay(rule, context),
    order: () => (value) => onThisClock(displayText(value)),
    totals: ["earliest", "latest"],
  },
  checkbox: {
    filter: { type: "multi-select", operators: ["is"] },
    choices: () => [
      ["true", "Yes"],
      ["false", "No"],
    ],
    implied: (rule) => (rule.operator === "is" ? (readYesNo(impliedText(rule)) ?? undefined) : undefined),
    order: () => isChecked,
    totals: ["percentChecked"],
  },
  list: {
    filter: { type: "multi-select", operators: ["is", "is not", ...NO_VALUE_OPERATORS] },
    choices: (definition) => listPropertyOptionValues(definition).map((value) => [value, value]),
    parts: (value) => listOf(value).map((choice) => ({ key: choice, label: choice })),
    implied: (rule, definition) => impliedChoice(rule, listPropertyOptionValues(definition)),
    order: byChoice,
  },
};

export function valueKindOf(definition: Definition): ValueKind {
  return VALUE_KINDS[valueTypeOf(definition)];
}

/** A value that a query, a group or a filter names, as notes hold it. */
export function valueFromText(definition: Definition, text: unknown): unknown {
  const { fromText } = valueKindOf(definition);
  return fromText ? fromText(text) : asDefined(definition, text);
}

/** The order of the choices; behind them come values that are none. Of several values the first one counts. */
function byChoice(definition: Definition): ReadSortKey {
  const choices = listPropertyOptionValues(definition);
  if (choices.length === 0) return (_, shown) => shown;
  return (value) => {
    const place = choices.indexOf(displayText(Array.isArray(value) ? value[0] : value));
    return place < 0 ? choices.length : place;
  };
}
