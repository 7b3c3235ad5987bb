/*
 * Runs a combobox field whose text input shows the chosen label and, once typed in, filters a
 * popup list of options. Opening or typing sets the query and the active index. Rendering turns
 * them into the items that mouse and keyboard then choose from by index. A choice stores the
 * value, closes the list and reports it last. The popup is null whenever the list is closed, and
 * most steps check that first. Adding an option is asynchronous, so its result is checked against
 * a picker destroyed meanwhile.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { keepTyping } from "../../kit/keep-typing";
import type { ColorPair, ListOption } from "../../note/properties/definition";
import { normalizeListOption } from "../../note/properties/list-option";
import { ownValue } from "../../note/properties/plain-data";
import { noteTitleKey } from "../../note/title-key";
import { foldText } from "../../search/fold-text";
import { type Dropdown, openDropdown } from "./dropdown";
import { createListOptionMarker } from "./list-option";
import { optionLabel } from "./option-label";
import "./list-property-picker.css";

export interface ListPropertyPickerOptions {
  readonly value?: string;
  readonly options?: readonly (string | ListOption)[];
  readonly optionLabels?: Readonly<Record<string, string>>;
  readonly optionColors?: Readonly<Record<string, ColorPair>>;
  readonly optionIcons?: Readonly<Record<string, string>>;
  /**
   * Has no effect without onAddOption: the row for a new option needs both.
   */
  readonly allowNewOptions?: boolean;
  /** Adds a choice to the property. The answer is the choice as it was added. */
  readonly onAddOption?: (text: string) => Promise<ListOption | string | null | undefined>;
  /**
   * Called for each choice, also when the chosen value is the present one, but not by update().
   */
  readonly onChange?: (value: string) => void;
  readonly onCancel?: () => void;
  /**
   * Only the default for a close() without an argument. Escape and leaving the field cancel
   * whatever it says.
   */
  readonly cancelOnDismiss?: boolean;
  readonly autoOpen?: boolean;
  readonly disabled?: boolean;
  readonly ariaLabel?: string;
}

/**
 * Told apart by which key is present, so an item must never carry both.
 */
type Item = { readonly option: ListOption } | { readonly add: string };

interface OpenList {
  readonly list: HTMLElement;
  readonly dropdown: Dropdown;
}

/**
 * Shared by all pickers, so that two lists never get the same id. The input refers to its list and
 * active row by id.
 */
let lastListNumber = 0;

/** A field that chooses one of a property's options, and may add new ones. */
export class ListPropertyPicker {
  readonly el: HTMLElement;
  readonly input: HTMLInputElement;
  private readonly marker = buildElement("span", { class: "list-property-picker__marker" });
  private value: string;
  private options: readonly ListOption[];
  private popup: OpenList | null = null;
  /**
   * What was drawn last. The data-index of a row is its position here, so the two must change
   * together.
   */
  private items: readonly Item[] = [];
  private active = 0;
  /**
   * Kept apart from the input's text: on opening, the input shows the present label while the
   * empty query still lists every option.
   */
  private query = "";
  private error = "";
  /**
   * While true, a further choice is ignored and losing the focus does not close the list.
   */
  private isAdding = false;
  private isDestroyed = false;
  private isDisabled: boolean;

  constructor(private readonly settings: ListPropertyPickerOptions = {}) {
    this.value = settings.value ?? "";
    this.options = (settings.options ?? []).map(normalizeListOption);
    this.isDisabled = settings.disabled ?? false;
    this.input = buildElement("input", {
      type: "text",
      class: "list-property-picker__input",
      role: "combobox",
      "aria-autocomplete": "list",
      "aria-haspopup": "listbox",
      "aria-expanded": "false",
      "aria-label": settings.ariaLabel ?? "List property",
      autocomplete: "off",
      spellcheck: "false",
      disabled: this.isDisabled,
      onFocus: () => this.open({ selectText: true }),
      // A click on an input that already has the focus fires no focus event, so this reopens a
      // list that was closed by a choice or by Escape.
      onClick: () => this.open({ selectText: true }),
      onInput: () => this.search(),
      onKeydown: (event) => this.takeKey(event),
      onKeyup: (event) => event.stopPropagation(),
      // During blur the next element does not have the focus yet. The timeout lets leave() see
      // where it went.
      onBlur: () => setTimeout(() => this.leave()),
    });
    this.el = buildElement(
      "div",
      { class: "list-property-picker" },
      this.marker,
      this.input,
      buildElement(
        "span",
        { class: "list-property-picker__chevron", onMousedown: (event) => this.pressChevron(event) },
        createIcon("chevron-down", 14),
      ),
    );
    this.showValue();
    if (settings.autoOpen) {
      // Waits until the caller has had a chance to put the element into the document, as a
      // detached input can't take the focus.
      queueMicrotask(() => {
        if (this.isDestroyed) return;
        this.input.focus();
        this.open({ selectText: true });
      });
    }
  }

