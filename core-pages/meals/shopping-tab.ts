/*
 * Lists the shopping lists with what is left to buy, and lets a person open, create and regenerate
 * them. Each refresh reads the lists again and rebuilds the panel, so no copy of them is held
 * between calls. Creating goes through the dialog, whose save callback generates the list;
 * regenerating starts straight from a row. Both ask for agreement before they touch the data, and
 * neither announces anything once the services are destroyed.
 */
import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { createEmptyState } from "../../ui/kit/controls";
import { createIcon } from "../../ui/kit/icons";
import { agreeToTellNeeds } from "../../ui/meals/dialogs/agree-to-tell";
import { mealShortDate } from "../../ui/meals/dialogs/meal-labels";
import { matchMealSlot } from "../../ui/records/meals/slots";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import { weekOfDateKey } from "../../ui/records/routines/date-keys";
import type { DateRange, MealEntry } from "../../ui/vault/meals/contracts/meals";
import type { ShoppingListEntry } from "../../ui/vault/meals/contracts/shopping";
import { getSettings } from "../../ui/vault/settings/settings";
import { createMealsButton } from "./page-controls";
import { openNoteMenu, readPlannerSettings, type TabPorts, type TabView } from "./page-services";
import { showShoppingListDialog } from "./shopping-list-dialog";

/** The shopping lists, and what is still to buy. */
export class ShoppingTab implements TabView {
  readonly panel = buildElement("div", { class: "meals-shopping" });
  readonly actions: readonly HTMLElement[];

  constructor(private readonly ports: TabPorts) {
    this.actions = [
      createMealsButton("New list", {
        primary: true,
        icon: "add",
        // The week is worked out at the click, so a tab left open past midnight or a changed start
        // of the week gives the right days.
        onClick: () => void this.createList(weekOfDateKey(localDateKey(Date.now()), readPlannerSettings().weekStart)),
      }),
    ];
  }

  refresh(): void {
    const { panel, ports } = this;
    // Rebuilding the rows drops the focus, so the id of the focused row is noted first. Focus on
    // the Regenerate button inside a row counts as focus on that row.
    const focused = panel.contains(document.activeElement)
      ? document.activeElement?.closest<HTMLElement>(".meals-row")?.dataset["id"]
      : undefined;
    let lists: readonly ShoppingListEntry[];
    try {
      lists = ports.services.data.listShoppingLists();
    } catch (error) {
      console.warn("[meals] listShoppingLists failed:", error);
      // Cleared so that no count from an earlier refresh stands above the error.
      ports.setSubtitle("");
      const title = "The shopping lists could not be read";
      panel.replaceChildren(createEmptyState({ icon: "error", title, text: messageOf(error) }));
      return;
    }
    // A null count adds nothing: lists with 3, null and 2 open items read "3 lists · 5 items still
    // to buy".
    const open = lists.reduce((sum, { openCount }) => sum + (openCount ?? 0), 0);
    ports.setSubtitle(countOf(lists.length, "list") + (open > 0 ? ` · ${countOf(open, "item")} still to buy` : ""));
    if (lists.length === 0) {
      const text = "Plan some meals, then create a list for the week.";
      const empty = createEmptyState({ icon: "list", title: "No shopping lists yet", text });
      empty.classList.add("meals-state");
      panel.replaceChildren(empty);
      return;
    }
    panel.replaceChildren(
      buildElement(
        "div",
        { class: "meals-rows" },
        lists.map((list) => this.createRow(list)),
      ),
    );
    // The id is escaped because quotes or backslashes in it would break the selector. If the row
    // is gone, the focus is left alone.
    if (focused) panel.querySelector<HTMLElement>(`[data-id="${CSS.escape(focused)}"]`)?.focus();
  }

  destroy(): void {}

