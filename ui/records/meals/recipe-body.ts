import type { Fence } from "../../note/text/fences";
import { classifyMarkdownLine, parseAtxHeadingLine } from "../../note/text/headings";
import { embedOfLine } from "../../note/text/plain-links";
import { type IngredientLine, parseIngredientLine } from "./ingredient-line";
import { foldText } from "./ingredient-names";
import { isBelowItem, type ListItem, readListItem } from "./list-items";
import { type RecipeSectionKind, recipeSectionKind } from "./section-names";
import { parseStepDurations, type StepDuration } from "./step-durations";

export interface RecipeSection {
  /** Null for the text before the first heading. */
  readonly heading: string | null;
  readonly kind: RecipeSectionKind;
  readonly text: string;
}

/** Ingredients under a heading of their own, such as "For the sauce". */
export interface RecipeComponent {
  readonly heading: string | null;
  readonly lines: readonly IngredientLine[];
}

export interface RecipeStep {
  readonly text: string;
  readonly group: string | null;
  readonly timers: readonly StepDuration[];
}

export interface ParsedRecipe {
  readonly description: string;
  readonly components: readonly RecipeComponent[];
  readonly steps: readonly RecipeStep[];
  readonly notes: string;
  readonly blocks: readonly RecipeSection[];
  readonly hasIngredients: boolean;
  readonly hasMethod: boolean;
}

/** Walks over lines and tells which of them begin a section. Headings in fenced code don't. */
class SectionTracker {
  kind: RecipeSectionKind = "other";
  private fence: Fence | null = null;
  /** The sections of this recipe begin with one sign. */
  private hasTopSections = false;

  /** The heading of the section that the next line begins, or null. */
  enter(line: string): string | null {
    const { heading, openFence } = classifyMarkdownLine(line, this.fence);
    this.fence = openFence;
    const kind = heading ? recipeSectionKind(heading.text) : "other";
    if (!heading || heading.level > 2) return null;
    // A title at the top of a recipe is part of its description.
    if (heading.level === 1 && kind === "other" && !this.hasTopSections) return null;
    this.hasTopSections ||= heading.level === 1;
    this.kind = kind;
    return heading.text;
  }
}

export function splitRecipeSections(body: string): RecipeSection[] {
  const sections: { heading: string | null; kind: RecipeSectionKind; lines: string[] }[] = [
    { heading: null, kind: "other", lines: [] },
  ];
  const tracker = new SectionTracker();
  for (const line of linesOf(body)) {
    const heading = tracker.enter(line);
    if (heading === null) sections.at(-1)!.lines.push(line);
    else sections.push({ heading, kind: tracker.kind, lines: [] });
  }
  return sections.map(({ lines, ...section }) => ({ ...section, text: lines.join("\n") }));
}

function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

/** The heading of a group within a section; a line in bold is one too. */
function groupHeading(line: string): string | null {
  const heading = parseAtxHeadingLine(line);
  if (heading) return heading.level > 2 ? heading.text : null;
  return /^\s*\*\*([^*]+)\*\*:?\s*$/.exec(line)?.[1]?.trim() ?? null;
}

/** An item of an ingredients section. */
interface ListedIngredient {
  readonly item: ListItem;
  readonly line: IngredientLine;
  /** The item that it stands below. */
  readonly above: ListedIngredient | null;
  /** Else what stands below it are remarks on it. */
  hasIngredientsBelow: boolean;
}

/** "1 for the sauce" speaks of the ingredient above. */
const SHARE = /^(?:for|per|each|für|pro|je|pour|para|por)(?!\p{L})/iu;

/** The items of ingredients sections, by line. No line (null) of another section belongs to a list. */
function listIngredients(lines: readonly (string | null)[]): (ListedIngredient | null)[] {
  const open: ListedIngredient[] = [];
  return lines.map((text) => {
    const endsList = text === null || groupHeading(text) !== null;
    if (endsList) open.length = 0;
    const item = endsList ? null : readListItem(text);
    if (!item) return null;
    while (open.length > 0 && !isBelowItem(item, open.at(-1)!.item)) open.pop();
    const line = parseIngredientLine(item.text);
    const above = open.at(-1) ?? null;
    // Who lists amounts below an ingredient lists others there, and means all that stands beside them.
    if (above && line.quantity && !SHARE.test(line.name)) above.hasIngredientsBelow = true;
    const listed = { item, line, above, hasIngredientsBelow: isIngredientsLabel(line) };
    open.push(listed);
    return listed;
  });
}

