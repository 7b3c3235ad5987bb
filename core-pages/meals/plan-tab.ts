/*
 * Shows one week of planned meals and carries out what is done with them. Presses in the grid and
 * the header end up in one class, which writes through the data layer and then reads the whole
 * week again, so the grid is drawn from what the vault holds. The week follows from a single day,
 * `anchor`, together with the week start in the settings. Dialogs and writes take time, so after
 * them the week is only redrawn if the page has not been destroyed. The text of the question for
 * the assistant is built at the end, apart from the class.
 */
import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { showToast } from "../../ui/kit/toast";
import { showMealExtrasDialog } from "../../ui/meals/dialogs/meal-extras-dialog";
import { addMealWeeks, mealShortDate, mealWeekdayDate, mealWeekRangeLabel } from "../../ui/meals/dialogs/meal-labels";
import { askForMeal, mealInputOf } from "../../ui/meals/dialogs/plan-meal";
import { showRateMealDialog } from "../../ui/meals/dialogs/rate-meal-dialog";
import { buildMealWeek, type MealCard, type MealWeekOptions } from "../../ui/meals/dialogs/week-model";
import { confirmFileDeletion } from "../../ui/note-actions/file-delete-confirmation";
import { mealSlotLabel } from "../../ui/records/meals/slots";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import { type DateKey, isDateKey, weekOfDateKey } from "../../ui/records/routines/date-keys";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import type { DateRange, MealEntry } from "../../ui/vault/meals/contracts/meals";
import { createMealGrid } from "./meal-grid";
import { type MenuChoice, showApplyMenuDialog, showSaveMenuDialog } from "./menu-dialogs";
import { createMealsButton, createMealsMenu } from "./page-controls";
import { openNoteMenu, readPlannerSettings, type TabPorts, type TabView } from "./page-services";

/** A page with room for fewer letters, measured by the size of its text, has the days below each other. */
const COMPACT_BELOW = 51;
const MOST_SERVINGS = 99;

/** The week, and all that is done with its meals. */
export class PlanTab implements TabView {
  readonly panel = buildElement("div", { class: "meals-plan" });
  readonly actions: readonly HTMLElement[];
  private readonly failure = buildElement("p", {
    class: "kit-notice kit-notice--danger meals-failure",
    role: "alert",
    hidden: true,
  });
  /**
   * Field initialisers run in order, so `panel` has to stand above this one.
   */
  private readonly grid = createMealGrid({
    el: this.panel,
    onAdd: (date, slot) => void this.planMeal(date, slot),
    // A meal made from a recipe opens the recipe; when that is missing, or the meal is of another
    // kind, its own note opens.
    onOpen: ({ id, kind, recipeId, recipeMissing }) =>
      this.services.openNote(kind === "recipe" && recipeId && !recipeMissing ? recipeId : id),
    onOpenMeal: ({ id }) => this.services.openNote(id),
    onMove: ({ id }, date, slot) =>
      this.change(id, "The meal could not be moved.", () => this.data.updateMeal(id, { date, slot })),
    onStatus: ({ id }, status) =>
      this.change(id, "The meal could not be changed.", () => this.data.setMealStatus(id, status)),
    onServings: (card, step) => void this.changeServings(card, step),
    onRemove: (card) => void this.remove(card),
    onRate: (card) => void this.rate(card),
    onContextMenu: (card, event) => this.openMenu(card, event),
  });
  private readonly sizes = new ResizeObserver(() => this.fit());
  private readonly menu;
  /**
   * Any day of the shown week, not necessarily its first.
   */
  private anchor: DateKey = localDateKey(Date.now());
  private today = this.anchor;
  private meals: readonly MealEntry[] = [];
  /** What was asked for by presses that are still being written, by meal. */
  private readonly servings = new Map<string, number>();

