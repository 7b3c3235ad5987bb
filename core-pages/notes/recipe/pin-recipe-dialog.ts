/*
 * Lets a person choose one more recipe to pin, either from today's plan or from a searchable list.
 * Both lists and the Enter key end in the same pick, which closes the dialog with the recipe's id;
 * the promise of the dialog carries it to the caller. The rows for today are collected beforehand
 * by a separate function and passed in as an option.
 */
import { mealField, mealInput, openMealDialog } from "../../../ui/meals/dialogs/meal-dialog";
import { PickList, type PickRow } from "../../../ui/meals/dialogs/pick-list";
import { filterRecipes, moreRecipesHint, type RecipeChoice } from "../../../ui/meals/dialogs/recipe-choices";
import { mealSlotLabel } from "../../../ui/records/meals/slots";
import { localDateKey } from "../../../ui/records/routines/completion-inputs";
import type { MealOperations } from "../../../ui/vault/meals/contracts/meals";

export interface PinRecipeOptions {
  /** Recipes that are pinned already. */
  readonly exclude: readonly string[];
  readonly plannedToday: readonly PickRow[];
  readonly recipes: readonly RecipeChoice[];
}

/** Asks for another recipe to have at hand. Null when cancelled. */
export function showPinRecipeDialog(options: PinRecipeOptions): Promise<string | null> {
  const dialog = openMealDialog<string>({
    heading: "Pin a recipe",
    subtitle: "Switch between pinned recipes while you cook.",
    width: "520px",
  });
  const isFree = ({ id }: PickRow) => !options.exclude.includes(id);
  const pick = (id: string) => dialog.close(id);
  const today = new PickList({ label: "Planned today", onPick: pick });
  const all = new PickList({ label: "All recipes", onPick: pick });
  const search = mealInput({ type: "search", placeholder: "Search recipes…", ariaLabel: "Search recipes" });
  // Filtered once, before the search: the pins can't change through this dialog while it is open.
  // An empty result here means there is nothing to offer, which draw tells apart from a search
  // without matches.
  const recipes = options.recipes.filter(isFree);
  const draw = () => {
    const empty = recipes.length === 0 ? "No recipes yet." : "No recipes match.";
    const shown = filterRecipes(recipes, search.value);
    all.show(shown, null, empty, moreRecipesHint(shown));
  };

  today.element.classList.add("mp-pick--short");
  today.show(options.plannedToday.filter(isFree), null, "Nothing else planned for today.");
  search.addEventListener("input", draw);
  search.addEventListener("keydown", (event) => {
    // Filters again with the current text, so Enter takes the recipe that stands first for what is
    // typed now.
    const [first] = filterRecipes(recipes, search.value);
    // While an input method is composing, Enter confirms the characters and mustn't pick a recipe.
    if (event.isComposing) return;
    if (event.key === "ArrowDown") all.focus();
    else if (event.key === "Enter" && first) pick(first.id);
    else return;
    // Reached just for a key that was used. Other keys, and Enter without a match, keep their
    // normal effect in the field.
    event.preventDefault();
  });
  dialog.body.append(mealField("Planned today", today.element), mealField("All recipes", search), all.element);
  dialog.button("Cancel", () => dialog.close(null));
  draw();
  search.focus();
  return dialog.closed;
}

/** Each recipe once, with the slot for which it is planned. */
export function listRecipesPlannedToday({ listMeals }: Pick<MealOperations, "listMeals">): readonly PickRow[] {
  const today = localDateKey(Date.now());
  const planned = new Map<string, PickRow>();
  // A failure costs only the rows for today: the caller gets those collected so far, and the
  // dialog can still offer the full list.
  try {
    for (const { recipeId, recipeTitle, title, slot } of listMeals({ from: today, to: today })) {
      // Meals without a recipe can't be pinned. Of a recipe planned for both lunch and dinner, the
      // meal that is listed first gives the slot.
      if (!recipeId || planned.has(recipeId)) continue;
      planned.set(recipeId, { id: recipeId, title: recipeTitle ?? title, meta: mealSlotLabel(slot) });
    }
  } catch (error) {
    console.warn("[cook-mode] today's meals could not be listed", error);
  }
  return [...planned.values()];
}
