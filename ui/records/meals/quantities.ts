import { CONTAINERS, MAX_UNIT_WORDS, type UnitClass, type UnitDefinition, unitByAlias, unitById } from "./units";

/** An amount, or the range from `value` to `max`. */
export interface IngredientQuantity {
  readonly value: number;
  readonly max?: number;
}

const GLYPHS: ReadonlyMap<string, number> = new Map([
  ["½", 1 / 2],
  ["⅓", 1 / 3],
  ["⅔", 2 / 3],
  ["¼", 1 / 4],
  ["¾", 3 / 4],
  ["⅕", 1 / 5],
  ["⅖", 2 / 5],
  ["⅗", 3 / 5],
  ["⅘", 4 / 5],
  ["⅙", 1 / 6],
  ["⅚", 5 / 6],
  ["⅐", 1 / 7],
  ["⅛", 1 / 8],
  ["⅜", 3 / 8],
  ["⅝", 5 / 8],
  ["⅞", 7 / 8],
  ["⅑", 1 / 9],
  ["⅒", 1 / 10],
]);
const GLYPH = `[${[...GLYPHS.keys()].join("")}]`;

const AND = "\\s+(?:and|&|und|et|y|e)\\s+";
/** A number as recipes write it: "1½", "1 1/2", "1 and 1/2", "3/4", "1.5" or "1,5". */
export const NUMBER_PATTERN = `(?:\\d+(?:${AND}|\\s*)${GLYPH}|${GLYPH}|\\d+(?:${AND}|\\s+)\\d+\\s*/\\s*\\d+|\\d+\\s*/\\s*\\d+|\\d+(?:[.,]\\d+)*)`;
/** What stands between the two ends of a range, in the languages that people collect recipes in. */
export const RANGE_PATTERN = "(?:\\s*[-–—]\\s*|\\s+(?:to|or|bis|oder|à|ou|a|o|tot|till?|eller)\\s+)";

export function parseQuantityNumber(token: string): number | null {
  const text = token.trim().replace(new RegExp(`^(\\d+)${AND}`, "i"), "$1 ");
  const glyph = GLYPHS.get(text.at(-1) ?? "");
  if (glyph !== undefined) {
    const whole = text.slice(0, -1).trim();
    return whole === "" ? glyph : /^\d+$/.test(whole) ? Number(whole) + glyph : null;
  }
  const fraction = /^(?:(\d+)\s+)?(\d+)\s*\/\s*(\d+)$/.exec(text);
  if (fraction) {
    const [whole = "0", numerator, denominator] = fraction.slice(1);
    return Number(denominator) === 0 ? null : Number(whole) + Number(numerator) / Number(denominator);
  }
  // "1,000" is a thousand to some and one to others.
  return /^\d+(?:[.,]\d+)?$/.test(text) && !/^[1-9]\d{0,2},\d{3}$/.test(text) ? Number(text.replace(",", ".")) : null;
}

const QUANTITY = new RegExp(
  // Not the "7" of "7-inch" or "2%", and no part of a longer number.
  `^(${NUMBER_PATTERN})(?:${RANGE_PATTERN}(${NUMBER_PATTERN}))?(?!\\s*[%/]|-\\p{L}|[.,]?\\d)`,
  "u",
);
const NUMBER_WORDS: ReadonlyMap<string, number> = new Map(
  Object.entries({
    a: 1,
    an: 1,
    one: 1,
    two: 2,
    three: 3,
    four: 4,
    five: 5,
    six: 6,
    seven: 7,
    eight: 8,
    nine: 9,
    ten: 10,
    twelve: 12,
    dozen: 12,
    half: 0.5,
  }),
);
/** Names that begin with a number word, and amounts that can't be counted. */
const NO_NUMBER = /^(?:(?:five|seven)[ -]spice|half and half|a (?:little|bit|touch))\b/i;

export interface LeadingQuantity {
  readonly quantity: IngredientQuantity;
  readonly rest: string;
}

