import type { IngredientLine } from "../../../../records/meals/ingredient-line";
import { readServings } from "../../../../records/meals/meal-summary";
import { type IngredientQuantity, scaleQuantity } from "../../../../records/meals/quantities";
import { isIngredientsLabel, parseRecipeBody } from "../../../../records/meals/recipe-body";
import type { MealPlanningPort } from "../../../data-layer/operations/meals";

/** A sub-recipe of a sub-recipe of a sub-recipe is bought ready-made. */
const MAX_DEPTH = 4;

/** One ingredient of one recipe or meal. */
export interface NeededIngredient {
  readonly line: IngredientLine;
  readonly quantity: IngredientQuantity | null;
  /** What it is needed for; null when nobody says. */
  readonly source: string | null;
}

export interface RecipeLines {
  readonly title: string;
  readonly servings: number | null;
  readonly lines: readonly IngredientLine[];
}

/** Reads each recipe once. */
export interface RecipeLineCache {
  /** Null for a recipe that is gone or locked, and for a note that is none. */
  get(recipeId: string): Promise<RecipeLines | null>;
}

export function createRecipeLineCache(port: MealPlanningPort): RecipeLineCache {
  const recipes = new Map<string, Promise<RecipeLines | null>>();
  const read = async (recipeId: string): Promise<RecipeLines | null> => {
    if (port.getMeta(recipeId)?.locked) return null;
    const note = await port.get(recipeId);
    if (note?.type !== "recipe") return null;
    return {
      title: note.title ?? "",
      servings: readServings(note.customProperties["servings"]) ?? null,
      lines: parseRecipeBody(note.content).components.flatMap(({ lines }) => lines),
    };
  };
  return {
    get(recipeId) {
      const recipe = recipes.get(recipeId) ?? read(recipeId);
      recipes.set(recipeId, recipe);
      return recipe;
    },
  };
}

/** Collects what recipes need, with the recipes that they are made of. */
export class RecipeExpansion {
  readonly items: NeededIngredient[] = [];
  readonly warnings: string[] = [];
  /** Whether some of them are of a private recipe. */
  isPrivate = false;
  /** The recipes on the way to the current one. */
  private readonly open = new Set<string>();

  constructor(
    private readonly port: Pick<MealPlanningPort, "findRecipe" | "isSecret">,
    private readonly recipes: RecipeLineCache,
  ) {}

  /** False when the recipe is made of itself: then nothing is added, and its line stays one. */
  async add(recipeId: string, factor: number): Promise<boolean> {
    const recipe = await this.recipes.get(recipeId);
    if (this.open.has(recipeId)) {
      this.warnings.push(`Sub-recipe cycle detected at "${recipe?.title ?? ""}"; the link was kept as text.`);
      return false;
    }
    if (!recipe) return true;
    this.open.add(recipeId);
    // Others may do the shopping.
    const isPrivate = this.port.isSecret(recipeId);
    const source = isPrivate ? null : recipe.title;
    this.isPrivate ||= isPrivate;
    for (const line of recipe.lines) {
      if (isIngredientsLabel(line)) continue;
      const quantity = scaleQuantity(line.quantity, factor);
      if (!(await this.addSubRecipe(recipeId, line, quantity))) this.items.push({ line, quantity, source });
    }
    this.open.delete(recipeId);
    return true;
  }

  private async addSubRecipe(
    recipeId: string,
    { link, unit }: IngredientLine,
    quantity: IngredientQuantity | null,
  ): Promise<boolean> {
    if (!link || !quantity || this.open.size >= MAX_DEPTH) return false;
    const subRecipeId = this.port.findRecipe(link.target, recipeId);
    const subRecipe = subRecipeId === null ? null : await this.recipes.get(subRecipeId);
    if (subRecipeId === null || !subRecipe) return false;
    // "200 g of pesto" says nothing of how much the recipe makes.
    const batches = unit === null || unit === "batch" ? (quantity.max ?? quantity.value) : 1;
    return this.add(subRecipeId, batches);
  }
}
