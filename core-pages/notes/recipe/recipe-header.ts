/*
 * Shows the controls above a recipe and turns the choices made there into views of it with other
 * amounts. A choice is stored in a field, then refresh asks the data layer for a new view and
 * draws the controls and the panel from it. Cook mode, saving a copy, planning and shopping start
 * from the same choices. Because loads and dialogs are asynchronous, results are checked against
 * the load counter or isDestroyed before they touch the header. The owner calls destroy at the
 * end, which also ends the settings subscription.
 */
import { Scale } from "lucide";
import { failureMessage } from "../../../shared/error-message";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createIconButton } from "../../../ui/kit/controls";
import { showToast } from "../../../ui/kit/toast";
import { agreeToTellNeeds } from "../../../ui/meals/dialogs/agree-to-tell";
import { mealShortDate } from "../../../ui/meals/dialogs/meal-labels";
import { askForMeal, mealInputOf } from "../../../ui/meals/dialogs/plan-meal";
import { listRecipes } from "../../../ui/meals/dialogs/recipe-choices";
import { mealPlanningSlots, UNIT_SYSTEMS } from "../../../ui/records/meals/planning-settings";
import type { UnitSystem } from "../../../ui/records/meals/unit-conversion";
import { localDateKey } from "../../../ui/records/routines/completion-inputs";
import { weekOfDateKey } from "../../../ui/records/routines/date-keys";
import type { PageId } from "../../../ui/records/workspace/core-pages";
import type { PageParams } from "../../../ui/records/workspace/layout";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import type { RecipeView, RecipeViewOptions } from "../../../ui/vault/meals/contracts/recipe-view";
import { getSettings, onChange } from "../../../ui/vault/settings/settings";
import { type CookMode, createCookMode } from "./cook-mode";
import { PinStore } from "./cook-pins";
import { listRecipesPlannedToday, showPinRecipeDialog } from "./pin-recipe-dialog";
import { RecipeHistory } from "./recipe-history";
import { followScaledLine, type ScaleByChoice, scalableLines, showScaleByIngredientDialog } from "./scale-by-dialog";
import { ScaledPanel } from "./scaled-panel";
import { showShoppingListPicker } from "./shopping-list-picker";
import "./recipe-header.css";

/**
 * Goes along with the writes that this header makes, so that their source can be told.
 */
const ORIGIN = "recipe-header";
/**
 * Completed by the scope key of the data layer, which keeps the pins of different scopes apart on
 * one device.
 */
const PINS_KEY = "quimbel:cook-pins:";
const MOST_SERVINGS = 99;

export interface RecipeHeaderOptions {
  /** Holds the header. */
  readonly el: HTMLElement;
  readonly noteId: string;
  readonly data: VaultDataLayer;
  readonly navigate: (pageId: PageId, params: PageParams) => void;
  /** Cook mode covers it. */
  readonly paneEl: HTMLElement;
}

export function createRecipeHeader(options: RecipeHeaderOptions): RecipeHeader {
  return new RecipeHeader(options);
}

/** What can be done with a recipe, above its text. It shows other amounts without touching the file. */
export class RecipeHeader {
  private readonly root: HTMLElement;
  private readonly panel = new ScaledPanel(() => void this.saveCopy());
  private readonly history: RecipeHistory;
  private readonly cookMode: CookMode;
  /**
   * These two have to be initialised before the stepper, which places them while the fields are
   * being set up.
   */
  private readonly fewer = this.createStep("Fewer servings", "−", -1);
  private readonly more = this.createStep("More servings", "+", 1);
  private readonly shownServings = buildElement("span", { class: "mp-stepper-value", role: "status", text: "–" });
  private readonly yieldUnit = buildElement("span", { class: "recipe-header-yield", text: "servings" });
  private readonly stepper = buildElement(
    "div",
    { class: "mp-stepper", role: "group", "aria-label": "Servings" },
    this.fewer,
    this.shownServings,
    this.more,
  );
  private readonly scaleButton = createIconButton({
    label: "Scale by ingredient",
    icon: Scale,
    onClick: () => void this.scaleByIngredient(),
  });
  private readonly unitButtons = UNIT_SYSTEMS.map((system) =>
    buildElement("button", {
      type: "button",
      text: system === "metric" ? "Metric" : "Imperial",
      value: system,
      onClick: () => this.chooseUnits(system),
    }),
  );
  private readonly resetButton = createButton({
    label: "Reset",
    kind: "quiet",
    small: true,
    onClick: () => this.reset(),
  });
  /**
   * The view that was loaded last. Null before the first answer and after a failed load, which
   * disables what depends on it.
   */
  private view: RecipeView | null = null;
  /** As the person chose them. Null follows the recipe. */
  private chosenServings: number | null = null;
  /**
   * Excludes chosenServings: whoever sets one of the two clears the other, so a view is never
   * asked for with both.
   */
  private scaleBy: ScaleByChoice | null = null;
  /**
   * Null follows the setting. A choice equal to the setting is stored as null, so it doesn't count
   * as a deviation that could be reset.
   */
  private chosenUnits: UnitSystem | null = null;
  /**
   * The setting as last seen, by which the listener recognises whether a settings change concerns
   * the units.
   */
  private usualUnits = getSettings().mealPlanning.unitSystem;
  private readonly stopFollowing: () => void;
  private isSaving = false;
  private isDestroyed = false;
  /** Counts the loads of the view. The answer to an earlier one is dropped. */
  private loads = 0;