  constructor(
    private readonly ports: TabPorts,
    private readonly createShoppingList: (range: DateRange) => void,
  ) {
    this.menu = createMealsMenu("Menus", "calendar", [
      { label: "Apply menu…", onSelect: () => void this.applyMenu() },
      { label: "Save week as menu…", onSelect: () => void this.saveMenu() },
      { label: "Plan with the assistant", onSelect: () => this.askAssistant() },
    ]);
    const page = (label: string, icon: "chevron-left" | "chevron-right", weeks: number) =>
      createMealsButton(label, { icon, iconOnly: true, onClick: () => this.show(addMealWeeks(this.anchor, weeks)) });
    this.actions = [
      buildElement(
        "div",
        { class: "meals-weeks", role: "group", "aria-label": "Week" },
        page("Previous week", "chevron-left", -1),
        createMealsButton("This week", { onClick: () => this.show(localDateKey(Date.now())) }),
        page("Next week", "chevron-right", 1),
      ),
      this.menu.element,
      createMealsButton("Shopping list", {
        primary: true,
        icon: "list",
        // The range is worked out at the press, so it is the week shown then and not the one from
        // when the button was made.
        onClick: () => this.createShoppingList(this.window),
      }),
    ];
    this.panel.prepend(this.failure);
    // A ResizeObserver also reports once when it starts to observe, which gives the grid its first
    // layout without a separate call to `fit`.
    this.sizes.observe(this.panel);
  }

  get date(): DateKey {
    return this.anchor;
  }

  /** Shows the week of a day. */
  show(date: unknown): void {
    // Takes unknown input: whatever is not a date key leaves the shown week as it is.
    if (!isDateKey(date)) return;
    this.anchor = date;
    this.refresh();
  }

  refresh(): void {
    const today = localDateKey(Date.now());
    // Nobody has gone to another week since: the page may have stood open for many.
    if (this.anchor === this.today) this.anchor = today;
    // Must follow the comparison, which needs the day of the previous refresh. With both on 14 Sep
    // and a refresh on 21 Sep, the anchor moves along to the 21st; an anchor on 7 Sep would have
    // stayed there.
    this.today = today;
    // Hidden again before each reading, since `hidden` also tells the end of this method whether
    // the reading worked.
    this.failure.hidden = true;
    try {
      this.meals = this.data.listMeals(this.window);
    } catch (error) {
      console.warn("[meals] listMeals failed:", error);
      // The week is still drawn, without meals, so that the former week's cards don't stay under
      // the new dates.
      this.meals = [];
      this.failure.textContent = `The planned meals could not be read. ${messageOf(error)}`;
      this.failure.hidden = false;
    }
    const week = buildMealWeek(this.meals, this.weekOptions);
    this.grid.update(week);
    // No meals were counted where none could be read.
    this.ports.setSubtitle(this.failure.hidden ? week.subtitle : week.label);
  }

  focus(): void {
    const find = (selector: string) => this.panel.querySelector<HTMLElement>(selector);
    // The first card or add button of today, or else the first add button of the week. Does
    // nothing when there is neither.
    (find(".is-today :is(.meal-card, .meal-add)") ?? find(".meal-add"))?.focus();
  }

  destroy(): void {
    this.sizes.disconnect();
    this.menu.close();
    this.grid.destroy();
  }

  private get services() {
    return this.ports.services;
  }

  private get data() {
    return this.services.data;
  }

  /**
   * Width is compared in units of the text size: at 14 px, 700 px gives 50 and is compact, while
   * 714 px gives 51 and is not. A width of 0, as when the panel isn't displayed, keeps the last
   * layout, and an unreadable font size counts as 14.
   */
  private fit(): void {
    const { clientWidth } = this.panel;
    const fontSize = Number.parseFloat(getComputedStyle(this.panel).fontSize) || 14;
    if (clientWidth > 0) this.grid.setCompact(clientWidth / fontSize < COMPACT_BELOW);
  }

  private get weekOptions(): MealWeekOptions {
    return { ...readPlannerSettings(), anchor: this.anchor, today: this.today };
  }

  /** The days that are shown. */
  private get window(): DateRange {
    // Settings are read at each use, so a changed week start takes effect with the next refresh.
    return weekOfDateKey(this.anchor, readPlannerSettings().weekStart);
  }

  /** Changes a meal. What becomes of it is shown at once, and the keys stay with it. */
  private async change(id: string, failure: string, work: () => Promise<unknown>): Promise<void> {
    // `attempt` reports a failure itself and doesn't throw, so the week is read again either way
    // and the card goes back to what is stored.
    await this.services.attempt(failure, work);
    this.showChanged(id);
  }

