/*
 * Lays the stored "mealPlanning" object over the defaults, which stand alone when there are no
 * settings or the stored value is no plain object.
 */
import { isPlainObject } from "../../../../shared/json/values";
import { MEAL_PLANNING_DEFAULTS, type MealPlanningSettings } from "../../../records/meals/planning-settings";
import type { MealPlanningPort } from "../../data-layer/operations/meals";

export function mealPlanningSettings({ settings }: Pick<MealPlanningPort, "settings">): MealPlanningSettings {
  const stored = settings?.get("mealPlanning");
  // The merge is shallow: a stored list of aisles replaces the default list as a whole.
  return isPlainObject(stored) ? { ...MEAL_PLANNING_DEFAULTS, ...stored } : MEAL_PLANNING_DEFAULTS;
}
