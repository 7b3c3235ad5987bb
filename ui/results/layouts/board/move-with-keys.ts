import { announce } from "../../../kit/announce";

const COLUMN = ".quimbel-search-board-col";

/** A card that is moved to another column. */
interface Way {
  readonly to: string;
  readonly moved: Promise<unknown>;
  hasCome: boolean;
}

/** Files take a while to get into another folder. The next arrow goes on from where their card will be. */
const ways = new Map<string, Way>();

/**
 * Moves the card with the focus to the column beside it, on Ctrl or Command with Shift and an arrow: what a drag does,
 * for whoever has no pointer. `move` answers whether the card will be there.
 */
export function moveCardWithKeys(
  board: HTMLElement,
  move: (id: string, groupKey: string, from: string) => Promise<boolean>,
): void {
  // This board shows them where they are now.
  for (const [id, { hasCome }] of ways) if (hasCome) ways.delete(id);
  board.addEventListener("keydown", (event) => {
    const step = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
    const card = event.target instanceof Element ? event.target.closest<HTMLElement>(".quimbel-search-card") : null;
    if (step === 0 || !card || !event.shiftKey || !(event.ctrlKey || event.metaKey) || event.altKey) return;
    event.preventDefault();
    const id = card.dataset.id ?? "";
    const keys = [...board.querySelectorAll<HTMLElement>(`:scope > ${COLUMN}`)].map(keyOf);
    const shownIn = keyOf(card.closest<HTMLElement>(COLUMN)!);
    const before = ways.get(id);
    const isOnItsWay = before !== undefined && before.to !== shownIn && keys.includes(before.to);
    const from = isOnItsWay ? before.to : shownIn;
    const to = keys[keys.indexOf(from) + step];
    if (to === undefined || card.dataset.cardDraggable !== "true") return;
    const moved = isOnItsWay ? before.moved.then(() => move(id, to, from)) : move(id, to, from);
    const way: Way = { to, moved, hasCome: false };
    ways.set(id, way);
    void moved.then((isMoved) => {
      way.hasCome = true;
      if (isMoved) announce(`Moved to ${nameOf(board, to)}`);
      else if (ways.get(id) === way) ways.delete(id);
    });
  });
}

function nameOf(board: HTMLElement, key: string): string {
  const columns = [...board.querySelectorAll<HTMLElement>(`:scope > ${COLUMN}`)];
  return columns.find((column) => keyOf(column) === key)?.ariaLabel ?? key;
}

function keyOf({ dataset }: HTMLElement): string {
  return dataset.groupKey ?? "";
}
