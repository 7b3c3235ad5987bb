import type { IngredientLine } from "../../../records/meals/ingredient-line";
import type { UnitSystem } from "../../../records/meals/unit-conversion";
import type { SourceSystem } from "../../../records/meals/units";

export interface RecipeDraftLine {
  /** What is shown and written. */
  readonly text: string;
  readonly parsed: IngredientLine;
  /** The text as it came, when `text` is in other units; else null. */
  readonly original: string | null;
}

export interface RecipeDraftStep {
  readonly text: string;
  readonly group: string | null;
}

/** A recipe on its way into the vault. */
export interface RecipeDraft {
  readonly title: string;
  readonly description: string;
  readonly servings: number | null;
  readonly yieldUnit: string | null;
  /** Times in whole minutes. */
  readonly prepTime: number | null;
  readonly cookTime: number | null;
  readonly totalTime: number | null;
  readonly course: readonly string[];
  readonly cuisine: string | null;
  readonly tags: readonly string[];
  /** An address, or a picture of the vault. */
  readonly image: string | null;
  readonly author: string | null;
  readonly components: readonly { readonly heading: string | null; readonly lines: readonly RecipeDraftLine[] }[];
  readonly steps: readonly RecipeDraftStep[];
  /** Whether the steps are in other units than they came in. */
  readonly methodNormalised: boolean;
  readonly originalSteps: readonly RecipeDraftStep[];
  readonly warnings: readonly string[];
}

/** Where a recipe comes from. */
export interface RecipeSource {
  readonly url?: string | undefined;
  /** The site's name, or a label such as "Photo". */
  readonly site?: string | undefined;
  readonly author?: string | undefined;
}

export type RecipeImportPayload =
  | {
      readonly kind: "schema-org";
      /** Structured data, among which a Recipe is looked for. */
      readonly objects: readonly unknown[];
      readonly source?: RecipeSource | undefined;
    }
  | { readonly kind: "draft"; readonly draft: RecipeDraft; readonly source?: RecipeSource | undefined };

/** What isn't given is taken from the settings. */
export interface RecipeImportOptions {
  readonly normaliseUnits?: boolean | undefined;
  readonly unitSystem?: UnitSystem | undefined;
  readonly sourceSystem?: SourceSystem | undefined;
}

export interface RecipeImportOperations {
  /** The recipe as it would be created. Previewing a draft with other options starts from its original wording. */
  previewRecipeImport(payload: RecipeImportPayload, options?: RecipeImportOptions): RecipeDraft;
  /** Creates the recipe and gives its id. */
  importRecipe(
    payload: RecipeImportPayload,
    options?: RecipeImportOptions & { readonly origin?: string },
  ): Promise<string>;
}
