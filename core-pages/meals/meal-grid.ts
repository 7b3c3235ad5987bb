/*
 * Draws one week of meals into a host element and turns clicks, keys and drags on the cards into
 * calls of the host's callbacks. It changes no meal itself: the host acts and hands in a new model
 * by update, which redraws the whole week as a table or an agenda, both built of the same cells
 * and cards. While a card is dragged the drawing waits, and it is made up for when the drag ends.
 * Presses that the model doesn't reflect yet are remembered by meal, so that a quick second press
 * goes on from the first.
 */
import { CookingPot, type IconNode, Refrigerator, StickyNote } from "lucide";
import { jsonEqual } from "../../shared/json/values";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { commandKey } from "../../ui/kit/command-key";
import { createIcon, type IconName } from "../../ui/kit/icons";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { ratingStars } from "../../ui/meals/dialogs/meal-labels";
import type { MealCard, MealDay, MealWeekModel } from "../../ui/meals/dialogs/week-model";
import "./meal-grid.css";
import "./meal-agenda.css";

/** What a dragged meal carries: its id. */
export const MEAL_CARD_DRAG_TYPE = "application/x-quimbel-meal";

/**
 * What the grid asks of its host. Without onRate there is neither a star nor a key for rating, and
 * without onContextMenu there is no menu button and the browser's own menu stays.
 */
export interface MealGridOptions {
  readonly el: HTMLElement;
  onAdd(dateKey: string, slot: string): void;
  onOpen(card: MealCard): void;
  /** Opens the meal's own note. */
  onOpenMeal(card: MealCard): void;
  /** Settles once the week shows it; so does the next. */
  onMove(card: MealCard, dateKey: string, slot: string): Promise<void> | void;
  /**
   * A skipped meal is asked to become cooked, just as a planned one is.
   */
  onStatus(card: MealCard, status: "planned" | "cooked"): Promise<void> | void;
  /**
   * Gives only the direction; the grid itself sets no limit to the servings.
   */
  onServings(card: MealCard, step: -1 | 1): void;
  onRemove(card: MealCard): void;
  onRate?(card: MealCard): void;
  onContextMenu?(card: MealCard, event: MouseEvent): void;
}

export interface MealGridHandle {
  /**
   * An equal model draws nothing anew, and one that comes during a drag is drawn when the drag
   * ends.
   */
  update(model: MealWeekModel): void;
  /** Shows the days below each other. */
  setCompact(isCompact: boolean): void;
  /**
   * Does nothing when the week on show has no such meal.
   */
  focusMeal(id: string): void;
  destroy(): void;
}

/**
 * A cell of the week. The slot is the id of a slot, by which moveByKey finds the row.
 */
interface Place {
  readonly dateKey: string;
  readonly slot: string;
}

/** What was asked for a meal by presses that the week doesn't show yet. The next press goes on from there. */
interface Asked {
  /**
   * Missing until a move is asked for; until then the place the card was drawn at counts.
   */
  readonly place?: Place;
  readonly status?: "planned" | "cooked";
}

/** Letters that a card surely has room for. */
const LONG_TITLE = 36;

/**
 * A record over the kinds, so that the compiler asks for an icon when a kind is added.
 */
const KIND_ICONS: Readonly<Record<MealCard["kind"], IconNode>> = {
  recipe: CookingPot,
  leftovers: Refrigerator,
  note: StickyNote,
};

/** A week of meals: a table of days and slots, or an agenda where there is no room for one. */
export function createMealGrid(options: MealGridOptions): MealGridHandle {
  return new MealGrid(options);
}

class MealGrid implements MealGridHandle {
  private readonly root = buildElement("div", { class: "meal-grid-root" });
  /**
   * Null until the first update; render draws nothing before that.
   */
  private model: MealWeekModel | null = null;
  private isCompact = false;
  /** The first day of the week for which the agenda was last scrolled to today. */
  private positionedWeek: string | null = null;
  /**
   * The element tells whether the dragged card is still in the document, and the place it came
   * from lets a drop on its own cell be ignored.
   */
  private drag: { readonly card: MealCard; readonly from: Place; readonly element: HTMLElement } | null = null;
  /** The week has changed while a card is being dragged, which a new drawing would take away. */
  private isStale = false;

  /**
   * By the id of the meal. An entry lasts from the first press until the act of the latest one is
   * done.
   */
  private readonly asked = new Map<string, Asked>();

  private readonly endStops: () => void;

  constructor(private readonly options: MealGridOptions) {
    options.el.append(this.root);
    // Done once for the root, which stays while its children are replaced by each drawing.
    this.endStops = joinTabStops(this.root, ".meal-card, .meal-add");
  }