  getValue(): string {
    return this.value;
  }

  /** With those that were added meanwhile. */
  getOptions(): readonly ListOption[] {
    // Copies, so that a caller who changes an option's fields doesn't change the picker's own.
    return this.options.map((option) => ({ ...option }));
  }

  open({ selectText = false }: { readonly selectText?: boolean } = {}): void {
    if (this.popup || this.isDestroyed || this.isDisabled) return;
    this.query = "";
    this.error = "";
    // The empty query filters nothing out, so a position among the choices is also one among the
    // items. A value that isn't found gives -1, which becomes the first row.
    this.active = Math.max(
      0,
      this.choices().findIndex(({ value }) => value === this.value),
    );
    lastListNumber += 1;
    const id = `list-property-options-${lastListNumber}`;
    const list = buildElement("div", { class: "list-property-picker__list", role: "listbox", tabindex: "-1", id });
    list.setAttribute("aria-label", this.settings.ariaLabel ?? "List property");
    const element = buildElement("div", { class: "kit-raised list-property-picker__popover" }, list);
    const dropdown = openDropdown({
      field: this.el,
      element,
      minWidth: 220,
      minHeight: 72,
      onDismiss: (how) => {
        this.close(true);
        if (how === "escape") this.input.select();
      },
    });
    // Must be set before render(), which does nothing without a popup.
    this.popup = { list, dropdown };
    this.input.setAttribute("aria-expanded", "true");
    this.input.setAttribute("aria-controls", id);
    this.render();
    this.activeElement()?.scrollIntoView?.({ block: "nearest" });
    if (selectText) this.input.select();
  }

  /**
   * Drops whatever was typed and shows the stored value again. Without an open list it does
   * nothing, so onCancel is not called twice for one list.
   */
  close(cancel = this.settings.cancelOnDismiss ?? false): void {
    const { popup } = this;
    if (!popup) return;
    // Cleared before the dropdown closes, so that a nested call returns at once.
    this.popup = null;
    popup.dropdown.close();
    this.items = [];
    this.error = "";
    this.input.setAttribute("aria-expanded", "false");
    this.input.removeAttribute("aria-controls");
    this.input.removeAttribute("aria-activedescendant");
    this.showValue();
    if (cancel) this.settings.onCancel?.();
  }

  setEnabled(enabled: boolean): void {
    this.isDisabled = !enabled;
    this.input.disabled = !enabled;
    if (!enabled) this.close(false);
  }

  update(value: string): void {
    // The same value leaves an open list and its typed text alone.
    if (value === this.value) return;
    this.close(false);
    this.value = value;
    this.showValue();
  }

  destroy(): void {
    // Set first, so that the list can't open again and an addition still under way reports no
    // value. The element itself stays where the caller put it.
    this.isDestroyed = true;
    this.close(false);
  }

  private labelOf(value: string): string {
    return optionLabel(value, this.settings.optionLabels);
  }

  private markerFor(option: ListOption): HTMLElement | null {
    const { optionColors, optionIcons } = this.settings;
    const icon = ownValue(optionIcons, option.value) ?? option.icon;
    // Colours set for the value replace the option's own as a whole; the two are not merged.
    return createListOptionMarker({ ...(icon && { icon }), colors: ownValue(optionColors, option.value) ?? option });
  }

