/*
 * Lets a pointer drag one item, or the selected ones together, to another place in its section.
 * `startReorder` splits the section into moving and staying items, and the inner functions share
 * `pointerY`, `index` and `frame`. `place` turns the pointer's height into an index among the
 * staying items and puts the line there, `scroll` keeps long lists moving, and `end` cleans up and
 * reports the move. The items themselves are not rearranged here; that is left to `move`.
 */
import { clamp } from "../../../../shared/clamp";
import { buildElement } from "../../../kit/build-element";
import { scrollerOf } from "../../../kit/scroller";
import { REORDER_EDGE_PX, REORDER_MAX_STEP_PX } from "../constants";
import { elementsIn } from "../lazy-rows";
import { ITEM } from "./list-item";

const REORDERING = `${ITEM}--reordering`;
const ITEMS_REORDERING = "quimbel-search-list-items--reordering";

export interface ReorderOptions {
  /** The ids that are selected, in the order of the list. */
  readonly selectedIds: readonly string[];
  /**
   * `index` counts among the items that stay, not in `orderedIds`, which is the section's order
   * before the move and still holds the moving ids.
   */
  readonly move: (movingIds: readonly string[], orderedIds: readonly string[], index: number) => void;
}

/** Moves an item, or the selected ones with it, to another place of its section while the pointer is down. */
export function startReorder(event: PointerEvent, item: HTMLElement, { selectedIds, move }: ReorderOptions): void {
  if (event.button !== 0) return;
  event.preventDefault();
  event.stopPropagation();
  const handle = event.currentTarget as HTMLElement;
  const container = item.closest<HTMLElement>(".quimbel-search-list-items")!;
  const items = elementsIn(container);
  const idOf = ({ dataset }: HTMLElement) => dataset.id ?? "";
  const orderedIds = items.map(idOf);
  // The selection may reach into other sections; only its part in this one can move. If the item
  // held is not in that part, it moves alone.
  const together = selectedIds.filter((id) => orderedIds.includes(id));
  const movingIds = together.length > 1 && together.includes(idOf(item)) ? together : [idOf(item)];
  const moving = items.filter((each) => movingIds.includes(idOf(each)));
  const staying = items.filter((each) => !moving.includes(each));
  const { pointerId } = event;
  const wasDraggable = item.draggable;
  const line = buildElement("div", { class: "quimbel-search-list-drop-line" });
  const listeners = new AbortController();
  const { signal } = listeners;
  let pointerY = event.clientY;
  let index = 0;
  let frame = 0;

  const place = () => {
    index = countAbove(staying, pointerY);
    const { top, bottom } = container.getBoundingClientRect();
    // The line goes above the item at `index`, below the last staying one at the end, or to the
    // top when everything moves. The clamp keeps it inside the container.
    const edge = staying[index]?.getBoundingClientRect().top ?? staying.at(-1)?.getBoundingClientRect().bottom ?? top;
    line.style.top = `${clamp(edge - top, 0, bottom - top - 2)}px`;
  };
  const scroll = () => {
    frame = 0;
    const scroller = scrollerOf(container);
    if (!scroller) return;
    const { top, bottom } = scroller.getBoundingClientRect();
    // Zero away from the edges, negative near the top and positive near the bottom. Halfway into
    // the top edge gives half the largest step, upwards; beyond the edge the clamp holds it at the
    // full step.
    const depth = Math.min(0, pointerY - top - REORDER_EDGE_PX) + Math.max(0, pointerY - bottom + REORDER_EDGE_PX);
    const step = Math.round(clamp(depth / REORDER_EDGE_PX, -1, 1) * REORDER_MAX_STEP_PX);
    const before = scroller.scrollTop;
    scroller.scrollTop += step;
    // Stops when the pointer has left the edge or the scroller can go no further. Otherwise the
    // items have moved under a still pointer, so the index is worked out again.
    if (step === 0 || scroller.scrollTop === before) return;
    place();
    frame = requestAnimationFrame(scroll);
  };
  const end = (isCommitted: boolean) => {
    cancelAnimationFrame(frame);
    listeners.abort();
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    line.remove();
    container.classList.remove(ITEMS_REORDERING);
    for (const each of moving) each.classList.remove(REORDERING);
    item.draggable = wasDraggable;
    if (!isCommitted) return;
    const rest = staying.map(idOf);
    const next = [...rest.slice(0, index), ...movingIds, ...rest.slice(index)];
    // With a, b, c, d and b moving, index 2 gives a, c, b, d and is reported. Index 1 gives the
    // old order, so nothing is.
    if (next.some((id, at) => id !== orderedIds[at])) move(movingIds, orderedIds, index);
  };

  // Native dragging would compete for the pointer, so it is off until `end` restores it.
  item.draggable = false;
  for (const each of moving) each.classList.add(REORDERING);
  container.classList.add(ITEMS_REORDERING);
  container.append(line);
  handle.setPointerCapture(pointerId);
  place();
  handle.addEventListener(
    "pointermove",
    (moved) => {
      if (moved.pointerId !== pointerId) return;
      pointerY = moved.clientY;
      place();
      frame ||= requestAnimationFrame(scroll);
    },
    { signal },
  );
  handle.addEventListener("pointerup", () => end(true), { signal });
  handle.addEventListener("pointercancel", () => end(false), { signal });
  document.addEventListener(
    "keydown",
    (pressed) => {
      if (pressed.key !== "Escape") return;
      pressed.preventDefault();
      pressed.stopPropagation();
      end(false);
    },
    { capture: true, signal },
  );
}

/** How many elements have their middle above a height. They stand below each other, so a few looks are enough. */
function countAbove(elements: readonly HTMLElement[], y: number): number {
  // Halves the range each time. With middles at 20, 60 and 100 and y at 70, it looks at 60, then
  // 100, and returns 2.
  let from = 0;
  let to = elements.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    const { top, height } = elements[middle]!.getBoundingClientRect();
    if (top + height / 2 < y) from = middle + 1;
    else to = middle;
  }
  return from;
}