  update(model: MealWeekModel): void {
    // Not every change in the vault shows in the week.
    if (jsonEqual(model, this.model)) return;
    // Kept even when render has to wait, as the later drawing reads it from here.
    this.model = model;
    this.render();
  }

  setCompact(isCompact: boolean): void {
    if (isCompact === this.isCompact) return;
    // Before the first update this is only remembered.
    this.isCompact = isCompact;
    this.render();
  }

  focusMeal(id: string): void {
    this.root.querySelector<HTMLElement>(`.meal-card[data-meal-id="${CSS.escape(id)}"]`)?.focus();
  }

  destroy(): void {
    this.endStops();
    this.root.remove();
  }

  private render(): void {
    const { model, root, isCompact } = this;
    if (!model) return;
    // Replacing the children would take the dragged card out of the document. A card that is no
    // longer connected holds nothing up, so a drag whose end was never told can't block the
    // drawings for good.
    if (this.drag?.element.isConnected) {
      this.isStale = true;
      return;
    }
    this.isStale = false;
    this.drag = null;
    // Read before the children are replaced, because an element that is removed loses the focus.
    const focused = this.findFocused();
    root.classList.toggle("is-compact", isCompact);
    root.replaceChildren(isCompact ? this.createAgenda(model) : this.createTable(model));
    // What is done by keys goes on at the same place.
    if (focused) root.querySelector<HTMLElement>(focused)?.focus({ preventScroll: true });
    // Only after the new drawing is in the document, since scrolling measures it.
    if (isCompact) this.showToday(model);
  }

  /** A selector of what has the focus, also in another drawing of the week. */
  private findFocused(): string | null {
    const active = document.activeElement;
    if (!active || !this.root.contains(active)) return null;
    const mealId = active.closest<HTMLElement>(".meal-card")?.dataset["mealId"];
    const action = (active as HTMLElement).dataset["action"];
    // The focus is on a card or on one of its buttons. For the check button of meal a, the
    // selector names the card by its id and then the button by its action, so the focus returns to
    // the button and not just to the card.
    if (mealId) {
      return `.meal-card[data-meal-id="${CSS.escape(mealId)}"]${action ? ` [data-action="${action}"]` : ""}`;
    }
    // Outside a card, an add button is found again by the date and slot of its cell. A day of the
    // strip has no cell around it and gives null.
    const { date, slot } = active.closest<HTMLElement>(".meal-cell")?.dataset ?? {};
    return slot === undefined ? null : `.meal-cell[data-date="${date}"][data-slot="${CSS.escape(slot)}"] .meal-add`;
  }

  // The table

  private createTable({ days, slots }: MealWeekModel): HTMLElement {
    const row = (...cells: ElementChild[]) => buildElement("div", { class: "meal-grid-row", role: "row" }, cells);
    // One column for the names of the slots and one for each day: seven days give 96px and seven
    // equal columns, which may become narrower than their content because their minimum is 0.
    return buildElement(
      "div",
      {
        class: "meal-grid",
        role: "grid",
        "aria-label": "Meals of the week",
        style: `grid-template-columns: 96px repeat(${days.length}, minmax(0, 1fr))`,
      },
      row(
        buildElement("div", { class: "meal-grid-corner", role: "gridcell" }),
        days.map(({ weekday, dayNumber, dayLabel, isToday }) =>
          buildElement(
            "div",
            {
              class: `meal-grid-day${isToday ? " is-today" : ""}`,
              role: "columnheader",
              "aria-label": dayLabel,
              "aria-current": isToday && "date",
            },
            buildElement("span", { class: "meal-grid-dow", text: weekday }),
            buildElement("span", { class: "meal-grid-dnum", text: dayNumber }),
          ),
        ),
      ),
      slots.map(({ label, extra }, index) =>
        row(
          buildElement("div", { class: `meal-grid-slot${extra ? " is-extra" : ""}`, role: "rowheader", text: label }),
          days.map((day) => this.createCell(day, index)),
        ),
      ),
    );
  }

