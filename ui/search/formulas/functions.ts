import { calendarDayNumber, dayKeyOf } from "../../../shared/day-keys";
import type { FormulaOptions, FormulaRow } from "./formula";
import { dayOf, displayText, isEmptyValue, isTruthy, toNumber } from "./values";

/** A part of a formula, ready to run. */
export type Evaluation = (row: FormulaRow, options: FormulaOptions) => unknown;

export interface FormulaFunction {
  /** How many arguments it takes. */
  readonly arity: readonly [least: number, most: number];
  /** Its value changes at midnight. */
  readonly readsToday?: true;
  build(args: readonly Evaluation[]): Evaluation;
}

const MANY = Number.POSITIVE_INFINITY;

/** A function of its arguments' values alone. */
function plain(least: number, most: number, run: (...values: unknown[]) => unknown): FormulaFunction {
  return {
    arity: [least, most],
    build: (args) => {
      const [first] = args;
      if (first && args.length === 1) return (row, options) => run(first(row, options));
      return (row, options) => run(...args.map((argument) => argument(row, options)));
    },
  };
}

/** Days between a value and today. */
function fromToday(count: (day: number, today: number) => number): FormulaFunction {
  return {
    arity: [1, 1],
    readsToday: true,
    build:
      ([value]) =>
      (row, options) => {
        const day = dayOf(value!(row, options));
        return day === null ? null : count(day, todayOf(options));
      },
  };
}

/** A function that gives nothing for nothing. */
function ofText(change: (text: string) => string): FormulaFunction {
  return plain(1, 1, (value) => (isEmptyValue(value) ? null : change(displayText(value))));
}
function ofNumber(change: (number: number) => number): FormulaFunction {
  return plain(1, 1, (value) => (isEmptyValue(value) ? null : change(toNumber(value))));
}
function ofNumbers(choose: (...numbers: number[]) => number): FormulaFunction {
  return plain(1, MANY, (...values) => {
    const numbers = values.flat(1).filter((value) => !isEmptyValue(value));
    return numbers.length === 0 ? null : numbers.map(toNumber).reduce((a, b) => choose(a, b));
  });
}

/** Nobody reads more of a value. */
const MAX_TEXT_CHARACTERS = 10_000;

/** Formulas that join each other's texts make some that fill the memory, from a few lines. */
function joinTexts(values: readonly unknown[], between: string): string {
  let joined = "";
  for (const [index, value] of values.entries()) {
    joined += (index > 0 ? between : "") + displayText(value);
    if (joined.length > MAX_TEXT_CHARACTERS) throw new Error("The text is too long");
  }
  return joined;
}

const fullItems = (list: readonly unknown[]) => list.filter((item) => !isEmptyValue(item));

/** `prop`, `lookup` and `rollup` read the row, so the compiler builds them itself. */
export const FORMULA_FUNCTIONS: ReadonlyMap<string, FormulaFunction> = new Map<string, FormulaFunction>([
  ["prop", plain(1, 1, () => null)],
  ["lookup", plain(1, MANY, () => null)],
  ["rollup", plain(3, 4, () => null)],

  ["today", { arity: [0, 0], readsToday: true, build: () => (_, options) => dayKeyOf(todayOf(options)) }],
  ["date", plain(1, 1, (value) => dayText(dayOf(value)))],
  ["daysSince", fromToday((day, today) => today - day)],
  ["daysUntil", fromToday((day, today) => day - today)],
  [
    "daysBetween",
    plain(2, 2, (start, end) => {
      const first = dayOf(start);
      const last = dayOf(end);
      return first === null || last === null ? null : last - first;
    }),
  ],

  ["empty", plain(1, 1, isEmptyValue)],
  [
    "coalesce",
    {
      arity: [1, MANY],
      build: (args) => (row, options) => {
        for (const argument of args) {
          const value = argument(row, options);
          if (!isEmptyValue(value)) return value;
        }
        return null;
      },
    },
  ],
  [
    "if",
    {
      arity: [3, 3],
      build:
        ([condition, then, otherwise]) =>
        (row, options) =>
          (isTruthy(condition!(row, options)) ? then! : otherwise!)(row, options),
    },
  ],

  ["concat", plain(1, MANY, (...values) => joinTexts(values, ""))],
  ["lower", ofText((text) => text.toLowerCase())],
  ["upper", ofText((text) => text.toUpperCase())],
  ["trim", ofText((text) => text.trim())],
  ["length", plain(1, 1, (value) => (Array.isArray(value) ? value.length : displayText(value).length))],
  [
    "contains",
    plain(2, 2, (haystack, needle) => {
      if (isEmptyValue(haystack) || isEmptyValue(needle)) return false;
      const sought = displayText(needle);
      return Array.isArray(haystack)
        ? haystack.some((item) => displayText(item) === sought)
        : displayText(haystack).toLowerCase().includes(sought.toLowerCase());
    }),
  ],

  ["round", plain(1, 2, (value, digits) => (isEmptyValue(value) ? null : round(toNumber(value), toNumber(digits))))],
  ["floor", ofNumber(Math.floor)],
  ["ceil", ofNumber(Math.ceil)],
  ["abs", ofNumber(Math.abs)],
  ["min", ofNumbers(Math.min)],
  ["max", ofNumbers(Math.max)],

  ["count", plain(1, 1, (value) => (Array.isArray(value) ? fullItems(value).length : isEmptyValue(value) ? 0 : 1))],
  ["first", plain(1, 1, (value) => (Array.isArray(value) ? (fullItems(value)[0] ?? null) : value))],
  [
    "join",
    plain(1, 2, (value, ...separator) => {
      if (isEmptyValue(value)) return null;
      if (!Array.isArray(value)) return displayText(value);
      const between = separator.length === 0 ? ", " : displayText(separator[0]);
      return joinTexts(fullItems(value), between);
    }),
  ],
]);

function todayOf({ today }: FormulaOptions): number {
  return dayOf(today) ?? calendarDayNumber(new Date());
}

function dayText(day: number | null): string | null {
  return day === null ? null : dayKeyOf(day);
}

/** Halves go up, as written: 1.005 rounds to 1.01 though the nearest binary fraction lies below it. */
function round(value: number, digitsGiven: number): number {
  const digits = Math.trunc(digitsGiven);
  if (!(digits >= 0 && digits <= 10)) throw new Error("round() digits must be between 0 and 10");
  const written = String(value);
  if (!Number.isFinite(value) || written.includes("e")) return Math.round(value * 10 ** digits) / 10 ** digits;
  return Number(`${Math.round(Number(`${written}e${digits}`))}e-${digits}`);
}
