import { buildElement, type ElementChild } from "../../kit/build-element";
import { focusableElements, trapTab } from "../../kit/focus";
import { LetterSearch } from "../../kit/letter-search";
import type { PopoverHandle } from "../../kit/popover";
import type { SearchView } from "../contract/view";
import "./dropdown.css";

export interface DropdownOptions {
  /** The button that was pressed, or the event of the press. */
  readonly anchor: HTMLElement | Event;
  readonly label: string;
  /** Further classes. */
  readonly class?: string;
  readonly align?: "start" | "end";
  readonly onClose?: () => void;
}

export interface Dropdown {
  readonly element: HTMLElement;
  /** Builds the content anew and keeps the focus where it was. */
  redraw(): void;
  close(): void;
}

/**
 * Opens a menu of a search view. Arrows go from one control to the next, letters to an entry, Tab stays inside, Escape closes it. What it
 * holds is built by `build`, also for each `redraw`.
 */
export function openDropdown(
  view: SearchView,
  options: DropdownOptions,
  build: (dropdown: Dropdown) => readonly ElementChild[],
): Dropdown {
  const body = buildElement("div", { class: "quimbel-search-dropdown-body" });
  const letters = new LetterSearch();
  const handle: PopoverHandle = view.openMenu(
    {
      anchor: anchorOf(options.anchor),
      label: options.label,
      class: ["quimbel-search-dropdown", options.class].filter(Boolean).join(" "),
      ...(options.align && { align: options.align }),
      ...(options.onClose && { onClose: options.onClose }),
      onKey: (event) => moveByKey(event, body, letters),
    },
    body,
  );
  const dropdown: Dropdown = {
    element: handle.element,
    redraw() {
      if (handle.isClosed()) return;
      const at = focusableElements(body).indexOf(document.activeElement as HTMLElement);
      const key = (document.activeElement as HTMLElement | null)?.dataset?.["focusKey"];
      fill();
      const controls = focusableElements(body);
      const same = key === undefined ? undefined : controls.find(({ dataset }) => dataset["focusKey"] === key);
      if (at >= 0) (same ?? controls[Math.min(at, controls.length - 1)])?.focus();
      handle.reposition();
    },
    close: () => handle.close(),
  };
  fill();
  handle.reposition();
  const controls = focusableElements(body);
  (
    controls.find((control) => control.classList.contains("quimbel-search-dropdown-item--active")) ?? controls[0]
  )?.focus();
  return dropdown;

  function fill(): void {
    body.replaceChildren(...buildElement("div", null, build(dropdown) as ElementChild[]).childNodes);
  }
}

/** The button of a press. Menus hand on their own button in place of an event. */
export function anchorOf(from: HTMLElement | Pick<Event, "currentTarget">): HTMLElement {
  return "currentTarget" in from ? (from.currentTarget as HTMLElement) : from;
}

/** Sliders, lists and texts have a use for arrows themselves. */
const TAKES_ARROWS = 'select, input:not([type="checkbox"], [type="radio"]), textarea, [contenteditable="true"]';

function moveByKey(event: KeyboardEvent, body: HTMLElement, letters: LetterSearch): boolean {
  if (event.key === "Tab") {
    trapTab(event, body);
    return false;
  }
  const active = document.activeElement as HTMLElement | null;
  if (active?.matches(TAKES_ARROWS) || event.altKey || event.ctrlKey || event.metaKey) return false;
  const controls = focusableElements(body);
  const at = controls.indexOf(active as HTMLElement);
  const byArrow = {
    ArrowDown: controls[(at + 1) % controls.length],
    ArrowUp: controls.at(at <= 0 ? -1 : at - 1),
    Home: controls[0],
    End: controls.at(-1),
  }[event.key];
  const target = byArrow ?? letters.find(event, controls, at, ({ textContent }) => textContent.trim());
  if (!target) return false;
  event.preventDefault();
  event.stopPropagation();
  target.focus();
  return true;
}

// What the menus are made of

export function dropdownHeading(text: string): HTMLElement {
  return buildElement("div", { class: "quimbel-search-dropdown-heading", text });
}

export function dropdownSeparator(): HTMLElement {
  return buildElement("div", { class: "quimbel-search-dropdown-separator", role: "separator" });
}

export interface DropdownItemOptions {
  readonly text: string;
  readonly class?: string;
  /** Given, the entry is one of several choices. */
  readonly active?: boolean;
  readonly disabled?: boolean;
  readonly attributes?: Readonly<Record<string, unknown>>;
  readonly onClick: (event: MouseEvent) => void;
}

export function dropdownItem(options: DropdownItemOptions, ...children: ElementChild[]): HTMLButtonElement {
  const { active } = options;
  return buildElement(
    "button",
    {
      type: "button",
      class: ["quimbel-search-dropdown-item", active && "quimbel-search-dropdown-item--active", options.class]
        .filter(Boolean)
        .join(" "),
      "aria-pressed": active === undefined ? undefined : String(active),
      disabled: options.disabled,
      ...options.attributes,
      onClick: options.onClick,
    },
    ...children,
    options.text,
  );
}