  constructor(private readonly options: RecipeHeaderOptions) {
    const { el, noteId, data, paneEl } = options;
    this.history = new RecipeHistory({
      noteId,
      data,
      // Read at the time of use, because no view has been loaded when the history is created.
      titleOf: () => this.view?.title ?? null,
      openNote: (id) => this.openNote(id),
      tell: (message) => showToast({ message }),
    });
    this.cookMode = createCookMode({
      paneEl,
      noteId,
      // The recipe of this page is cooked with the amounts chosen here. Other pinned recipes take
      // over the units, but not the servings.
      getView: (id) => data.getRecipeView(id, id === noteId ? this.choices : { unitSystem: this.unitSystem }),
      pins: new PinStore(localStorage, PINS_KEY + data.getLocalSettingsScopeKey()),
      titleOf: (id) => data.getFile(id)?.title ?? null,
      pickRecipe: (exclude) =>
        showPinRecipeDialog({ exclude, plannedToday: listRecipesPlannedToday(data), recipes: listRecipes(data) }),
      // Only an explicit false turns the sound off; a setting that is absent counts as on.
      timerSoundEnabled: () => getSettings().mealPlanning.timerSound !== false,
    });
    this.root = buildElement(
      "section",
      { class: "recipe-header", "aria-label": "Recipe" },
      buildElement(
        "div",
        { class: "recipe-header-row" },
        this.stepper,
        this.yieldUnit,
        this.scaleButton,
        buildElement(
          "div",
          { class: "kit-segmented recipe-header-units", role: "group", "aria-label": "Units" },
          this.unitButtons,
        ),
        this.resetButton,
      ),
      buildElement(
        "div",
        { class: "recipe-header-row" },
        createButton({ label: "Cook", kind: "primary", icon: "meals", small: true, onClick: () => this.cook() }),
        createButton({ label: "Plan meal", icon: "calendar", small: true, onClick: () => void this.plan() }),
        createButton({ label: "Add to list", icon: "list", small: true, onClick: () => void this.addToList() }),
        this.history.toggle,
      ),
      this.history.list,
      this.panel.element,
    );
    el.append(this.root);
    this.stopFollowing = onChange(({ mealPlanning: { unitSystem } }) => {
      if (unitSystem === this.usualUnits) return;
      this.usualUnits = unitSystem;
      // If imperial was chosen here and now becomes the setting, the choice is dropped, and the
      // reset button has no reason to stay.
      if (this.chosenUnits === unitSystem) this.chosenUnits = null;
      void this.refresh();
    });
    // Draws once without a view, so the controls are disabled and show “–” until the first load is
    // answered.
    this.drawControls();
    void this.refresh();
  }

  cook(): void {
    this.cookMode.enable();
  }

  /** The keys belong to cook mode while that is open. */
  focus(): boolean {
    // Does nothing without an element. The result tells the caller whether cook mode has the keys.
    this.cookMode.el?.focus({ preventScroll: true });
    return this.cookMode.isActive();
  }

