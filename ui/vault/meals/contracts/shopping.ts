import type { STAPLES_MODES } from "../../../records/meals/planning-settings";
import type { DateRange, MealEntry } from "./meals";

export type StaplesMode = (typeof STAPLES_MODES)[number];

export interface ShoppingListEntry {
  readonly id: string;
  readonly title: string;
  readonly from: string | null;
  readonly to: string | null;
  readonly openCount: number | null;
  readonly updated: string | null;
}

/** One line of a shopping list, for all meals that need it. */
export interface ShoppingItem {
  /** The same however much of it is needed. */
  readonly key: string;
  readonly text: string;
  readonly aisle: string;
  readonly checked: boolean;
  readonly optional: boolean;
  /** The recipes and meals that need it. */
  readonly sources: readonly string[];
  /** The title of the recipe by which it is made. */
  readonly link: string | null;
}

export interface ShoppingSection {
  /** The aisle's name. */
  readonly heading: string;
  readonly items: readonly ShoppingItem[];
}

export interface ShoppingSummary {
  readonly meals: number;
  readonly recipes: number;
  readonly items: number;
  readonly aisles: number;
  /** Whether private recipes or meals need some of it. */
  readonly private: boolean;
  readonly warnings: readonly string[];
}

export interface ShoppingListContent {
  readonly sections: readonly ShoppingSection[];
  readonly summary: ShoppingSummary;
}

export interface ShoppingListInput extends DateRange {
  /** Only these meals of the range. */
  readonly mealIds?: readonly string[] | undefined;
  readonly staplesMode?: StaplesMode | undefined;
  readonly title?: string | undefined;
}

/** What is to be bought: for the meals of some days, for those of a list that is there, or for one recipe. */
export type ShoppingNeed = ShoppingListInput | { readonly listId: string } | { readonly recipeId: string };

export interface ShoppingListChanges {
  readonly added: number;
  /** Nothing is ever dropped, so 0. */
  readonly removed: number;
  /** What no meal needs any more, now under "Extra". */
  readonly moved: number;
}

export interface ShoppingOperations {
  /** The latest first. Answers from the index, at once. */
  listShoppingLists(): readonly ShoppingListEntry[];
  /** What a list of these meals would hold. Writes nothing. */
  buildShoppingList(
    meals: readonly MealEntry[],
    options?: { readonly staplesMode?: StaplesMode | undefined },
  ): Promise<ShoppingListContent>;
  /** Whether a list would tell what private recipes or meals need. It never tells what they are called. */
  tellsPrivateNeeds(need: ShoppingNeed): Promise<boolean>;
  /** Gives the id of the new list. */
  generateShoppingList(input: ShoppingListInput, origin?: string): Promise<string>;
  /** Makes a list again from its days. Ticks and whatever somebody wrote into it stay. */
  regenerateShoppingList(listId: string, origin?: string): Promise<ShoppingListChanges>;
  addRecipeToShoppingList(listId: string, recipeId: string, servings?: number | null, origin?: string): Promise<void>;
}
