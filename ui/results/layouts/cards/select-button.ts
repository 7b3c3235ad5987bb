import { buildElement } from "../../../kit/build-element";

/** The button by which a card or an item is selected. The view's selection keeps it up to date. */
export function createSelectButton(id: string, isSelected: boolean, toggle: () => void): HTMLButtonElement {
  const button = buildElement("button", {
    type: "button",
    class: "quimbel-property-card-select",
    "data-id": id,
    onClick: (event) => {
      event.stopPropagation();
      toggle();
    },
  });
  showSelected(button, isSelected);
  return button;
}

export function showSelected(button: HTMLElement, isSelected: boolean): void {
  button.setAttribute("aria-pressed", String(isSelected));
  button.setAttribute("aria-label", isSelected ? "Deselect card" : "Select card");
  button.textContent = isSelected ? "✓" : "";
}
