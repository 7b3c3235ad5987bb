import type { IngredientLine } from "../../../records/meals/ingredient-line";
import type { IngredientQuantity } from "../../../records/meals/quantities";
import type { ParsedRecipe, RecipeStep } from "../../../records/meals/recipe-body";
import type { UnitSystem } from "../../../records/meals/unit-conversion";

/** Makes as much of a recipe as one of its ingredients allows. */
export interface IngredientScale {
  /** Counted over all ingredients of the recipe, from 0. */
  readonly line: number;
  readonly quantity: number;
  /** The ingredient's own unit when absent. */
  readonly unit?: string | null | undefined;
}

export interface RecipeViewOptions {
  /** The one of the settings unless given. */
  readonly unitSystem?: UnitSystem | undefined;
  /** Wins over `servings`. */
  readonly scaleBy?: IngredientScale | undefined;
  readonly servings?: number | undefined;
}

export interface RecipeViewLine {
  /** In the view's units, not yet scaled. */
  readonly line: IngredientLine;
  /** Scaled; null for a text without an amount. */
  readonly quantity: IngredientQuantity | null;
  /** As people read it, with the scaled amount. */
  readonly text: string;
  readonly scaled: boolean;
}

export interface RecipeViewComponent {
  readonly heading: string | null;
  readonly lines: readonly RecipeViewLine[];
}

/** A recipe for so many servings and in the units of one system. The recipe's own text stays as it is. */
export interface RecipeView {
  readonly id: string;
  readonly title: string;
  readonly servings: number | null;
  /** What the servings are, such as "muffins"; null for servings. */
  readonly yieldUnit: string | null;
  /** What the shown amounts serve; null when the recipe doesn't say. */
  readonly targetServings: number | null;
  /** 1 when nothing is scaled. */
  readonly factor: number;
  readonly scaleBy: { readonly line: number; readonly quantity: number; readonly unit: string | null } | null;
  readonly unitSystem: UnitSystem;
  /** Whether an ingredient has another unit than in the recipe's own text. */
  readonly isConverted: boolean;
  /** Times in whole minutes. */
  readonly prepTime: number | null;
  readonly cookTime: number | null;
  readonly totalTime: number | null;
  /** "1 h 30 min"; empty without a time. */
  readonly totalTimeLabel: string;
  readonly description: string;
  readonly steps: readonly RecipeStep[];
  readonly notes: string;
  readonly components: readonly RecipeViewComponent[];
  /** Sentences that tell which wish could not be met. */
  readonly warnings: readonly string[];
  /** The recipe as written. */
  readonly parsed: ParsedRecipe;
}

export interface ScaledRecipeCopy {
  readonly id: string;
  readonly title: string;
  /** Whether an ingredient was scaled or converted. */
  readonly changed: boolean;
}

export interface RecipeViewOperations {
  /** Fails for a note that is missing or no recipe. */
  getRecipeView(recipeId: string, options?: RecipeViewOptions): Promise<RecipeView>;
  /** Writes a new recipe with the amounts that the view shows. */
  saveScaledRecipeCopy(
    recipeId: string,
    options?: RecipeViewOptions & { readonly origin?: string },
  ): Promise<ScaledRecipeCopy>;
}