/** The ingredient that an item is a remark on; null for an ingredient. */
function ingredientAbove({ above }: ListedIngredient): ListedIngredient | null {
  return above && !above.hasIngredientsBelow ? (ingredientAbove(above) ?? above) : null;
}

/** "For the dressing:", with the ingredients below it. */
export function isIngredientsLabel({ quantity, raw }: IngredientLine): boolean {
  return quantity === null && /:\**$/.test(raw);
}

export function parseIngredientComponents(text: string): RecipeComponent[] {
  const components: { heading: string | null; lines: IngredientLine[] }[] = [{ heading: null, lines: [] }];
  const lines = linesOf(text);
  const places = new Map<ListedIngredient, number>();
  listIngredients(lines).forEach((listed, index) => {
    const heading = listed ? null : groupHeading(lines[index]!);
    if (heading !== null) components.push({ heading, lines: [] });
    if (!listed) return;
    const ingredients = components.at(-1)!.lines;
    const above = ingredientAbove(listed);
    if (above) {
      const place = places.get(above)!;
      ingredients[place] = withRemark(ingredients[place]!, listed.item.text.trim());
    } else {
      places.set(listed, ingredients.length);
      ingredients.push(listed.line);
    }
  });
  return components.filter(({ heading, lines: ingredients }) => heading !== null || ingredients.length > 0);
}

function withRemark(line: IngredientLine, remark: string): IngredientLine {
  const note = [line.note, remark].filter(Boolean).join("; ");
  // An ingredient without an amount is shown as it was written.
  return { ...line, note, raw: line.quantity ? line.raw : `${line.raw} (${remark})` };
}

export function parseMethodSteps(text: string): RecipeStep[] {
  const steps: RecipeStep[] = [];
  let group: string | null = null;
  let open: string[] = [];
  const close = () => {
    const step = open.join(" ").replace(/\s+/g, " ").trim();
    // A picture between the steps is none.
    if (step !== "" && embedOfLine(step) === null) steps.push({ text: step, group, timers: parseStepDurations(step) });
    open = [];
  };
  for (const line of linesOf(text)) {
    const heading = groupHeading(line);
    const item = readListItem(line);
    if (open.length > 0 && !item && heading === null && /^\s+\S/.test(line)) {
      open.push(line.trim());
      continue;
    }
    close();
    if (heading !== null) group = heading;
    else if (item) open = [item.text];
    else if (line.trim() !== "") {
      open = [line];
      close();
    }
  }
  close();
  return steps;
}

export function parseRecipeBody(body: string): ParsedRecipe {
  const blocks = splitRecipeSections(body);
  const textOf = (kind: RecipeSectionKind) => blocks.find((block) => block.kind === kind)?.text;
  const [ingredients, method] = [textOf("ingredients"), textOf("method")];
  return {
    description: blocks[0]!.text.trim(),
    components: parseIngredientComponents(ingredients ?? ""),
    steps: parseMethodSteps(method ?? ""),
    notes: textOf("notes")?.trim() ?? "",
    blocks,
    hasIngredients: ingredients !== undefined,
    hasMethod: method !== undefined,
  };
}

export interface RecipeRewrite {
  /** The new text of an ingredient, counted over the whole recipe; null leaves it as it is. */
  readonly ingredient?: (line: IngredientLine, index: number) => string | null;
  readonly method?: (line: string) => string;
}

