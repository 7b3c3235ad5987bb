/*
 * Asks for a date range, the recipe meals in it, a staples mode and a title, and resolves to that
 * choice or to null. A change of either date loads the meals anew and resets the ticks. The ticked
 * ids are the shared state: the counts, the status line and the final choice are all computed from
 * them and the loaded meals. Submitting closes the dialog with a value only after the dates, their
 * order and the number of ticked meals have passed.
 */
import { countOf } from "../../shared/count-of";
import { failureMessage } from "../../shared/error-message";
import type { DateInput } from "../../ui/editor/properties/controls/date-input";
import { buildElement } from "../../ui/kit/build-element";
import { SECOND_PRESS } from "../../ui/kit/second-press";
import {
  type MealDialogHandle,
  mealDate,
  mealField,
  mealInput,
  mealRow,
  mealSelect,
  openMealDialog,
  type SaveMeal,
} from "../../ui/meals/dialogs/meal-dialog";
import { mealWeekdayDate } from "../../ui/meals/dialogs/meal-labels";
import { STAPLES_MODE_OPTIONS } from "../../ui/records/meals/planning-settings";
import { mealSlotLabel } from "../../ui/records/meals/slots";
import { isDateKey } from "../../ui/records/routines/date-keys";
import type { DateRange, MealEntry, MealOperations } from "../../ui/vault/meals/contracts/meals";
import type { ShoppingListInput, StaplesMode } from "../../ui/vault/meals/contracts/shopping";

/**
 * The inherited from and to only fill the date fields at the start; the person can change both.
 */
export interface ShoppingListDialogOptions extends DateRange {
  /** The one of the settings. */
  readonly staplesMode: StaplesMode;
  /**
   * Called anew for each valid range. The rows keep the order of its answer, and an error it
   * throws is shown in the dialog.
   */
  readonly listMeals: MealOperations["listMeals"];
  /** False for a recipe in which no ingredients can be found. */
  readonly hasIngredients: (recipeId: string) => boolean;
  readonly save?: SaveMeal<ShoppingListChoice>;
}

/**
 * Required, since submit fills in every field; a title left blank is an empty string rather than
 * missing.
 */
export type ShoppingListChoice = Required<ShoppingListInput>;

/** Asks which planned meals to shop for. Null when cancelled. */
export function showShoppingListDialog(options: ShoppingListDialogOptions): Promise<ShoppingListChoice | null> {
  return new ShoppingListDialog(options).closed;
}

/**
 * Both sentences serve twice: in the status line while the state lasts, and as the error when
 * somebody submits anyway.
 */
const NO_RANGE = "Choose a valid date range.";
const NO_MEAL = "Choose at least one recipe meal.";

class ShoppingListDialog {
  private readonly dialog: MealDialogHandle<ShoppingListChoice>;
  private readonly from: DateInput;
  private readonly to: DateInput;
  private readonly staples: HTMLSelectElement;
  private readonly title = mealInput({ placeholder: "Shopping 14–20 Sep", ariaLabel: "List title" });
  private readonly label = buildElement("div", { class: "kit-field-label mp-field-label" });
  private readonly list = buildElement("div", { class: "mp-pick mp-pick--short", role: "group" });
  private readonly status = buildElement("p", { class: "mp-status", role: "status" });
  private meals: readonly MealEntry[] = [];
  /**
   * Ids of recipe meals only: load adds no others, and the boxes of the other kinds are disabled.
   */
  private readonly ticked = new Set<string>();

  constructor(private readonly options: ShoppingListDialogOptions) {
    this.dialog = openMealDialog({
      heading: "Shopping list",
      subtitle: "Merges ingredients from the planned meals in this range and groups them by aisle.",
      width: "560px",
      save: options.save,
    });
    const { body } = this.dialog;
    this.from = mealDate(options.from, "From", () => this.load());
    this.to = mealDate(options.to, "To", () => this.load());
    this.staples = mealSelect(STAPLES_MODE_OPTIONS, options.staplesMode, "Staples");
    this.list.setAttribute("aria-label", "Meals included");
    body.append(
      mealRow(mealField("From", this.from.element), mealField("To", this.to.element)),
      buildElement("div", { class: "kit-field mp-field" }, this.label, this.list),
      mealRow(
        mealField("Staples", this.staples),
        mealField("Title", this.title, { hint: "Leave blank for the date range." }),
      ),
      this.status,
    );
    this.dialog.button("Cancel", () => this.dialog.close(null));
    const create = this.dialog.button("Create list", () => this.submit(), { primary: true });
    create.setAttribute(SECOND_PRESS, "none");
    create.focus();
    // Comes last because load reads both date fields and fills the list, the label and the status
    // line.
    this.load();
  }

  get closed(): Promise<ShoppingListChoice | null> {
    return this.dialog.closed;
  }

  private get range(): DateRange | null {
    const [from, to] = [this.from.value, this.to.value];
    // The dates are compared as text, which relies on date keys sorting in the order of the days.
    // Equal ends are valid and mean a single day.
    return isDateKey(from) && isDateKey(to) && from <= to ? { from, to } : null;
  }

