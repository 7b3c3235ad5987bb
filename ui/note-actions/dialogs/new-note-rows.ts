/*
 * Builds the labelled rows of the quick note form and the sections that group them, leaving it to
 * the caller to place them.
 */
import { buildElement } from "../../kit/build-element";

/** A group of rows under a name of its own. */
export function createSection(label: string, rows: readonly HTMLElement[]) {
  const heading = buildElement("h3", { class: "quick-note-section-label", text: label });
  const element = buildElement("section", { class: "quick-note-section", "aria-label": label }, heading, ...rows);
  return {
    element,
    // The name stands both in the heading and in the aria-label, so the two have to change
    // together.
    setLabel(text: string) {
      heading.textContent = text;
      element.setAttribute("aria-label", text);
    },
  };
}

/**
 * The label is also the tooltip, so its words can still be read where the row cuts them short.
 */
export function createRow(label: string, control: HTMLElement, extraClass = ""): HTMLElement {
  return buildElement(
    "div",
    { class: `quick-note-row ${extraClass}`.trim() },
    buildElement("span", { class: "quick-note-row-label", title: label, text: label }),
    buildElement("div", { class: "quick-note-row-control" }, control),
  );
}
