/*
 * Shows a dialog for planning one meal as a recipe, as leftovers of an earlier meal or as a short
 * note. The controls of all three kinds are built once, and switching the kind only swaps which of
 * them are in the page. Picks in the two lists are stored as ids, and the lists are then drawn
 * again from those ids. Submitting reads the date, the slot and the fields of the shown kind, then
 * either closes with a result or shows what is missing and stays open.
 */
import type { DateInput } from "../../editor/properties/controls/date-input";
import { buildElement } from "../../kit/build-element";
import { mealSlotLabel } from "../../records/meals/slots";
import { isDateKey } from "../../records/routines/date-keys";
import type { MealEntry, MealKind } from "../../vault/meals/contracts/meals";
import { extrasField, extrasTextarea, readExtrasLines, segmentedButtons, servingsStepper } from "./meal-controls";
import {
  type MealDialogHandle,
  mealDate,
  mealField,
  mealInput,
  mealRow,
  mealSelect,
  onEnter,
  openMealDialog,
  type SaveMeal,
} from "./meal-dialog";
import { mealDayLabel, mealShortDate } from "./meal-labels";
import { PickList } from "./pick-list";
import { filterRecipes, moreRecipesHint, type RecipeChoice } from "./recipe-choices";

/** What is to be eaten, and when. */
export type PlanMealResult = { readonly date: string; readonly slot: string } & (
  | { readonly kind: "recipe"; readonly recipeId: string; readonly servings: number }
  | { readonly kind: "leftovers"; readonly leftoversOf: string; readonly extras?: readonly string[] }
  | { readonly kind: "note"; readonly text: string }
);

/** A meal whose leftovers may be eaten. */
export type RecentMeal = Pick<MealEntry, "id" | "title" | "date" | "slot">;

export interface PlanMealOptions {
  readonly date: string;
  readonly slot: string;
  readonly slots: readonly string[];
  /**
   * Chosen from the start if the listed recipes have it; otherwise the dialog opens with no recipe
   * chosen.
   */
  readonly recipeId?: string | undefined;
  /** What that recipe was scaled to before. Without it, the meal is as large as the recipe. */
  readonly servings?: number | null;
  /**
   * Left out, it counts as an empty list, and the leftovers area says that there are no meals.
   */
  readonly recentMeals?: readonly RecentMeal[];
  /** All recipes there are. */
  readonly listRecipes: () => readonly RecipeChoice[];
  readonly save?: SaveMeal<PlanMealResult>;
}

/**
 * Where the stepper starts, and where it stays until a recipe with servings is chosen or someone
 * changes it.
 */
const USUAL_SERVINGS = 4;

/** Asks what to eat. Null when the person changed their mind. */
export function showPlanMealDialog(options: PlanMealOptions): Promise<PlanMealResult | null> {
  return new PlanMealDialog(options).closed;
}

class PlanMealDialog {
  private readonly dialog: MealDialogHandle<PlanMealResult>;
  /**
   * Decides which fields are shown and also which of them are read on submit; what was entered
   * under the other kinds is ignored.
   */
  private kind: MealKind = "recipe";
  private readonly date: DateInput;
  private readonly slot: HTMLSelectElement;
  private readonly area = buildElement("div", { class: "mp-dialog-body" });

  private recipes: readonly RecipeChoice[] = [];
  /**
   * Empty while nothing went wrong. Once set, it takes the place of the other reasons for an empty
   * list.
   */
  private loadFailure = "";
  /**
   * May name a recipe that the search has since filtered out of the list, so `read` checks it
   * against the search once more.
   */
  private recipeId: string | null = null;
  private readonly search = mealInput({
    type: "search",
    placeholder: "Search recipes…",
    ariaLabel: "Search recipes",
  });
  private readonly recipeList = new PickList({ label: "Recipe", onPick: (id) => this.chooseRecipe(id) });
  private readonly servings = servingsStepper(USUAL_SERVINGS);
  private readonly servingsHint = buildElement("span", { class: "kit-field-hint", role: "status" });

