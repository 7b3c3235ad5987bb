const CARD = ".quimbel-search-card";
const TITLE = ".quimbel-search-card-title";
const CONTROLS = 'a[href], button, input, select, textarea, iframe, [role="link"], [tabindex]';
const CURRENT = "quimbel-search-card--current";

type Direction = "up" | "down" | "left" | "right";

const DIRECTIONS: Readonly<Record<string, Direction>> = {
  ArrowUp: "up",
  ArrowDown: "down",
  ArrowLeft: "left",
  ArrowRight: "right",
};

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
    const direction = DIRECTIONS[event.key];
    const { target } = event;
    if (!direction || !(target instanceof Element && target.matches(TITLE))) return;
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const next = nextCard(root, target.closest<HTMLElement>(CARD)!, direction);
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

/** The card beside another, as they stand on the screen. */
function nextCard(root: HTMLElement, from: HTMLElement, direction: Direction): HTMLElement | null {
  const here = from.getBoundingClientRect();
  const isVertical = direction === "up" || direction === "down";
  let best: HTMLElement | null = null;
  let bestGap = Number.POSITIVE_INFINITY;
  let bestOffset = Number.POSITIVE_INFINITY;
  for (const card of root.querySelectorAll<HTMLElement>(`.quimbel-search-rows--near ${CARD}`)) {
    if (card === from) continue;
    const there = card.getBoundingClientRect();
    const gap = gapBetween(here, there, direction);
    if (gap < 0 || there.height === 0) continue;
    const overlaps = there.left < here.right && there.right > here.left;
    if (isVertical && !overlaps) continue;
    const offset = isVertical ? Math.abs(there.left - here.left) : Math.abs(there.top - here.top);
    if (gap > bestGap || (gap === bestGap && offset >= bestOffset)) continue;
    best = card;
    bestGap = gap;
    bestOffset = offset;
  }
  return best;
}

/** How far the next edge is in a direction, in whole pixels; negative for what does not lie there. */
function gapBetween(here: DOMRect, there: DOMRect, direction: Direction): number {
  const gap = {
    up: here.top - there.bottom,
    down: there.top - here.bottom,
    left: here.left - there.right,
    right: there.left - here.right,
  }[direction];
  // Edges that touch can differ by a fraction.
  return Math.round(gap);
}
