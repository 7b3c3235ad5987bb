import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { MealInput } from "../../vault/meals/contracts/meals";
import { addMealWeeks } from "./meal-labels";
import { type PlanMealOptions, type PlanMealResult, type RecentMeal, showPlanMealDialog } from "./plan-meal-dialog";
import { listRecipes } from "./recipe-choices";

type MealData = Pick<VaultDataLayer, "listMeals" | "listFilesOfType">;

/** Lets the person choose a meal, with all recipes of the vault and, unless given, the meals of the last days. */
export function askForMeal(
  data: MealData,
  options: Omit<PlanMealOptions, "listRecipes">,
): Promise<PlanMealResult | null> {
  const recentMeals = options.recentMeals ?? recentRecipeMeals(data, options.date);
  return showPlanMealDialog({ ...options, recentMeals, listRecipes: () => listRecipes(data) });
}

/** What may be left over on a day, the latest first. */
export function recentRecipeMeals(data: Pick<MealData, "listMeals">, date: string): readonly RecentMeal[] {
  try {
    return data
      .listMeals({ from: addMealWeeks(date, -1), to: date })
      .filter(({ kind }) => kind === "recipe")
      .map(({ id, recipeTitle, label, date, slot }) => ({ id, title: recipeTitle ?? label, date, slot }))
      .reverse();
  } catch (error) {
    console.warn("[meals] the last meals could not be listed", error);
    return [];
  }
}

/** What the vault needs to know of a choice. */
export function mealInputOf(result: PlanMealResult): MealInput {
  const { kind: _, ...input } = result;
  return input;
}
