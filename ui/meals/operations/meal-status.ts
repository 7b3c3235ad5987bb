import type { MealPlanningPort } from "../../vault/data-layer/operations/meals";
import type { NoteMeta } from "../../vault/index/records";
import { type MealStatus, readMealStatus } from "../records/meal-summary";
import { MEAL_ORIGIN, requireMeal } from "./planning";

/**
 * On a meal that was counted for its recipe: when the recipe had been cooked before all of its counted meals, as
 * somebody wrote it there. It tells what to take back when the meal wasn't cooked after all.
 */
const COUNTED_AFTER = "cookedAfter";
const NEVER = "never";

/** Marks a meal. One that was cooked counts for its recipe. */
export async function setMealStatus(
  port: MealPlanningPort,
  mealId: string,
  given: MealStatus,
  origin = MEAL_ORIGIN,
): Promise<{ readonly recipeUpdated: boolean }> {
  const status = readMealStatus(given);
  if (!status) throw new Error(`A meal can't be “${given}”.`);
  const recipeId = requireMeal(port, mealId).mealPlanning?.mealRecipeId;
  const change = { source: "meal-status", origin };
  // Two meals of one recipe may be marked at once.
  return port.inOrder(recipeId ?? mealId, async () => {
    const meta = recipeId === undefined ? null : port.getMeta(recipeId);
    const recipe = meta?.type === "recipe" ? meta : null;
    const was: { status: MealStatus; countedAfter: unknown } = { status: "planned", countedAfter: undefined };
    await port.reviseNote(mealId, change, (_, meal) => {
      was.status = readMealStatus(meal["mealStatus"]) ?? "planned";
      was.countedAfter = meal[COUNTED_AFTER];
      if (status === was.status) return { fields: { mealStatus: status } };
      const mark = status === "cooked" && recipe ? dateBeforeMeals(port, recipe) : undefined;
      return { fields: { mealStatus: status, [COUNTED_AFTER]: mark } };
    });
    const isTakenBack = was.status === "cooked" && was.countedAfter !== undefined;
    if (!recipe || status === was.status || (status !== "cooked" && !isTakenBack)) return { recipeUpdated: false };

    const date = port.getMeta(mealId)?.mealPlanning?.mealDate;
    await port.reviseNote(recipe.id, change, (_, { timesCooked, lastCooked }) => {
      const times = typeof timesCooked === "number" ? timesCooked : 0;
      const last = typeof lastCooked === "string" ? lastCooked : "";
      if (status === "cooked") {
        return { fields: { timesCooked: times + 1, ...(date && date > last && { lastCooked: date }) } };
      }
      const earlier = [
        was.countedAfter,
        ...countedMeals(port, recipe.id).map(({ mealPlanning }) => mealPlanning?.mealDate),
      ];
      const dates = earlier.filter((value): value is string => typeof value === "string" && value !== NEVER);
      return {
        fields: {
          timesCooked: times > 1 ? times - 1 : undefined,
          ...(last === date && { lastCooked: dates.sort().at(-1) }),
        },
      };
    });
    return { recipeUpdated: true };
  });
}

function countedMeals(port: MealPlanningPort, recipeId: string): NoteMeta[] {
  return port.listFilesOfType("meal").filter(({ mealPlanning, custom }) => {
    return mealPlanning?.mealRecipeId === recipeId && custom?.[COUNTED_AFTER] !== undefined;
  });
}

/** The recipe's last date, unless it comes from a meal: then what stood there before. */
function dateBeforeMeals(port: MealPlanningPort, { id, mealPlanning }: NoteMeta): string {
  const last = mealPlanning?.lastCooked;
  if (last === undefined) return NEVER;
  const meal = countedMeals(port, id).find((counted) => counted.mealPlanning?.mealDate === last);
  return String(meal?.custom?.[COUNTED_AFTER] ?? last);
}
