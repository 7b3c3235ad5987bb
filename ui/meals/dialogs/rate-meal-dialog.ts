/*
 * Asks for one to five stars and an optional note on a meal. The star picker keeps the rating
 * itself and redraws after each change, and Save reads it together with the trimmed note. Cancel
 * resolves with null for the whole result, while a result whose rating is null means that Save was
 * pressed with no stars set.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { keepDialogField } from "../../note-session/half-typed-field";
import { mealField, openMealDialog, type SaveMeal } from "./meal-dialog";
import { isRating, MEAL_RATING_WORDS } from "./meal-labels";

export interface RateMealOptions {
  readonly mealId: string;
  readonly title: string;
  readonly subtitle: string;
  readonly rating?: number | null;
  readonly save: SaveMeal<RateMealResult>;
}

export interface RateMealResult {
  /** Null when the stars were cleared. */
  readonly rating: number | null;
  /**
   * Trimmed, and empty when nothing was written.
   */
  readonly note: string;
}

/** Asks how a meal was. */
export function showRateMealDialog(options: RateMealOptions): Promise<RateMealResult | null> {
  const { mealId, title, subtitle, rating, save } = options;
  const dialog = openMealDialog({ heading: `Rate ${title}`, subtitle, width: "440px", save });
  // A stored value that isn't a whole number from 1 to 5 starts the picker without stars.
  const stars = new StarPicker(isRating(rating) ? rating : null);
  const note = buildElement("textarea", {
    class: "kit-input mp-input mp-textarea",
    rows: 3,
    placeholder: "What would you change next time?",
    "aria-label": "Note",
  });
  dialog.body.append(
    mealField("Rating", stars.element),
    mealField("Note (optional)", note, { hint: "Added to the meal note." }),
  );
  keepDialogField(note, { at: "meal-rating", noteId: mealId });
  dialog.button("Cancel", () => dialog.close(null));
  dialog.button("Save", () => dialog.close({ rating: stars.rating, note: note.value.trim() }), { primary: true });
  stars.focus();
  return dialog.closed;
}

/**
 * Works as one radio group: Tab reaches a single star, and the arrow keys move on from there. Each
 * change goes through `draw`, which derives classes, checked state and tab order from `rating` and
 * `hovered`.
 */
class StarPicker {
  readonly element: HTMLElement;
  private readonly stars: readonly HTMLButtonElement[];
  private readonly hint = buildElement("span", { class: "kit-field-hint", "aria-live": "polite" });
  /**
   * Only a preview under the mouse; it never becomes the rating without a click.
   */
  private hovered: number | null = null;

  constructor(public rating: number | null) {
    this.stars = MEAL_RATING_WORDS.map((word, index) => {
      const star = index + 1;
      return buildElement("button", {
        type: "button",
        class: "mp-star",
        role: "radio",
        "aria-label": `${countOf(star, "star")} — ${word}`,
        text: "★",
        // A click on the star that is the rating already takes the rating away, the one way back
        // to null.
        onClick: () => this.set(this.rating === star ? null : star),
        onMouseenter: () => this.hover(star),
        onMouseleave: () => this.hover(null),
        onKeydown: (event) => this.pressKey(event),
      });
    });
    this.element = buildElement(
      "div",
      { class: "mp-stars-row" },
      buildElement("div", { class: "mp-stars", role: "radiogroup", "aria-label": "Rating" }, this.stars),
      this.hint,
    );
    this.draw();
  }

  focus(): void {
    // Without a rating this is the first star, the same one that `draw` leaves reachable by Tab.
    this.stars[(this.rating ?? 1) - 1]!.focus();
  }

  private set(rating: number | null): void {
    this.rating = rating;
    this.draw();
  }

  private hover(star: number | null): void {
    this.hovered = star;
    this.draw();
  }

  private pressKey(event: KeyboardEvent): void {
    const { rating } = this;
    // Without a rating both directions land on one star: 0 + 1 going up, 2 - 1 going down. At the
    // ends the value stays at 5 or 1, so the keys can't clear it.
    if (event.key === "ArrowRight" || event.key === "ArrowUp") this.set(Math.min(5, (rating ?? 0) + 1));
    else if (event.key === "ArrowLeft" || event.key === "ArrowDown") this.set(Math.max(1, (rating ?? 2) - 1));
    else return;
    event.preventDefault();
    // Comes after `set`, since the focus goes to the star that the new rating names.
    this.focus();
  }

  private draw(): void {
    // Hovering the fourth star over a rating of 2 lights four and says "Great", while the second
    // stays the checked one.
    const shown = this.hovered ?? this.rating ?? 0;
    this.stars.forEach((button, index) => {
      button.classList.toggle("is-on", index < shown);
      button.setAttribute("aria-checked", String(index + 1 === this.rating));
      button.tabIndex = index + 1 === (this.rating ?? 1) ? 0 : -1;
    });
    // With nothing to show the index is -1, which finds no word and so gives the prompt.
    this.hint.textContent = MEAL_RATING_WORDS[shown - 1] ?? "Tap a star";
  }
}