  /** Shows the recipe anew, which has changed. */
  async refresh(): Promise<void> {
    // If load 1 is still pending when a press starts load 2, the answer to 1 finds the counter at
    // 2 and is dropped, even if it arrives last.
    const load = ++this.loads;
    const { noteId, data } = this.options;
    // Remembered before the wait, since the answer belongs to this choice and is checked against
    // it below.
    const { scaleBy } = this;
    try {
      const view = await data.getRecipeView(noteId, this.choices);
      if (load !== this.loads || this.isDestroyed) return;
      const before = this.view;
      // Set before a possible second round, which then compares with this view and not with the
      // older one.
      this.view = view;
      // Ties the choice to its ingredient line when the text has changed. On the first load there
      // is no earlier view to compare with, so the choice stays as it is.
      const followed = scaleBy && before && followScaledLine(scaleBy, before, view);
      if (before && followed !== scaleBy) {
        this.scaleBy = followed;
        if (!followed) showToast({ message: "The ingredient that this recipe was scaled by is gone." });
        // The view at hand was made with the old choice, so it isn't drawn; the next round loads
        // one that fits.
        return await this.refresh();
      }
      // The line still exists, but the view came back without the scaling. The choice is dropped
      // without another load, and the first warning of the view gives the reason.
      if (scaleBy && !view.scaleBy) {
        this.scaleBy = null;
        showToast({ message: view.warnings[0] ?? "The recipe could not be scaled from that ingredient." });
      }
    } catch (error) {
      // A late failure of an earlier load mustn't wipe out the view of a newer one.
      if (load !== this.loads || this.isDestroyed) return;
      this.view = null;
      console.warn("[recipe-header] view failed:", error);
    }
    // Reached after success and after failure alike, so a failed load visibly disables the
    // controls.
    this.drawControls();
    this.drawPanel();
  }

  refreshHistory(): void {
    this.history.load();
  }

  destroy(): void {
    // Set first, so that loads and dialogs still pending find it when they return.
    this.isDestroyed = true;
    this.stopFollowing();
    this.history.destroy();
    this.cookMode.destroy();
    this.root.remove();
  }

  private get choices(): RecipeViewOptions {
    const { scaleBy, chosenServings, unitSystem } = this;
    // What wasn't chosen is absent rather than null. Six chosen servings in metric give just
    // unitSystem “metric” and servings 6.
    return { unitSystem, ...(scaleBy && { scaleBy }), ...(chosenServings !== null && { servings: chosenServings }) };
  }

  /** What the page is scaled to. */
  private get servings(): number | null {
    const { chosenServings, scaleBy, view } = this;
    // A number chosen by hand comes first. Under scaling by ingredient the view has worked out the
    // number; otherwise it is the recipe's own. Null means that no number is known.
    return chosenServings ?? (scaleBy ? view?.targetServings : view?.servings) ?? null;
  }

  private get unitSystem(): UnitSystem {
    return this.chosenUnits ?? this.usualUnits;
  }

  // Amounts

  private createStep(label: string, text: string, by: number): HTMLButtonElement {
    return buildElement("button", { type: "button", "aria-label": label, text, onClick: () => this.stepServings(by) });
  }

  private stepServings(by: number): void {
    const { servings } = this;
    if (servings === null) return;
    // Cleared after the servings were read, so counting goes on from the number that the scaling
    // had led to.
    this.scaleBy = null;
    // From 2½ one gets to 3, and to 2.
    const next = by > 0 ? Math.floor(servings) + 1 : Math.ceil(servings) - 1;
    // Keeps the result between 1 and 99: minus at 1 gives 0 and is raised to 1, plus at 99 gives
    // 100 and is lowered to 99.
    const chosen = Math.min(MOST_SERVINGS, Math.max(1, next));
    // Coming back to the recipe's own number counts as no choice, so the number follows the recipe
    // again if that is edited.
    this.chosenServings = chosen === this.view?.servings ? null : chosen;
    // Shows the number before the view arrives. Quick presses add up, since the next one starts
    // from chosenServings: two presses from 4 give 6 even while the first load is pending.
    this.drawControls();
    void this.refresh();
  }

  private chooseUnits(system: UnitSystem): void {
    this.chosenUnits = system === this.usualUnits ? null : system;
    this.drawControls();
    void this.refresh();
  }

  private reset(): void {
    this.scaleBy = null;
    this.chosenServings = null;
    this.chosenUnits = null;
    // The reset button hides once the refresh has drawn the controls. Moving the focus beforehand
    // keeps it from getting lost with the button.
    this.stepper.querySelector("button")?.focus();
    void this.refresh();
  }

  private async scaleByIngredient(): Promise<void> {
    if (!this.view) return;
    const choice = await showScaleByIngredientDialog({ view: this.view, current: this.scaleBy });
    if (!choice || this.isDestroyed) return;
    this.scaleBy = choice;
    // The servings now result from the ingredient; a number left here would take precedence in the
    // servings getter.
    this.chosenServings = null;
    await this.refresh();
  }

