import { extractWikilinks } from "../../note/links/wikilinks";
import { cleanHeadingText } from "../../note/text/headings";
import { withPlainLinks } from "../../note/text/plain-links";
import { canonicalIngredientName } from "./ingredient-names";
import {
  formatAmount,
  formatQuantity,
  type IngredientQuantity,
  type MeasuredQuantity,
  NUMBER_PATTERN,
  parseLeadingQuantity,
  parseLeadingUnit,
  parseQuantityNumber,
  parseStandaloneQuantity,
  scaleQuantity,
  takeSum,
  withoutAbout,
} from "./quantities";
import { CONTAINERS, type Container, type UnitClass } from "./units";

/** One ingredient as a recipe, a meal or a shopping list names it. */
export interface IngredientLine {
  /** The text it was read from. */
  readonly raw: string;
  /** Null for a text without an amount that can be read. */
  readonly quantity: IngredientQuantity | null;
  /** A unit's id; null for counted things. */
  readonly unit: string | null;
  readonly unitClass: UnitClass | "count" | null;
  readonly name: string;
  /** The same for every way to write the ingredient. */
  readonly canonicalName: string;
  /** How it is prepared: "finely chopped". */
  readonly prep: string;
  readonly note: string;
  readonly optional: boolean;
  readonly altQuantity: MeasuredQuantity | null;
  /** Another recipe that it is made by. */
  readonly link: { readonly target: string; readonly alias: string | null } | null;
  /** Bought in so many packs, among which the quantity is shared. */
  readonly pack: { readonly count: number; readonly container: Container | null } | null;
}

/** Nobody writes an ingredient as long as that. */
const MAX_LINE_LENGTH = 2000;
const PLUS_EXTRA = /,?\s*\bplus (?:a little )?(?:extra|more)\b(?<!\([^()]*).*$/i;
const OPTIONAL_MARKERS = [
  /\(\s*optional\s*\)/i,
  /\([^()]*\b(?:optional|if desired|if you like)\b[^()]*\)/i,
  /^optional:\s*/i,
  /,\s*optional\b/i,
  /,?\s*\bif (?:desired|you like)\b/i,
];
/** Links stay whole: titles of recipes have parentheses too. */
const PARENTHESES = /\[\[[^[\]]*\]\]|\[[^[\]]*\]\([^()]*\)|\(([^()]*)\)/g;
const PACK_COUNT = new RegExp(`^(${NUMBER_PATTERN})\\s*[x×](?:\\s+|(?=\\d))`, "i");
const MEASURE = `${NUMBER_PATTERN}\\s*(?:k?g|ml|l|lit(?:er|re)s?|lbs?|oz|fl\\.? ?oz|pints?|cups?)`;
/** The same amount in two measures: "225g/8oz flour", "1kg/2lb 4oz potatoes". */
const TWO_MEASURES = new RegExp(`^(${MEASURE})\\s*/\\s*(${MEASURE}(?:\\s*${NUMBER_PATTERN}\\s*oz)?)\\b`, "i");
/** "1 egg plus 1 yolk": something with an amount of its own. */
const ADDED = new RegExp(`((?:^|\\s)(?:plus|and|und|et)\\s+|\\+\\s*)(${NUMBER_PATTERN})(?![\\d%-])`, "gi");
const CONTAINER = new RegExp(`^(${CONTAINERS.join("|")})(?:e?s)?\\b(?:\\s+of\\b)?\\s*`, "i");

/** Reads an ingredient. Never fails: a text that says no amount is an ingredient by that name. */
export function parseIngredientLine(value: unknown): IngredientLine {
  const raw = cleanText(value);
  const plain: IngredientLine = {
    raw,
    quantity: null,
    unit: null,
    unitClass: null,
    name: raw,
    canonicalName: canonicalIngredientName(raw),
    prep: "",
    note: "",
    optional: false,
    altQuantity: null,
    link: null,
    pack: null,
  };
  if (raw === "" || raw.length > MAX_LINE_LENGTH) return plain;
  const { text: main, ...remarks } = takeRemarks(raw.replace(TWO_MEASURES, "$1 ($2)"));
  const { text: linked, link } = takeLink(main);
  const { text: described, ...amount } = takeAmount(linked);
  const { name, prep } = splitName(described);
  const canonicalName = canonicalIngredientName(name);
  if (canonicalName === "") return { ...plain, ...remarks, prep, link };
  return { ...plain, ...remarks, ...amount, link, name, prep, canonicalName };
}

/** "**200 g** flour", but not "5*3*2 cm". Links stay as they are. */
const EMPHASIS = /\[\[[^[\]]*\]\]|\]\([^()]*\)|(?<![\p{L}\p{N}*_=])(\*{1,3}|_{1,3}|==)(?!\s)([^*_=]+)(?<!\s)\1/gu;

