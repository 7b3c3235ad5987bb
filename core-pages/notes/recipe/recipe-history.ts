/*
 * Draws the history of one recipe: a toggle that sums up its meals, and a list of rows that opens
 * with it. `load` fetches the meals and passes to `draw`, which builds the contents of both
 * elements anew from the fields; a press on the toggle, showing more rows and a saved rating end
 * there as well. Once the list is open, `draw` has the texts of the first few meals read one after
 * another. They are kept by meal id and shown by a second drawing.
 */
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { createIcon } from "../../../ui/kit/icons";
import { createMoreButton, VALUES_AT_ONCE } from "../../../ui/kit/more-button";
import { mealWeekdayDate, ratingStars } from "../../../ui/meals/dialogs/meal-labels";
import { showRateMealDialog } from "../../../ui/meals/dialogs/rate-meal-dialog";
import { setMealExtras } from "../../../ui/records/meals/meal-extras";
import { mealSlotLabel } from "../../../ui/records/meals/slots";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import type { MealEntry } from "../../../ui/vault/meals/contracts/meals";

export interface RecipeHistoryPorts {
  readonly noteId: string;
  readonly data: Pick<VaultDataLayer, "listRecipeMeals" | "get" | "rateMeal">;
  /**
   * Asked when the rating dialog opens, so a title changed since then counts. On null the meal's
   * own `recipeTitle` stands in.
   */
  readonly titleOf: () => string | null;
  readonly openNote: (noteId: string) => void;
  readonly tell: (message: string) => void;
}

/** What was written to the latest meals is worth reading again. */
const NOTES_READ = 5;
/**
 * The ellipsis is not counted, so a shortened note can have 161 characters.
 */
const LONGEST_NOTE = 160;

/** When the recipe was cooked, how it was, and when it is planned. */
export class RecipeHistory {
  readonly toggle = buildElement("button", {
    type: "button",
    class: "recipe-history-toggle",
    "aria-expanded": "false",
    onClick: () => {
      this.isExpanded = !this.isExpanded;
      this.draw();
    },
  });
  readonly list = buildElement("div", { class: "recipe-history", hidden: true });
  private meals: readonly MealEntry[] = [];
  private isExpanded = false;
  /**
   * Grows with `showMore` and is not set back, so a list that is closed and opened again has as
   * many rows as before.
   */
  private shown = VALUES_AT_ONCE;
  /** What was written to each meal, once it is read. */
  private readonly notes = new Map<string, string>();
  /**
   * The number of the latest run of `readNotes`. An older run sees that it has changed and gives
   * up.
   */
  private loads = 0;
  private isDestroyed = false;

  constructor(private readonly ports: RecipeHistoryPorts) {
    this.load();
  }

  load(): void {
    // When the listing throws, the meals from the last good one stay and are drawn again. At the
    // first load that is the empty list.
    try {
      this.meals = this.ports.data.listRecipeMeals(this.ports.noteId);
    } catch (error) {
      console.warn("[recipe-header] the history could not be listed", error);
    }
    this.draw();
  }

  /**
   * Keeps answers that come late from drawing. The two elements stay where they are.
   */
  destroy(): void {
    this.isDestroyed = true;
  }

  private draw(): void {
    const { meals, isExpanded, toggle, list } = this;
    const cooked = meals.filter(({ status }) => status === "cooked").length;
    const planned = meals.length - cooked;
    const summary =
      meals.length === 0 ? "never cooked" : `${cooked} cooked${planned > 0 ? ` · ${planned} planned` : ""}`;
    toggle.replaceChildren(createIcon("history", 14), summary, createIcon("chevron-down", 14));
    toggle.setAttribute("aria-expanded", String(isExpanded));
    list.hidden = !isExpanded;
    // A closed list keeps its old rows unseen, and no notes are read for it. Opening it builds the
    // rows anew.
    if (!isExpanded) return;
    const empty = "No meals reference this recipe yet. Plan it, then mark it cooked.";
    list.replaceChildren(
      ...(meals.length > 0
        ? [
            ...meals.slice(0, this.shown).map((meal) => this.createRow(meal)),
            ...createMoreButton(meals.length - this.shown, () => this.showMore()),
          ]
        : [buildElement("p", { class: "recipe-history-empty", text: empty })]),
    );
    // This leads back to `draw` when notes have come. The circle ends there, as the next run finds
    // nothing unread.
    void this.readNotes();
  }

