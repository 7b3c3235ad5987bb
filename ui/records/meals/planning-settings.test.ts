/*
 * Runs one stored value per row through normalizeMealPlanningSetting and compares the results
 * deeply: fallbacks for unusable values, names trimmed and kept once whatever their case, fixed
 * aisles moved last, undefined for an unknown key.
 */
import { expect, it } from "vitest";
import { MEAL_PLANNING_DEFAULTS, normalizeMealPlanningSetting } from "./planning-settings";

it.each([
  ["unitSystem", "kelvin", "metric"],
  ["timerSound", "false", true],
  ["recipeTemplate", "  ", null],
  ["recipeFolder", "/food/recipes/", "food/recipes"],
  ["recipeFolder", "../food", "recipes"],
  ["slots", [" Brunch", "brunch", 3], ["Brunch"]],
  ["slots", [], MEAL_PLANNING_DEFAULTS.slots],
  ["aisles", ["Extra", "Cheese"], ["Cheese", "Other", "Extra"]],
  ["staples", "salt", []],
  ["colour", "red", undefined],
])("reads %s %j as %j", (key, value, expected) => {
  expect(normalizeMealPlanningSetting(key, value)).toEqual(expected);
});