  private sourceId: string | null = null;
  private readonly sourceList = new PickList({ label: "Leftovers of", onPick: (id) => this.chooseSource(id) });
  private readonly extras = extrasTextarea([]);

  private readonly note = mealInput({
    placeholder: "Eating out, takeaway, use up the fridge…",
    ariaLabel: "Meal note",
  });

  /**
   * Holds the same elements for as long as the dialog lives, so text and picks are still there
   * after going to another kind and back.
   */
  private readonly areas: Readonly<Record<MealKind, readonly HTMLElement[]>>;

  constructor(private readonly options: PlanMealOptions) {
    const { date, slot, slots } = options;
    this.dialog = openMealDialog({
      heading: "Plan a meal",
      subtitle: `${mealDayLabel(date)} · ${mealSlotLabel(slot)}`,
      width: "560px",
      save: options.save,
    });
    this.date = mealDate(date, "Date");
    // A meal may be in a slot that the settings no longer have.
    const offered = slots.includes(slot) || slot === "" ? slots : [...slots, slot];
    this.slot = mealSelect(
      offered.map((value) => ({ value, label: mealSlotLabel(value) })),
      slot,
      "Slot",
    );
    this.areas = {
      recipe: [
        mealField("Recipe", this.search),
        this.recipeList.element,
        mealField("Servings", buildElement("div", { class: "mp-servings-row" }, this.servings.el, this.servingsHint)),
      ],
      leftovers: [mealField("Leftovers of", this.sourceList.element), extrasField(this.extras)],
      note: [mealField("Note", this.note)],
    };
    this.search.addEventListener("input", () => this.drawRecipes());
    this.search.addEventListener("keydown", (event) => this.pressSearchKey(event));
    onEnter(this.note, () => this.submit());
    const kinds = segmentedButtons(
      [
        { value: "recipe", label: "Recipe" },
        { value: "leftovers", label: "Leftovers" },
        { value: "note", label: "Note" },
      ],
      this.kind,
      (kind) => this.showArea(kind),
    );
    this.dialog.body.append(
      mealRow(mealField("Date", this.date.element), mealField("Slot", this.slot)),
      kinds,
      this.area,
    );
    this.dialog.button("Cancel", () => this.dialog.close(null));
    this.dialog.button("Plan meal", () => this.submit(), { primary: true });
    this.sourceList.element.classList.add("mp-pick--short");
    this.drawSources();
    // The kind is "recipe" already, but this call is what puts its fields into the still empty
    // area and focuses the search.
    this.showArea("recipe");
    this.loadRecipes();
  }

  get closed(): Promise<PlanMealResult | null> {
    return this.dialog.closed;
  }

  private showArea(kind: MealKind): void {
    this.kind = kind;
    // A message about the kind just left would make no sense beside the new fields.
    this.dialog.setError("");
    this.area.replaceChildren(...this.areas[kind]);
    if (kind === "recipe") this.search.focus();
    if (kind === "note") this.note.focus();
  }

  private loadRecipes(): void {
    // If listing throws, the dialog stays usable: the recipe list says so, while leftovers and
    // notes can still be planned.
    try {
      this.recipes = this.options.listRecipes();
    } catch (error) {
      console.warn("[meals] the recipes could not be listed", error);
      this.loadFailure = "Recipes could not be loaded.";
    }
    const preset = this.recipes.find(({ id }) => id === this.options.recipeId);
    if (preset) this.chooseRecipe(preset.id);
    else this.drawRecipes();
    const { servings } = this.options;
    // Has to follow `chooseRecipe`, which sets the recipe's own servings. A recipe for 4 that was
    // planned for 6 goes to 4 first and then to 6; the other way round the 6 would be lost.
    if (preset && typeof servings === "number") this.servings.set(Math.round(servings));
  }

