import { buildElement } from "../../ui/shell/kit/build-element";
import { createButton } from "../../ui/shell/kit/controls";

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
