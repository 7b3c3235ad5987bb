/** What cards have started and must end: previews, pictures, videos. */
const endings = new WeakMap<Element, (() => void)[]>();

export function onCardRelease(card: Element, end: () => void): void {
  const known = endings.get(card);
  if (known) known.push(end);
  else endings.set(card, [end]);
}

/** Lets go of what a card has started. Call it for each card that leaves the document. */
export function releaseCard(card: Element): void {
  const known = endings.get(card) ?? [];
  endings.delete(card);
  for (const end of known) end();
}

export function releaseCardsIn(element: ParentNode): void {
  for (const card of element.querySelectorAll(".quimbel-search-card")) releaseCard(card);
}