  private showChanged(id: string): void {
    if (this.services.isDestroyed) return;
    this.refresh();
    // The card that had the focus may be gone, when the week was drawn anew behind a dialog.
    if (document.activeElement === document.body) this.grid.focusMeal(id);
  }

  private async planMeal(date: string, slot: string): Promise<void> {
    const { services, data } = this;
    // Filled by `save` with the new meal's id, which the dialog's own answer is not used for; the
    // focus needs it after the redraw.
    let planned = "";
    const chosen = await askForMeal(data, {
      date,
      slot,
      slots: readPlannerSettings().slots,
      async save(meal) {
        planned = await data.planMeal(mealInputOf(meal), "meal-plan");
      },
    });
    if (!chosen || services.isDestroyed) return;
    this.refresh();
    this.grid.focusMeal(planned);
  }

  private async changeServings({ id, servings }: MealCard, step: number): Promise<void> {
    // Steps from the number last asked for, as the card still shows the old one while a write
    // runs: from 2, two quick presses of +1 ask for 3 and then 4. The result stays within 1 and
    // 99, and a meal without servings counts as 0, so +1 gives 1.
    const wanted = Math.min(MOST_SERVINGS, Math.max(1, Math.round(this.servings.get(id) ?? servings ?? 0) + step));
    this.servings.set(id, wanted);
    await this.change(id, "The servings could not be changed.", () => this.data.updateMeal(id, { servings: wanted }));
    // When the write of 3 ends while 4 is wanted, the entry stays for the later write to clear. It
    // goes after a failure too, so the next press starts from the card again.
    if (this.servings.get(id) === wanted) this.servings.delete(id);
  }

  private async remove(card: MealCard): Promise<void> {
    const { id, title } = card;
    // The recipe has the same name, and stays.
    const meal = { id, title: [title, this.whenOf(card)].filter(Boolean).join(" · ") };
    if (!(await confirmFileDeletion(this.data, meal)) || this.services.isDestroyed) return;
    await this.change(id, "The meal could not be deleted.", () => this.data.delete_(id, "meal-plan"));
  }

  private openMenu(card: MealCard, event: MouseEvent): void {
    // Looked up in the week as last read, because the card itself isn't asked for its extras; a
    // meal no longer there counts as having none.
    const hasExtras = (this.meals.find(({ id }) => id === card.id)?.extrasCount ?? 0) > 0;
    const label = hasExtras ? "Edit extras…" : "Add extras…";
    openNoteMenu(card.id, event, [{ label, onSelect: () => void this.editExtras(card) }]);
  }

  /** When the meal is eaten; empty once it has left the week. */
  private whenOf({ id }: MealCard): string {
    const meal = this.meals.find((one) => one.id === id);
    return meal ? [mealWeekdayDate(meal.date), mealSlotLabel(meal.slot)].filter(Boolean).join(" · ") : "";
  }

  private async editExtras(card: MealCard): Promise<void> {
    const { services } = this;
    const reading = services.attempt("The meal could not be read.", () => this.data.readMealExtras(card.id));
    const saved = await openWhenLoaded(reading, async (read) => {
      if (!read || services.isDestroyed) return null;
      const { value: extras } = read;
      const { id: mealId, title } = card;
      // Hands over the extras as they were read along with the new ones, so the data layer gets
      // the state that the edit started from.
      const save = (next: string[]) => this.data.updateMealExtras(mealId, next, "meal-plan", extras);
      return showMealExtrasDialog({ mealId, title, subtitle: this.whenOf(card), extras, save });
    });
    if (saved) this.showChanged(card.id);
  }

  private async rate(card: MealCard): Promise<void> {
    const { id, title, rating } = card;
    const rated = await showRateMealDialog({
      mealId: id,
      title,
      subtitle: this.whenOf(card),
      rating,
      save: (rated) => this.data.rateMeal(id, rated, "meal-plan"),
    });
    // The dialog was given the writing as `save`, so only the redraw is left to do here.
    if (rated) this.showChanged(id);
  }

  // Menus

