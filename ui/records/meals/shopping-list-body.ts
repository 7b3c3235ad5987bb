import { scanFencesAndHeadings } from "../../note/text/headings";
import { EXTRA_SECTION } from "./aisles";
import { parseIngredientLine } from "./ingredient-line";
import { isBelowItem, type ListItem, readListItem } from "./list-items";
import { unitById } from "./units";

/** What a list says of one thing to buy. */
export interface ShoppingLine {
  readonly key: string;
  readonly text: string;
  readonly checked: boolean;
  /** The recipes and meals that need it. */
  readonly sources: readonly string[];
}

export interface ShoppingLineSection {
  readonly heading: string;
  readonly items: readonly ShoppingLine[];
}

/** The recipes of a line, and what somebody wrote behind them. */
const SOURCES = /(?<!\s)\s+·\s+\*([^*]+)\*(.*)$/;
const SEE_RECIPE = /(?<!\s)\s+— see \[\[.*\]\]$/;

/**
 * By what a line is found again when the list is made anew: the ingredient and how it is measured, never how much of it.
 * It is read from the text alone, so that the written line has the key of what wrote it.
 */
export function shoppingKeyOf(text: string): string {
  const { quantity, unit, canonicalName } = parseIngredientLine(text);
  if (!quantity || canonicalName === "") return text.trim().replace(/\s+/g, " ").toLowerCase();
  return `${measureKind(unit)} ${canonicalName}`;
}

/** Amounts of one kind can be added. */
export function measureKind(unitId: string | null): string {
  const unit = unitById(unitId);
  return unit?.cls === "mass" || unit?.cls === "volume" ? unit.cls : (unit?.id ?? "count");
}

function lineText(line: ShoppingLine, remark = ""): string {
  return `- [${line.checked ? "x" : " "}] ${textWithSources(line, remark)}`;
}

function textWithSources({ text, sources }: Pick<ShoppingLine, "text" | "sources">, remark = ""): string {
  const names = sources.map((name) => name.replace(/[*\s]+/g, " ").trim()).filter(Boolean);
  if (names.length > 0) return `${text} · *${names.join(", ")}*${remark}`;
  // Without the recipes before it, a remark would be taken for a part of the name.
  const words = remark.trim().replace(/^\((.*)\)$/, "$1");
  return words === "" ? text : `${text} (${words})`;
}

/** A box with what belongs to it, as somebody's list holds it. */
interface StoredItem {
  readonly line: string;
  readonly item: ListItem;
  readonly checked: boolean;
  /** Without the recipes that need it. */
  readonly text: string;
  readonly sources: readonly string[];
  /** What somebody wrote behind the recipes, with the space before it. */
  readonly remark: string;
  readonly key: string;
  /** The indented lines below. */
  readonly below: readonly string[];
}

interface StoredSection {
  /** Null above the first heading. */
  readonly heading: string | null;
  readonly headingLine: string | null;
  readonly parts: (StoredItem | string)[];
}

function readSections(body: string): StoredSection[] {
  const { lines, headings, fenced } = scanFencesAndHeadings(body.replace(/\r\n?/g, "\n"));
  const sections: StoredSection[] = [{ heading: null, headingLine: null, parts: [] }];
  const headingAt = new Map(headings.map((heading) => [heading.lineStart, heading]));
  lines.forEach((line, at) => {
    const heading = headingAt.get(at);
    if (heading?.level === 2) {
      sections.push({ heading: heading.text.trim(), headingLine: line, parts: [] });
      return;
    }
    const { parts } = sections.at(-1)!;
    const last = parts.at(-1);
    if (typeof last === "object" && isBelow(line, last))
      parts[parts.length - 1] = { ...last, below: [...last.below, line] };
    else parts.push((fenced[at] === 1 ? null : readStoredItem(line)) ?? line);
  });
  return sections;
}

function isBelow(line: string, { item: above }: StoredItem): boolean {
  const item = readListItem(line);
  return item ? isBelowItem(item, above) : /^\s+\S/.test(line);
}

function readStoredItem(line: string): StoredItem | null {
  const item = readListItem(line);
  if (!item || item.checked === null) return null;
  const text = item.text.replace(SOURCES, "").trim();
  const [, sources, remark = ""] = SOURCES.exec(item.text) ?? [];
  return {
    line,
    item,
    checked: item.checked,
    text,
    sources: sources ? [sources] : [],
    remark: remark.trimEnd(),
    key: shoppingKeyOf(text),
    below: [],
  };
}

function isExtra({ heading }: { readonly heading: string | null }): boolean {
  return heading?.toLowerCase() === EXTRA_SECTION.toLowerCase();
}

