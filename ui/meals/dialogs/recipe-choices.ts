import { compareNames } from "../../../shared/name-order";
import { filterAutocompleteItems } from "../../kit/autocomplete-utils";
import { foldText } from "../../search/fold-text";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isTemplate } from "../../vault/index/templates";
import { mealMinutesLabel, mealShortDate } from "./meal-labels";
import type { PickRow } from "./pick-list";

/** A recipe to choose, with what helps to choose it. */
export interface RecipeChoice extends PickRow {
  readonly meta: string;
  readonly servings: number | null;
  /** The title as searches compare it. */
  readonly folded: string;
}

const MOST_SHOWN = 30;

/** All recipes by title. */
export function listRecipes(data: Pick<VaultDataLayer, "listFilesOfType">): readonly RecipeChoice[] {
  const recipes = data.listFilesOfType("recipe").filter((recipe) => !isTemplate(recipe));
  const names = new Set<string>();
  const shared = new Set(recipes.flatMap(({ title }) => (names.size === names.add(title).size ? [title] : [])));
  return recipes
    .map(({ id, title, subdir, mealPlanning }): RecipeChoice => {
      const { totalMinutes, lastCooked, servings } = mealPlanning ?? {};
      const cooked = lastCooked ? `last cooked ${mealShortDate(lastCooked)}` : "never cooked";
      // Of two with one name, the folder tells which is which.
      const folder = shared.has(title) && subdir;
      const meta = [folder, mealMinutesLabel(totalMinutes), cooked].filter(Boolean).join(" · ");
      return { id, title: title || "Untitled", meta, servings: servings ?? null, folded: foldText(title) };
    })
    .sort((a, b) => compareNames(a.title, b.title));
}

/** Below a list that ends before the recipes do. */
export function moreRecipesHint(shown: readonly RecipeChoice[]): string {
  return shown.length === MOST_SHOWN ? "Type a part of the name to find more." : "";
}

/** Those whose title has the typed words, the best first, and no more than one wants to look through. */
export function filterRecipes(recipes: readonly RecipeChoice[], text: string): readonly RecipeChoice[] {
  return filterAutocompleteItems(recipes, foldText(text.trim()), {
    labelFn: ({ folded }) => folded,
    limit: MOST_SHOWN,
    matchAllTerms: true,
  });
}
