import { buildElement } from "../../../kit/build-element";
import { createDateRow, formatWrittenDate } from "./date-menu";
import { parseDatePhrase } from "./date-phrases";
import "../menu-tooltips.css";
import "./menus.css";

/** The date menu of a text input. The dialog around it decides which keys accept and dismiss. */
export interface InputDateMenu {
  isOpen(): boolean;
  /** Moves into the menu; false when it isn't open. Until then Enter belongs to the dialog. */
  enter(): boolean;
  /** Whether somebody moved into the menu. */
  isEntered(): boolean;
  /** True when a date was put in. */
  accept(): boolean;
  dismiss(): boolean;
}

/** Offers the date for a phrase that ends at the caret of an input. The menu stands below `container`. */
export function attachDateMenu(
  input: HTMLInputElement,
  { container, testId }: { readonly container: HTMLElement; readonly testId?: string },
): InputDateMenu {
  const menu = buildElement("div", {
    class: "kit-raised cm-date-menu input-date-menu",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Dates",
    hidden: true,
    ...(testId && { "data-testid": testId }),
  });
  container.append(menu);
  let isEntered = false;
  let suggestion: { readonly from: number; readonly to: number; readonly formatted: string } | null = null;

  input.addEventListener("input", () => {
    const phrase = parseDatePhrase(input.value.slice(0, input.selectionStart ?? input.value.length));
    if (!phrase) {
      close();
      return;
    }
    const formatted = formatWrittenDate(phrase.date);
    suggestion = { from: phrase.from, to: phrase.to, formatted };
    const row = createDateRow(formatted);
    row.setAttribute("role", "option");
    row.setAttribute("aria-selected", "false");
    row.tabIndex = -1;
    row.addEventListener("mousedown", (event) => {
      event.preventDefault();
      if (event.button === 0) accept();
    });
    isEntered = false;
    menu.replaceChildren(row);
    menu.hidden = false;
  });

  function enter(): boolean {
    isEntered = suggestion !== null;
    if (isEntered) menu.firstElementChild?.setAttribute("aria-selected", "true");
    return isEntered;
  }

  function close(): boolean {
    const wasOpen = suggestion !== null;
    isEntered = false;
    suggestion = null;
    menu.hidden = true;
    menu.replaceChildren();
    return wasOpen;
  }

  function accept(): boolean {
    if (!suggestion) return false;
    const { from, to, formatted } = suggestion;
    input.value = input.value.slice(0, from) + formatted + input.value.slice(to);
    input.setSelectionRange(from + formatted.length, from + formatted.length);
    close();
    input.focus();
    return true;
  }

  return { isOpen: () => suggestion !== null, enter, isEntered: () => isEntered, accept, dismiss: close };
}