  private showMore(): void {
    // The old count is the place of the first new row: after 5 rows, at 0 to 4, it is
    // `children[5]`. The pressed button goes when the rows are replaced, so the focus has to be
    // put somewhere.
    const next = this.shown;
    this.shown += VALUES_AT_ONCE;
    this.draw();
    this.list.children[next]?.querySelector("button")?.focus({ preventScroll: true });
  }

  private createRow(meal: MealEntry): HTMLElement {
    const { id, date, slot, servings, status, rating } = meal;
    const when = mealWeekdayDate(date);
    // Undefined before it is read and empty when nothing was written; neither gives a paragraph.
    const note = this.notes.get(id);
    return buildElement(
      "div",
      { class: "recipe-history-row" },
      buildElement(
        "button",
        {
          type: "button",
          class: "recipe-history-open",
          "aria-label": `Open the meal on ${when}`,
          onClick: () => this.ports.openNote(id),
        },
        buildElement("span", { text: when }),
        buildElement("span", {
          class: "recipe-history-meta",
          text: [mealSlotLabel(slot), servings && `×${servings}`].filter(Boolean).join(" · "),
        }),
      ),
      createStatus(meal),
      status === "cooked" &&
        createButton({
          label: rating ? "Change rating" : "Rate",
          kind: "quiet",
          small: true,
          onClick: () => void this.rate(meal),
        }),
      note && buildElement("p", { class: "recipe-history-note", text: note }),
    );
  }

  private async readNotes(): Promise<void> {
    // Any drawing of the open list during a run starts another. What the older run has stored
    // stays, so the new one goes on with the first meal still unread.
    const load = ++this.loads;
    const unread = this.meals.slice(0, NOTES_READ).filter(({ id }) => !this.notes.has(id));
    if (unread.length === 0) return;
    for (const { id } of unread) {
      // A note that fails to load is stored as an empty text too. Left out, it would count as
      // unread, and `draw` and `readNotes` would call each other without end.
      const note = await this.ports.data.get(id).catch(() => null);
      if (load !== this.loads || this.isDestroyed) return;
      this.notes.set(id, shortNote(note?.content ?? ""));
    }
    this.draw();
  }

  private async rate(meal: MealEntry): Promise<void> {
    const { id, date, slot, rating, recipeTitle } = meal;
    const rated = await showRateMealDialog({
      mealId: id,
      title: this.ports.titleOf() ?? recipeTitle ?? "this meal",
      subtitle: [mealWeekdayDate(date), mealSlotLabel(slot)].filter(Boolean).join(" · "),
      rating,
      save: (rated) => this.ports.data.rateMeal(id, rated, "recipe-header"),
    });
    if (!rated) return;
    // Has to come before `load`: the drawing in there reads the text again only if it is no longer
    // in the map.
    this.notes.delete(id);
    if (!this.isDestroyed) this.load();
  }
}

/**
 * The order counts: a cooked meal without a rating passes the first case and gets the plain chip.
 * A status that is neither cooked nor skipped reads as planned.
 */
function createStatus({ status, rating }: MealEntry): ElementChild {
  if (status === "cooked" && rating) {
    return buildElement("span", {
      class: "recipe-history-stars",
      role: "img",
      "aria-label": `Rated ${rating} of 5`,
      text: ratingStars(rating),
    });
  }
  if (status === "cooked") return buildElement("span", { class: "mp-chip mp-chip--ok", text: "Cooked" });
  if (status === "skipped") return buildElement("span", { class: "mp-chip mp-chip--muted", text: "Skipped" });
  return buildElement("span", { class: "mp-chip", text: "Planned" });
}

/** What was written to a meal besides the things to buy. */
function shortNote(body: string): string {
  // Headings go first, because the pattern needs the line starts that the next step removes. "##
  // Notes", "Too salty," and "less next time" on three lines become "Too salty, less next time".
  const text = setMealExtras(body, [])
    .replace(/^#{1,6}\s.*$/gm, "")
    .replace(/\s+/g, " ")
    .trim();
  return text.length > LONGEST_NOTE ? `${text.slice(0, LONGEST_NOTE).trimEnd()}…` : text;
}