  private get chosen(): readonly MealEntry[] {
    // Filtering the meals rather than walking the set keeps the order of the rows.
    return this.meals.filter(({ id }) => this.ticked.has(id));
  }

  private load(): void {
    const { range } = this;
    // Emptied before anything is read, so that an invalid range or a failing listMeals leaves no
    // meals or ticks of the former range behind.
    this.ticked.clear();
    this.meals = [];
    this.dialog.setError("");
    try {
      if (range) this.meals = this.options.listMeals(range);
    } catch (error) {
      this.dialog.setError(failureMessage("Meals could not be loaded.", error));
    }
    // Whatever was cooked has been bought.
    for (const { id, kind, status } of this.meals) if (kind === "recipe" && status !== "cooked") this.ticked.add(id);
    const empty = buildElement("p", { class: "mp-pick-empty", text: "No meals planned in this range." });
    // Must follow the ticking above, because createRow takes the state of each box from the set.
    this.list.replaceChildren(...(this.meals.length > 0 ? this.meals.map((meal) => this.createRow(meal)) : [empty]));
    this.showCounts();
  }

  /**
   * Meals of other kinds get a dim row, a disabled box and the note "no ingredients". A recipe
   * without known ingredients gets the same note but can still be ticked. Otherwise 4 servings
   * read "×4", and null or 0 leaves the note empty.
   */
  private createRow(meal: MealEntry): HTMLElement {
    const { id, kind, title, date, slot, servings } = meal;
    const isRecipe = kind === "recipe";
    const box = buildElement("input", {
      type: "checkbox",
      "aria-label": title,
      disabled: !isRecipe,
      onChange: () => {
        if (box.checked) this.ticked.add(id);
        else this.ticked.delete(id);
        this.dialog.setError("");
        // Also brings back the status line, which refuse() empties.
        this.showCounts();
      },
    });
    // Setting the property fires no change event, so building the rows doesn't run the handler
    // above.
    box.checked = this.ticked.has(id);
    return buildElement(
      "label",
      { class: `kit-row mp-pick-row${isRecipe ? "" : " is-dim"}` },
      box,
      buildElement("span", {
        class: "kit-row-label",
        text: [mealWeekdayDate(date), mealSlotLabel(slot), nameOf(meal)].filter(Boolean).join(" · "),
      }),
      buildElement("span", {
        class: "kit-row-note",
        text: isRecipe && !this.lacksIngredients(meal) ? (servings ? `×${servings}` : "") : "no ingredients",
      }),
    );
  }

  private showCounts(): void {
    const { chosen } = this;
    const all = this.meals.filter(({ kind }) => kind === "recipe").length;
    // Counts a recipe once however often it is planned. With three of four recipe meals ticked,
    // two of them the same dish, the label says "3 of 4" and the status 3 meals and 2 recipes.
    const recipes = new Set(chosen.map(({ recipeId }) => recipeId)).size;
    const without = new Set(chosen.filter((meal) => this.lacksIngredients(meal)).map(nameOf));
    this.label.textContent = `Meals included · ${chosen.length} of ${all}`;
    this.status.textContent = !this.range
      ? NO_RANGE
      : chosen.length === 0
        ? NO_MEAL
        : [
            countOf(chosen.length, "meal"),
            countOf(recipes, "recipe"),
            ...(without.size > 0 ? [`no ingredients found in ${[...without].join(", ")}`] : []),
          ].join(" · ");
  }

  /** Whoever shops by the list would come home without them. */
  private lacksIngredients({ kind, recipeId }: MealEntry): boolean {
    // A recipe meal with no recipeId is not reported as lacking, since there is no id to ask
    // about.
    return kind === "recipe" && recipeId !== null && !this.options.hasIngredients(recipeId);
  }

  private refuse(reason: string): void {
    this.dialog.setError(reason);
    // The status line may hold the very sentence that now stands as the error.
    this.status.textContent = "";
  }

  private submit(): void {
    // Stops at the first field that is not valid, so one complaint shows at a time. A start after
    // the end passes here if each date is fine by itself, and is caught by the range below.
    if (![this.from, this.to].every((date) => date.reportValidity())) return;
    const { range, chosen } = this;
    if (!range) this.refuse(NO_RANGE);
    else if (chosen.length === 0) this.refuse(NO_MEAL);
    else {
      this.dialog.close({
        ...range,
        mealIds: chosen.map(({ id }) => id),
        title: this.title.value.trim(),
        staplesMode: this.staples.value as StaplesMode,
      });
    }
  }
}

function nameOf({ kind, recipeTitle, leftoversTitle, label }: MealEntry): string {
  // Leftovers are told from the recipe itself by the prefix; a recipe whose title is null goes by
  // the label of the meal.
  if (kind === "leftovers") return `Leftovers · ${leftoversTitle ?? ""}`;
  return kind === "recipe" ? (recipeTitle ?? label) : label;
}
