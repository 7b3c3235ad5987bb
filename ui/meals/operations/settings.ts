/*
 * Gives the meal planning settings: stored values laid over the defaults key by key, or the shared
 * defaults object itself when no plain object is stored.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { MealPlanningPort } from "../../vault/data-layer/operations/meals";
import { MEAL_PLANNING_DEFAULTS, type MealPlanningSettings } from "../records/planning-settings";

export function mealPlanningSettings({ settings }: Pick<MealPlanningPort, "settings">): MealPlanningSettings {
  const stored = settings?.get("mealPlanning");
  return isPlainObject(stored) ? { ...MEAL_PLANNING_DEFAULTS, ...stored } : MEAL_PLANNING_DEFAULTS;
}
