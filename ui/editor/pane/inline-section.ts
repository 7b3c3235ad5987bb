/*
 * Builds a section whose name is a button that folds the body below it. Whether it is folded is
 * kept as a class on the section element, which isCollapsed reads back and setCollapsed sets along
 * with the button's aria-expanded.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";

export interface InlineSection {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  setNote(text: string): void;
  isCollapsed(): boolean;
  setCollapsed(collapsed: boolean): void;
}

/** A part of the page that folds away below its name. */
export function createInlineSection(options: {
  readonly label: string;
  readonly collapsed: boolean;
  readonly onToggle?: (collapsed: boolean) => void;
}): InlineSection {
  const note = buildElement("span", { class: "inline-section-note" });
  const toggle = buildElement(
    "button",
    {
      type: "button",
      class: "inline-section-toggle",
      onClick: () => {
        const next = !isCollapsed();
        // The fold changes before the callback runs, so isCollapsed already gives the new state to
        // whoever is told.
        setCollapsed(next);
        options.onToggle?.(next);
      },
    },
    createIcon("chevron-down", 14),
    buildElement("span", { text: options.label }),
    note,
  );
  const body = buildElement("div", { class: "inline-section-body" });
  const element = buildElement("section", { class: "inline-section", "aria-label": options.label }, toggle, body);
  setCollapsed(options.collapsed);

  function isCollapsed(): boolean {
    return element.classList.contains("inline-section--collapsed");
  }

  // Doesn't call onToggle, which tells of presses alone. A caller can fold the section from code
  // without hearing of it.
  function setCollapsed(collapsed: boolean): void {
    element.classList.toggle("inline-section--collapsed", collapsed);
    toggle.setAttribute("aria-expanded", String(!collapsed));
  }

  return {
    element,
    body,
    isCollapsed,
    setCollapsed,
    setNote(text) {
      note.textContent = text;
    },
  };
}
