/*
 * Builds the popover in which a card's display mode, properties and paragraph count are set. There
 * is no save step: a control reports its change through `onChange` at once, as a partial look with
 * just the field it changed. `CardFieldLists` keeps its own copy of the chosen keys, because the
 * card in the options is a snapshot from the moment of opening. Ticking, dragging and arrow keys
 * all end in `select`, which stores the keys, reports them and draws both lists again.
 */
import Sortable from "sortablejs";
import { buildElement } from "../kit/build-element";
import { createIconButton } from "../kit/controls";
import { focusableElements } from "../kit/focus";
import { createIcon } from "../kit/icons";
import { openPopover, type PopoverHandle } from "../kit/popover";
import type { CardPropertyCandidate } from "../records/item-card/card-properties";
import { MAX_CARD_PREVIEW_PARAGRAPHS } from "../records/item-card/constants";
import type { ItemCardLook } from "../records/item-card/item-card";
import { fieldset, numberField, radioOptions, switchRow } from "../results/layouts/settings-menu/parts";
import "../results/layouts/settings-menu/card-properties-menu.css";
import "./card-menu.css";

export interface ItemCardMenuOptions {
  readonly trigger: HTMLElement;
  readonly card: ItemCardLook;
  /** What the note has to show. */
  readonly properties: readonly CardPropertyCandidate[];
  /** Only notes have properties and a text. */
  readonly showSummaryOptions: boolean;
  /** Hears what has changed, at once. */
  onChange(changes: Partial<ItemCardLook>): void;
  /**
   * Without it the rows have no edit button.
   */
  readonly onEditProperty?: (property: CardPropertyCandidate) => void;
  readonly onClose?: () => void;
}

/** Opens the settings of an item's card beside their button: how it shows, and which properties. */
export function openItemCardMenu(options: ItemCardMenuOptions): PopoverHandle {
  const { trigger, card, showSummaryOptions, onChange, onClose } = options;
  // `menu` is declared further down, so it is wrapped in an arrow that reads it when an edit
  // button is clicked. Reading it here directly would throw, as the constant isn't initialised
  // yet.
  const summary = buildElement(
    "div",
    { class: "item-card-menu-summary" },
    new CardFieldLists(options, () => menu.close()).element,
    switchRow({
      label: "Show property names",
      dataName: "card-field-labels",
      isOn: card.showFieldLabels,
      onChange: (showFieldLabels) => onChange({ showFieldLabels }),
    }),
    buildElement(
      "div",
      { class: "quimbel-search-card-preview-row" },
      buildElement("span", { text: "Paragraphs of the text" }),
      numberField({
        label: "Paragraphs of the text",
        dataName: "card-preview-paragraphs",
        value: card.previewParagraphs,
        max: MAX_CARD_PREVIEW_PARAGRAPHS,
        onChange: (previewParagraphs) => onChange({ previewParagraphs }),
      }).element,
    ),
  );
  // The block is hidden, not removed, so its controls keep their state while the mode goes to
  // "preview" and back. For anything but a note it stays hidden in both modes.
  const showSummary = (mode: ItemCardLook["displayMode"]) => {
    summary.hidden = !showSummaryOptions || mode !== "card";
  };
  showSummary(card.displayMode);
  const menu = openPopover(
    {
      anchor: trigger,
      label: "Card settings",
      class: "quimbel-search-card-settings",
      align: "end",
      ...(onClose && { onClose }),
    },
    buildElement("h3", { text: "Card" }),
    fieldset(
      "quimbel-search-card-mode",
      "Show",
      radioOptions({
        namePrefix: "item-card-mode",
        dataName: "card-display-mode",
        choices: [
          { value: "card", label: "Summary", hint: "Name, properties and the beginning of the text" },
          { value: "preview", label: "Content", hint: "All there is to see" },
        ],
        value: card.displayMode,
        onChoose: (displayMode) => {
          showSummary(displayMode);
          onChange({ displayMode });
          // Showing or hiding the summary changes the height of the popover, so it is placed again
          // after that.
          menu.reposition();
        },
      }),
    ),
    summary,
  );
  // The radio of the current mode comes before the property checkboxes, so the search for a
  // checked control stops there and not at a ticked property.
  focusableElements(menu.element)
    .find((control) => control.matches(":checked"))
    ?.focus();
  return menu;
}

/** The chosen properties in their order, and below them those that could be chosen. */
class CardFieldLists {
  readonly element = buildElement("div", { class: "item-card-menu-fields" });
  private selected: readonly string[];
  private sortable: Sortable | null = null;

  constructor(
    private readonly options: ItemCardMenuOptions,
    private readonly closeMenu: () => void,
  ) {
    this.selected = options.card.cardProperties;
    this.draw();
  }

