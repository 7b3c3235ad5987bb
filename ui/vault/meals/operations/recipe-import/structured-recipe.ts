/*
 * Reads the structured data of a web page into a recipe draft. The search walks the page's objects
 * to the first recipe, and the builder then reads its times, yield, ingredients, steps and tags,
 * each with a limit on length or number. Pages write the same thing in many shapes, so the readers
 * take single values, lists and nested objects, and pass over what they can't use. What is missing
 * becomes null, an empty list or a warning rather than an error.
 */
import { isPlainObject, type PlainObject } from "../../../../../shared/json/values";
import { parseIngredientLine } from "../../../../records/meals/ingredient-line";
import { foldText } from "../../../../records/meals/ingredient-names";
import { readMinutes } from "../../../../records/meals/step-durations";
import type { RecipeDraft, RecipeDraftStep, RecipeSource } from "../../contracts/recipe-draft";
import { cleanLine, cleanRecipeText, listOf, splitBlocks, textsOf } from "./page-text";

const MAX_VALUES = 500;
const MAX_DEPTH = 4;
const NESTED_KEYS = ["@graph", "mainEntity", "mainEntityOfPage", "itemListElement", "item", "hasPart"] as const;

const MAX_INGREDIENTS = 200;
const MAX_STEPS = 200;
const MAX_COURSES = 8;
const MAX_TAGS = 20;
const MAX_TITLE = 200;
const MAX_NAME = 120;
const MAX_INGREDIENT = 400;
const MAX_STEP = 4000;
const MAX_ADDRESS = 1024;

