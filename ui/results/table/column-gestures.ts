/*
 * Handles two gestures on table headings: dragging the edge to set a column's width, and dragging
 * the name to move the column. Both show their progress directly in the page and change the view's
 * definition only at the end, as a presentation-only edit. Moving has two sources, the browser's
 * drag and drop for the mouse and a long press for touch, which share the same mark, drop and end
 * functions. Listeners for a running mouse drag or resize hang on an AbortController of their own,
 * so ending the gesture removes them together.
 */
import { buildElement } from "../../kit/build-element";
import { moveColumn, widthBounds } from "../columns/table-columns";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { createDragAutoScroll } from "../drag-auto-scroll";
import type { TableFrame } from "./table-frame";

/**
 * How long a finger has to rest on a heading before it drags the column.
 */
const LONG_PRESS_MS = 500;

/** Widens a column while its edge is dragged, and stores the width once it is let go. */
export function startColumnResize(
  view: SearchView,
  table: TableFrame,
  press: PointerEvent,
  cell: HTMLElement,
  column: TableColumn,
  handle: HTMLElement,
): void {
  // Only the main button resizes.
  if (press.button !== 0) return;
  press.preventDefault();
  press.stopPropagation();
  const startWidth = cell.offsetWidth;
  // The ratio of drawn to laid-out width, which differs from 1 when the page is scaled. A cell 200
  // wide drawn at 300 gives 1.5, so moving the pointer by 30 widens the column by 20. A cell
  // without any width gives NaN, and 1 is used.
  const scale = cell.getBoundingClientRect().width / startWidth || 1;
  const { min, max } = widthBounds(column.entry, column);
  // Measured from the starting point each time, so rounding doesn't add up over many moves. With
  // bounds of 80 and 400, a result of 60 becomes 80.
  const widthAt = (x: number) => Math.min(max, Math.max(min, Math.round(startWidth + (x - press.clientX) / scale)));
  let width = startWidth;
  try {
    handle.setPointerCapture(press.pointerId);
  } catch {
    // Without it the drag ends where the pointer leaves the window.
  }
  document.documentElement.classList.add("quimbel-resizing-column");
  const moved = (event: PointerEvent) => {
    // A second finger or pen has its own pointerId and doesn't disturb the drag.
    if (event.pointerId !== press.pointerId) return;
    width = widthAt(event.clientX);
    table.setColumnWidth(column.key, width);
  };
  const ended = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return;
    stop();
    // A mere press, or a drag back to the starting width, stores nothing.
    if (width === startWidth) return;
    view.editActiveView(
      (definition) => ({
        ...definition,
        columns: definition.columns.map((entry) => (entry.key === column.key ? { ...entry, width } : entry)),
      }),
      { presentationOnly: true },
    );
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  // Ends the drag without storing anything. Storing is left to ended, which calls this first.
  const stop = () => {
    listeners.abort();
    document.documentElement.classList.remove("quimbel-resizing-column");
  };
  // On the document: a table that is drawn anew meanwhile takes the handle away.
  document.addEventListener("pointermove", moved, { signal });
  document.addEventListener("pointerup", ended, { signal });
  document.addEventListener("pointercancel", ended, { signal });
  // When the view goes away in mid-drag, the width is dropped. The listener carries the drag's own
  // signal, so finished drags leave nothing behind on the view.
  view.signal.addEventListener("abort", stop, { signal });
}

