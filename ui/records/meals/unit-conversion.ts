import type { IngredientLine } from "./ingredient-line";
import type { UNIT_SYSTEMS } from "./planning-settings";
import {
  type IngredientQuantity,
  mapQuantity,
  NUMBER_PATTERN,
  parseQuantityNumber,
  RANGE_PATTERN,
  scaleQuantity,
  tidyImperial,
  tidyMetric,
} from "./quantities";
import { bestUnit, type SourceSystem, type UnitDefinition, unitById, unitSize } from "./units";

export type UnitSystem = (typeof UNIT_SYSTEMS)[number];

export interface ConvertedQuantity {
  readonly quantity: IngredientQuantity;
  readonly unit: string;
}

/** The amount in the measures of another system, or null when it stays as it is. */
export function convertQuantity(
  quantity: IngredientQuantity,
  unit: UnitDefinition,
  target: UnitSystem,
  source: SourceSystem,
): ConvertedQuantity | null {
  const isMetric = unit.system === "metric";
  if (unit.system === "any" || isMetric === (target === "metric")) return null;
  const size = unitSize(unit, source);
  const best = bestUnit(unit.cls, quantity.value * size, target);
  if (!best) return null;
  const converted = mapQuantity(quantity, (value) => {
    const exact = (value * size) / best.toBase;
    return target === "metric" ? tidyMetric(exact) : tidyImperial(exact, best);
  });
  return converted.value > 0 ? { quantity: converted, unit: best.id } : null;
}

/**
 * The line in the measures of another system; the same record when nothing in it changes. Its amounts are those that give
 * round numbers once they are taken `factor` times: rounded before, a pinch of salt for ten would be far off.
 */
export function convertIngredientLine(
  line: IngredientLine,
  target: UnitSystem,
  source: SourceSystem,
  factor = 1,
): IngredientLine {
  const unit = unitById(line.unit);
  if (!line.quantity || !unit) return line;
  const convert = (quantity: IngredientQuantity, from: UnitDefinition, times: number) => {
    const converted = convertQuantity(scaleQuantity(quantity, times), from, target, source);
    return converted && { ...converted, quantity: scaleQuantity(converted.quantity, 1 / times) };
  };
  // What is written is the size of one pack, so that is what gets a round number.
  const times = line.pack ? 1 / line.pack.count : factor;
  const main = convert(line.quantity, unit, times);
  const { altQuantity } = line;
  const otherUnit = unitById(altQuantity?.unit);
  // Beside pieces and packs stands the size of one.
  const isMeasured = !line.pack && (unit.cls === "mass" || unit.cls === "volume");
  const other = altQuantity && otherUnit && convert(altQuantity.quantity, otherUnit, isMeasured ? factor : 1);
  if (!main && !other) return line;
  if (altQuantity && otherUnit && otherUnit.cls === unit.cls && otherUnit.system !== "any") {
    const ratio =
      (altQuantity.quantity.value * unitSize(otherUnit, source)) / (line.quantity.value * unitSize(unit, source));
    // One amount in two measures: what the author says in the wanted system is exact.
    if (Math.abs(ratio - 1) < 0.25) {
      const isExact = main && !other && !line.pack;
      return { ...line, ...(isExact ? altQuantity : main && { ...main, unitClass: unit.cls }), altQuantity: null };
    }
  }
  return {
    ...line,
    ...(main && { ...main, unitClass: unit.cls }),
    ...(other && { altQuantity: { ...other, unitClass: otherUnit.cls } }),
  };
}

/** In degrees Celsius. */
const GAS_MARKS: ReadonlyMap<string, number> = new Map([
  ["1/4", 110],
  ["¼", 110],
  ["1/2", 120],
  ["½", 120],
  ["1", 140],
  ["2", 150],
  ["3", 170],
  ["4", 180],
  ["5", 190],
  ["6", 200],
  ["7", 220],
  ["8", 230],
  ["9", 240],
]);

/** Not within a number. In "180°C/350°F" the second one begins behind a slash. */
const NUMBER_START = "(?<!\\d[.,/]?)";
/** One measure, or a few with one unit: "350–375", "9 x 13". An endless row of numbers would be searched for ever. */
const NUMBERS = `${NUMBER_START}${NUMBER_PATTERN}(?:(?:${RANGE_PATTERN}|\\s*[x×]\\s*|\\s+by\\s+)${NUMBER_PATTERN}){0,5}`;
const DEGREES = "\\s*(?:[°º]\\s*|degrees?\\s+)?";
const TEMPERATURES = `${NUMBER_START}\\d{2,3}(?:${RANGE_PATTERN}\\d{2,3})?`;
const FAHRENHEIT = new RegExp(`(${TEMPERATURES})${DEGREES}F(?:ahrenheit)?\\b`, "g");
const CELSIUS = new RegExp(`(${TEMPERATURES})${DEGREES}C(?:elsius)?\\b`, "g");
const INCHES = new RegExp(`(${NUMBERS})([\\s-]*inch(?:es)?\\b|")`, "g");
const CENTIMETRES = new RegExp(`(${NUMBERS})[\\s-]*cm\\b`, "g");
const GAS_MARK = /\bgas(?:\s*mark)?\s+(\d\/\d|[¼½]|\d)(?![\p{L}\d_/])/giu;

