const COLUMN = ".quimbel-search-board-col";

/**
 * Moves the card with the focus to the column beside it, on Ctrl or Command with Shift and an arrow: what a drag does,
 * for whoever has no pointer.
 */
export function moveCardWithKeys(board: HTMLElement, move: (id: string, groupKey: string) => void): void {
  board.addEventListener("keydown", (event) => {
    const step = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
    const card = event.target instanceof Element ? event.target.closest<HTMLElement>(".quimbel-search-card") : null;
    if (step === 0 || !card || !event.shiftKey || !(event.ctrlKey || event.metaKey) || event.altKey) return;
    event.preventDefault();
    const columns = [...board.querySelectorAll<HTMLElement>(`:scope > ${COLUMN}`)];
    const next = columns[columns.indexOf(card.closest<HTMLElement>(COLUMN)!) + step];
    if (next && card.dataset.cardDraggable === "true") move(card.dataset.id ?? "", next.dataset.groupKey ?? "");
  });
}