const SMALL_UNIT = "\\s*(?:g|gr|grams?|grammes?|mls?|millilit(?:re|er)s?)\\b";
const LARGE_UNIT = "\\s*(?:kgs?|kilos?|kilogram(?:me)?s?|l|lit(?:re|er)s?)\\b";

/** The beginning of a text with numbers of such a form, and with such a unit behind them. */
function numbersBefore(unit: string, number: string): RegExp {
  return new RegExp(`^${number}(?:\\s*[-–—]\\s*${number})?(?=${unit})`, "iu");
}

/**
 * "1,000" is a thousand to some and one to others, and "1.000" the other way round. Of grams and millilitres it is
 * always a thousand, and of kilograms and litres one.
 */
const THOUSANDS = numbersBefore(SMALL_UNIT, "[1-9]\\d{0,2}(?:[.,]\\d{3})+");
const DECIMALS = numbersBefore(LARGE_UNIT, "[1-9]\\d{0,2},\\d{3}");

/** What a measure says the size of: "1 400 g tin", "2 250 g steaks". */
const PACKED = [
  ...CONTAINERS,
  ...["ball", "bar", "block", "breast", "carton", "chunk", "cube", "fillet", "loaf", "log", "piece", "pot", "pouch"],
  ...["punnet", "round", "sachet", "sheet", "slab", "slice", "steak", "stick", "tub", "tube", "wedge", "wheel"],
  ...["boîte", "boule", "paquet", "brique", "bouteille", "dose", "packung", "becher", "glas", "flasche", "stück"],
].join("|");
/** "1 200 ml milk" are 1200 ml where blanks part thousands, and elsewhere a carton of 200 ml. */
const DOUBTFUL = numbersBefore(
  `${SMALL_UNIT}(?!\\s+(?:of\\s+)?(?:${PACKED})(?:e?[sn])?(?!\\p{L}))`,
  "[1-9]\\d{0,2} \\d{3}",
);

/** The amount that a text begins with, in figures or in words. Null also for one that could be two. */
export function parseLeadingQuantity(written: string): LeadingQuantity | null {
  if (DOUBTFUL.test(written)) return null;
  const text = written
    .replace(THOUSANDS, (numbers) => numbers.replace(/[.,]/g, ""))
    .replace(DECIMALS, (numbers) => numbers.replace(/,/g, "."));
  // "1-1/2 cups" is one and a half.
  const match = QUANTITY.exec(text.replace(/^(\d+)-(?=\d+\/\d)/, "$1 "));
  const found = match ? readFigures(match, text) : readNumberWord(text);
  const dozen = found && /^dozen\b(?:\s+of\b)?\s*/i.exec(found.rest);
  if (!found || !dozen) return found;
  return { quantity: scaleQuantity(found.quantity, 12), rest: found.rest.slice(dozen[0].length) };
}

function readFigures([all, first, second]: RegExpExecArray, text: string): LeadingQuantity | null {
  const value = parseQuantityNumber(first!);
  if (value === null) return null;
  const max = parseQuantityNumber(second ?? "");
  return {
    quantity: max !== null && max > value ? { value, max } : { value },
    rest: text.slice(all.length).trimStart(),
  };
}

function readNumberWord(text: string): LeadingQuantity | null {
  const word = NO_NUMBER.test(text) ? null : /^(\p{L}+)(?:\s+(?:of\s+)?|$)/u.exec(text);
  const name = word?.[1]?.toLowerCase();
  const value = NUMBER_WORDS.get(name ?? "");
  if (!word || value === undefined) return null;
  const rest = text.slice(word[0].length);
  const vague = name === "a" || name === "an" ? /^(?:few\b\s*|couple\s+(?:of\s+)?)/i.exec(rest) : null;
  if (!vague) return { quantity: { value }, rest: name === "half" ? rest.replace(/^an?\s+/i, "") : rest };
  const quantity = /^few/i.test(vague[0]) ? { value: 2, max: 3 } : { value: 2 };
  return { quantity, rest: rest.slice(vague[0].length) };
}

