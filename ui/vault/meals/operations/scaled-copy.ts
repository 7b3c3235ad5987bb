/*
 * Saves a scaled or converted recipe as a new note beside the old one. The factor, unit system and
 * servings come from the same view that is shown, and the body is then rewritten from the original
 * text, not from the view, first the ingredients and after them the method. The title and fields
 * are built next, and the new text is prepared by the port before the note is created. The result
 * tells whether an ingredient line was rewritten.
 */
import { formatIngredientLine } from "../../../records/meals/ingredient-line";
import { singularizeLastWord } from "../../../records/meals/ingredient-names";
import { scaleQuantity } from "../../../records/meals/quantities";
import { rewriteRecipeBody } from "../../../records/meals/recipe-body";
import { convertIngredientLine, convertMethodText } from "../../../records/meals/unit-conversion";
import type { MealPlanningPort } from "../../data-layer/operations/meals";
import type { RecipeView, RecipeViewOptions, ScaledRecipeCopy } from "../contracts/recipe-view";
import { readRecipe, recipeViewOf } from "./recipe-view";
import { mealPlanningSettings } from "./settings";

/** They tell of the recipe that was cooked, not of its copy. */
const NOT_COPIED: readonly string[] = ["id", "lastCooked", "timesCooked"];

/**
 * The origin is taken out of the options, so that only real view options reach recipeViewOf.
 */
export async function saveScaledRecipeCopy(
  port: MealPlanningPort,
  recipeId: string,
  { origin = "recipe-scaled-copy", ...options }: RecipeViewOptions & { readonly origin?: string } = {},
): Promise<ScaledRecipeCopy> {
  const note = await readRecipe(port, recipeId, "saveScaledRecipeCopy");
  const settings = mealPlanningSettings(port);
  const view = recipeViewOf(port, note, options);
  const { factor, unitSystem, targetServings } = view;

  let changed = false;
  let converted = false;
  // An ingredient gets null instead of new text when the conversion gave the same line back and
  // there is nothing to scale, either for want of a quantity or because the factor is 1. Such
  // lines don't count as changed.
  const withIngredients = rewriteRecipeBody(note.content, {
    ingredient(line) {
      const shown = convertIngredientLine(line, unitSystem, settings.importSourceSystem, factor);
      // Kept apart from changed, because plain scaling rewrites lines too but gives no reason to
      // convert the method.
      converted ||= shown !== line;
      if (shown === line && (!line.quantity || factor === 1)) return null;
      changed = true;
      return formatIngredientLine(shown, scaleQuantity(shown.quantity, factor), { links: true });
    },
  });
  const changesSystem = unitSystem !== settings.unitSystem;
  // The second pass works on the result of the first, so both changes end up in the body. The
  // method is also converted in the usual unit system when an ingredient had to be, so that the
  // two agree.
  const body =
    changesSystem || converted
      ? rewriteRecipeBody(withIngredients, { method: (line) => convertMethodText(line, unitSystem) })
      : withIngredients;

  // A conversion into the usual system is named only when nothing else sets the copy apart, which
  // is when the factor is 1.
  const title = scaledRecipeCopyTitle(view.title, view, changesSystem || (converted && factor === 1));
  const kept = Object.entries(note.customProperties).filter(([key]) => !NOT_COPIED.includes(key));
  // Later entries win: the new title and servings replace the copied ones. With no target the
  // recipe's own servings value stays as it was written.
  const fields = {
    ...Object.fromEntries(kept),
    title,
    ...(targetServings !== null && { servings: targetServings }),
    scaledFrom: note.id,
    ...(note.tags.length > 0 && { tags: [...note.tags] }),
  };
  const folder = note.subdir.trim() === "" ? settings.recipeFolder : note.subdir;
  // Must come before create, which needs the text and fields it returns. Those fields win over the
  // ones gathered above.
  const copy = await port.textForNew(body, { from: note.id, folder, agreed: null });
  const id = await port.create("recipe", { ...fields, ...copy.fields }, copy.text, folder, origin);
  return { id, title, changed };
}

/** "Pancakes (8 servings)", "Pancakes (×1.5, metric)". */
export function scaledRecipeCopyTitle(
  title: string,
  view: Pick<RecipeView, "factor" | "targetServings" | "yieldUnit" | "unitSystem">,
  changesSystem: boolean,
): string {
  // Twice 4 servings in another system gives "(8 servings, metric)". With neither part the title
  // ends in "(copy)".
  const parts = [...(view.factor === 1 ? [] : [amountText(view)]), ...(changesSystem ? [view.unitSystem] : [])];
  return `${title} (${parts.length === 0 ? "copy" : parts.join(", ")})`;
}

function amountText({
  factor,
  targetServings,
  yieldUnit,
}: Pick<RecipeView, "factor" | "targetServings" | "yieldUnit">) {
  // Without servings the factor itself is shown, with two decimals at most: 1.333 becomes "×1.33".
  if (targetServings === null) return `×${Math.round(factor * 100) / 100}`;
  const unit = yieldUnit ?? "servings";
  return `${targetServings} ${targetServings === 1 ? singularizeLastWord(unit) : unit}`;
}