  /**
   * Drawing replaces every row, and with it the control that had the focus. `focus` is therefore a
   * selector, looked up among the new rows, so that someone using the keyboard keeps their place.
   */
  private select(selected: readonly string[], focus?: string): void {
    this.selected = selected;
    this.options.onChange({ cardProperties: selected });
    this.draw();
    if (focus) this.element.querySelector<HTMLElement>(focus)?.focus();
  }

  private draw(): void {
    // The old instance is bound to a list that is about to be thrown away, so it goes first.
    this.sortable?.destroy();
    const { properties } = this.options;
    const chosen = this.selected.map(
      (key): CardPropertyCandidate =>
        // A property that this note lacks is still one of the card's.
        properties.find((property) => property.key === key) ?? {
          key,
          label: key.replace(/^custom:/, ""),
          source: "custom",
        },
    );
    // `filter` makes a new array, so sorting leaves the caller's `properties` in their order.
    // Labels that differ only in case or accents count as equal and are then ordered by key, which
    // keeps rows from swapping places between draws.
    const others = properties
      .filter(({ key }) => !this.selected.includes(key))
      .sort((a, b) => a.label.localeCompare(b.label, undefined, { sensitivity: "base" }) || (a.key < b.key ? -1 : 1));
    const list = buildElement(
      "ul",
      { class: "quimbel-search-card-field-list quimbel-search-card-field-list--selected" },
      chosen.map((property) => this.createRow(property, true)),
    );
    this.element.replaceChildren(
      buildElement("h4", { text: "Selected" }),
      chosen.length > 0
        ? list
        : buildElement("p", { class: "quimbel-search-card-field-empty", text: "No fields selected" }),
    );
    if (others.length > 0) {
      this.element.append(
        buildElement("h4", { text: "Available" }),
        buildElement(
          "ul",
          { class: "quimbel-search-card-field-list quimbel-search-card-field-list--unselected" },
          others.map((property) => this.createRow(property, false)),
        ),
      );
    }
    // With fewer than two rows there is nothing to reorder, and an empty selection doesn't even
    // put `list` on the page.
    this.sortable =
      chosen.length < 2
        ? null
        : Sortable.create(list, {
            animation: 150,
            handle: ".quimbel-search-card-field-drag-handle",
            // Rows are drawn in the order of `selected`, so the old index of a row finds its key.
            onEnd: ({ oldIndex = 0, newIndex = 0 }) => this.move(this.selected[oldIndex]!, newIndex),
          });
  }

  /**
   * `to` is the position in the finished list, after the key has been taken out. Moving "a" to 2
   * in [a, b, c] leaves [b, c] and gives [b, c, a].
   */
  private move(key: string, to: number): void {
    // This also stops ArrowUp on the first row, where `to` is -1, and ArrowDown on the last.
    if (to < 0 || to >= this.selected.length) return;
    const others = this.selected.filter((other) => other !== key);
    this.select(others.toSpliced(to, 0, key), `[data-card-field-key="${CSS.escape(key)}"] button`);
  }

  private createRow(property: CardPropertyCandidate, isSelected: boolean): HTMLElement {
    const { key, label, source } = property;
    const { onEditProperty } = this.options;
    const check = buildElement("input", {
      type: "checkbox",
      "data-card-property-key": key,
      // A newly ticked property goes to the end of the selection. The row changes lists, and the
      // focus follows its checkbox by key.
      onChange: () =>
        this.select(
          isSelected ? this.selected.filter((other) => other !== key) : [...this.selected, key],
          `[data-card-property-key="${CSS.escape(key)}"]`,
        ),
    });
    check.checked = isSelected;
    return buildElement(
      "li",
      { class: "quimbel-search-card-field-item", "data-card-field-key": key },
      isSelected &&
        buildElement(
          "button",
          {
            type: "button",
            class: "quimbel-search-card-field-drag-handle",
            title: `Drag to reorder ${label}`,
            "aria-label": `Drag to reorder ${label}`,
            onKeydown: (event) => {
              const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
              if (step === 0) return;
              // Keeps the arrow keys from scrolling as well. Other keys have returned before this,
              // so Enter, Space and Tab work as usual.
              event.preventDefault();
              this.move(key, this.selected.indexOf(key) + step);
            },
          },
          createIcon("drag"),
        ),
      buildElement("label", { class: "kit-check" }, check, label, source === "custom" && " (custom)"),
      onEditProperty &&
        createIconButton({
          label: `Edit ${label}`,
          icon: "edit",
          onClick: () => {
            // The menu closes before the handler runs, so whatever that opens doesn't compete with
            // it.
            this.closeMenu();
            onEditProperty(property);
          },
        }),
    );
  }
}
