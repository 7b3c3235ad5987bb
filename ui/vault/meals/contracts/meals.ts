import type { MealStatus } from "../../../records/meals/meal-summary";

/** Days as "YYYY-MM-DD", both included. */
export interface DateRange {
  readonly from: string;
  readonly to: string;
}

export type MealKind = "recipe" | "leftovers" | "note";

/** One planned meal. */
export interface MealEntry {
  readonly id: string;
  /** The note's title, which also holds the day and the slot. */
  readonly title: string;
  readonly date: string;
  /** Empty when the meal has none. */
  readonly slot: string;
  readonly kind: MealKind;
  readonly recipeId: string | null;
  /** Null when the recipe is gone. */
  readonly recipeTitle: string | null;
  readonly recipeTotalMinutes: number | null;
  /** The meal that is eaten again. */
  readonly leftoversOf: string | null;
  readonly leftoversTitle: string | null;
  readonly servings: number | null;
  readonly status: MealStatus;
  /** 1 to 5. */
  readonly rating: number | null;
  /** How many things are to be bought besides the recipe. */
  readonly extrasCount: number;
  /** The short name: the recipe's title, "Leftovers · …" or what was typed. */
  readonly label: string;
}

/** Of several, `recipeId` wins over `leftoversOf`, and that over `text`. */
export interface MealInput {
  readonly date: string;
  readonly slot?: string | undefined;
  readonly recipeId?: string | null | undefined;
  /** The recipe's own unless given. */
  readonly servings?: number | null | undefined;
  readonly leftoversOf?: string | null | undefined;
  readonly text?: string | null | undefined;
  /** What to buy besides the recipe. */
  readonly extras?: readonly string[] | undefined;
  /** Whether only the owner may know of it. Meals of private recipes and their leftovers are private anyway. */
  readonly private?: boolean | undefined;
}

export interface MealChanges {
  readonly date?: string | undefined;
  readonly slot?: string | undefined;
  /** Null removes them. */
  readonly servings?: number | null | undefined;
  /** Only a note meal takes it. */
  readonly text?: string | undefined;
}

export interface MealRating {
  /** 1 to 5; null clears it. */
  readonly rating: number | null;
  /** Added to the meal's text. */
  readonly note?: string | undefined;
}

/** What fails does so with a sentence for people and before anything is written. */
export interface MealOperations {
  /** By day, slot and title. Answers from the index, at once. */
  listMeals(range: DateRange): readonly MealEntry[];
  /** When a recipe was cooked or is planned: cooked meals first, then the latest. */
  listRecipeMeals(recipeId: string, options?: { readonly limit?: number }): readonly MealEntry[];
  /** Gives the id of the new meal. */
  planMeal(input: MealInput, origin?: string): Promise<string>;
  /** The title and the file's name follow. */
  updateMeal(mealId: string, changes: MealChanges, origin?: string): Promise<void>;
  rateMeal(mealId: string, rating: MealRating, origin?: string): Promise<void>;
  /** Keeps the recipe's `timesCooked` and `lastCooked` in step, and tells whether they changed. */
  setMealStatus(mealId: string, status: MealStatus, origin?: string): Promise<{ readonly recipeUpdated: boolean }>;
  readMealExtras(mealId: string): Promise<readonly string[]>;
  /** `edited` is the list that the new one was made of: what another device has added to it since stays. */
  updateMealExtras(
    mealId: string,
    extras: readonly string[],
    origin?: string,
    edited?: readonly string[],
  ): Promise<void>;
}
