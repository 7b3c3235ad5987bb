import { datedValue, dateOfDayKey } from "../../../shared/day-keys";
import type { PropertyFieldSpec, PropertyFieldType } from "../../note/properties/field-spec";
import { numberTextProblem, parseHeldNumber, parseNumberText, showNumber } from "../../note/properties/number-text";
import { ownValue } from "../../note/properties/plain-data";
import { readReference } from "../../note/properties/services";
import { isChecked, readYesNo } from "../../note/yes-no";
import { habitScheduleSummary } from "../../records/routines/habit-schedule-text";
import { formatViewDate } from "../../records/search/date-display";
import { isEventTime } from "../../vault/index/event-time";
import { getSettings } from "../../vault/settings/settings";
import { formatTagListText } from "../kit/tag-list";
import { numberFieldText, textOf } from "./controls/control";
import { formatDateTime } from "./date-times";
import { optionLabel } from "./option-label";
import { imageFileOf } from "./reference-candidates";
import { imageDisplayName } from "./reference-display";
import { summarizeRepeatRule } from "./repeat-rule";

/** What the editor knows of the values of a kind of control. */
interface FieldValueKind {
  /** A value in words, where they aren't its text. */
  readonly describe?: (value: unknown, field: PropertyFieldSpec) => string;
  /** What is wrong with a value that isn't empty, or null. */
  readonly problemOf: (value: unknown, field: PropertyFieldSpec) => string | null;
  /** What somebody meant who has written the value otherwise. What can't be read stays. */
  readonly read?: (value: unknown) => unknown;
}

const TEXT: FieldValueKind = { problemOf: (value) => (typeof value === "object" ? "Enter a text." : null) };
const CHOICE: FieldValueKind = {
  ...TEXT,
  describe: (value, { optionLabels }) => optionLabel(textOf(value), optionLabels),
};
const LIST: FieldValueKind = {
  problemOf: (value) =>
    Array.isArray(value) && value.every((item) => typeof item !== "object") ? null : "Enter a list.",
  read: (value) => (typeof value === "string" ? [value].filter(Boolean) : value),
};
const DATE: FieldValueKind = {
  problemOf: (value) =>
    typeof value === "string" && dateOfDayKey(value.slice(0, 10)) ? null : "Enter a date as YYYY-MM-DD.",
};
/** Whoever makes such values makes them right: nobody types them. */
const MADE = { problemOf: () => null };

const FIELD_VALUES: Readonly<Record<PropertyFieldType, FieldValueKind>> = {
  text: TEXT,
  wikitext: TEXT,
  select: CHOICE,
  "list-select": CHOICE,
  number: {
    describe: numberFieldText,
    problemOf: numberProblem,
    read(value) {
      const number = typeof value === "string" ? parseHeldNumber(value) : Number.NaN;
      return Number.isNaN(number) ? value : number;
    },
  },
  checkbox: {
    describe: (value) => String(isChecked(value)),
    problemOf: (value) => (readYesNo(value) === null ? "Choose true or false." : null),
    read: (value) => readYesNo(value) ?? value,
  },
  date: DATE,
  "formatted-date": { ...DATE, describe: (value, field) => formatFieldDate(field, value) || "No date" },
  datetime: {
    describe: (value, { key }) => formatDateTime(datedValue(key, value), getSettings().general),
    problemOf: (value) => (isEventTime(value) ? null : "Enter a date and time."),
  },
  tags: {
    ...LIST,
    describe: (value) => (Array.isArray(value) ? formatTagListText(value.map(textOf)) : textOf(value)),
  },
  list: { ...LIST, describe: (value) => (Array.isArray(value) ? value.map(textOf).join("\n") : textOf(value)) },
  reference: {
    ...TEXT,
    problemOf: () => null,
    describe: (value) =>
      readReference(value)
        .map(({ title }) => title)
        .join(", "),
  },
  image: {
    ...TEXT,
    describe(value) {
      const text = textOf(value);
      return text && imageDisplayName(imageFileOf(text));
    },
  },
  calculated: { ...MADE, describe: (_, { calculatedResult }) => calculatedResult?.display ?? "" },
  repeat: { ...MADE, describe: summarizeRepeatRule },
  "habit-schedule": { ...MADE, describe: habitScheduleSummary },
  icon: MADE,
};

function valueKindOf({ type }: PropertyFieldSpec): FieldValueKind {
  return ownValue(FIELD_VALUES, type) ?? TEXT;
}

/** A value as text, as rows that can't be edited and notes that name it show it. */
export function formatPropertyDisplayValue(field: PropertyFieldSpec, value: unknown): string {
  const { describe } = valueKindOf(field);
  const { key, calendarEvent } = field;
  const shown = calendarEvent ? datedValue(key, value, calendarEvent) : value;
  return describe ? describe(shown, field) : textOf(shown);
}

/** Templates and views hold values as they were written. What can't be read stays, to be reported. */
export function readFieldValue(field: PropertyFieldSpec, value: unknown): unknown {
  const { read } = valueKindOf(field);
  return read ? read(value) : value;
}

/** By what somebody who draws fields sees that they look different now: dates follow the settings, too. */
export function lookOfFields(...drawn: readonly unknown[]): string {
  const { dateFormat, dateCustomFormat } = getSettings().general;
  return JSON.stringify([...drawn, dateFormat, dateCustomFormat]);
}

/** A day in the format of its property, or else that of the settings. */
export function formatFieldDate({ dateFormat, dateCustomFormat }: PropertyFieldSpec, value: unknown): string {
  return formatViewDate(value, getSettings().general, dateFormat, dateCustomFormat);
}

/** Says what is wrong with a value for its property, or null. An empty value is always fine. */
export function validateFieldValue(field: PropertyFieldSpec, value: unknown): string | null {
  return value === null || value === undefined || value === "" ? null : valueKindOf(field).problemOf(value, field);
}

/** The number that somebody typed for a property, and what is wrong with it. */
export function readTypedNumber(
  field: PropertyFieldSpec,
  text: string,
): { readonly number: number | ""; readonly problem: string | null } {
  const number = parseNumberText(text);
  return { number, problem: numberTextProblem(text) ?? validateFieldValue(field, number) };
}

function numberProblem(value: unknown, { min, max }: PropertyFieldSpec): string | null {
  const number = typeof value === "string" ? Number(value) : value;
  if (typeof number !== "number" || !Number.isFinite(number)) return "Enter a number.";
  if (min !== undefined && number < min) return `Enter ${showNumber(min)} or more.`;
  return max !== undefined && number > max ? `Enter ${showNumber(max)} or less.` : null;
}
