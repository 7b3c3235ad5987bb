import { buildElement } from "../../../kit/build-element";

const CARD = "quimbel-search-card";

/** Shows or hides the further properties of a card. False when it has none. */
export function setCardExpanded(card: HTMLElement, isExpanded: boolean): boolean {
  if (card.dataset.cardExpandable !== "true") return false;
  card.dataset.cardExpanded = String(isExpanded);
  card.classList.toggle(`${CARD}--expanded`, isExpanded);
  const section = card.querySelector<HTMLElement>(`.${CARD}-props--expanded`);
  if (section) section.hidden = !isExpanded;
  const toggle = card.querySelector(`.${CARD}-expand-toggle`);
  if (toggle) {
    const label = `${isExpanded ? "Collapse" : "Expand"} card properties`;
    toggle.textContent = isExpanded ? "Collapse" : "Expand";
    toggle.setAttribute("aria-expanded", String(isExpanded));
    toggle.setAttribute("aria-label", label);
    toggle.setAttribute("title", label);
  }
  return isExpanded;
}

export function createExpandToggle(onToggle: () => void): HTMLButtonElement {
  return buildElement("button", {
    type: "button",
    class: `${CARD}-expand-toggle`,
    onClick: (event) => {
      event.stopPropagation();
      onToggle();
    },
  });
}

/** Whether every card that could be opened further is open. */
export function areAllCardsExpanded(root: ParentNode): boolean {
  const cards = [...root.querySelectorAll<HTMLElement>(`.${CARD}[data-card-expandable="true"]`)];
  return cards.length > 0 && cards.every(({ dataset }) => dataset.cardExpanded === "true");
}

/** Brings the toolbar's button for all cards up to date, where there is one. */
export function syncExpandAllToggle(root: ParentNode): void {
  const toggle = root.querySelector("[data-card-expansion-toggle]");
  if (!toggle) return;
  const verb = areAllCardsExpanded(root) ? "Collapse all" : "Expand all";
  toggle.textContent = verb;
  toggle.setAttribute("title", `${verb} card properties`);
  toggle.setAttribute("aria-label", `${verb} card properties`);
}
