import { folderInVault } from "../../../shared/fs/paths";
import { hasOwn } from "../../../shared/json/values";
import { normalizeMealSlot } from "./slots";

export const UNIT_SYSTEMS = ["metric", "imperial"] as const;
export const SOURCE_SYSTEMS = ["us", "uk", "metric"] as const;
export const STAPLES_MODES = ["normal", "preChecked", "omit"] as const;
/** How people choose among them. */
export const STAPLES_MODE_OPTIONS = [
  { value: "normal", label: "Listed like all others" },
  { value: "preChecked", label: "Listed, already ticked" },
  { value: "omit", label: "Left out" },
] as const satisfies readonly { readonly value: (typeof STAPLES_MODES)[number]; readonly label: string }[];

/** How meals, recipes and shopping lists are planned. */
export interface MealPlanningSettings {
  readonly recipeFolder: string;
  readonly mealFolder: string;
  readonly shoppingFolder: string;
  readonly ingredientFolder: string;
  readonly menuFolder: string;
  /** The id of the template of new recipes. */
  readonly recipeTemplate: string | null;
  /** The id of the note that takes what is to be bought. */
  readonly defaultShoppingList: string | null;
  /** The rows of the planner. */
  readonly slots: readonly string[];
  /** The order of a shopping list. */
  readonly aisles: readonly string[];
  /** What is always at home. */
  readonly staples: readonly string[];
  readonly unitSystem: (typeof UNIT_SYSTEMS)[number];
  /** How amounts of a recipe are read that doesn't say where it is from. */
  readonly importSourceSystem: (typeof SOURCE_SYSTEMS)[number];
  readonly staplesMode: (typeof STAPLES_MODES)[number];
  readonly normaliseUnitsOnImport: boolean;
  readonly shoppingProvenance: boolean;
  readonly timerSound: boolean;
}

/** They always stand last: what fits nowhere, and what was added by hand. */
export const FIXED_AISLES: readonly string[] = ["Other", "Extra"];

export const MAX_MEAL_SLOTS = 12;
export const MAX_AISLES = 60;
export const MAX_STAPLES = 500;

export const MEAL_PLANNING_DEFAULTS: MealPlanningSettings = {
  recipeFolder: "recipes",
  mealFolder: "meals",
  shoppingFolder: "shopping",
  ingredientFolder: "ingredients",
  menuFolder: "menus",
  recipeTemplate: null,
  defaultShoppingList: null,
  slots: ["breakfast", "lunch", "dinner", "snack"],
  aisles: ["Produce", "Bakery", "Dairy", "Meat and fish", "Pantry", "Frozen", "Drinks", "Household", ...FIXED_AISLES],
  staples: [],
  unitSystem: "metric",
  importSourceSystem: "us",
  staplesMode: "normal",
  normaliseUnitsOnImport: true,
  shoppingProvenance: true,
  timerSound: true,
};

/** A value of the meal-planning settings as readers count on it; undefined for a key without a rule. */
export function normalizeMealPlanningSetting(key: string, value: unknown): unknown {
  if (!hasOwn(MEAL_PLANNING_DEFAULTS, key)) return undefined;
  const fallback = MEAL_PLANNING_DEFAULTS[key as keyof MealPlanningSettings];
  const text = typeof value === "string" ? value.trim() : "";
  switch (key as keyof MealPlanningSettings) {
    case "recipeTemplate":
    case "defaultShoppingList":
      return text || null;
    case "slots":
      return namesOr(fallback, uniqueNames(value, MAX_MEAL_SLOTS, normalizeMealSlot));
    case "aisles":
      return namesOr(fallback, aislesOf(value));
    case "staples":
      return uniqueNames(value, MAX_STAPLES);
    case "unitSystem":
      return choiceOr(fallback, UNIT_SYSTEMS, value);
    case "importSourceSystem":
      return choiceOr(fallback, SOURCE_SYSTEMS, value);
    case "staplesMode":
      return choiceOr(fallback, STAPLES_MODES, value);
    case "normaliseUnitsOnImport":
    case "shoppingProvenance":
    case "timerSound":
      return typeof value === "boolean" ? value : fallback;
    default:
      return folderInVault(text) ?? fallback;
  }
}

/** The rows of the planner, and what a meal can be. */
export function mealPlanningSlots(settings: { readonly slots?: unknown } | null | undefined): readonly string[] {
  return normalizeMealPlanningSetting("slots", settings?.slots) as readonly string[];
}

function aislesOf(value: unknown): string[] {
  const isFixed = (name: string) => FIXED_AISLES.some((fixed) => fixed.toLowerCase() === name.toLowerCase());
  const own = uniqueNames(value, MAX_AISLES).filter((name) => !isFixed(name));
  return own.length > 0 ? [...own.slice(0, MAX_AISLES - FIXED_AISLES.length), ...FIXED_AISLES] : [];
}

/** Without names nothing could be planned. */
function namesOr(fallback: unknown, names: string[]): unknown {
  return names.length > 0 ? names : [...(fallback as readonly string[])];
}

function choiceOr(fallback: unknown, choices: readonly unknown[], value: unknown): unknown {
  return choices.includes(value) ? value : fallback;
}

/** Trimmed, each once whatever its case. */
function uniqueNames(value: unknown, most: number, nameOf = (text: string) => text.trim()): string[] {
  const names = new Map<string, string>();
  for (const item of Array.isArray(value) ? value : []) {
    const name = typeof item === "string" ? nameOf(item) : "";
    if (name !== "" && !names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
  }
  return [...names.values()].slice(0, most);
}
