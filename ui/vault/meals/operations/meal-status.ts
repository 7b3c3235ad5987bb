import type { FrontmatterValue } from "../../../note/text/records";
import { type MealStatus, readMealStatus } from "../../../records/meals/meal-summary";
import type { MealChange, MealPlanningPort } from "../../data-layer/operations/meals";
import type { NoteMeta } from "../../index/records";
import type { MealChanges } from "../contracts/meals";
import { MEAL_ORIGIN, requireMeal, updateMeal } from "./planning";

/**
 * On a meal that was counted for its recipe: when the recipe had been cooked before all of its counted meals, as
 * somebody wrote it there. It tells what to take back when the meal wasn't cooked after all.
 */
const COUNTED_AFTER = "cookedAfter";
const NEVER = "never";

/** Marks a meal. One that was cooked counts for its recipe, unless that tells others of a private meal. */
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
    const known = recipeId === undefined ? null : countingRecipe(port, recipeId);
    const recipe = status === "cooked" && known && tellsOfPrivateMeal(port, mealId, known.id) ? null : known;
    const was: { status: MealStatus; countedAfter: FrontmatterValue | undefined } = {
      status: "planned",
      countedAfter: undefined,
    };
    await port.reviseNote(mealId, change, (_, meal) => {
      was.status = readMealStatus(meal["mealStatus"]) ?? "planned";
      was.countedAfter = meal[COUNTED_AFTER];
      if (status === was.status) return { fields: { mealStatus: status } };
      // A recipe that must not be written goes on counting what it has counted.
      if (!recipe) return { fields: { mealStatus: status } };
      const mark = status === "cooked" ? (was.countedAfter ?? dateBeforeMeals(port, recipe)) : undefined;
      return { fields: { mealStatus: status, [COUNTED_AFTER]: mark } };
    });
    // Somebody may have changed the status by hand since: what counts is whether the recipe counted the meal.
    const isCounted = was.countedAfter !== undefined;
    if (!recipe || status === was.status || (status === "cooked") === isCounted) return { recipeUpdated: false };

    const date = port.getMeta(mealId)?.mealPlanning?.mealDate;
    if (status === "cooked") await addToRecipe(port, recipe.id, date, change);
    else await takeFromRecipe(port, { id: mealId, recipeId: recipe.id, date, countedAfter: was.countedAfter }, change);
    return { recipeUpdated: true };
  });
}

/** What a meal has added to its recipe. */
export interface CountedMeal {
  readonly id: string;
  readonly recipeId: string;
  readonly date: string | undefined;
  readonly countedAfter: unknown;
}

/** Null for a meal that no recipe counts. */
export function countedMealOf(meal: NoteMeta | null): CountedMeal | null {
  const { mealRecipeId: recipeId, mealDate: date } = meal?.mealPlanning ?? {};
  const countedAfter = meal?.custom?.[COUNTED_AFTER];
  return meal?.type !== "meal" || recipeId === undefined || countedAfter === undefined
    ? null
    : { id: meal.id, recipeId, date, countedAfter };
}

/** Changes a meal. The recipe of one that was cooked has its new day. */
export async function updateCountedMeal(
  port: MealPlanningPort,
  mealId: string,
  changes: MealChanges,
  origin?: string,
): Promise<void> {
  const before = countedMealOf(port.getMeta(mealId));
  await updateMeal(port, mealId, changes, origin);
  const after = countedMealOf(port.getMeta(mealId));
  if (!before || !after || before.date === after.date || tellsOfPrivateMeal(port, mealId, after.recipeId)) return;
  await recountMeal(port, before, false);
  await recountMeal(port, after, true);
}

/** A meal that is deleted no longer counts for its recipe, and one that comes back does again. */
export async function recountMeal(port: MealPlanningPort, meal: CountedMeal, isThere: boolean): Promise<void> {
  const { recipeId, date } = meal;
  const change = { source: "meal-status", origin: MEAL_ORIGIN };
  await port.inOrder(recipeId, async () => {
    if (!countingRecipe(port, recipeId)) return;
    if (isThere) await addToRecipe(port, recipeId, date, change);
    else await takeFromRecipe(port, meal, change);
  });
}

/** Null for one that is gone, or locked: then nothing can be written there. */
function countingRecipe(port: MealPlanningPort, recipeId: string): NoteMeta | null {
  const meta = port.getMeta(recipeId);
  return meta?.type === "recipe" && !meta.locked ? meta : null;
}

/** Whether others see in the recipe when somebody has cooked a meal that is nobody else's business. */
function tellsOfPrivateMeal(port: MealPlanningPort, mealId: string, recipeId: string): boolean {
  return port.isSecret(mealId) && port.isForOthers(recipeId);
}

function addToRecipe(
  port: MealPlanningPort,
  recipeId: string,
  date: string | undefined,
  change: MealChange,
): Promise<void> {
  return port.reviseNote(recipeId, change, (_, { timesCooked, lastCooked }) => {
    const last = typeof lastCooked === "string" ? lastCooked : "";
    return { fields: { timesCooked: countOf(timesCooked) + 1, ...(date && date > last && { lastCooked: date }) } };
  });
}

function takeFromRecipe(
  port: MealPlanningPort,
  { recipeId, date, countedAfter }: CountedMeal,
  change: MealChange,
): Promise<void> {
  return port.reviseNote(recipeId, change, (_, { timesCooked, lastCooked }) => {
    const times = countOf(timesCooked);
    const earlier = [countedAfter, ...countedMeals(port, recipeId).map(({ mealPlanning }) => mealPlanning?.mealDate)];
    const dates = earlier.filter((value): value is string => typeof value === "string" && value !== NEVER);
    return {
      fields: {
        timesCooked: times > 1 ? times - 1 : undefined,
        ...(lastCooked === date && { lastCooked: dates.sort().at(-1) }),
      },
    };
  });
}

const countOf = (timesCooked: unknown) => (typeof timesCooked === "number" ? timesCooked : 0);

function countedMeals(port: MealPlanningPort, recipeId: string): NoteMeta[] {
  return port.listFilesOfType("meal").filter((meal) => countedMealOf(meal)?.recipeId === recipeId);
}

/** The recipe's last date, unless it comes from a meal: then what stood there before. */
function dateBeforeMeals(port: MealPlanningPort, { id, mealPlanning }: NoteMeta): string {
  const last = mealPlanning?.lastCooked;
  if (last === undefined) return NEVER;
  const meal = countedMeals(port, id).find((counted) => counted.mealPlanning?.mealDate === last);
  return String(meal?.custom?.[COUNTED_AFTER] ?? last);
}