const OVEN_C = `\\d{2,3}${DEGREES}C(?:elsius)?\\b(?:\\s+fan\\b)?`;
const OVEN_F = `\\d{2,3}${DEGREES}F(?:ahrenheit)?\\b`;
const OVEN_GAS = "[Gg]as(?:\\s*[Mm]ark)?\\s+(?:\\d/\\d|[¼½]|\\d)(?![\\d/])";

/** Heats that are given in several ways: "200C/400F/gas 6", "350°F (175°C)". */
function severalHeats(wanted: string, others: string): readonly RegExp[] {
  return [
    new RegExp(`(${wanted})(?:\\s*/\\s*(?:${others})|\\s*\\((?:${others})\\))+`, "g"),
    new RegExp(`${NUMBER_START}(?:${others})\\s*/\\s*(${wanted})`, "g"),
    new RegExp(`${NUMBER_START}(?:${others})\\s*\\((${wanted})\\)`, "g"),
  ];
}

const SEVERAL_HEATS: Readonly<Record<UnitSystem, readonly RegExp[]>> = {
  metric: severalHeats(OVEN_C, `${OVEN_F}|${OVEN_GAS}`),
  imperial: severalHeats(OVEN_F, `${OVEN_C}|${OVEN_GAS}`),
};

/** A step of a recipe with its temperatures and sizes in another system. */
export function convertMethodText(written: string, target: UnitSystem): string {
  // What the author says in the wanted system needs no other beside it.
  const text = SEVERAL_HEATS[target].reduce((kept, pattern) => kept.replace(pattern, "$1"), written);
  if (target === "metric") {
    const converted = text
      .replace(FAHRENHEIT, (_, values: string) => `${mapNumbers(values, celsiusOf)}°C`)
      .replace(GAS_MARK, (whole, mark: string) => (GAS_MARKS.has(mark) ? `${GAS_MARKS.get(mark)}°C` : whole))
      .replace(INCHES, (measure, values: string, unit: string, at: number, whole: string) =>
        unit === '"' && isInQuotes(whole, at) ? measure : `${mapNumbers(values, centimetresOf)} cm`,
      );
    return converted === text ? text : withArticles(converted, " cm");
  }
  const converted = text
    .replace(CELSIUS, (_, values: string) => `${mapNumbers(values, fahrenheitOf)}°F`)
    .replace(
      CENTIMETRES,
      (_, values: string) => `${mapNumbers(values, (cm) => roundTo((cm / 2.54) * 10, 1) / 10)}-inch`,
    );
  return converted === text ? text : withArticles(converted, "-inch");
}

/** Whether a quotation begins before this place and hasn't ended there: in `"mix 3"` the sign is no inch. */
function isInQuotes(text: string, at: number): boolean {
  return /(?:^|[\s([])"(?=\S|$)[^"]*$/.test(text.slice(0, at));
}

function mapNumbers(values: string, convert: (value: number) => number): string {
  return values.replace(new RegExp(NUMBER_PATTERN, "g"), (number) => {
    const value = parseQuantityNumber(number);
    return value === null ? number : String(convert(value));
  });
}

/** Ovens are set in steps. Below their heats a degree counts: for meat that is done, for sugar and for yeast. */
const LOWEST_STEPPED_CELSIUS = 120;

function celsiusOf(fahrenheit: number): number {
  const celsius = ((fahrenheit - 32) * 5) / 9;
  return roundTo(celsius, celsius < LOWEST_STEPPED_CELSIUS ? 1 : 10);
}

function fahrenheitOf(celsius: number): number {
  return roundTo((celsius * 9) / 5 + 32, celsius < LOWEST_STEPPED_CELSIUS ? 1 : 25);
}

/** In whole centimetres, but for what would vanish. */
function centimetresOf(inches: number): number {
  return inches * 2.54 < 0.75 ? 0.5 : Math.round(inches * 2.54);
}

function roundTo(value: number, step: number): number {
  return Math.round(value / step) * step;
}

/** "a 9-inch tin", "an 8-inch tin". */
function withArticles(text: string, unit: string): string {
  return text.replace(new RegExp(`\\b(a)n? (?=(\\d+)(?:\\.\\d+)?${unit})`, "gi"), (_, a: string, whole: string) =>
    /^8|^1[18]$/.test(whole) ? `${a}n ` : `${a} `,
  );
}

export type ScaleFactor =
  | { readonly factor: number }
  | {
      readonly factor: null;
      /** Why, for people. */
      readonly reason: string;
    };

/** How many times the recipe can be made of what there is of one ingredient. */
export function scaleFactorForIngredient(line: IngredientLine, amount: number, unitId?: string | null): ScaleFactor {
  const { quantity } = line;
  const label = `"${line.name || line.raw}"`;
  if (!quantity || quantity.value <= 0) return { factor: null, reason: `${label} has no quantity to scale from.` };
  const given = unitId ?? line.unit;
  let factor = amount / quantity.value;
  if (given !== line.unit) {
    const [from, to] = [unitById(given), unitById(line.unit)];
    if (!from || !to || from.cls !== to.cls || (to.cls !== "mass" && to.cls !== "volume")) {
      const reason = `${label} is measured in ${line.unit ?? "pieces"}, which cannot be converted from ${given ?? "pieces"}.`;
      return Number.isFinite(amount) && amount > 0 ? { factor: null, reason } : NO_AMOUNT;
    }
    factor *= from.toBase / to.toBase;
  }
  return Number.isFinite(factor) && factor > 0 ? { factor } : NO_AMOUNT;
}

const NO_AMOUNT: ScaleFactor = { factor: null, reason: "Enter an amount greater than zero." };
