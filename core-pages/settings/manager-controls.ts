import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";

export type ManagerSort = "name" | "count";

/** Narrows a manager's list to what holds the text. */
export function createManagerFilter(things: string, onInput: () => void): HTMLInputElement {
  return buildElement("input", {
    type: "text",
    class: "kit-input settings-manager-filter",
    placeholder: `Filter ${things}…`,
    "aria-label": `Filter ${things}`,
    onInput,
  });
}

/** Says how the list is sorted, and changes that when it is pressed. */
export function createManagerSort(sort: ManagerSort, onChange: (sort: ManagerSort) => void): HTMLButtonElement {
  const textOf = () => (sort === "name" ? "Sort: A–Z" : "Sort: Count");
  const button = createButton({
    label: textOf(),
    onClick: () => {
      sort = sort === "name" ? "count" : "name";
      button.querySelector("span")!.textContent = textOf();
      onChange(sort);
    },
  });
  return button;
}

export interface ManagerParts {
  readonly title: string;
  readonly hint: string;
  /** What stands above the list. */
  readonly tools: ElementChild;
}

/** Lays out the tab of a manager: what it is for, its tools, then its list and what belongs to that. */
export function showManager(
  panel: HTMLElement,
  { title, hint, tools }: ManagerParts,
  ...content: readonly ElementChild[]
): void {
  panel.replaceChildren(
    buildElement(
      "div",
      { class: "settings-manager" },
      buildElement("h2", { text: title }),
      buildElement("p", { class: "settings-hint", text: hint }),
      buildElement("div", { class: "settings-manager-tools" }, tools),
      content,
    ),
  );
}
