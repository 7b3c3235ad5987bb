/*
 * Turns what the index knows of meal notes into meal entries and picks and sorts them, for a range
 * of days or for one recipe. Both lists go through the same filter, which looks at a note's meal
 * summary first and builds an entry for a match. Titles of recipes and of leftovers are looked up
 * when the entry is built, so a renamed recipe shows its new name.
 */
import { compareNames } from "../../../../shared/name-order";
import { mealLabelOf } from "../../../records/meals/meal-titles";
import { isDateKey } from "../../../records/routines/date-keys";
import type { MealPlanningPort } from "../../data-layer/operations/meals";
import type { NoteMeta } from "../../index/records";
import type { DateRange, MealEntry } from "../contracts/meals";

type IndexPort = Pick<MealPlanningPort, "getMeta" | "listFilesOfType">;

/** More than a breakfast of every day comes to in many years: people read how often they cooked something. */
export const MAX_RECIPE_MEALS = 10_000;
const BY_TEXT = new Intl.Collator();

/** The days in their order. Fails when one of them is none. */
export function normalizeDateRange({ from, to }: DateRange): DateRange {
  if (!isDateKey(from) || !isDateKey(to)) throw new Error("A range of days needs two YYYY-MM-DD dates");
  // Date keys of this form sort as text in the order of their days, so a range given backwards is
  // simply turned round.
  return from <= to ? { from, to } : { from: to, to: from };
}

/** Null for a note that is no meal, or has no day. */
export function readMealEntry(port: IndexPort, meta: NoteMeta): MealEntry | null {
  const { mealPlanning: summary = {} } = meta;
  if (meta.type !== "meal" || summary.mealDate === undefined) return null;
  const { mealRecipeId: recipeId = null, mealLeftoversOf } = summary;
  // A meal made by hand may have both.
  const leftoversOf = recipeId === null ? (mealLeftoversOf ?? null) : null;
  // Null when the recipe is gone. The entry keeps its id and the kind "recipe" then, so callers
  // must expect a recipe without a title.
  const recipe = recipeOf(port, recipeId);
  const source = leftoversOf === null ? null : port.getMeta(leftoversOf);
  return {
    id: meta.id,
    title: meta.title,
    date: summary.mealDate,
    slot: summary.mealSlot ?? "",
    kind: recipeId !== null ? "recipe" : leftoversOf !== null ? "leftovers" : "note",
    recipeId,
    recipeTitle: recipe?.title ?? null,
    recipeTotalMinutes: recipe?.mealPlanning?.totalMinutes ?? null,
    leftoversOf,
    leftoversTitle: source && dishNameOf(port, source),
    servings: summary.servings ?? null,
    status: summary.mealStatus ?? "planned",
    rating: readMealRating(meta.custom?.["rating"]),
    extrasCount: summary.mealExtrasCount ?? 0,
    label: mealLabelOf(meta.title),
  };
}

/** What is eaten at a meal: its recipe, or what it is called. */
export function dishNameOf(port: IndexPort, meal: NoteMeta): string {
  return recipeOf(port, meal.mealPlanning?.mealRecipeId ?? null)?.title ?? mealLabelOf(meal.title);
}

function recipeOf(port: IndexPort, recipeId: string | null): NoteMeta | null {
  const meta = recipeId === null ? null : port.getMeta(recipeId);
  return meta?.type === "recipe" ? meta : null;
}

/** 1 to 5 stars, also as text; null for anything else. */
export function readMealRating(value: unknown): number | null {
  // Text is read as a number, so "4" gives 4, while "4.5" and 6 both give null.
  const rating = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof rating === "number" && Number.isInteger(rating) && rating >= 1 && rating <= 5 ? rating : null;
}

export function listMeals(port: IndexPort, range: DateRange): MealEntry[] {
  const { from, to } = normalizeDateRange(range);
  // A meal without a day counts as "", which sorts before any date and so falls out of the range.
  // Within a day slots sort by name, which puts dinner before lunch.
  return mealsWhere(port, ({ mealDate = "" }) => mealDate >= from && mealDate <= to).sort(
    (a, b) => compare(a.date, b.date) || BY_TEXT.compare(a.slot, b.slot) || compareNames(a.title, b.title),
  );
}

export function listRecipeMeals(
  port: IndexPort,
  recipeId: string,
  { limit = MAX_RECIPE_MEALS }: { readonly limit?: number } = {},
): MealEntry[] {
  // Cooked meals come first, then the latest, and the limit cuts after that, so planned ones are
  // dropped first. A limit of 0 still gives one meal.
  return mealsWhere(port, ({ mealRecipeId }) => mealRecipeId === recipeId)
    .sort(
      (a, b) =>
        Number(b.status === "cooked") - Number(a.status === "cooked") ||
        compare(b.date, a.date) ||
        BY_TEXT.compare(a.slot, b.slot),
    )
    .slice(0, Math.min(Math.max(1, limit), MAX_RECIPE_MEALS));
}

function mealsWhere(port: IndexPort, isWanted: (summary: NonNullable<NoteMeta["mealPlanning"]>) => boolean) {
  const notes = port.listFilesOfType("meal").filter(({ mealPlanning }) => mealPlanning && isWanted(mealPlanning));
  return notes.flatMap((meta) => readMealEntry(port, meta) ?? []);
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
