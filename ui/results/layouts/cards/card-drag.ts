/**
 * Keeps presses on a control inside a card from dragging the card: where a card can be dragged, no text in it could be
 * selected and no slider moved.
 */
export function holdCardDragDuringPress(card: HTMLElement, element: HTMLElement): void {
  if (card.dataset.cardDraggable !== "true") return;
  const before = card.draggable;
  let release: AbortController | null = null;
  const press = (event: Event) => {
    if (release || !card.draggable || (event instanceof MouseEvent && event.button !== 0)) return;
    card.draggable = false;
    release = new AbortController();
    const { signal } = release;
    const end = () => {
      card.draggable = before;
      release?.abort();
      release = null;
    };
    for (const type of ["pointerup", "pointercancel", "mouseup", "touchend", "touchcancel"]) {
      document.addEventListener(type, end, { capture: true, signal });
    }
  };
  for (const type of ["pointerdown", "mousedown", "touchstart"]) {
    element.addEventListener(type, press, { passive: true });
  }
}