/** The body of a list: the aisles, and below them what belongs to no meal. */
export function writeShoppingList(sections: readonly ShoppingLineSection[]): string {
  return writeBody(
    sections.map(({ heading, items }) => ({ heading, lines: items.map((item) => lineText(item)) })),
    [],
  );
}

function writeBody(
  sections: readonly { readonly heading: string; readonly lines: readonly string[] }[],
  extra: readonly string[],
): string {
  const lines = [...sections, { heading: EXTRA_SECTION, lines: extra }].flatMap((section) => [
    `## ${section.heading}`,
    "",
    ...section.lines,
    "",
  ]);
  return tidy(lines);
}

function tidy(lines: readonly string[]): string {
  return `${lines
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trimEnd()}\n`;
}

export interface RenewedList {
  readonly body: string;
  readonly added: number;
  readonly moved: number;
}

/**
 * Puts new lines in place of the generated ones. Ticks stay, and so does everything that somebody wrote: remarks behind
 * a line, lines below it, and under "Extra" whatever has no other place any more. `aisles` are the headings that nobody
 * wrote by hand. No line of a list that `isByHand` was generated.
 */
export function renewShoppingList(
  body: string,
  sections: readonly ShoppingLineSection[],
  aisles: readonly string[],
  isByHand = false,
): RenewedList {
  const stored = readSections(body);
  const storedItems = itemsOf(stored);
  const found = new Set<StoredItem>();
  const isOwn = ownLinesOf(storedItems, isByHand);
  const keys = new Set(sections.flatMap(({ items }) => items.map(({ key }) => key)));
  const isSame = (one: StoredItem, item: ShoppingLine) =>
    one.key === item.key || (!keys.has(one.key) && isForSame(one, item) && hasRemarkBehind(one.text, item.text));
  let added = 0;
  const renewed = sections.map(({ heading, items }) => ({
    heading,
    lines: items.flatMap((item) => {
      const [before, ...others] = storedItems.filter(
        (one) => isSame(one, item) && !found.has(one) && !isOwn(one, item),
      );
      if (!before) {
        added += 1;
        return [lineText(item)];
      }
      // What a recipe needed after some was bought has a line of its own until now.
      const joined = [before, ...others.filter(({ sources }) => sources.length > 0)];
      for (const one of joined) found.add(one);
      const text = withRemarks(item.text, before.text);
      const checked = joined.every((one) => one.checked);
      const remark = joined.map((one) => one.remark).join("");
      return [lineText({ ...item, checked, text }, remark), ...joined.flatMap(({ below }) => below)];
    }),
  }));

  const extra: string[] = [];
  for (const section of stored.filter(isExtra)) addBlock(extra, section.parts.flatMap(linesOf));
  const aisleNames = new Set(aisles.map((name) => name.toLowerCase()));
  let moved = 0;
  for (const section of stored) {
    if (isExtra(section)) continue;
    const rest = section.parts.filter((part) => typeof part === "string" || !found.has(part));
    moved += rest.filter((part) => typeof part === "object").length;
    const lines = trimBlankLines(rest.flatMap(linesOf));
    const { heading } = section;
    if (lines.length > 0 && heading !== null && !aisleNames.has(heading.toLowerCase())) {
      addBlock(extra, [`### ${heading}`]);
    }
    addBlock(extra, lines);
  }
  return { body: writeBody(renewed, extra), added, moved };
}

/** Whether a line names a recipe of an item, or none. "1 egg yolk" of another recipe is no egg with a remark. */
function isForSame({ sources: [stored] }: StoredItem, { sources }: ShoppingLine): boolean {
  return stored === undefined || sources.some((name) => `, ${stored}, `.includes(`, ${name}, `));
}

/**
 * Tells which lines somebody wants besides what a recipe needs: where lines name their recipes, or all were written by
 * hand, those with an amount that name none. Taken for the recipe's, the amount would be lost when the list is made again.
 */
function ownLinesOf(
  items: readonly StoredItem[],
  isByHand = false,
): (stored: StoredItem, item: ShoppingLine) => boolean {
  const namesRecipes = items.some(({ sources }) => sources.length > 0);
  return (stored, item) =>
    (isByHand || (namesRecipes && item.sources.length > 0)) &&
    stored.sources.length === 0 &&
    stored.text !== item.text &&
    parseIngredientLine(stored.text).quantity !== null;
}

function itemsOf(sections: readonly StoredSection[]): StoredItem[] {
  return sections
    .filter((section) => !isExtra(section))
    .flatMap(({ parts }) => parts.filter((part) => typeof part === "object"));
}