/** Without what Markdown adds, and without the marker of a list, which callers may hand over with the text. */
function cleanText(value: unknown): string {
  const text = String(value ?? "")
    .normalize("NFC")
    .replace(/⁄/g, "/")
    .replace(/\s+/g, " ")
    .trim()
    .replace(/^(?:[-*+]|\d+[.)]) (?:\[[ xX]\] )?/, "");
  return cleanHeadingText(text).replace(
    EMPHASIS,
    (whole, _marks: string | undefined, inner?: string) => inner ?? whole,
  );
}

/** Takes off what stands beside the ingredient: notes, other amounts, and that nobody must have it. */
function takeRemarks(raw: string) {
  const notes: string[] = [];
  let optional = false;
  let altQuantity: MeasuredQuantity | null = null;
  let text = raw.replace(PLUS_EXTRA, (tail) => {
    // Notes are written between parentheses, which can't hold others.
    notes.push(
      tail
        .replace(/^[,\s]+/, "")
        .replace(/(?<!\s)\s*\(([^()]*)\)/g, ", $1")
        .replace(/[()]/g, ""),
    );
    return "";
  });
  for (const marker of OPTIONAL_MARKERS) {
    const found = marker.exec(text)?.[0];
    if (found === undefined) continue;
    optional = true;
    const note = found.replace(/^[,\s]+|[()]/g, "").trim();
    if (!/^(?:optional:?)?$/i.test(note)) notes.push(note);
    text = text.replace(found, " ").trim();
  }
  text = text.replace(PARENTHESES, (whole, inner?: string) => {
    if (inner === undefined) return whole;
    const note = inner.trim();
    const measured = altQuantity ? null : parseStandaloneQuantity(note);
    if (measured) altQuantity = measured;
    else if (note !== "") notes.push(note);
    return " ";
  });
  return { text: text.replace(/\s+/g, " ").trim(), note: notes.join("; "), optional, altQuantity };
}

function takeLink(text: string): { text: string; link: IngredientLine["link"] } {
  const [found] = extractWikilinks(text);
  if (!found) return { text, link: null };
  const link = { target: found.target.trim(), alias: found.alias?.trim() || null };
  return { text: `${text.slice(0, found.start)}${link.alias ?? link.target}${text.slice(found.end)}`.trim(), link };
}

type Amount = Pick<IngredientLine, "quantity" | "unit" | "unitClass" | "pack">;