  private async saveMenu(): Promise<void> {
    const { services } = this;
    // Held from before the dialog opens: the default title and the saved menu then speak of the
    // same week, even if a refresh moves the anchor meanwhile.
    const { window } = this;
    let menuId = "";
    const title = await showSaveMenuDialog({
      defaultTitle: `Week of ${mealShortDate(window.from)}`,
      save: async (title) => {
        menuId = await this.data.saveWeekAsMenu(window, title, "meal-menu");
      },
    });
    if (title && !services.isDestroyed) services.announce(`Saved menu “${title}”.`, menuId);
  }

  private async applyMenu(): Promise<void> {
    const { services, data } = this;
    // The same call as the real one further down but with `dryRun`, used by the dialog and again
    // by the check before anything is replaced.
    const preview = ({ menuId, startDate, replace }: MenuChoice) =>
      data.applyMenu(menuId, startDate, { replace, dryRun: true });
    const startDate = this.window.from;
    const listing = services.attempt("The menus could not be listed.", () => data.listMenus());
    const choice = await openWhenLoaded(listing, async (menus) =>
      menus ? showApplyMenuDialog({ menus: menus.value, startDate, preview }) : null,
    );
    if (!choice || services.isDestroyed) return;
    // Another device may plan more while the question stands: nothing goes that wasn't asked about.
    const asked = new Set<string>();
    // Runs only when meals are to be replaced, and ends with a check that finds nothing new. If
    // the first check names a and b, both are asked about; if the second adds c, only c is asked
    // about, and a third check follows. A refusal or a failed check leaves the method before
    // anything is applied.
    for (let isOpen = choice.replace; isOpen; ) {
      const check = await services.attempt("The menu could not be read.", () => preview(choice));
      if (!check || services.isDestroyed) return;
      const ids = check.value.replaced.filter((id) => !asked.has(id));
      // A meal whose file isn't found is listed by its id.
      const meals = ids.map((id) => ({ id, title: data.getFile(id)?.title ?? id }));
      if (meals.length > 0 && !(await confirmFileDeletion(data, meals))) return;
      if (services.isDestroyed) return;
      for (const id of ids) asked.add(id);
      isOpen = ids.length > 0;
    }
    const applied = await services.attempt("The menu could not be applied.", () =>
      data.applyMenu(choice.menuId, choice.startDate, { replace: choice.replace, origin: "meal-menu" }),
    );
    if (services.isDestroyed) return;
    // Comes before the test for failure, so the week of the start date is read again even when
    // applying the menu failed.
    this.show(choice.startDate);
    if (!applied) return;
    const { created, skipped, replaced, warnings } = applied.value;
    const parts = [
      `${countOf(created.length, "meal")} added`,
      skipped.length > 0 && `${skipped.length} skipped (slot taken)`,
      replaced.length > 0 && `${replaced.length} moved to Trash`,
      warnings.length > 0 && countOf(warnings.length, "warning"),
    ].filter(Boolean);
    // With no meal created there is no first id, and the message comes without its Open button.
    services.announce(`Menu applied · ${parts.join(" · ")}.`, created[0]);
  }

  private askAssistant(): void {
    // Without an assistant only the message appears, as the optional call below then does nothing.
    if (!shellActions.openAiForQuestion) showToast({ message: "The assistant isn't available." });
    shellActions.openAiForQuestion?.({
      question: buildWeekPlanPrompt(this.window, this.meals.length, readPlannerSettings().slots),
    });
  }
}

/** Asks the assistant to fill a week. */
export function buildWeekPlanPrompt({ from, to }: DateRange, planned: number, slots: readonly string[]): string {
  const state =
    planned === 0
      ? "Nothing is planned yet."
      : `${countOf(planned, "meal")} ${planned === 1 ? "is" : "are"} already planned — leave those alone.`;
  // The dates are given both as a readable range and as plain keys, so the week is named without
  // doubt.
  return [
    `Plan my meals for the week of ${mealWeekRangeLabel(from, to)} (${from} to ${to}).`,
    `Slots: ${slots.map(mealSlotLabel).join(", ")}. ${state}`,
    "Use my recipes (list them first), favour ones I have not cooked recently, and propose the week before planning it.",
  ].join("\n");
}