  private drawControls(): void {
    const { view, servings, scaleBy } = this;
    const hasServings = view !== null && view.servings !== null;
    // Six servings read “6” when chosen, “≈6” when they result from an ingredient, and “–” when
    // unknown.
    this.shownServings.textContent = servings === null ? "–" : `${scaleBy ? "≈" : ""}${servings}`;
    this.yieldUnit.textContent = view?.yieldUnit ?? "servings";
    for (const button of [this.fewer, this.more]) button.disabled = !hasServings;
    // The hint needs a loaded view: while loading, the buttons are disabled too, but nothing is
    // known to be lacking.
    if (view && !hasServings) this.stepper.dataset["tooltip"] = "Add a servings property to scale this recipe";
    else delete this.stepper.dataset["tooltip"];
    this.scaleButton.classList.toggle("is-active", scaleBy !== null);
    this.scaleButton.disabled = !view || scalableLines(view).length === 0;
    for (const button of this.unitButtons) {
      button.setAttribute("aria-pressed", String(button.value === this.unitSystem));
    }
    // Compares numbers instead of asking whether one was chosen, so a choice that equals the
    // recipe's servings after an edit doesn't count as scaled.
    const isScaled = scaleBy !== null || (hasServings && servings !== view.servings);
    this.resetButton.hidden = !isScaled && this.chosenUnits === null;
  }

  private drawPanel(): void {
    const { view, unitSystem, isSaving } = this;
    this.panel.draw({ view, unitSystem, isSaving });
  }

  private async saveCopy(): Promise<void> {
    // A second press while a copy is being saved is ignored, so one wish doesn't make two copies.
    if (this.isSaving || this.isDestroyed) return;
    const { data, noteId } = this.options;
    this.isSaving = true;
    this.drawPanel();
    try {
      const { id, title } = await data.saveScaledRecipeCopy(noteId, { ...this.choices, origin: ORIGIN });
      if (this.isDestroyed) return;
      this.announce(`Saved as “${title}”.`, () => this.openNote(id));
    } catch (error) {
      showToast({ message: failureMessage("The scaled copy could not be saved.", error) });
    }
    // Also reached after a failure, so that saving can be tried again.
    this.isSaving = false;
    if (!this.isDestroyed) this.drawPanel();
  }

  // Planning

  private async plan(): Promise<void> {
    const { data, noteId, navigate } = this.options;
    const slots = mealPlanningSlots(getSettings().mealPlanning);
    // Prefers dinner in any letter case, otherwise the first slot. The list must therefore hold at
    // least one.
    const chosen = await askForMeal(data, {
      date: localDateKey(Date.now()),
      slot: slots.find((slot) => slot.toLowerCase() === "dinner") ?? slots[0]!,
      slots,
      recipeId: noteId,
      servings: this.servings,
      recentMeals: [],
      // The dialog gets the saving as a callback, so what follows the wait just announces the
      // result.
      save: (meal) => data.planMeal(mealInputOf(meal), ORIGIN),
    });
    if (!chosen || this.isDestroyed) return;
    const { date } = chosen;
    this.announce(
      `Planned for ${mealShortDate(date)}.`,
      () => navigate("meals", { tab: "plan", date }),
      "Open planner",
    );
  }

  private async addToList(): Promise<void> {
    const { data, noteId } = this.options;
    // Also true for a view without components, as every holds for an empty list. Without a view
    // the comparison is undefined and the adding goes on.
    if (this.view?.components.every(({ lines }) => lines.length === 0)) {
      showToast({ message: "There is nothing to add: this recipe has no list under a heading “Ingredients”." });
      return;
    }
    try {
      const chosen = await showShoppingListPicker(data.listShoppingLists());
      if (!chosen || this.isDestroyed) return;
      const list = chosen === "new" ? null : chosen;
      // Asked before anything is written: a refusal leaves no new, empty list behind. For a new
      // list there is no id yet, hence null.
      if (!(await agreeToTellNeeds(data, list, { recipeId: noteId })) || this.isDestroyed) return;
      // Read after the dialogs, so the amounts are those chosen at the moment of adding.
      const { servings, scaleBy } = this;
      const week = weekOfDateKey(localDateKey(Date.now()), getSettings().general.weekStart);
      // A new list covers the current week but names no meals; the recipe is added to it in the
      // next step.
      const id = list ?? (await data.generateShoppingList({ ...week, mealIds: [] }, ORIGIN));
      await data.addRecipeToShoppingList(id, noteId, servings, ORIGIN);
      // Just the number of servings is passed on, not the ingredient. Where scaling by ingredient
      // yields no number, the list can't reflect it, and the message says so.
      const isUnscaled = scaleBy !== null && servings === null;
      const amounts = isUnscaled ? " Its amounts are not scaled: the recipe has no servings." : "";
      this.announce(`Added to the shopping list.${amounts}`, () => this.openNote(id));
    } catch (error) {
      showToast({ message: failureMessage("The recipe could not be added.", error) });
    }
  }

  private openNote(noteId: string): void {
    this.options.navigate("notes", { noteId });
  }

  private announce(message: string, onClick: () => void, label = "Open"): void {
    showToast({ message, action: { label, onClick } });
  }
}