  private showValue(): void {
    // An empty value leaves the input empty instead of showing the label that its row has in the
    // list.
    this.input.value = this.value === "" ? "" : this.labelOf(this.value);
    const option = this.options.find(({ value }) => value === this.value) ?? { value: this.value };
    const marker = this.markerFor(option);
    // A value without colours of its own needs no room for any.
    this.marker.replaceChildren(...(marker?.hasChildNodes() ? [marker] : []));
  }

  private search(): void {
    // Comes before the query is set, because opening resets it. It selects no text either, or the
    // next letter would overwrite the one just typed.
    this.open();
    this.query = this.input.value;
    this.active = 0;
    this.error = "";
    this.render();
  }

  /** The present value may be none of the options, as another program wrote it. Enter alone must not replace it. */
  private choices(): readonly ListOption[] {
    const isKnown = this.value === "" || this.options.some(({ value }) => value === this.value);
    return isKnown ? this.options : [...this.options, { value: this.value }];
  }

  private findItems(): Item[] {
    const { allowNewOptions, onAddOption } = this.settings;
    const query = normalizeForSearch(this.query);
    const textsOf = ({ value }: ListOption) => [normalizeForSearch(value), normalizeForSearch(this.labelOf(value))];
    const choices = this.choices();
    const found: Item[] = choices
      .filter((option) => textsOf(option).some((text) => text.includes(query)))
      .map((option) => ({ option }));
    // Stricter than the filter above. With “Café” as an option, “cafe” names it and adds nothing,
    // while “Cafè” still finds it but is offered as new as well.
    const isNamed = ({ value }: ListOption) =>
      isSameName(this.query, value) || isSameName(this.query, this.labelOf(value));
    const isNew = query !== "" && !choices.some(isNamed);
    return isNew && allowNewOptions && onAddOption ? [...found, { add: this.query.trim() }] : found;
  }

  private render(): void {
    const { popup } = this;
    if (!popup) return;
    this.items = this.findItems();
    // Keeps the index within a list that became shorter: 5 of 2 items becomes 1. An empty list
    // gives 0, where choose() finds no item and stops.
    this.active = Math.max(0, Math.min(this.active, this.items.length - 1));
    const { list } = popup;
    list.replaceChildren();
    if (this.error) {
      const kind = "list-property-picker__status list-property-picker__status--error";
      list.append(buildElement("div", { class: kind, role: "alert", text: this.error }));
    }
    if (this.items.length === 0) {
      list.append(buildElement("div", { class: "list-property-picker__status", text: "No matching options" }));
    }
    list.append(...this.items.map((item, index) => this.buildItem(item, index, list.id)));
    // The number of rows may have changed the height, so the dropdown is placed anew.
    popup.dropdown.place();
    this.showActive();
  }

  private buildItem(item: Item, index: number, listId: string): HTMLElement {
    const element = buildElement("div", {
      id: `${listId}-option-${index}`,
      class: "list-property-picker__option",
      role: "option",
      "data-index": index,
      onMousemove: () => {
        if (this.active === index) return;
        this.active = index;
        this.showActive();
      },
      // Keeps the focus in the input. Otherwise its blur could close the list before the click
      // arrives.
      onMousedown: (event) => event.preventDefault(),
      onClick: () => void this.choose(index),
    });
    if ("add" in item) {
      element.classList.add("list-property-picker__option--add");
      element.textContent = this.isAdding ? `Adding “${item.add}”…` : `Add new “${item.add}”`;
      return element;
    }
    const label = buildElement("span", {
      class: "list-property-picker__option-label",
      text: this.labelOf(item.option.value),
    });
    // The empty string stands for a missing marker, since append() would write null out as text.
    element.append(this.markerFor(item.option) ?? "", label);
    return element;
  }

  private activeElement(): HTMLElement | null {
    return this.popup?.list.querySelector<HTMLElement>(`[data-index="${this.active}"]`) ?? null;
  }

  /**
   * The focus stays in the input, so the active row is marked by class and aria-selected, and
   * named to assistive technology by aria-activedescendant.
   */
  private showActive(): void {
    const active = this.activeElement();
    for (const option of this.popup?.list.querySelectorAll<HTMLElement>("[data-index]") ?? []) {
      option.classList.toggle("is-selected", option === active);
      option.setAttribute("aria-selected", String(option === active));
    }
    if (active) this.input.setAttribute("aria-activedescendant", active.id);
    else this.input.removeAttribute("aria-activedescendant");
  }

