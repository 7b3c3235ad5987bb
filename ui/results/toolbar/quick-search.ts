import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import { QUICK_SEARCH_DELAY_MS } from "../constants";
import type { SearchView } from "../contract/view";

/**
 * Finds words within the results while they are typed. There is one for as long as the view is there: renders move
 * it, so that neither text nor caret nor a word that an input method composes is lost.
 */
export class QuickSearch {
  private readonly element: HTMLElement;
  private readonly toggle: HTMLButtonElement;
  private readonly field: HTMLElement;
  private readonly input: HTMLInputElement;
  private readonly clear: HTMLButtonElement;
  private isOpen = false;
  private isComposing = false;
  private isMoving = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** What the view looks for, as far as it came from here. */
  private applied = "";
  /** Where it goes after this render. */
  private slot: HTMLElement | null = null;
  private caret: readonly [number, number] | null = null;
  private toggleHadFocus = false;

  constructor(private readonly view: SearchView) {
    this.toggle = createIconButton({
      label: "Search results",
      icon: "search",
      onClick: () => (this.isShown() ? this.close() : this.open()),
      attributes: { class: "kit-icon-button quimbel-search-toolbar-btn quimbel-search-quick-toggle" },
    });
    this.input = buildElement("input", {
      type: "search",
      class: "quimbel-search-quick-input",
      placeholder: "Search results",
      "aria-label": "Search results",
      enterkeyhint: "search",
      autocomplete: "off",
      spellcheck: "false",
      onInput: () => {
        this.sync();
        if (!this.isComposing) this.applySoon();
      },
      onKeydown: (event) => this.takeKey(event),
      onBlur: () => this.leave(),
    });
    this.input.addEventListener("compositionstart", () => {
      this.isComposing = true;
    });
    this.input.addEventListener("compositionend", () => {
      this.isComposing = false;
      this.applySoon();
    });
    this.clear = buildElement(
      "button",
      {
        type: "button",
        class: "quimbel-search-quick-clear",
        "aria-label": "Clear search",
        title: "Clear search",
        onMousedown: (event) => event.preventDefault(),
        onClick: () => {
          this.input.value = "";
          this.apply();
          this.input.focus();
        },
      },
      createIcon("close", 12),
    );
    this.field = buildElement(
      "span",
      { class: "quimbel-search-quick-field" },
      buildElement("span", { class: "quimbel-search-quick-icon" }, createIcon("search", 14)),
      this.input,
      this.clear,
    );
    this.element = buildElement("div", { class: "quimbel-search-quick nodrag" }, this.toggle, this.field);
    this.sync();
  }

  /** Says where it goes once the render is done. */
  place(slot: HTMLElement): void {
    this.slot = slot;
  }

  /** Takes it out of what is about to be emptied. */
  detach(): void {
    const { root } = this.view;
    this.slot = null;
    if (!root.contains(this.element)) return;
    const { activeElement } = document;
    this.caret = activeElement === this.input ? [this.input.selectionStart ?? 0, this.input.selectionEnd ?? 0] : null;
    this.toggleHadFocus = activeElement === this.toggle;
    this.isMoving = true;
    if (root.parentElement) move(root.parentElement, this.element, root);
    else this.element.remove();
  }

  attach(): void {
    if (this.slot) move(this.slot, this.element, null);
    else this.element.remove();
    this.isMoving = false;
    const { quickSearch } = this.view;
    if (quickSearch !== this.applied) {
      // Something else took the words over, such as the view's filter.
      this.applied = quickSearch;
      this.input.value = quickSearch;
      this.isOpen = quickSearch !== "";
    }
    this.sync();
    if (this.caret && document.activeElement !== this.input) {
      this.input.focus({ preventScroll: true });
      this.input.setSelectionRange(...this.caret);
    } else if (this.toggleHadFocus && document.activeElement === document.body) {
      this.toggle.focus({ preventScroll: true });
    }
    this.caret = null;
    this.toggleHadFocus = false;
  }

  get isInUse(): boolean {
    return this.isShown();
  }

  open(): void {
    this.isOpen = true;
    // Where the controls are hidden, it has no place until it is asked for.
    if (!this.element.isConnected) this.view.render();
    this.sync();
    this.input.focus();
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.element.remove();
  }

  private close(): void {
    this.input.value = "";
    this.isOpen = false;
    this.apply();
    if (this.toggle.checkVisibility()) this.toggle.focus({ preventScroll: true });
    this.input.blur();
  }

  private applySoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.apply(), QUICK_SEARCH_DELAY_MS);
  }

  private apply(): void {
    clearTimeout(this.timer);
    if (this.view.isDestroyed) return;
    this.sync();
    const text = this.input.value.trim();
    if (text === this.view.quickSearch) return;
    this.applied = text;
    this.view.setQuickSearch(text);
    this.sync();
  }

  private isShown(): boolean {
    return this.isOpen || this.input.value !== "";
  }

  private sync(): void {
    const isShown = this.isShown();
    this.element.classList.toggle("quimbel-search-quick--open", isShown);
    this.element.classList.toggle("quimbel-search-quick--active", this.input.value.trim() !== "");
    this.toggle.classList.toggle("quimbel-search-toolbar-btn--active", isShown);
    this.toggle.setAttribute("aria-expanded", String(isShown));
    this.clear.hidden = this.input.value === "";
    // In a bar of its own there is nothing but the field.
    const isField = isShown || this.element.closest(".quimbel-search-quick-bar") !== null;
    this.field.hidden = !isField;
    this.toggle.hidden = isField;
  }

  private takeKey(event: KeyboardEvent): void {
    if (event.isComposing || this.isComposing) return;
    if (event.key === "Enter") this.apply();
    else if (event.key === "Escape") this.close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** An empty field that is left closes. In its own bar, the view takes the bar away with its next render. */
  private leave(): void {
    if (this.isMoving || this.input.value !== "" || !this.isOpen) return;
    this.isOpen = false;
    this.sync();
    if (this.element.closest(".quimbel-search-quick-bar")) {
      // A press that is under way must find its target where it stands.
      const settle = () => {
        if (document.activeElement !== this.input && this.input.value === "") this.view.render();
      };
      setTimeout(settle, 150);
    }
  }
}

/** Moves an element without taking its focus, its caret or what is being composed in it, where the browser can. */
function move(parent: Element, element: Element, before: Element | null): void {
  const { moveBefore } = parent as Element & { moveBefore?(element: Element, before: Element | null): void };
  if (moveBefore && parent.isConnected && element.isConnected) moveBefore.call(parent, element, before);
  else parent.insertBefore(element, before);
}
