import { isInField } from "../../kit/in-field";

const ROW = ".quimbel-search-data-row";

export interface MouseRangeOptions {
  readonly isAllowed: () => boolean;
  /** The ids of all rows as they are shown. */
  readonly order: () => readonly string[];
  /** Makes these the selection; the last one is where the pointer is. */
  readonly select: (ids: readonly string[], current: string) => void;
}

/** Selects the table rows from where the mouse went down to where it is. The answer ends what is under way. */
export function followMouseRange(root: HTMLElement, options: MouseRangeOptions): () => void {
  let gesture: AbortController | null = null;
  const end = () => {
    gesture?.abort();
    gesture = null;
  };
  const rowAt = (target: EventTarget | null) =>
    (target instanceof Element && target.closest<HTMLElement>(ROW)?.dataset["id"]) || null;

  root.addEventListener("mousedown", (event) => {
    const start = rowAt(event.target);
    if (event.button !== 0 || start === null || !options.isAllowed() || isOwnPress(event.target)) return;
    // The browser would mark the text between two clicks.
    if (event.shiftKey || event.ctrlKey || event.metaKey) event.preventDefault();
    if (event.shiftKey) return;
    end();
    gesture = new AbortController();
    const { signal } = gesture;
    let isActive = false;
    root.addEventListener(
      "mousemove",
      (moved) => {
        const current = rowAt(moved.target);
        if (current === null || (current === start && !isActive)) return;
        isActive = true;
        moved.preventDefault();
        getSelection()?.removeAllRanges();
        const range = idsBetween(options.order(), start, current);
        if (range.length > 0) options.select(range, current);
      },
      { signal },
    );
    document.addEventListener("mouseup", end, { capture: true, signal });
  });
  return end;
}

/**
 * The ids from one row to another, whichever stands first; none when one is gone. A note may stand in several groups:
 * then the places count that are nearest to each other.
 */
export function idsBetween(order: readonly string[], from: string, to: string): readonly string[] {
  let range: readonly string[] = [];
  let [lastFrom, lastTo] = [-1, -1];
  for (const [at, id] of order.entries()) {
    if (id === from) lastFrom = at;
    if (id === to) lastTo = at;
    const first = Math.min(lastFrom, lastTo);
    if ((id !== from && id !== to) || first < 0) continue;
    if (range.length === 0 || at - first + 1 < range.length) range = order.slice(first, at + 1);
  }
  return range;
}

/** Where the mouse marks text, moves a caret or drags something itself. */
function isOwnPress(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  return (
    isInField(target) || target.closest("button, .quimbel-search-cell-editing, .quimbel-search-row-handle") !== null
  );
}