  private createRow({ id, title, from, to, openCount, updated }: ShoppingListEntry): HTMLElement {
    const { services } = this.ports;
    const changed = updated ? new Date(updated) : null;
    // Parts that are missing turn falsy and are filtered out before joining, so no stray separator
    // appears. An `updated` value that gives no valid date is dropped the same way.
    const about = [
      from && to && `${mealShortDate(from)} – ${mealShortDate(to)}`,
      changed && !Number.isNaN(changed.getTime()) && `updated ${mealShortDate(localDateKey(changed.getTime()))}`,
    ];
    const again = createMealsButton("Regenerate", {
      icon: "refresh",
      iconOnly: true,
      className: "meals-row-action",
      onClick: (event) => {
        // Without this the click would reach the row as well and open the note.
        event.stopPropagation();
        void this.regenerate(id);
      },
    });
    // A list that lacks either end of its range can't be regenerated from here.
    again.disabled = !from || !to;
    again.setAttribute("aria-label", `Regenerate ${title}`);
    // Null shows nothing, as it is not the same as 0, which reads "All done"; 4 reads "4 to buy".
    const status = openCount === null ? "" : openCount === 0 ? "All done" : `${openCount} to buy`;
    return buildElement(
      "div",
      {
        class: "meals-row",
        role: "button",
        tabindex: "0",
        "aria-label": [title, status].filter(Boolean).join(", "),
        "data-id": id,
        onClick: () => services.openNote(id),
        onKeydown: (event) => {
          // A div with the role of a button doesn't react to keys by itself. The check of the
          // target leaves Enter and Space on the inner Regenerate button to that button.
          if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
          // Keeps Space from scrolling the page.
          event.preventDefault();
          services.openNote(id);
        },
        onContextmenu: (event) => {
          event.preventDefault();
          openNoteMenu(id, event);
        },
      },
      buildElement("span", { class: "meals-row-icon" }, createIcon("list")),
      buildElement(
        "span",
        { class: "meals-row-text" },
        buildElement("span", { class: "meals-row-title", text: title }),
        buildElement("span", { class: "meals-row-sub", text: about.filter(Boolean).join(" · ") }),
      ),
      buildElement("span", {
        class: `meals-row-status${openCount === 0 ? " is-done" : ""}`,
        text: status,
      }),
      again,
    );
  }

  private async regenerate(id: string): Promise<void> {
    const { services } = this.ports;
    const { data } = services;
    // Declining yields null inside the attempt, so it ends as quietly as a result that is missing.
    const done = await services.attempt("The list could not be regenerated.", async () =>
      (await agreeToTellNeeds(data, id, { listId: id }))
        ? data.regenerateShoppingList(id, "shopping-regenerate")
        : null,
    );
    if (!done?.value || services.isDestroyed) return;
    const { added, moved } = done.value;
    services.announce(`Regenerated · ${added} added${moved > 0 ? ` · ${moved} moved to Extra` : ""}`, id);
  }

  /** Makes a list of what is planned for some days. */
  async createList({ from, to }: DateRange): Promise<void> {
    const { services } = this.ports;
    const { data } = services;
    // Set by save, because the dialog itself resolves to the choice and not to the new list. Still
    // null afterwards means that nothing was generated.
    let created: string | null = null;
    await showShoppingListDialog({
      from,
      to,
      staplesMode: getSettings().mealPlanning.staplesMode,
      // The dialog keeps the order it is given, so the sorting happens here, with the slots as
      // they are set at that moment.
      listMeals: (range) => inOrderOfDay(data.listMeals(range), readPlannerSettings().slots),
      hasIngredients(recipeId) {
        const recipe = data.getFile(recipeId);
        // Only a list of names known to be empty counts as having no ingredients; where the names
        // are missing altogether, the recipe passes. A file that is absent, locked or no recipe
        // does not.
        return recipe?.type === "recipe" && !recipe.locked && recipe.mealPlanning?.ingredientNames?.length !== 0;
      },
      async save(choice) {
        // Answers false before anything is generated.
        if (!(await agreeToTellNeeds(data, null, choice))) return false;
        created = await data.generateShoppingList(choice, "shopping-generate");
        return true;
      },
    });
    if (!created || services.isDestroyed) return;
    services.announce("Shopping list created.", created);
    // The panel may have left the page while the dialog was open; then there is nothing to redraw.
    if (this.panel.isConnected) this.refresh();
  }
}

/** Lunch before dinner, as the week has them. Slots that the settings no longer name come last. */
function inOrderOfDay(meals: readonly MealEntry[], slots: readonly string[]): MealEntry[] {
  const placeOf = ({ slot }: MealEntry) => {
    const place = slots.indexOf(matchMealSlot(slot, slots));
    // With three slots, a meal in the second gets 1 and one that is not found gets 3, behind them
    // all.
    return place < 0 ? slots.length : place;
  };
  // Works on a copy, leaving the given array as it is. The sort is stable, so meals of the same
  // day and slot keep their order.
  return meals.toSorted((a, b) => (a.date === b.date ? placeOf(a) - placeOf(b) : a.date < b.date ? -1 : 1));
}
