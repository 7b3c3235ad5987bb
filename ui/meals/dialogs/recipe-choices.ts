import { joinPath } from "../../../shared/fs/paths";
import { foldText } from "../../search/fold-text";
import { filterAutocompleteItems } from "../../shell/kit/autocomplete-utils";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { bareFileId } from "../../vault/index/path-rules";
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
const byTitle = new Intl.Collator();

/** All recipes by title, also those in files of other programs. */
export function listRecipes(data: Pick<VaultDataLayer, "listAllMeta" | "listBare">): readonly RecipeChoice[] {
  const isRecipe = ({ type }: { readonly type?: string }) => type === "recipe";
  const files = data.listBare().filter(isRecipe);
  return [
    ...data.listAllMeta().filter(isRecipe),
    ...files.map((file) => ({ ...file, id: bareFileId(joinPath(file.subdir, file.filename)) })),
  ]
    .map(({ id, title, mealPlanning }): RecipeChoice => {
      const { totalMinutes, lastCooked, servings } = mealPlanning ?? {};
      const cooked = lastCooked ? `last cooked ${mealShortDate(lastCooked)}` : "never cooked";
      const meta = [mealMinutesLabel(totalMinutes), cooked].filter(Boolean).join(" · ");
      return { id, title: title || "Untitled", meta, servings: servings ?? null, folded: foldText(title) };
    })
    .sort((a, b) => byTitle.compare(a.title, b.title));
}

/** Those whose title has the typed words, the best first, and no more than one wants to look through. */
export function filterRecipes(recipes: readonly RecipeChoice[], text: string): readonly RecipeChoice[] {
  return filterAutocompleteItems(recipes, foldText(text.trim()), {
    labelFn: ({ folded }) => folded,
    limit: MOST_SHOWN,
    matchAllTerms: true,
  });
}