/** Lets a column be dragged by its name to another place: by mouse at once, by finger after a long press. */
export function makeColumnMovable(
  view: SearchView,
  { table, scroller }: Pick<TableFrame, "table" | "scroller">,
  cell: HTMLTableCellElement,
  handle: HTMLElement,
  key: string,
): void {
  // mark can be named above its body because it is a function declaration. Scrolling moves the
  // headings under a resting pointer, so the mark has to be set again.
  const scroll = createDragAutoScroll({ element: scroller, scrollElement: () => scroller, axes: "x", onScroll: mark });
  const drop = (at: { readonly clientX: number; readonly clientY: number }) => {
    const place = placeAt(at);
    // The marks go in either case, also when the column is dropped on itself or outside the
    // headings and nothing is stored.
    end();
    if (!place || place.key === key) return;
    view.editActiveView(
      (definition) => ({ ...definition, columns: moveColumn(definition.columns, key, place.key, place.side) }),
      { presentationOnly: true },
    );
  };
  const end = () => {
    scroll.stop();
    cell.classList.remove("quimbel-search-col-dragging");
    clearMarks();
  };
  const placeAt = ({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }) => {
    // Looked up by position, since a touch keeps reporting the element on which it began. Headings
    // of another table don't count.
    const target = document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>("th[data-col-key]");
    if (!target || !table.contains(target)) return null;
    const { left, width } = target.getBoundingClientRect();
    // The half under the pointer decides. For a heading at 100 with a width of 80, 139 means
    // before and 140 means after.
    const side = clientX < left + width / 2 ? "before" : "after";
    return { target, key: target.dataset["colKey"] ?? "", side } as const;
  };
  const clearMarks = () => {
    for (const old of table.querySelectorAll(".quimbel-search-col-drop-indicator")) old.remove();
  };
  function mark(at: { readonly clientX: number; readonly clientY: number }): void {
    // The old mark goes first, so there is at most one, and none while the pointer is over the
    // dragged column itself.
    clearMarks();
    const place = placeAt(at);
    if (!place || place.key === key) return;
    place.target.append(buildElement("span", { class: "quimbel-search-col-drop-indicator", "data-side": place.side }));
  }

  cell.draggable = true;
  // The handle at the edge widens the column.
  handle.addEventListener("pointerenter", () => {
    // A draggable cell would let a press on the edge start a move instead of a resize.
    cell.draggable = false;
  });
  handle.addEventListener("pointerleave", () => {
    cell.draggable = true;
  });
  cell.addEventListener("dragstart", (event) => {
    event.stopPropagation();
    event.dataTransfer?.setData("text/plain", key);
    if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
    cell.classList.add("quimbel-search-col-dragging");
    const listeners = new AbortController();
    const { signal } = listeners;
    // The last known position. The drop goes by it, so the column lands where the mark was shown.
    let last = { clientX: event.clientX, clientY: event.clientY };
    document.addEventListener(
      "dragover",
      (over) => {
        last = { clientX: over.clientX, clientY: over.clientY };
        // Cancelling dragover is what tells the browser that a drop is allowed here.
        if (placeAt(last)) over.preventDefault();
        scroll.update(over.clientX, over.clientY);
        mark(last);
      },
      { signal },
    );
    document.addEventListener(
      "drop",
      (dropped) => {
        if (!placeAt(last)) return;
        dropped.preventDefault();
        drop(last);
      },
      { signal },
    );
    cell.addEventListener(
      "dragend",
      () => {
        // dragend follows a drop as well as a drag that was given up, so the document's listeners
        // are removed here in both cases.
        listeners.abort();
        end();
      },
      { signal },
    );
  });
  listenForLongPresses(cell, handle, { scroll, mark, drop, end });
}

/**
 * What a touch drag needs from makeColumnMovable. A Touch has clientX and clientY, so mark and
 * drop take it as it is.
 */
interface Drag {
  readonly scroll: { update(x: number, y: number): void };
  readonly mark: (at: Touch) => void;
  readonly drop: (at: Touch) => void;
  readonly end: () => void;
}

/**
 * A touch passes through two states: waiting, while the timer runs, and dragging, once it has
 * fired. Moving or lifting the finger while waiting stops the timer, so swipes and short taps move
 * no column.
 */
function listenForLongPresses(cell: HTMLElement, handle: HTMLElement, { scroll, mark, drop, end }: Drag): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDragging = false;
  cell.addEventListener(
    "touchstart",
    (event) => {
      // A second finger, or a touch on the edge that resizes, starts no drag.
      if (event.touches.length !== 1 || (event.target instanceof Node && handle.contains(event.target))) return;
      timer = setTimeout(() => {
        isDragging = true;
        cell.classList.add("quimbel-search-col-dragging");
      }, LONG_PRESS_MS);
    },
    { passive: true },
  );
  cell.addEventListener("touchmove", (event) => {
    const [touch] = event.touches;
    // While waiting, a movement means scrolling, so the timer is stopped and the browser keeps the
    // gesture.
    if (!isDragging || !touch) return clearTimeout(timer);
    // Keeps the page from scrolling along with the drag. The listener must not be made passive, or
    // this call would have no effect.
    event.preventDefault();
    scroll.update(touch.clientX, touch.clientY);
    mark(touch);
  });
  for (const type of ["touchend", "touchcancel"] as const) {
    cell.addEventListener(type, (event) => {
      clearTimeout(timer);
      // A lifted finger is no longer in touches, only in changedTouches.
      const [touch] = event.changedTouches;
      // drop calls end itself, so end is called directly only when there is no position to drop
      // at.
      if (isDragging && touch) drop(touch);
      else if (isDragging) end();
      isDragging = false;
    });
  }
}