  private async choose(index: number): Promise<void> {
    const item = this.items[index];
    if (!item || this.isAdding) return;
    if ("option" in item) {
      this.take(item.option.value);
      return;
    }
    // Whoever knows that it will be there goes on with the next field or cell.
    const handOverTyping = keepTyping();
    const value = await this.add(item.add);
    // The picker may have been destroyed during the wait. A failed addition gives null and leaves
    // the list open with its error.
    const isTaken = value !== null && !this.isDestroyed;
    if (isTaken) this.take(value);
    handOverTyping(isTaken);
  }

  private take(value: string): void {
    // Set before closing, which writes the stored value back into the input. If the list is closed
    // already, close() returns early, hence the showValue() after it.
    this.value = value;
    this.close(false);
    this.showValue();
    // Whoever went on while an option was being added stays there.
    if (document.activeElement === document.body) {
      // Taking the focus opens the list through onFocus, so it has to be closed once more.
      this.input.focus();
      this.close(false);
    }
    this.settings.onChange?.(value);
  }

  /** The value of the new choice, or null when it could not be added. */
  private async add(text: string): Promise<string | null> {
    this.isAdding = true;
    this.error = "";
    this.render();
    try {
      // An answer of null or undefined means that the text was added as it was typed.
      const added = normalizeListOption((await this.settings.onAddOption?.(text)) ?? text);
      // If the answer names an option that is there already, that option's value is taken and the
      // list gets no duplicate.
      const known = this.options.find(({ value }) => isSameName(added.value, value));
      if (!known) this.options = [...this.options, added];
      return (known ?? added).value;
    } catch (error) {
      // Anything thrown that isn't an Error, or has an empty message, gets the general text.
      this.error = (error instanceof Error && error.message) || "Could not add option";
      return null;
    } finally {
      // Reset before rendering, so that after a failure the row offers to add again.
      this.isAdding = false;
      if (!this.isDestroyed) this.render();
    }
  }

  private leave(): void {
    // An addition that is under way still chooses its value.
    if (!this.isAdding && !this.el.contains(document.activeElement)) this.close(true);
  }

  private pressChevron(event: MouseEvent): void {
    // Keeps the press from moving the focus, so that closing by the chevron doesn't count as
    // leaving the field.
    event.preventDefault();
    if (this.isDisabled) return;
    if (this.popup) {
      this.close(false);
      return;
    }
    this.input.focus();
    this.open({ selectText: true });
  }

  private takeKey(event: KeyboardEvent): void {
    // Neither the editor nor the table around the field may act on its keys; Tab and dialogs go by the page's own rules.
    event.stopPropagation();
    // While an input method composes text, Enter and the arrows belong to it.
    if (event.isComposing) return;
    const isStep = event.key === "ArrowDown" || event.key === "ArrowUp";
    if (isStep) {
      event.preventDefault();
      if (!this.popup) {
        // The first arrow only opens the list, at the present value, without taking a step.
        this.open();
        return;
      }
      const count = this.items.length;
      if (count === 0) return;
      // Wraps at both ends. Adding the count keeps the remainder from being negative: up from 0 of
      // 3 gives (0 - 1 + 3) % 3 = 2.
      this.active = (this.active + (event.key === "ArrowDown" ? 1 : -1) + count) % count;
      this.showActive();
      this.activeElement()?.scrollIntoView?.({ block: "nearest" });
    } else if (event.key === "Enter" && this.popup) {
      event.preventDefault();
      void this.choose(this.active);
    }
  }
}

/** Whether somebody who types this means the option. Accents may be left out, but other ones make another word. */
function isSameName(typed: string, option: string): boolean {
  // The sides are not alike: only the option is also compared without its accents, so swapping the
  // arguments changes the answer.
  const name = noteTitleKey(typed);
  return name === noteTitleKey(option) || name === normalizeForSearch(option);
}

/** Case, accents and blanks around a text make no difference. */
function normalizeForSearch(text: string): string {
  return foldText(text.trim());
}