/** Changes ingredients and steps where they stand. All else keeps its bytes, but for mixed line ends. */
export function rewriteRecipeBody(body: string, { ingredient, method }: RecipeRewrite): string {
  const tracker = new SectionTracker();
  const lines = linesOf(body);
  const kinds = lines.map((line) => (tracker.enter(line) === null ? tracker.kind : null));
  const listed = ingredient
    ? listIngredients(lines.map((line, at) => (kinds[at] === "ingredients" ? line : null)))
    : [];
  let index = 0;
  const rewritten = lines.map((line, at) => {
    if (kinds[at] === "method") return method ? method(line) : line;
    const found = listed[at];
    if (!ingredient || !found || ingredientAbove(found)) return line;
    const text = ingredient(found.line, index);
    index += 1;
    return text === null || text === found.item.text ? line : found.item.prefix + text;
  });
  return rewritten.join(body.includes("\r\n") ? "\r\n" : "\n");
}

/** Which of the ingredients a step speaks of. */
export function findStepIngredientMentions(step: string, lines: readonly IngredientLine[]): number[] {
  const text = ` ${foldText(step)} `;
  const isMentioned = (name: string) => {
    const pattern = `(?<![\\p{L}\\p{N}])${name.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")}(?:e?s)?(?![\\p{L}\\p{N}])`;
    return new RegExp(pattern, "u").test(text);
  };
  return lines.flatMap(({ canonicalName }, index) => {
    const last = canonicalName.slice(canonicalName.lastIndexOf(" ") + 1);
    const names = last !== canonicalName && last.length > 3 ? [canonicalName, last] : [canonicalName];
    return canonicalName !== "" && names.some(isMentioned) ? [index] : [];
  });
}

export interface RecipeText {
  readonly description?: string | null;
  readonly components: readonly { readonly heading?: string | null; readonly lines: readonly string[] }[];
  readonly steps: readonly { readonly text: string; readonly group?: string | null }[];
  readonly notes?: string | null;
}

/** The body of a new recipe. */
export function writeRecipeBody({ description, components, steps, notes }: RecipeText): string {
  const lines = [description?.trim() ?? "", "", "## Ingredients", ""];
  for (const component of components) {
    const heading = oneLine(component.heading);
    if (heading !== "") lines.push(`### ${heading}`, "");
    lines.push(
      ...component.lines
        .map(oneLine)
        .filter(Boolean)
        .map((text) => `- ${text}`),
      "",
    );
  }
  lines.push("## Method", "");
  let group = "";
  let number = 0;
  for (const step of steps) {
    const text = oneLine(step.text);
    if (text === "") continue;
    const ownGroup = oneLine(step.group);
    if (ownGroup !== "" && ownGroup !== group) {
      lines.push("", `### ${ownGroup}`, "");
      group = ownGroup;
    }
    number += 1;
    lines.push(`${number}. ${text}`);
  }
  if (notes?.trim()) lines.push("", "## Notes", "", notes.trim());
  const body = lines
    .join("\n")
    .replace(/\r\n?/g, "\n")
    .replace(/(?<![^\S\n])[^\S\n]+$/gm, "");
  return `${body.replace(/\n{3,}/g, "\n\n").trim()}\n`;
}

/** A line break would end the list item or the heading. */
function oneLine(text: string | null | undefined): string {
  return (text ?? "").replace(/\s+/g, " ").trim();
}

export const MAX_INGREDIENT_NAMES = 100;
const MAX_INDEXED_ITEMS = 200;
/** What is longer is no name. */
const MAX_NAME_LENGTH = 200;

/** What the index keeps of a recipe's ingredients. */
export function recipeIngredientNames(body: string): string[] {
  const section = splitRecipeSections(body).find(({ kind }) => kind === "ingredients");
  const items = linesOf(section?.text ?? "").filter((line) => groupHeading(line) !== null || readListItem(line));
  const names = listIngredients(items.slice(0, MAX_INDEXED_ITEMS)).flatMap((listed) =>
    listed && !ingredientAbove(listed) ? listed.line.canonicalName : [],
  );
  const isName = (name: string) => name !== "" && name.length <= MAX_NAME_LENGTH;
  return [...new Set(names.filter(isName))].slice(0, MAX_INGREDIENT_NAMES);
}