  private drawRecipes(): void {
    const { recipes } = this;
    const none = "No recipes yet. Create one from New → Recipe or clip one from the web.";
    // The order matters: a failed load also leaves no recipes, and must not be reported as a vault
    // without any.
    const empty = this.loadFailure || (recipes.length === 0 ? none : "No recipes match.");
    const shown = filterRecipes(recipes, this.search.value);
    this.recipeList.show(shown, this.recipeId, empty, moreRecipesHint(shown));
  }

  /**
   * Also used for the preset and for Enter in the search. A recipe without servings leaves the
   * stepper where it was, so after one for 6 it still says 6, and only the hint changes.
   */
  private chooseRecipe(id: string): void {
    const servings = this.recipes.find((recipe) => recipe.id === id)?.servings ?? null;
    this.recipeId = id;
    if (servings !== null) this.servings.set(Math.round(servings));
    this.servingsHint.textContent = servings === null ? "Recipe has no servings" : `Recipe makes ${servings}`;
    this.dialog.setError("");
    this.drawRecipes();
  }

  /** Enter takes the best match, and plans it the second time. */
  private pressSearchKey(event: KeyboardEvent): void {
    // While an input method is composing, Enter confirms the composed characters and must not
    // choose or plan anything.
    if (event.isComposing) return;
    if (event.key === "ArrowDown") this.recipeList.focus();
    else if (event.key === "Enter") {
      // Typing "sou" and pressing Enter chooses the first match. That match is now both shown and
      // chosen, so the next Enter submits. With no match at all it submits too, which brings up
      // the message to choose a recipe.
      const shown = filterRecipes(this.recipes, this.search.value);
      const isChosen = shown.some(({ id }) => id === this.recipeId);
      if (isChosen || !shown[0]) this.submit();
      else this.chooseRecipe(shown[0].id);
    } else return;
    // Reached only for the two keys handled above; the others return early and keep their usual
    // effect in the text field.
    event.preventDefault();
  }

  private drawSources(): void {
    const meals = (this.options.recentMeals ?? []).map(({ id, title, date, slot }) => ({
      id,
      title,
      meta: `${mealShortDate(date)} · ${mealSlotLabel(slot)}`,
    }));
    this.sourceList.show(meals, this.sourceId, "No recipe meals in the previous seven days.");
  }

  private chooseSource(id: string): void {
    this.sourceId = id;
    this.dialog.setError("");
    this.drawSources();
  }

  private submit(): void {
    // The browser's own check of the date field comes first and shows its own message, so nothing
    // is read from a field it rejects.
    if (!this.date.reportValidity()) return;
    const result = this.read();
    // A string is a message for the person and keeps the dialog open; an object is the finished
    // choice.
    if (typeof result === "string") this.dialog.setError(result);
    else this.dialog.close(result);
  }

  /** What was entered, or what is missing. */
  private read(): PlanMealResult | string {
    const { recipeId, sourceId } = this;
    const when = { date: this.date.value, slot: this.slot.value };
    if (!isDateKey(when.date)) return "Choose a date.";
    if (this.kind === "recipe") {
      // A chosen recipe counts only while the search still finds it: with Soup chosen and "pasta"
      // typed, planning Soup unseen would surprise, so the answer is "Choose a recipe." An empty
      // search skips the test, because the filtered list is cut at a maximum and a preset recipe
      // may stand beyond it.
      const found = this.search.value.trim() === "" ? null : filterRecipes(this.recipes, this.search.value);
      const isSeen = found === null || found.some(({ id }) => id === recipeId);
      return recipeId && isSeen
        ? { kind: "recipe", ...when, recipeId, servings: this.servings.value }
        : "Choose a recipe.";
    }
    if (this.kind === "leftovers") {
      const extras = readExtrasLines(this.extras);
      if (!sourceId) return "Choose the meal these are leftovers of.";
      // Without extras the key is left out altogether instead of holding an empty list.
      return { kind: "leftovers", ...when, leftoversOf: sourceId, ...(extras.length > 0 && { extras }) };
    }
    // Spaces alone count as nothing written.
    const text = this.note.value.trim();
    return text ? { kind: "note", ...when, text } : "Write a short note.";
  }
}
