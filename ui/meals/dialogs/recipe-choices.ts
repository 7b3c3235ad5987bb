import { searchVault } from "../../search/engine/search-vault";
import { foldText } from "../../search/fold-text";
import { filterAutocompleteItems } from "../../shell/kit/autocomplete-utils";
import { mealMinutesLabel, mealShortDate } from "./meal-labels";
import type { PickRow } from "./pick-list";

/** A recipe to choose, with what helps to choose it. */
export interface RecipeChoice extends PickRow {
  readonly meta: string;
  readonly servings: number | null;
}

const MOST_SHOWN = 30;
const ALL = 2_147_483_647;

/** All recipes of the open vault by title, also those in files of other programs. Fails when they can't be searched. */
export async function findRecipes(): Promise<readonly RecipeChoice[]> {
  const { results, error } = await searchVault("type:recipe", {
    limit: ALL,
    includePrivate: true,
    includeAssets: false,
    matchLines: false,
  });
  if (error) throw new Error("The search for recipes failed.");
  return results
    .map(({ id, title, mealPlanning }): RecipeChoice => {
      const { totalMinutes, lastCooked, servings } = mealPlanning ?? {};
      const cooked = lastCooked ? `last cooked ${mealShortDate(lastCooked)}` : "never cooked";
      const meta = [mealMinutesLabel(totalMinutes), cooked].filter(Boolean).join(" · ");
      return { id, title: title || "Untitled", meta, servings: servings ?? null };
    })
    .sort((a, b) => a.title.localeCompare(b.title));
}

/** Those whose title has the typed words, the best first, and no more than one wants to look through. */
export function filterRecipes<T extends PickRow>(recipes: readonly T[], text: string): readonly T[] {
  return filterAutocompleteItems(recipes, foldText(text.trim()), {
    labelFn: ({ title }) => foldText(title),
    limit: MOST_SHOWN,
    matchAllTerms: true,
  });
}
