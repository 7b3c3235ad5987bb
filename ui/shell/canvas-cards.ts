import { Listeners } from "../note-session/listeners";

/** The nodes of a canvas that stand for each thing of the vault, by its `canvasTargetKey`. */
export type CanvasCards = ReadonlyMap<string, readonly string[]>;

/** A canvas that is open in several panes has a board in each. */
export interface OpenBoard {
  readonly canvasId: string;
}

const NO_CARDS: CanvasCards = new Map();
const boards = new Map<OpenBoard, CanvasCards>();
const changes = new Listeners<string>();

/** Tells what lies on a board by now, for lists of files to mark it. Null once the board is gone. */
export function tellCanvasCards(board: OpenBoard, cards: CanvasCards | null): void {
  if (boards.get(board) === cards) return;
  if (cards) boards.set(board, cards);
  else boards.delete(board);
  changes.call(board.canvasId);
}

/** What lies on a canvas; nothing unless it is open. */
export function canvasCards(canvasId: string): CanvasCards {
  for (const [board, cards] of boards) if (board.canvasId === canvasId) return cards;
  return NO_CARDS;
}

/** Hears the id of each canvas on which other things lie by now. The answer ends that. */
export function onCanvasCardsChange(listener: (canvasId: string) => void): () => void {
  return changes.add(listener);
}