  private createCell(day: MealDay, index: number): HTMLElement {
    const { dateKey, dayLabel, isToday } = day;
    // The cells of a day must be in the order of the model's slots, since the two are matched by
    // index.
    const { slot, cards } = day.cells[index]!;
    const place = { dateKey, slot };
    const cell = buildElement(
      "div",
      {
        class: `meal-cell${isToday ? " is-today" : ""}`,
        role: this.isCompact ? "group" : "gridcell",
        "aria-label": `${dayLabel}, ${slot}`,
        "data-date": dateKey,
        "data-slot": slot,
        onDragover: (event) => {
          // During dragover a browser tells the types of the data but not the data itself, so a
          // meal is recognised by its type.
          if (!this.drag && !event.dataTransfer?.types.includes(MEAL_CARD_DRAG_TYPE)) return;
          // Without this the browser wouldn't allow a drop here.
          event.preventDefault();
          if (event.dataTransfer) event.dataTransfer.dropEffect = "move";
          cell.classList.add("is-drop");
        },
        onDragleave: (event) => {
          // Going on to a child of the cell also fires dragleave; the mark goes only when the
          // pointer has left the cell as a whole.
          if (!cell.contains(event.relatedTarget as Node | null)) cell.classList.remove("is-drop");
        },
        onDrop: (event) => this.drop(event, place),
      },
      cards.map((card) => this.createCard(card, place)),
      buildElement(
        "button",
        {
          type: "button",
          class: "meal-add",
          "aria-label": `Add ${slot} on ${dayLabel}`,
          onClick: () => this.options.onAdd(dateKey, slot),
        },
        createIcon("add", 14),
        buildElement("span", { text: "Add" }),
      ),
    );
    return cell;
  }

  // A meal

  private createCard(card: MealCard, place: Place): HTMLElement {
    const { id, kind, title, meta, status, recipeMissing } = card;
    // The handlers keep the card and place as they were drawn, which is why toggle and moveByKey
    // look for something newer in the asked map. The label names a status only if it isn't
    // planned.
    const element = buildElement(
      "div",
      {
        class: [
          `meal-card meal-card--${kind}`,
          status === "cooked" && "is-cooked",
          status === "skipped" && "is-skipped",
        ]
          .filter(Boolean)
          .join(" "),
        role: "button",
        tabindex: "0",
        draggable: "true",
        "data-meal-id": id,
        "aria-label": [title, meta, status === "planned" ? "" : status].filter(Boolean).join(", "),
        onClick: () => this.options.onOpen(card),
        onKeydown: (event) => this.pressKey(event, card, place),
        onContextmenu: (event) => this.openMenu(event, card),
        onDragstart: (event) => this.startDrag(event, card, place, element),
        onDragend: () => this.endDrag(),
      },
      buildElement("span", { class: "meal-card-thumb" }, createIcon(KIND_ICONS[kind], 14)),
      buildElement("span", {
        class: `meal-card-title${recipeMissing ? " is-missing" : ""}`,
        text: title,
        // A card shows no more than a few lines.
        "data-tooltip": title.length > LONG_TITLE ? title : null,
      }),
      buildElement("span", { class: "meal-card-meta" }, meta, createStatus(card)),
      this.createActions(card),
    );
    return element;
  }

  private createActions(card: MealCard): HTMLElement {
    const { options } = this;
    const { kind, rating, status } = card;
    const isCooked = status === "cooked";
    // Content of one character, such as a plus sign, is shown as text; anything longer is taken as
    // the name of an icon.
    const button = (name: string, label: string, content: IconName | string, act: (event: MouseEvent) => void) =>
      buildElement(
        "button",
        {
          type: "button",
          class: "mp-icon-btn",
          "aria-label": label,
          "data-tooltip": label,
          "data-action": name,
          onClick: act,
        },
        content.length === 1 ? content : createIcon(content as IconName, 14),
      );
    const check = button("check", isCooked ? "Mark as planned" : "Mark as cooked", "check", () => this.toggle(card));
    const star = button("rate", rating ? `Rated ${rating} of 5 — change rating` : "Rate this meal", "favourite", () =>
      options.onRate?.(card),
    );
    check.classList.toggle("is-active", isCooked);
    star.classList.toggle("is-active", rating !== null);
    // Clicks stop here after the button has acted, as they would otherwise open the card around
    // it. The star is put in only for a cooked meal, as the key for rating works only then.
    return buildElement(
      "div",
      { class: "meal-card-actions", onClick: (event) => event.stopPropagation() },
      check,
      isCooked && options.onRate && star,
      kind === "recipe" && [
        button("fewer", "Fewer servings", "−", () => options.onServings(card, -1)),
        button("more", "More servings", "+", () => options.onServings(card, 1)),
      ],
      options.onContextMenu && button("menu", "More actions", "more", (event) => options.onContextMenu?.(card, event)),
    );
  }

  private toggle(card: MealCard): void {
    // Goes by what was last asked: a second press before the week is drawn again turns cooked back
    // into planned.
    const status = this.statusOf(card) === "cooked" ? "planned" : "cooked";
    void this.ask(card, { status }, () => this.options.onStatus(card, status));
  }