function takeAmount(written: string): Amount & { readonly text: string } {
  const exact = withoutAbout(written);
  const text = parseLeadingQuantity(exact) ? exact : written;
  const packs = PACK_COUNT.exec(text);
  const count = packs && parseQuantityNumber(packs[1]!);
  const inner = packs && count !== null ? text.slice(packs[0].length) : text;
  const each = parseLeadingQuantity(inner);
  // "2 x eggs" are two eggs, "2 x 400 g" are 800 g in two packs.
  const packCount = each && count !== null ? count : 1;
  const quantity = each ? scaleQuantity(each.quantity, packCount) : count === null ? null : { value: count };
  const rest = each ? each.rest.replace(/^[x×]\s+/i, "") : inner;
  const measure = parseLeadingUnit(rest);
  const sum = quantity && measure && packs === null ? takeSum(quantity, measure) : null;
  if (sum)
    return { text: sum.rest, quantity: sum.quantity, unit: measure!.unit.id, unitClass: measure!.unit.cls, pack: null };
  if (!quantity) {
    const isOne = measure?.unit.cls === "other" && measure.rest.trim() !== "";
    return isOne
      ? { text: measure.rest, quantity: { value: 1 }, unit: measure.unit.id, unitClass: "other", pack: null }
      : { text, quantity: null, unit: null, unitClass: null, pack: null };
  }
  if (!measure) return { text: rest, quantity, unit: null, unitClass: "count", pack: packOf(packCount, null) };
  const { id, cls } = measure.unit;
  const packed = CONTAINERS.some((container) => container === id) ? null : CONTAINER.exec(measure.rest);
  return {
    text: measure.rest.slice(packed?.[0].length ?? 0),
    quantity,
    unit: id,
    unitClass: cls,
    pack: packOf(packCount, (packed?.[1]?.toLowerCase() as Container | undefined) ?? null),
  };
}

function packOf(count: number, container: Container | null): IngredientLine["pack"] {
  return count === 1 && container === null ? null : { count, container };
}

function splitName(text: string): { name: string; prep: string } {
  // A comma between digits belongs to a number.
  const cut = /(?<!\d),|,(?!\d)|\s[-–—]\s/.exec(text);
  const name = (cut ? text.slice(0, cut.index) : text).trim().replace(/^of\s+/i, "");
  const prep = cut ? text.slice(cut.index + cut[0].length).trim() : "";
  return name === "" ? { name: prep, prep: "" } : { name, prep };
}

export interface IngredientFormat {
  /** For text that goes into a note, where a link to another recipe must stay one. */
  readonly links?: boolean;
}

/** The ingredient as text, with another amount when one is given. */
export function formatIngredientLine(
  line: IngredientLine,
  amount: IngredientQuantity | null = line.quantity,
  { links = false }: IngredientFormat = {},
): string {
  const { quantity, pack, prep, altQuantity, note } = line;
  if (!quantity) return line.raw;
  // Beside a weight or a volume stands the same amount in another measure; beside tins, the size of one.
  const isMeasured = !pack && (line.unitClass === "mass" || line.unitClass === "volume");
  const times = isMeasured && amount && quantity.value > 0 ? amount.value / quantity.value : 1;
  const words = [amount ? amountText(line, quantity, amount) : "", pack?.container, nameFor(line, amount)]
    .filter(Boolean)
    .join(" ");
  const described = prep === "" ? words : `${words}, ${prep}`;
  return [
    links ? withLink(described, line.link) : withPlainLinks(described),
    altQuantity && `(${formatQuantity(scaleQuantity(altQuantity.quantity, times), altQuantity.unit)})`,
    note && `(${note})`,
    line.optional && !/optional/i.test(note) && "(optional)",
  ]
    .filter(Boolean)
    .join(" ");
}

/** What is added to an ingredient grows with it. */
function nameFor({ name, quantity }: IngredientLine, amount: IngredientQuantity | null): string {
  const times = amount && quantity && quantity.value > 0 ? amount.value / quantity.value : 1;
  if (times === 1) return name;
  return name.replace(ADDED, (added, joint: string, number: string) => {
    const value = parseQuantityNumber(number);
    return value === null ? added : joint + formatAmount(value * times);
  });
}

/** Packs are counted, never weighed anew: twice a tin of 400 g is two tins. */
function amountText({ unit, pack }: IngredientLine, own: IngredientQuantity, shown: IngredientQuantity): string {
  if (pack && own.value > 0) {
    const each = scaleQuantity(own, 1 / pack.count);
    const packs = shown.value / each.value;
    if (pack.count > 1 || Math.abs(packs - 1) > 0.001) return `${formatAmount(packs)} × ${formatQuantity(each, unit)}`;
  }
  return formatQuantity(shown, unit);
}

function withLink(text: string, link: IngredientLine["link"]): string {
  if (!link) return text;
  const label = link.alias ?? link.target;
  return text.replace(label, () => `[[${link.target}${link.alias === null ? "" : `|${link.alias}`}]]`);
}
