import { buildElement } from "../../kit/build-element";
import { setColumnsLayout } from "../../note/structure/column-edits";
import type { ColumnsDocument, ColumnsRegion } from "../../note/structure/columns-document";
import type { ColumnWrites } from "./column-writes";
import { manualLayoutFor, resizePair } from "./columns-layout";
import type { ColumnsOperationResult } from "./contracts";

/** What the handles of a region work on. */
export interface RegionSurface {
  readonly regionId: string;
  /** Carries the marks of what is going on. */
  readonly element: HTMLElement;
  readonly writes: ColumnWrites;
  document(): ColumnsDocument;
  region(): ColumnsRegion;
  isStacked(): boolean;
  columnElements(): readonly HTMLElement[];
  /** The width that the columns share, and the gap between them. */
  space(): { readonly available: number; readonly gap: number };
  showWidths(widths: readonly number[]): void;
  /** Where the note tells a person what went wrong. */
  report(result: ColumnsOperationResult): void;
  /** What is drawn anew loses the focus. Whoever has moved a column writes on in it, and can undo the move there. */
  writeIn(columnId: string): void;
}

const DRAG_THRESHOLD = 5;
/** Below this many pixels nobody meant to resize. */
const RESIZE_THRESHOLD = 1;
const KEY_STEP = 0.05;

/** Follows a column that is dragged to another place. The answer ends it without moving anything. */
export function startColumnDrag(
  surface: RegionSurface,
  handle: HTMLElement,
  column: HTMLElement,
  start: PointerEvent,
  onEnd: (moved: boolean) => void,
): () => void {
  let target: { readonly column: HTMLElement; readonly placement: "before" | "after" } | null = null;
  let moved = false;
  surface.element.classList.add("columns-region--column-drag");
  column.classList.add("columns-column--drag-source");

  const mark = (next: typeof target) => {
    target?.column.classList.remove(`columns-column--reorder-${target.placement}`);
    next?.column.classList.add(`columns-column--reorder-${next.placement}`);
    target = next;
  };
  return followPointer(handle, start, {
    onMove({ clientX, clientY }) {
      moved ||= Math.hypot(clientX - start.clientX, clientY - start.clientY) >= DRAG_THRESHOLD;
      if (!moved) return;
      const over = surface.columnElements().find((element) => {
        const { left, right, top, bottom } = element.getBoundingClientRect();
        return clientX >= left && clientX < right && clientY >= top && clientY < bottom;
      });
      if (!over || over === column) return mark(null);
      const { left, top, width, height } = over.getBoundingClientRect();
      const isBefore = surface.isStacked() ? clientY < top + height / 2 : clientX < left + width / 2;
      mark({ column: over, placement: isBefore ? "before" : "after" });
    },
    onEnd(committed) {
      const chosen = target;
      mark(null);
      surface.element.classList.remove("columns-region--column-drag");
      column.classList.remove("columns-column--drag-source");
      onEnd(moved);
      if (!committed || !chosen) return;
      const [id, targetId] = [column.dataset.columnId!, chosen.column.dataset.columnId!];
      const result = surface.writes.moveColumn(surface.regionId, id, targetId, chosen.placement);
      surface.report(result);
      if (result.ok) surface.writeIn(id);
    },
  });
}

/** Follows the border between the column at `index` and the next. The answer puts it back. */
export function startColumnResize(
  surface: RegionSurface,
  handle: HTMLElement,
  index: number,
  start: PointerEvent,
  onEnd: () => void,
): (() => void) | null {
  const widths = renderedWidths(surface);
  const { element } = surface;
  const region = surface.region();
  if (!widths) return null;
  // The widths belong to the columns as they are now. Whoever changes the note meanwhile comes first.
  const document = surface.document();
  const pair = [widths[index]!, widths[index + 1]!] as const;
  const label = buildElement("div", { class: "columns-resize-label", role: "status" });
  let next: number[] | null = null;

  return followPointer(handle, start, {
    onMove({ clientX }) {
      const [left, right] = resizePair(pair, clientX - start.clientX, region.minimumColumnWidth);
      if (!next && Math.abs(left - pair[0]) < RESIZE_THRESHOLD) return;
      if (!next) {
        element.classList.add("columns-region--resizing");
        element.dataset.mode = "manual";
        surface.columnElements()[index]?.append(label);
      }
      next = widths.with(index, left).with(index + 1, right);
      surface.showWidths(next);
      label.textContent = `Manual · ${Math.round(left)}px / ${Math.round(right)}px`;
    },
    onEnd(committed) {
      label.remove();
      element.classList.remove("columns-region--resizing");
      element.dataset.mode = region.layoutMode;
      onEnd();
      if (!next) return;
      const result = committed ? saveWidths(surface, document, next) : null;
      if (!result?.ok) surface.showWidths(widths);
      if (result) surface.report(result);
      if (result?.ok) surface.writeIn(region.columns[index]!.id);
    },
  });
}

/** Moves the border by one step. True when it could move. */
export function resizeByKey(surface: RegionSurface, index: number, direction: -1 | 1): boolean {
  const widths = renderedWidths(surface);
  if (!widths) return false;
  const pair = [widths[index]!, widths[index + 1]!] as const;
  const step = direction * KEY_STEP * (pair[0] + pair[1]);
  const [left, right] = resizePair(pair, step, surface.region().minimumColumnWidth);
  if (Math.abs(left - pair[0]) < 0.01) return false;
  const result = saveWidths(surface, surface.document(), widths.with(index, left).with(index + 1, right));
  surface.report(result);
  return result.ok;
}

/** The widths as they are on the screen; null while they can't be told. */
export function renderedWidths(surface: RegionSurface): number[] | null {
  const widths = surface.columnElements().map((column) => column.getBoundingClientRect().width);
  return widths.every((width) => width > 0) ? widths : null;
}

function saveWidths(surface: RegionSurface, document: ColumnsDocument, widths: readonly number[]) {
  const { available, gap } = surface.space();
  const layout = manualLayoutFor(widths, available, gap);
  const { regionId, writes } = surface;
  return writes.applyColumnsEdit(setColumnsLayout({ document, regionId, layoutMode: "manual", ...layout }));
}

/** Follows a pressed pointer until it is released. Escape ends it without a result, and so does the answer. */
function followPointer(
  handle: HTMLElement,
  { pointerId }: PointerEvent,
  { onMove, onEnd }: { onMove(event: PointerEvent): void; onEnd(committed: boolean): void },
): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const end = (committed: boolean) => {
    if (signal.aborted) return;
    listeners.abort();
    try {
      handle.releasePointerCapture(pointerId);
    } catch {
      // The pointer is gone already.
    }
    onEnd(committed);
  };
  try {
    handle.setPointerCapture(pointerId);
  } catch {
    // Without it the pointer is followed only over the handle.
  }
  handle.addEventListener("pointermove", onMove, { signal });
  handle.addEventListener("pointerup", () => end(true), { signal });
  handle.addEventListener("pointercancel", () => end(false), { signal });
  document.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      end(false);
    },
    { capture: true, signal },
  );
  return () => end(false);
}