  /**
   * The status that presses have asked for, or else the one in the model.
   */
  private statusOf({ id, status }: MealCard): MealCard["status"] {
    return this.asked.get(id)?.status ?? status;
  }

  private async ask({ id }: MealCard, change: Asked, act: () => Promise<void> | void): Promise<void> {
    // A new object that adds to what was asked before, so that a move keeps a change of status
    // that is still under way. Being new, it also marks this press as the latest.
    const asked = { ...this.asked.get(id), ...change };
    this.asked.set(id, asked);
    await act();
    // Only the latest press clears the entry. When the earlier of two moves is done, it finds the
    // object of the later one here and leaves it, so that a third press still starts from the
    // second place.
    if (this.asked.get(id) === asked) this.asked.delete(id);
  }

  private openMenu(event: MouseEvent, card: MealCard): void {
    // Tested before the default is prevented, so that the browser's menu opens where the host has
    // none.
    if (!this.options.onContextMenu) return;
    event.preventDefault();
    this.options.onContextMenu(card, event);
  }

  private pressKey(event: KeyboardEvent, card: MealCard, place: Place): void {
    // Its buttons have keys of their own.
    if (event.target !== event.currentTarget) return;
    const { options } = this;
    const isCommand = event.ctrlKey || event.metaKey;
    const key = commandKey(event);
    // The order matters: the two combinations with Ctrl or Meta come first, the branch after them
    // leaves the others and those with Alt alone, and so the plain keys below needn't test for
    // them.
    if (isCommand && event.shiftKey && key.startsWith("arrow")) this.moveByKey(card, place, key);
    else if (isCommand && key === "o") options.onOpenMeal(card);
    else if (isCommand || event.altKey) return;
    else if (key === "enter") options.onOpen(card);
    else if (key === " ") this.toggle(card);
    else if (key === "delete" || key === "backspace") options.onRemove(card);
    else if (key === "r" && this.statusOf(card) === "cooked" && options.onRate) options.onRate(card);
    else return;
    // A key handled above goes no further, even if a move ended at the edge of the week. Other
    // keys have returned before this and keep their usual effect.
    event.preventDefault();
    event.stopPropagation();
  }

  /** To the next day or slot, as one would drag it. */
  private moveByKey(card: MealCard, shown: Place, key: string): void {
    const { days, slots } = this.model!;
    // A press may come before the week shows the last move, so the place asked for wins over the
    // drawn one. From Monday dinner, two quick presses to the right ask for Tuesday and then for
    // Wednesday.
    const { dateKey, slot } = this.asked.get(card.id)?.place ?? shown;
    const [day, row] = [days.findIndex((one) => one.dateKey === dateKey), slots.findIndex(({ id }) => id === slot)];
    const step = key === "arrowright" || key === "arrowdown" ? 1 : -1;
    const isSideways = key === "arrowright" || key === "arrowleft";
    // Left and right change the day, up and down the slot. Beyond an end there is no entry: with
    // lunch and dinner as slots, down from dinner looks for slots[2], finds nothing and asks for
    // no move.
    const [toDay, toSlot] = [days[isSideways ? day + step : day], slots[isSideways ? row : row + step]];
    if (!toDay || !toSlot) return;
    const place = { dateKey: toDay.dateKey, slot: toSlot.id };
    void this.ask(card, { place }, () => this.options.onMove(card, place.dateKey, place.slot));
  }

  // Dragging

  private startDrag(event: DragEvent, card: MealCard, from: Place, element: HTMLElement): void {
    // Set before dataTransfer is tested, as a drag within the grid goes by this field and not by
    // the data carried.
    this.drag = { card, from, element };
    element.classList.add("is-dragging");
    if (!event.dataTransfer) return;
    event.dataTransfer.setData(MEAL_CARD_DRAG_TYPE, card.id);
    // Lets the title be dropped as text elsewhere.
    event.dataTransfer.setData("text/plain", card.title);
    event.dataTransfer.effectAllowed = "move";
  }

  private drop(event: DragEvent, { dateKey, slot }: Place): void {
    event.preventDefault();
    // Read before endDrag clears it. The drag is ended before onMove is called, so that a model
    // given in answer is drawn at once.
    const { drag } = this;
    this.endDrag();
    // A card put back into its own cell asks for nothing.
    if (drag && (drag.from.dateKey !== dateKey || drag.from.slot !== slot)) {
      this.options.onMove(drag.card, dateKey, slot);
    }
  }