/** Types are written as a name, as an address that ends in it, or as a list of those. */
function hasType(value: PlainObject, name: string): boolean {
  return listOf(value["@type"]).some(
    (type) => typeof type === "string" && /(?<![^/#:])[^/#:]*$/.exec(type.trim())?.[0] === name,
  );
}

/** The recipe among the data that a page has for search engines, nearest to the top; null without one. */
export function findRecipeObject(values: unknown): PlainObject | null {
  // The queue makes the search go level by level, so a recipe near the top is found before one
  // buried in an earlier branch. It grows while the loop runs, and the loop ends after 500 values.
  const queue = listOf(values).map((value) => ({ value, depth: 0 }));
  for (let at = 0; at < queue.length && at < MAX_VALUES; at += 1) {
    const { value, depth } = queue[at]!;
    if (isPlainObject(value) && hasType(value, "Recipe")) return value;
    // The type was checked before this, so a recipe at depth 4 still counts; only what lies below
    // is left out. A list inside an object uses up a level of its own.
    if (depth >= MAX_DEPTH) continue;
    const nested = Array.isArray(value)
      ? value
      : isPlainObject(value)
        ? NESTED_KEYS.flatMap((key) => (value[key] === undefined ? [] : [value[key]]))
        : [];
    for (const inner of nested) queue.push({ value: inner, depth: depth + 1 });
  }
  return null;
}

const NUMBER = "(\\d+(?:[.,]\\d+)?)";
/**
 * Reads a number, perhaps a second one after a dash or "to", and the words behind them. In "4-6
 * servings" these are 4, 6 and "servings".
 */
const YIELD = new RegExp(`${NUMBER}(?:\\s*(?:[-–]|\\bto\\b)\\s*${NUMBER})?\\s*(\\p{L}[\\p{L}\\s-]*)?`, "iu");
const SERVING_WORDS = /^(?:servings?|serves?|portions?|people|persons?)\b/;

export type RecipeYield = Pick<RecipeDraft, "servings" | "yieldUnit">;

/** "4-6 servings" serves 6, "Makes 12 muffins" gives 12 muffins. */
export function parseRecipeYield(value: unknown): RecipeYield {
  for (const item of listOf(value)) {
    // Text without a number leaves everything unset, which becomes 0 below and is skipped like a
    // written zero.
    const [, first, second, words = ""] =
      typeof item === "number" ? ["", String(item)] : (YIELD.exec(cleanLine(item, 80)) ?? []);
    // The upper end of a range wins. A decimal comma is read as a point, so "2,5" is 2.5 and
    // rounds to 3.
    const servings = Math.round(Number((second ?? first ?? "").replace(",", ".")));
    if (!Number.isFinite(servings) || servings <= 0) continue;
    const unit = words.toLowerCase().trim();
    // Words for servings give no unit, and neither does an empty rest. "2 x loaves" loses its "x"
    // and gives 2 with the unit "loaves". The first usable entry decides, even if a later one says
    // more.
    return { servings, yieldUnit: (!SERVING_WORDS.test(unit) && unit.replace(/^(?:x|of)\s+/, "")) || null };
  }
  return { servings: null, yieldUnit: null };
}

/** The address of the first picture. */
export function pickRecipeImage(value: unknown): string | null {
  for (const item of listOf(value)) {
    const address = isPlainObject(item) ? (item.url ?? item.contentUrl) : item;
    // Relative addresses and other schemes are passed over in favour of the next entry.
    if (typeof address === "string" && /^https?:\/\//i.test(address)) return address.slice(0, MAX_ADDRESS);
  }
  return null;
}

/** The steps of a recipe, however its page nests them. */
export function flattenRecipeInstructions(value: unknown): RecipeDraftStep[] {
  const steps: RecipeDraftStep[] = [];
  const add = (text: string, group: string | null) => {
    if (text !== "" && steps.length < MAX_STEPS) steps.push({ text, group });
  };
  // Strings give one step per block, lists and sections are walked one level deeper, and a
  // section's name becomes the group of what is in it. A nameless section keeps the group around
  // it. The depth limit bounds the recursion and the step limit ends it early.
  const walk = (item: unknown, group: string | null, depth: number) => {
    if (depth > MAX_DEPTH || steps.length >= MAX_STEPS) return;
    if (typeof item === "string") {
      // The page's own numbering is removed, as in "1. Heat". It needs a space after the mark, so
      // "1.5 litres" keeps its number.
      for (const block of splitBlocks(item)) add(cleanLine(block, MAX_STEP).replace(/^\d+[.)]\s+/, ""), group);
    } else if (Array.isArray(item)) {
      for (const inner of item) walk(inner, group, depth + 1);
    } else if (isPlainObject(item) && hasType(item, "HowToSection")) {
      walk(item.itemListElement, cleanLine(item.name, MAX_NAME) || group, depth + 1);
    } else if (isPlainObject(item)) {
      const text = cleanLine(item.text, MAX_STEP);
      const before = steps.length;
      // Some pages have their steps in a plain list, or a step's own words in a list below it.
      if (text === "") walk(item.itemListElement, cleanLine(item.name, MAX_NAME) || group, depth + 1);
      // An unchanged count means that the list below gave nothing. Then the step's text is used,
      // or its name if it has no text, so a step that is only named "Stir" isn't lost.
      if (steps.length === before) add(text || cleanLine(item.name, MAX_STEP), group);
    }
  };
  walk(value, null, 0);
  return steps;
}

function authorOf(value: unknown): string | null {
  const names = listOf(value).map((author) => cleanLine(isPlainObject(author) ? author.name : author, MAX_NAME));
  return names.filter(Boolean).join(", ") || null;
}

/**
 * "Crème brûlée" becomes "creme-brulee". A text without any letter or digit that fits ends up
 * empty, and the caller drops it.
 */
function slugOf(text: string): string {
  return foldText(text)
    .replace(/[^a-z0-9-]+/g, "-")
    .replace(/^-+|(?<!-)-+$/g, "");
}

/** A recipe as its page describes it, in the units of the page. */
export function buildRecipeImportDraft(recipe: PlainObject, source: RecipeSource = {}): RecipeDraft {
  // A time that can't be read becomes null, which is not the same as zero minutes.
  const [prepTime, cookTime, total] = [recipe.prepTime, recipe.cookTime, recipe.totalTime].map(
    (time) => readMinutes(time) ?? null,
  ) as [number | null, number | null, number | null];
  const written = listOf(recipe.recipeIngredient ?? recipe.ingredients);
  const ingredients = written.map((text) => cleanLine(text, MAX_INGREDIENT)).filter(Boolean);
  const steps = flattenRecipeInstructions(recipe.recipeInstructions);
  // Without a total, the known times are added up, so 10 minutes of preparation alone give 10.
  // Tags are made unique after slugging, since different spellings can fold into one slug. The
  // steps serve as both current and original ones because nothing has been converted yet.
  return {
    title: cleanLine(recipe.name, MAX_TITLE) || cleanLine(recipe.headline, MAX_TITLE) || "Untitled recipe",
    description: cleanRecipeText(recipe.description),
    ...parseRecipeYield(recipe.recipeYield),
    prepTime,
    cookTime,
    totalTime: total ?? (prepTime === null && cookTime === null ? null : (prepTime ?? 0) + (cookTime ?? 0)),
    course: textsOf(recipe.recipeCategory, MAX_NAME)
      .map((text) => text.toLowerCase())
      .slice(0, MAX_COURSES),
    cuisine: textsOf(recipe.recipeCuisine, MAX_NAME)[0] ?? null,
    tags: [...new Set(textsOf(recipe.keywords, MAX_NAME).map(slugOf).filter(Boolean))].slice(0, MAX_TAGS),
    image: pickRecipeImage(recipe.image),
    author: authorOf(recipe.author) ?? (cleanLine(source.author, MAX_NAME) || null),
    components: [
      {
        heading: null,
        lines: ingredients
          .slice(0, MAX_INGREDIENTS)
          .map((text) => ({ text, parsed: parseIngredientLine(text), original: null })),
      },
    ],
    steps,
    methodNormalised: false,
    originalSteps: steps,
    warnings: [
      written.length > MAX_INGREDIENTS && `Only the first ${MAX_INGREDIENTS} ingredients were imported.`,
      steps.length === 0 && "No method steps were found on the page.",
      ingredients.length === 0 && "No ingredients were found on the page.",
    ].filter((warning) => warning !== false),
  };
}
