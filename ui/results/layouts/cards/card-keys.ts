import { arrowDirection, neighbourOf } from "../../../kit/neighbour";

const CARD = ".quimbel-search-card";
const TITLE = ".quimbel-search-card-title";
const CONTROLS = 'a[href], button, input, select, textarea, iframe, [role="link"], [tabindex]';
const CURRENT = "quimbel-search-card--current";

/**
 * Only the controls of the current card can be reached with Tab, so that the keyboard passes a board of a thousand cards
 * with a few presses. Arrows go from card to card.
 */
export function installCardKeys(root: HTMLElement, built: (card: HTMLElement) => HTMLElement): void {
  root.addEventListener("focusin", ({ target }) => {
    const card = target instanceof Element ? target.closest<HTMLElement>(CARD) : null;
    if (card && !card.classList.contains(CURRENT)) makeCurrent(root, card);
  });
  root.addEventListener("keydown", (event) => {
    const direction = arrowDirection(event);
    const { target } = event;
    if (!direction || !(target instanceof Element && target.matches(TITLE))) return;
    const cards = root.querySelectorAll<HTMLElement>(`.quimbel-search-rows--near ${CARD}`);
    const next = neighbourOf(target.closest(CARD)!, cards, direction, "columns");
    if (!next) return;
    event.preventDefault();
    focusCard(built(next));
  });
  const first = root.querySelector<HTMLElement>(`${CARD}:has(${TITLE})`);
  if (first) makeCurrent(root, first);
}

export function focusCard(card: HTMLElement): void {
  card.scrollIntoView({ block: "nearest", inline: "nearest" });
  card.querySelector<HTMLElement>(TITLE)?.focus({ preventScroll: true });
}

function makeCurrent(root: HTMLElement, card: HTMLElement): void {
  for (const other of root.querySelectorAll<HTMLElement>(`.${CURRENT}`)) {
    other.classList.remove(CURRENT);
    syncTabStops(other);
  }
  card.classList.add(CURRENT);
  syncTabStops(card);
}

/** To be called when controls were added to a card. */
export function syncTabStops(card: HTMLElement): void {
  const tabIndex = card.classList.contains(CURRENT) ? 0 : -1;
  for (const control of card.querySelectorAll<HTMLElement>(CONTROLS)) control.tabIndex = tabIndex;
}

/** A card that takes another's place also takes its turn, and the focus if it was there. */
export function takeTurn(old: HTMLElement, next: HTMLElement): () => void {
  const focused = document.activeElement;
  const isFocused = old.contains(focused);
  const index = isFocused ? [...old.querySelectorAll(CONTROLS)].indexOf(focused as Element) : -1;
  next.classList.toggle(CURRENT, old.classList.contains(CURRENT));
  syncTabStops(next);
  return () => {
    if (!isFocused) return;
    const controls = next.querySelectorAll<HTMLElement>(CONTROLS);
    const same = controls[index];
    const target = same?.className === (focused as Element).className ? same : next.querySelector<HTMLElement>(TITLE);
    target?.focus({ preventScroll: true });
  };
}
