import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { FencedCodeTracker } from "../../note/text/code-blocks";
import { MEAL_STATUSES } from "../../note/types/builtins";
import { noteTypeOf } from "../../note/types/type-names";
import { isDateKey } from "../routines/date-keys";
import { readListItem } from "./list-items";
import { MAX_COUNTED_EXTRAS, readMealExtras } from "./meal-extras";
import { RANGE_PATTERN } from "./quantities";
import { MAX_INGREDIENT_NAMES, recipeIngredientNames } from "./recipe-body";
import { normalizeMealSlot } from "./slots";
import { readMinutes } from "./step-durations";

export type MealStatus = (typeof MEAL_STATUSES)[number];

/** What the planner and the shopping lists need of recipes, meals and lists without reading them. */
export interface MealSummary {
  readonly servings?: number;
  readonly yieldUnit?: string;
  readonly totalMinutes?: number;
  readonly lastCooked?: string;
  readonly timesCooked?: number;
  readonly ingredientNames?: readonly string[];
  readonly mealDate?: string;
  readonly mealSlot?: string;
  readonly mealRecipeId?: string;
  readonly mealLeftoversOf?: string;
  readonly mealStatus?: MealStatus;
  readonly mealExtrasCount?: number;
  readonly shoppingFrom?: string;
  readonly shoppingTo?: string;
  readonly shoppingOpenCount?: number;
}

type Frontmatter = Readonly<Record<string, unknown>>;

/** Undefined for notes that have nothing to do with meals. Without the body, what is read from there is missing. */
export function mealSummaryFields(frontmatter: Frontmatter, body?: string): MealSummary | undefined {
  switch (noteTypeOf(frontmatter)) {
    case "recipe":
      return summaryOf({
        servings: frontmatter["servings"],
        yieldUnit: frontmatter["yieldUnit"],
        totalMinutes: recipeMinutes(frontmatter),
        lastCooked: frontmatter["lastCooked"],
        timesCooked: frontmatter["timesCooked"],
        ingredientNames: body === undefined ? undefined : recipeIngredientNames(body),
      });
    case "meal":
      return summaryOf({
        servings: frontmatter["servings"],
        mealDate: frontmatter["date"],
        mealSlot: frontmatter["slot"],
        mealRecipeId: frontmatter["recipe"],
        mealLeftoversOf: frontmatter["leftoversOf"],
        mealStatus: frontmatter["mealStatus"],
        mealExtrasCount: body === undefined ? undefined : readMealExtras(body).length,
      });
    case "shopping-list":
      return summaryOf({
        shoppingFrom: frontmatter["from"],
        shoppingTo: frontmatter["to"],
        shoppingOpenCount: body === undefined ? undefined : countOpenItems(body),
      });
    default:
      return undefined;
  }
}

/** A stored summary without what is unsound in it; undefined when nothing is left. */
export function normalizeMealSummary(stored: unknown): MealSummary | undefined {
  if (!isPlainObject(stored)) return undefined;
  const summary = summaryOf(stored);
  return Object.keys(summary).length > 0 ? summary : undefined;
}

/** How long a recipe takes: as it says, or preparing and cooking together. */
export function recipeMinutes({ totalTime, prepTime, cookTime }: Frontmatter): number | undefined {
  const [total, prep, cook] = [readMinutes(totalTime), readMinutes(prepTime), readMinutes(cookTime)];
  return total ?? (prep === undefined && cook === undefined ? undefined : (prep ?? 0) + (cook ?? 0));
}

const FIELDS: { readonly [Name in keyof MealSummary]-?: (value: unknown) => MealSummary[Name] } = {
  servings: readServings,
  yieldUnit: readName,
  totalMinutes: readMinutes,
  lastCooked: readDate,
  timesCooked: readCount,
  ingredientNames: (value) =>
    Array.isArray(value)
      ? value.filter((name) => typeof name === "string" && name !== "").slice(0, MAX_INGREDIENT_NAMES)
      : undefined,
  mealDate: readDate,
  mealSlot: (value) => normalizeMealSlot(value) || undefined,
  mealRecipeId: readName,
  mealLeftoversOf: readName,
  mealStatus: readMealStatus,
  mealExtrasCount: (value) => Math.min(readCount(value) ?? 0, MAX_COUNTED_EXTRAS) || undefined,
  shoppingFrom: readDate,
  shoppingTo: readDate,
  shoppingOpenCount: readCount,
};

function summaryOf(values: Frontmatter): MealSummary {
  const names = Object.keys(FIELDS) as (keyof MealSummary)[];
  const read = names.map((name) => [name, FIELDS[name](values[name])] as const);
  return Object.fromEntries(read.filter(([, value]) => value !== undefined));
}

/** "4", "serves 4", "4–6 people", "4 to 6". */
const SERVINGS = new RegExp(`^(?:[\\p{L}.]+\\s+)?(?:\\d+${RANGE_PATTERN})?(\\d+(?:[.,]\\d+)?)(?:\\s+\\p{L}.*)?$`, "u");

/** A number above zero, also as text: then what people write beside it is left out, and of a range the most counts. */
export function readServings(value: unknown): number | undefined {
  const number = typeof value === "string" ? Number(SERVINGS.exec(value.trim())?.[1]?.replace(",", ".")) : value;
  return typeof number === "number" && Number.isFinite(number) && number > 0 ? number : undefined;
}

export function readMealStatus(value: unknown): MealStatus | undefined {
  const name = typeof value === "string" ? value.trim().toLowerCase() : "";
  return MEAL_STATUSES.find((status) => status === name);
}

/**
 * The status that a meal gets when a property of a note is written; undefined where the write gives none. Its recipe
 * counts by it how often it was cooked, so it is written with `setMealStatus`.
 */
export function writtenMealStatus(note: unknown, property: string, value: unknown): MealStatus | undefined {
  return property === "mealStatus" && noteTypeOf(asPlainObject(note)) === "meal" ? readMealStatus(value) : undefined;
}

function readCount(value: unknown): number | undefined {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0 ? value : undefined;
}

function readName(value: unknown): string | undefined {
  return (typeof value === "string" && value.trim()) || undefined;
}

function readDate(value: unknown): string | undefined {
  return isDateKey(value) ? value : undefined;
}

function countOpenItems(body: string): number {
  const fences = new FencedCodeTracker();
  return body.split(/\r\n?|\n/).filter((line) => !fences.isCode(line) && readListItem(line)?.checked === false).length;
}
