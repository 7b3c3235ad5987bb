/** Mass and volume convert within themselves. An "other" unit may stand without a number: "pinch of salt". */
export type UnitClass = "mass" | "volume" | "other" | "piece";

/** "any" units are the same in every kitchen and are never converted. */
export type UnitFamily = "metric" | "imperial" | "any";

export interface UnitDefinition {
  readonly id: string;
  readonly cls: UnitClass;
  readonly system: UnitFamily;
  /** Its size in grams or millilitres; 1 where nothing is measured. */
  readonly toBase: number;
  readonly singular: string;
  readonly plural: string;
}

type Row = readonly [id: string, cls: UnitClass, system: UnitFamily, toBase: number, aliases?: string, plural?: string];

/** The aliases come besides the labels; the id is the label for one. */
const ROWS: readonly Row[] = [
  ["g", "mass", "metric", 1, "gr, gram, grams, gramme, grammes", "g"],
  ["kg", "mass", "metric", 1000, "kgs, kilo, kilos, kilogram, kilograms", "kg"],
  ["oz", "mass", "imperial", 28.349523125, "ounce, ounces", "oz"],
  ["lb", "mass", "imperial", 453.59237, "lbs, pound, pounds", "lb"],
  ["ml", "volume", "metric", 1, "mls, millilitre, millilitres, milliliter, milliliters", "ml"],
  ["cl", "volume", "metric", 10, "centilitre, centilitres, centiliter, centiliters", "cl"],
  ["dl", "volume", "metric", 100, "decilitre, decilitres, deciliter, deciliters", "dl"],
  ["l", "volume", "metric", 1000, "ltr, litre, litres, liter, liters", "l"],
  ["tsp", "volume", "any", 5, "tsps, teaspoon, teaspoons", "tsp"],
  ["tbsp", "volume", "any", 15, "tbsps, tbs, tbl, tablespoon, tablespoons", "tbsp"],
  ["fl oz", "volume", "imperial", 29.5735295625, "fl. oz, floz, fluid ounce, fluid ounces", "fl oz"],
  ["cup", "volume", "imperial", 236.5882365, "c"],
  ["pint", "volume", "imperial", 473.176473, "pt, pts"],
  ["quart", "volume", "imperial", 946.352946, "qt, qts"],
  ["gallon", "volume", "imperial", 3785.411784, "gal, gals"],
  ["pinch", "other", "any", 1, "", "pinches"],
  ["dash", "other", "any", 1, "", "dashes"],
  ["splash", "other", "any", 1, "", "splashes"],
  ["drizzle", "other", "any", 1],
  ["knob", "other", "any", 1],
  ["handful", "other", "any", 1],
  ["bunch", "other", "any", 1, "", "bunches"],
  ["sprig", "other", "any", 1],
  ["batch", "other", "any", 1, "", "batches"],
  ["drop", "piece", "any", 1],
  ["clove", "piece", "any", 1],
  ["slice", "piece", "any", 1],
  ["stick", "piece", "any", 1],
  ["stalk", "piece", "any", 1],
  ["head", "piece", "any", 1],
  ["piece", "piece", "any", 1],
  ["sheet", "piece", "any", 1],
  ["can", "piece", "any", 1],
  ["tin", "piece", "any", 1],
  ["jar", "piece", "any", 1],
  ["packet", "piece", "any", 1, "pkt, pkts"],
  ["pack", "piece", "any", 1],
  ["bag", "piece", "any", 1],
  ["bottle", "piece", "any", 1],
  ["box", "piece", "any", 1, "", "boxes"],
  ["carton", "piece", "any", 1],
];

const BY_ID = new Map<string, UnitDefinition>();
const BY_ALIAS = new Map<string, UnitDefinition>();
for (const [id, cls, system, toBase, aliases = "", plural = `${id}s`] of ROWS) {
  const unit = { id, cls, system, toBase, singular: id, plural };
  BY_ID.set(id, unit);
  for (const alias of [id, plural, ...aliases.split(", ")]) if (alias !== "") BY_ALIAS.set(alias, unit);
}

export const MAX_UNIT_WORDS = 2;

/** What goods are bought in. One of them behind a measure ("400 g tins") says how the measure is packed. */
export const CONTAINERS = ["can", "tin", "jar", "packet", "pack", "bag", "bottle", "box", "carton"] as const;
export type Container = (typeof CONTAINERS)[number];

export function unitById(id: string | null | undefined): UnitDefinition | null {
  return BY_ID.get(id ?? "") ?? null;
}

/** All units in which such an amount can be given. */
export function unitsOfClass(cls: UnitClass): readonly UnitDefinition[] {
  return [...BY_ID.values()].filter((unit) => unit.cls === cls);
}

/** The unit that one or two words name, in any case and with or without a full stop. */
export function unitByAlias(words: string): UnitDefinition | null {
  return BY_ALIAS.get(words.toLowerCase().replace(/\.$/, "")) ?? null;
}

/** How a recipe's own measures are read: the same names mean other sizes in other countries. */
export type SourceSystem = "us" | "uk" | "metric";

const READINGS: Readonly<Record<SourceSystem, Readonly<Record<string, number>>>> = {
  us: {},
  uk: { "fl oz": 28.4130625, cup: 250, pint: 568.26125, quart: 1136.5225, gallon: 4546.09 },
  metric: { "fl oz": 30, cup: 250, pint: 568.26125, quart: 1136.5225, gallon: 4546.09 },
};

export function unitSize(unit: UnitDefinition, source: SourceSystem): number {
  return READINGS[source][unit.id] ?? unit.toBase;
}

/** The unit in which an amount of grams or millilitres reads best; null for a class that isn't measured. */
export function bestUnit(cls: UnitClass, base: number, system: "metric" | "imperial"): UnitDefinition | null {
  const found = BEST[system][cls as "mass" | "volume"]?.find(([, from]) => base >= from);
  return unitById(found?.[0]);
}

/** With the least amount that each is used for. */
const BEST: Readonly<
  Record<"metric" | "imperial", Readonly<Record<"mass" | "volume", readonly (readonly [string, number])[]>>>
> = {
  metric: {
    mass: [
      ["kg", 1000],
      ["g", 0],
    ],
    volume: [
      ["l", 1000],
      ["ml", 0],
    ],
  },
  imperial: {
    mass: [
      ["lb", 450],
      ["oz", 0],
    ],
    volume: [
      ["cup", 55],
      ["tbsp", 14],
      ["tsp", 0],
    ],
  },
};