  /**
   * Runs on a drop and on dragend, which also comes when a drag is given up. A second run after a
   * drop finds nothing left to do.
   */
  private endDrag(): void {
    this.drag = null;
    for (const marked of this.root.querySelectorAll(".is-dragging, .is-drop")) {
      marked.classList.remove("is-dragging", "is-drop");
    }
    // Draws what update or setCompact had to hold back. The drag must be null by now, or render
    // would wait again.
    if (this.isStale) this.render();
  }

  // The agenda

  private createAgenda({ days, slots }: MealWeekModel): HTMLElement {
    // Each section takes its cells from createCell, so that dragging, keys and the return of the
    // focus work as in the table.
    return buildElement(
      "div",
      { class: "meal-compact" },
      buildElement(
        "nav",
        { class: "meal-strip", "aria-label": "Jump to day" },
        days.map(({ dateKey, dayLabel, weekday, dayNumber, isToday, count }) =>
          buildElement(
            "button",
            {
              type: "button",
              class: `meal-strip-day${isToday ? " is-today" : ""}`,
              "aria-label": dayLabel,
              "aria-current": isToday && "date",
              onClick: () => this.scrollToDay(dateKey, "smooth"),
            },
            buildElement("span", { class: "meal-strip-dow", text: weekday[0] }),
            buildElement("span", { class: "meal-strip-dnum", text: dayNumber }),
            buildElement("span", { class: `meal-strip-dot${count > 0 ? " is-on" : ""}` }),
          ),
        ),
      ),
      days.map((day) =>
        buildElement(
          "section",
          { class: `meal-agenda-day${day.isToday ? " is-today" : ""}`, "data-day": day.dateKey },
          buildElement("h2", {
            class: "meal-agenda-day-label",
            text: day.isToday ? `Today · ${day.dayLabel}` : day.dayLabel,
          }),
          slots.map(({ label, extra }, index) =>
            buildElement(
              "div",
              { class: `meal-agenda-slot${extra ? " is-extra" : ""}` },
              buildElement("span", { class: "meal-agenda-slot-label", text: label }),
              this.createCell(day, index),
            ),
          ),
        ),
      ),
    );
  }

  /** Once for each week, so that an edit doesn't move what one reads. */
  private showToday({ days }: MealWeekModel): void {
    const [first] = days;
    if (!first || first.dateKey === this.positionedWeek) return;
    const today = days.find(({ isToday }) => isToday);
    // The week counts as done when it has no today, when today is its first day anyway, or when
    // the scrolling worked. If nothing could be scrolled, it stays open and the next drawing tries
    // again.
    if (!today || today === first || this.scrollToDay(today.dateKey, "instant")) this.positionedWeek = first.dateKey;
  }

  /** Brings a day below the strip of days. False while nothing can be scrolled. */
  private scrollToDay(dateKey: string, behavior: ScrollBehavior): boolean {
    const section = this.root.querySelector(`[data-day="${dateKey}"]`);
    let scroller = section?.parentElement;
    // The nearest scrolling element may lie outside the grid, so it is looked for upwards by its
    // computed style.
    while (scroller && !/^(auto|scroll)$/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
    if (!section || !scroller) return false;
    const strip = this.root.querySelector(".meal-strip");
    // Values such as auto hold no number and count as 0.
    const pixels = (value: string) => Number.parseFloat(value) || 0;
    const { borderTopWidth, paddingTop } = getComputedStyle(scroller);
    const offset = strip ? pixels(borderTopWidth) + pixels(paddingTop) + pixels(getComputedStyle(strip).top) : 0;
    // How far the section is from its place below the strip. With the section at 500, the scroller
    // at 100, an offset of 16, a strip 48 high and a margin of 8, this gives 328; a negative
    // result scrolls up.
    const top =
      section.getBoundingClientRect().top -
      scroller.getBoundingClientRect().top -
      offset -
      (strip?.getBoundingClientRect().height ?? 0) -
      pixels(getComputedStyle(section).scrollMarginTop);
    scroller.scrollBy({ top, behavior });
    return true;
  }
}

/** What became of the meal. */
function createStatus({ status, rating }: MealCard): ElementChild {
  // Planned is the usual state and gets no chip.
  if (status === "planned") return null;
  if (status === "skipped") return buildElement("span", { class: "mp-chip mp-chip--muted", text: "Skipped" });
  // A rating shows only here, so a meal that isn't cooked shows none even if it has one.
  return [
    buildElement("span", { class: "mp-chip mp-chip--ok" }, createIcon("check", 12), " Cooked"),
    rating !== null &&
      buildElement("span", {
        class: "meal-card-rating",
        role: "img",
        "aria-label": `Rated ${rating} of 5`,
        text: ratingStars(rating),
      }),
  ];
}