export interface LeadingUnit {
  readonly unit: UnitDefinition;
  readonly rest: string;
}

/** Not a cup but a spoon: "2 c. à soupe de sucre", "1 c. de azúcar". */
const ABBREVIATED_SPOON = /^c\.?\s*(?:à|a|de|s|c)(?![\p{L}\p{N}])/iu;

export function parseLeadingUnit(text: string): LeadingUnit | null {
  const measured = text.trimStart().replace(/^(?:(?:heaped|heaping|level|rounded|scant|generous)\s+)+/i, "");
  if (ABBREVIATED_SPOON.test(measured)) return null;
  const words = measured.split(/\s+/, MAX_UNIT_WORDS);
  for (let count = words.length; count > 0; count -= 1) {
    const unit = unitByAlias(words.slice(0, count).join(" "));
    if (unit) return { unit, rest: restAfter(measured, new RegExp(`^(?:\\S+\\s*){${count}}`)) };
  }
  const run = /^[\p{L}.]+(?=[\s,]|$)/u.exec(measured)?.[0] ?? "";
  const unit = unitByAlias(run);
  return unit && { unit, rest: restAfter(measured.slice(run.length), /^\s*/) };
}

function restAfter(text: string, taken: RegExp): string {
  return text.replace(taken, "").replace(/^of\s+/i, "");
}

/** "1 kg 200 g" and "1 cup plus 2 tbsp" are one amount. Null for an amount with nothing added to it. */
export function takeSum({ value, max }: IngredientQuantity, { unit, rest }: LeadingUnit): LeadingQuantity | null {
  const added = max === undefined ? parseLeadingQuantity(rest.replace(/^(?:and|plus|&|\+)\s*(?=\d|½|¼|¾)/i, "")) : null;
  const small = added && added.quantity.max === undefined ? parseLeadingUnit(added.rest) : null;
  if (!added || !small || small.unit.cls !== unit.cls || (unit.cls !== "mass" && unit.cls !== "volume")) return null;
  const share = (added.quantity.value * small.unit.toBase) / unit.toBase;
  // Less than an eighth can't be said in a unit that is written with fractions.
  if (share >= 1 || (share < 1 / 8 && unit.system !== "metric")) return null;
  return { quantity: { value: value + share }, rest: small.rest };
}

export interface MeasuredQuantity {
  readonly quantity: IngredientQuantity;
  readonly unit: string;
  readonly unitClass: UnitClass;
}

/** Before an amount that needn't be exact. */
const ABOUT = /^(?:(?:approximately|about|around|roughly|circa|approx|ca|etwa|environ|env)(?:\.|\b)|~)\s*/i;

export function withoutAbout(text: string): string {
  return text.trim().replace(ABOUT, "");
}

/** A text that is nothing but an amount with its unit, such as "about 400 g". */
export function parseStandaloneQuantity(text: string): MeasuredQuantity | null {
  const exact = withoutAbout(text);
  const amount = parseLeadingQuantity(exact);
  const measure = amount && parseLeadingUnit(amount.rest);
  if (!amount || !measure) return null;
  const { quantity, rest } = takeSum(amount.quantity, measure) ?? { quantity: amount.quantity, rest: measure.rest };
  if (rest.trim() !== "") return null;
  return { quantity, unit: measure.unit.id, unitClass: measure.unit.cls };
}

/** The same amount some times. */
export function scaleQuantity(quantity: IngredientQuantity, factor: number): IngredientQuantity;
export function scaleQuantity(quantity: IngredientQuantity | null, factor: number): IngredientQuantity | null;
export function scaleQuantity(quantity: IngredientQuantity | null, factor: number): IngredientQuantity | null {
  return quantity && mapQuantity(quantity, (value) => value * factor);
}

