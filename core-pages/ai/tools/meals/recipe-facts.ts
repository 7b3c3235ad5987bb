/*
 * Boils recipes and meals down to the single lines that the assistant reads, and narrows recipes
 * by cooking history and total time. A recipe is first reduced to plain facts, from which both the
 * filter and the line are made; a meal is described straight from its entry. Each line travels
 * with the ids of the notes it tells of.
 */
import type { AssistantRecipe, NoteLines } from "../../../../ui/ai/assistant/contracts";
import { mealMinutesLabel } from "../../../../ui/meals/dialogs/meal-labels";
import type { MealEntry } from "../../../../ui/vault/meals/contracts/meals";

/** What one plans by. */
export interface RecipeFacts {
  readonly id: string;
  readonly title: string;
  readonly servings?: number | undefined;
  readonly yieldUnit?: string | undefined;
  readonly totalMinutes?: number | undefined;
  /**
   * Compared as text with a YYYY-MM-DD date in filterRecipesForTool. Undefined passes for never
   * cooked.
   */
  readonly lastCooked?: string | undefined;
  readonly timesCooked: number;
  readonly cuisine: string;
  readonly course: readonly string[];
  readonly rating?: number | undefined;
  readonly tags: readonly string[];
  readonly ingredients: readonly string[];
}

export function recipeFactsForTool(recipe: AssistantRecipe): RecipeFacts {
  const { id, title, tags = [], custom = {}, mealPlanning = {} } = recipe;
  const { servings, yieldUnit, totalMinutes, lastCooked, timesCooked = 0, ingredientNames = [] } = mealPlanning;
  // A missing rating becomes NaN and is left out below, as is one that rounds to 0. A rating of
  // 4.4 becomes 4.
  const rating = Math.round(Number(custom["rating"]));
  return {
    id,
    title,
    servings,
    yieldUnit,
    totalMinutes,
    lastCooked,
    timesCooked,
    cuisine: textsOf(custom["cuisine"]).join(", "),
    course: textsOf(custom["course"]),
    ...(rating > 0 && Number.isFinite(rating) && { rating }),
    tags: textsOf(tags),
    ingredients: ingredientNames,
  };
}

/**
 * Takes a single value, a list or nothing: "Italian" gives one text, null gives none. Blank
 * entries are dropped and whitespace is folded, so that no value breaks a line.
 */
function textsOf(value: unknown): string[] {
  return [value ?? []]
    .flat()
    .map((text) => String(text).replace(/\s+/g, " ").trim())
    .filter((text) => text !== "");
}

const RECIPE_INGREDIENTS_SHOWN = 12;

export function describeRecipeForTool(recipe: RecipeFacts): NoteLines {
  const { id, title, servings, yieldUnit, totalMinutes, cuisine, course } = recipe;
  const { lastCooked, timesCooked, rating, tags, ingredients } = recipe;
  // Of 15 ingredients, 12 are shown and "+3 more" follows. Zero or less adds nothing.
  const rest = ingredients.length - RECIPE_INGREDIENTS_SHOWN;
  const shown = ingredients.slice(0, RECIPE_INGREDIENTS_SHOWN).join(", ");
  // A fact that is missing ends up false or empty here and is filtered out before joining, so it
  // leaves no stray separator.
  const parts = [
    `${title} (id ${id})`,
    servings !== undefined && `${servings} ${yieldUnit || "servings"}`,
    mealMinutesLabel(totalMinutes),
    cuisine,
    course.join("/"),
    lastCooked ? `last cooked ${lastCooked} (${timesCooked}×)` : "never cooked",
    rating !== undefined && `rating ${rating}`,
    tags.length > 0 && `tags: ${tags.join(", ")}`,
    shown && `ingredients: ${shown}${rest > 0 ? `, +${rest} more` : ""}`,
  ];
  return { ids: [id], text: `- ${parts.filter(Boolean).join(" · ")}` };
}

export interface RecipeFilter {
  readonly neverCooked: boolean;
  readonly notCookedSince?: string | undefined;
  readonly maxMinutes?: number | undefined;
}

/** `noTime` counts the recipes of which nobody knows whether they are quick enough. */
export function filterRecipesForTool(
  recipes: readonly RecipeFacts[],
  { neverCooked, notCookedSince, maxMinutes }: RecipeFilter,
): { readonly kept: readonly RecipeFacts[]; readonly noTime: number } {
  // The date itself is excluded: a recipe last cooked on notCookedSince is dropped, one cooked the
  // day before stays. Without a lastCooked it stays too.
  const due = recipes.filter(
    ({ timesCooked, lastCooked }) =>
      !(neverCooked && timesCooked > 0) &&
      !(notCookedSince !== undefined && lastCooked !== undefined && lastCooked >= notCookedSince),
  );
  if (maxMinutes === undefined) return { kept: due, noTime: 0 };
  // Recipes without a time are counted after the history filter. With 10 due and 3 of them
  // untimed, noTime is 3 and the limit is applied to the other 7.
  const timed = due.filter(({ totalMinutes }) => totalMinutes !== undefined);
  return { kept: timed.filter(({ totalMinutes }) => totalMinutes! <= maxMinutes), noTime: due.length - timed.length };
}

export function describeMealForTool(meal: MealEntry): NoteLines {
  const { id, date, slot, kind, label, recipeId, recipeTitle, leftoversOf, leftoversTitle } = meal;
  const { servings, status, rating } = meal;
  // All three wordings are built and the meal's kind picks one, so each has to cope with fields
  // that belong to another kind.
  const names = {
    recipe: recipeTitle ?? `${label} (recipe missing)`,
    leftovers: `Leftovers of ${leftoversTitle ?? "an earlier meal"}`,
    note: `Note: ${label}`,
  };
  const details = [
    `meal ${id}`,
    kind === "recipe" && recipeId && `recipe ${recipeId}`,
    kind === "recipe" && servings !== null && `×${servings}`,
    kind === "leftovers" && leftoversOf && `leftovers of meal ${leftoversOf}`,
    status,
    status === "cooked" && rating !== null && `rating ${rating}`,
  ];
  const text = `- ${date} ${slot}: ${names[kind]} (${details.filter(Boolean).join(", ")})`;
  // flat() drops the empty arrays that stand in for absent ids.
  return { ids: [id, recipeId ?? [], leftoversOf ?? []].flat(), text };
}
