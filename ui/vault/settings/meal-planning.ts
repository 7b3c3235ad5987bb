/*
 * Holds the defaults for meal planning and brings single stored values into a form that fits them.
 * The normalizer takes a key without its section prefix, looks up the default, and lets that
 * default's kind choose the rule: null, list, flag, fixed choice or folder path. Unusable input
 * ends in the default, in null or in an empty list, depending on that rule.
 */
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import { hasOwn } from "../../../shared/json/values";

/** How meals, recipes and shopping lists are planned. */
export interface MealPlanningSettings {
  readonly recipeFolder: string;
  readonly mealFolder: string;
  readonly shoppingFolder: string;
  readonly ingredientFolder: string;
  readonly menuFolder: string;
  readonly recipeTemplate: string | null;
  readonly defaultShoppingList: string | null;
  readonly slots: readonly string[];
  readonly aisles: readonly string[];
  readonly staples: readonly string[];
  readonly unitSystem: "metric" | "imperial";
  readonly importSourceSystem: "us" | "uk" | "metric";
  readonly staplesMode: "normal" | "preChecked" | "omit";
  readonly normaliseUnitsOnImport: boolean;
  readonly shoppingProvenance: boolean;
  readonly timerSound: boolean;
}

export const MEAL_PLANNING_DEFAULTS: MealPlanningSettings = {
  recipeFolder: "recipes",
  mealFolder: "meals",
  shoppingFolder: "shopping",
  ingredientFolder: "ingredients",
  menuFolder: "menus",
  recipeTemplate: null,
  defaultShoppingList: null,
  slots: ["breakfast", "lunch", "dinner", "snack"],
  aisles: ["Produce", "Bakery", "Dairy", "Meat and fish", "Pantry", "Frozen", "Drinks", "Other", "Extra"],
  staples: [],
  unitSystem: "metric",
  importSourceSystem: "us",
  staplesMode: "normal",
  normaliseUnitsOnImport: true,
  shoppingProvenance: true,
  timerSound: true,
};

/**
 * Text settings with a fixed set of answers. A text key that is not listed here is checked as a
 * folder path instead.
 */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  unitSystem: ["metric", "imperial"],
  importSourceSystem: ["us", "uk", "metric"],
  staplesMode: ["normal", "preChecked", "omit"],
};

const MOST_NAMES = 200;

/** Undefined for a key without a rule. */
export function normalizeMealPlanningSetting(key: string, value: unknown): unknown {
  // Undefined tells the caller to use its general rule, whereas null is a real result meaning
  // "none chosen".
  if (!hasOwn(MEAL_PLANNING_DEFAULTS, key)) return undefined;
  const fallback = MEAL_PLANNING_DEFAULTS[key as keyof MealPlanningSettings];
  const text = typeof value === "string" ? value.trim() : "";
  if (fallback === null) return text || null;
  if (Array.isArray(fallback)) {
    const names = Array.isArray(value) ? uniqueNames(value) : [];
    // An emptied list goes back to its defaults, except for staples, which may stay empty. The
    // defaults are copied so that the caller can't change them.
    return names.length > 0 || key === "staples" ? names : [...fallback];
  }
  if (typeof fallback === "boolean") return typeof value === "boolean" ? value : fallback;
  if (CHOICES[key]) return CHOICES[key].includes(text) ? text : fallback;
  return validateVaultRelativePath(text) ?? fallback;
}

function uniqueNames(values: readonly unknown[]): string[] {
  // Keyed by lower case, so the first spelling and its place win: ["Milk", " milk", "Eggs"] gives
  // ["Milk", "Eggs"]. The limit counts names after duplicates are gone.
  const names = new Map<string, string>();
  for (const value of values) {
    const name = typeof value === "string" ? value.trim() : "";
    if (name !== "" && !names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
  }
  return [...names.values()].slice(0, MOST_NAMES);
}
