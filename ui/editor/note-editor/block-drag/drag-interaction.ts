/*
 * Turns a press on a block into a click, a drag given up or a move. `dragBlock` takes the block
 * once and then listens on the window: pointer moves beyond the threshold lead to `resolve`, which
 * plans a place and shows it, and `release` hands on the last plan. The point, the plans and the
 * frame live in the closure of one call, so no drag sees those of another. Each way out runs
 * `end`, and `release` does so before it moves or clicks anything.
 */
import type { EditorView } from "@codemirror/view";
import type { TextRange } from "../../kit/contracts/view-modes";
import { findScrollHost } from "../../kit/view-modes/scroll-host";
import { CanvasDrop } from "./canvas-drop";
import { type ColumnDrop, dropOnColumns, planColumnDrop } from "./column-drop";
import { DropIndicator } from "./drop-indicator";
import { type Point, planBlockDropAtPoint, targetEditorAt } from "./drop-plan";
import { FoldOpener } from "./fold-opener";
import { type DropPlan, moveToOtherNote, moveWithinNote, takeBlock } from "./move-blocks";

/** How far the pointer moves before a press on the handle is a drag. */
const DRAG_THRESHOLD = 4;
/** How near to its edge a text scrolls under a dragged block, and by how much for each frame. */
const SCROLL_EDGE = 48;
const SCROLL_STEP = 12;

/** Follows a block from the press on its handle to where it is let go. Escape leaves everything as it was. */
export function dragBlock(
  view: EditorView,
  range: TextRange,
  press: PointerEvent,
  { onClick, onEnd }: { readonly onClick: () => void; readonly onEnd: () => void },
): void {
  const dragged = takeBlock(view, range);
  const canvas = new CanvasDrop(dragged);
  const indicator = new DropIndicator();
  const folds = new FoldOpener();
  const listening = new AbortController();
  let point: Point = { x: press.clientX, y: press.clientY };
  let hasMoved = false;
  let drop: DropPlan | null = null;
  let columnDrop: ColumnDrop | null = null;
  let marked: Extract<ColumnDrop["place"], { readonly marked: Element }> | null = null;
  let frame = 0;

  const resolve = () => {
    // An edit, also another person's, ends the drag: the block may be another one by now.
    if (view.state.doc !== dragged.doc || view.state.readOnly) return end();
    // Columns are asked first and an editor only if they claim nothing, so `drop` and `columnDrop`
    // are never both set. A canvas is tried when there is neither.
    columnDrop = planColumnDrop(point, dragged);
    const target = columnDrop ? null : targetEditorAt(point, dragged);
    drop = target && planBlockDropAtPoint(target, point, dragged);
    if (target || columnDrop) canvas.leave();
    else canvas.move(point);
    mark(columnDrop);
    folds.hover(drop);
    scrollNearEdge(target);
  };

  /** Shows where the block would go. */
  const mark = (column: ColumnDrop | null) => {
    const place = column?.place;
    if (marked) marked.marked.classList.remove(marked.markClass);
    marked = place && "marked" in place ? place : null;
    marked?.marked.classList.add(marked.markClass);
    indicator.show(place && "plan" in place ? place : column ? null : drop);
  };

  const scrollNearEdge = (target: EditorView | null) => {
    cancelAnimationFrame(frame);
    const host = target && findScrollHost(target);
    if (!host) return;
    const { top, bottom } = host.getBoundingClientRect();
    // With a host from 100 to 700, a pointer at 140 scrolls up by 12, one at 660 scrolls down by
    // 12, and from 148 to 652 nothing scrolls.
    const step = point.y < top + SCROLL_EDGE ? -SCROLL_STEP : point.y > bottom - SCROLL_EDGE ? SCROLL_STEP : 0;
    if (step === 0) return;
    // Scrolling moves the text under a still pointer, so the place is planned anew, which also
    // asks for the next frame. At the end of the text `scrollTop` stays the same and the loop
    // stops.
    frame = requestAnimationFrame(() => {
      const before = host.scrollTop;
      host.scrollTop += step;
      if (host.scrollTop !== before) resolve();
    });
  };

  function move(event: PointerEvent): void {
    if (event.pointerId !== press.pointerId) return;
    point = { x: event.clientX, y: event.clientY };
    if (!hasMoved) {
      // Three pixels across and two down make about 3.6, still a click. Once passed, the threshold
      // no longer counts, even if the pointer comes back.
      if (Math.hypot(point.x - press.clientX, point.y - press.clientY) < DRAG_THRESHOLD) return;
      hasMoved = true;
      document.documentElement.classList.add("is-dragging-block");
    }
    resolve();
  }

  function release(event: PointerEvent): void {
    if (event.pointerId !== press.pointerId) return;
    // Both plans and the canvas are read before `end`, which empties `drop` and makes the canvas
    // forget its surface.
    const [found, onColumns] = [drop, columnDrop];
    const isOnCanvas = hasMoved && !found && !onColumns && canvas.drop({ x: event.clientX, y: event.clientY });
    end();
    if (!hasMoved) onClick();
    else if (onColumns) void dropOnColumns(onColumns, dragged);
    else if (found && !isOnCanvas) void (found.view === view ? moveWithinNote : moveToOtherNote)(dragged, found);
  }

  function end(): void {
    listening.abort();
    cancelAnimationFrame(frame);
    canvas.leave();
    folds.leave();
    // `mark(null)` falls back on `drop`, so a plan left here would keep the line on the screen.
    drop = null;
    mark(null);
    document.documentElement.classList.remove("is-dragging-block");
    onEnd();
  }

  const options = { capture: true, signal: listening.signal } as const;
  window.addEventListener("pointermove", move, options);
  window.addEventListener("pointerup", release, options);
  window.addEventListener("pointercancel", end, options);
  window.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      end();
    },
    options,
  );
}