function linesOf(part: StoredItem | string): readonly string[] {
  return typeof part === "string" ? [part] : [part.line.trimStart(), ...part.below];
}

/** Items follow one another; anything else needs a blank line to stay a block of its own. */
function addBlock(lines: string[], block: readonly string[]): void {
  const added = trimBlankLines(block);
  const [first] = added;
  const last = lines.at(-1);
  if (first === undefined) return;
  if (last !== undefined && !(readListItem(first) && readListItem(last))) lines.push("");
  lines.push(...added);
}

function trimBlankLines(lines: readonly string[]): readonly string[] {
  const isText = (line: string) => line.trim() !== "";
  const first = lines.findIndex(isText);
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex(isText) + 1);
}

/** What somebody added to a generated line, such as "(the brown one)", stands behind the new one too. */
function withRemarks(text: string, before: string): string {
  if (hasRemarkBehind(before, text)) return before;
  if (!parseIngredientLine(text).quantity) return text;
  const { prep, note } = parseIngredientLine(before.replace(SEE_RECIPE, ""));
  const remarks = [prep, note].filter((remark) => remark !== "" && !text.includes(remark));
  return remarks.length === 0 ? text : `${text} (${remarks.join("; ")})`;
}

/** Whether a line is that of an item, with more behind it: "2 eggs from Ann", "salt (coarse)". */
function hasRemarkBehind(line: string, item: string): boolean {
  if (!line.startsWith(item)) return false;
  // "Rice vinegar" is no rice. That the amount is the same, too, is hardly ever chance.
  const isSure = parseIngredientLine(item).quantity !== null;
  return (isSure ? /^(?:\s|[,;:])/ : /^(?:\s*[,;:]|\s+[(–—-])/).test(line.slice(item.length));
}

/**
 * Adds lines to a list and leaves all others where and as they are. What the list has already becomes the one line that
 * `join` makes of both, unless it was bought.
 */
export function addToShoppingList(
  body: string,
  sections: readonly ShoppingLineSection[],
  aisles: readonly string[],
  join: (before: string, item: ShoppingLine) => string,
): string {
  const stored = readSections(body);
  const isOwn = ownLinesOf(itemsOf(stored));
  for (const { heading, items } of sections) {
    for (const item of items) {
      const isPlace = (part: StoredItem | string): part is StoredItem => isItemOf(part, item) && !isOwn(part, item);
      const section = stored.find((candidate) => !isExtra(candidate) && candidate.parts.some(isPlace));
      if (!section) {
        addItem(aisleSection(stored, heading, aisles), lineText(item));
        continue;
      }
      const at = section.parts.findIndex(isPlace);
      const before = section.parts[at] as StoredItem;
      const text = withRemarks(join(before.text, item), before.text);
      // The line holds all its recipes as one text.
      const named = `, ${before.sources.join(", ")}, `;
      const sources = [...before.sources, ...item.sources.filter((name) => !named.includes(`, ${name}, `))];
      section.parts[at] = { ...before, line: before.item.prefix + textWithSources({ text, sources }, before.remark) };
    }
  }
  return tidy(
    stored.flatMap(({ headingLine, parts }) => [
      ...(headingLine === null ? [] : [headingLine]),
      ...parts.flatMap((part) => (typeof part === "string" ? [part] : [part.line, ...part.below])),
    ]),
  );
}

function isItemOf(part: StoredItem | string, { key, checked }: ShoppingLine): part is StoredItem {
  return typeof part === "object" && part.key === key && (checked || !part.checked);
}

function addItem({ parts }: StoredSection, line: string): void {
  // Those that were just added are lines.
  const last = parts.findLastIndex((part) => typeof part === "object" || readStoredItem(part));
  if (last >= 0) parts.splice(last + 1, 0, line);
  else parts.unshift("", line, "");
}

/** The section of an aisle, put where the order of the aisles has it when the list has none. */
function aisleSection(stored: StoredSection[], heading: string, aisles: readonly string[]): StoredSection {
  const orderOf = (name: string | null) => aisles.findIndex((aisle) => aisle.toLowerCase() === name?.toLowerCase());
  const existing = stored.find((section) => section.heading?.toLowerCase() === heading.toLowerCase());
  if (existing) return existing;
  const section: StoredSection = { heading, headingLine: `## ${heading}`, parts: [] };
  const next = stored.findIndex((other) => isExtra(other) || orderOf(other.heading) > orderOf(heading));
  stored.splice(next < 0 ? stored.length : next, 0, section);
  return section;
}