export function mapQuantity({ value, max }: IngredientQuantity, change: (value: number) => number): IngredientQuantity {
  return max === undefined ? { value: change(value) } : { value: change(value), max: change(max) };
}

/** Those that spoons and cups have. */
const MEASURED_FRACTIONS = ["½", "¼", "¾", "⅓", "⅔", "⅛", "⅜", "⅝", "⅞"];
const SHOWN_FRACTIONS = [...MEASURED_FRACTIONS, "⅙", "⅚"].map((glyph) => [glyph, GLYPHS.get(glyph)!] as const);
const FRACTION_TOLERANCE = 0.0625;

/** A number as cooks read it: "1½". */
export function formatAmount(value: number): string {
  if (!Number.isFinite(value)) return "";
  if (value <= 0) return "0";
  const whole = Math.floor(value);
  const fraction = value - whole;
  // A pinch that got smaller is still there.
  if (fraction < FRACTION_TOLERANCE) return whole === 0 ? decimalText(value) : String(whole);
  const [glyph, nearest] = SHOWN_FRACTIONS.reduce((best, next) =>
    Math.abs(next[1] - fraction) < Math.abs(best[1] - fraction) ? next : best,
  );
  if (Math.abs(nearest - fraction) < FRACTION_TOLERANCE) return whole === 0 ? glyph : `${whole}${glyph}`;
  return fraction > 1 - FRACTION_TOLERANCE ? String(whole + 1) : decimalText(value);
}

/** An amount with its unit: "1½ cups", "200–250 g". */
export function formatQuantity(quantity: IngredientQuantity | null, unitId: string | null): string {
  if (!quantity) return "";
  const unit = unitById(unitId);
  const write = (value: number) => {
    if (unit?.system === "metric") return decimalText(unit.toBase > 100 ? value : tidyMetric(value));
    return unit?.id === "oz" && isFinelyWeighed(value) ? decimalText(value) : formatAmount(value);
  };
  const numbers = [quantity.value, ...(quantity.max === undefined ? [] : [quantity.max])].map(write).join("–");
  return unit ? `${numbers} ${(quantity.max ?? quantity.value) > 1 ? unit.plural : unit.singular}` : numbers;
}

function decimalText(value: number): string {
  return String(roundTo(value, 0.01));
}

/** What arithmetic gives, as precise as a kitchen needs it. A number that somebody may have written stays. */
export function tidyMetric(value: number): number {
  const short = roundTo(value, value >= 10 ? 0.1 : 0.01);
  if (Math.abs(value - short) < 1e-9) return short;
  return roundTo(value, value >= 100 ? 5 : value >= 10 ? 1 : value >= 1 ? 0.1 : 0.01);
}

/** To the next fraction that can be measured. */
export function tidyImperial(value: number, unit: UnitDefinition): number {
  if (unit.id === "oz" && value >= 10) return Math.round(value);
  return unit.id === "oz" && isFinelyWeighed(value) ? roundTo(value, 0.01) : nearestMeasure(value);
}

function nearestMeasure(value: number): number {
  const whole = Math.floor(value);
  const steps = [0, 1, ...MEASURED_FRACTIONS.map((glyph) => GLYPHS.get(glyph)!)];
  return whole + steps.reduce((a, b) => (Math.abs(b - value + whole) < Math.abs(a - value + whole) ? b : a));
}

/** Whether the next fraction would be another amount: of yeast and salt, ⅛ oz is nearly twice 0.07 oz. */
function isFinelyWeighed(value: number): boolean {
  return Math.abs(nearestMeasure(value) - value) > value / 10;
}

function roundTo(value: number, step: number): number {
  // Dividing by the whole number of steps in one keeps 0.3 from becoming 0.30000000000000004.
  return step < 1 ? Math.round(value * Math.round(1 / step)) / Math.round(1 / step) : Math.round(value / step) * step;
}
