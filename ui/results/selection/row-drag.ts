/*
 * Lets people drag table rows by a handle to another place or group, and reports the result
 * through a callback instead of changing data itself. A press on the handle makes one object that
 * lives as long as the gesture: it listens on the document, takes the ids once the pointer has
 * gone far enough, and marks the target under the pointer on moves and scrolling. Release, cancel,
 * Escape and the end of the view all lead to the same cleanup, but only a release over a target
 * reports a drop.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { ALL_ROWS_KEY } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { createDragAutoScroll, type DragAutoScroll } from "../drag-auto-scroll";

const ROW = "quimbel-search-data-row";
const BEFORE = "quimbel-search-row-drop-before";
const AFTER = "quimbel-search-row-drop-after";
const GROUP = "quimbel-search-group-drop-target";
const DRAGGING = "quimbel-search-row-dragging";
/** How far the pointer goes before a press becomes a drag, in pixels. */
const THRESHOLD = 4;

/** Where rows come from, or where they go. The key of all rows stands for a table without groups. */
export interface RowPlace {
  readonly groupBy: string;
  readonly groupKey: string;
}

export interface RowDrop {
  readonly ids: readonly string[];
  readonly from: RowPlace;
  readonly to: RowPlace;
  /** The row before which they go; null for the end. */
  readonly before: string | null;
}

export interface RowDragOptions {
  /** The row as its table shows it. A note may stand in several groups, and leaves the one that it is taken from. */
  readonly element: HTMLElement;
  /** The rows that go with this one. */
  readonly idsWith: (id: string) => readonly string[];
  readonly drop: (drop: RowDrop) => void;
}

/** The handle by which a table row is moved to another place or into another group. */
export function createRowDragHandle(view: SearchView, row: ViewRow, options: RowDragOptions): HTMLElement {
  const label = "Drag to reorder";
  return buildElement(
    "span",
    {
      class: "quimbel-search-row-handle",
      role: "button",
      "aria-label": label,
      title: label,
      // A press and release on the handle still ends in a click, which elements further up would
      // otherwise get as well.
      onClick: (event) => event.stopPropagation(),
      onPointerdown: (event) => {
        if (event.button !== 0) return;
        // Cancelling the press keeps the browser from sending mousedown and mouseup for it, and
        // from marking text during the drag.
        event.preventDefault();
        event.stopPropagation();
        new RowDrag(view, row, options, event);
      },
    },
    createIcon("drag", 14),
  );
}

class RowDrag {
  private readonly listeners = new AbortController();
  private readonly handle: HTMLElement;
  private readonly line = buildElement("div", { class: "quimbel-search-row-drop-line" });
  private readonly scroller: DragAutoScroll;
  /**
   * Null until the press becomes a drag. Until then a release drops nothing and Escape is left to
   * others.
   */
  private ids: readonly string[] | null = null;
  private readonly from: RowPlace;
  private target: { readonly row: HTMLElement; readonly isAfter: boolean } | { readonly body: HTMLElement } | null =
    null;

  constructor(
    private readonly view: SearchView,
    private readonly row: ViewRow,
    private readonly options: RowDragOptions,
    private readonly press: PointerEvent,
  ) {
    // Kept now, because the browser clears `currentTarget` once the event has been dispatched.
    this.handle = press.currentTarget as HTMLElement;
    this.from = placeOf(options.element.closest("tbody"));
    this.scroller = createDragAutoScroll({
      element: view.root,
      scrollElement: () => [
        view.root.querySelector<HTMLElement>(".quimbel-search-table-scroll"),
        view.findScrollContainer(),
      ],
      axes: "y",
      // Scrolling moves rows under a pointer that stands still, so the target is looked up again
      // without a move.
      onScroll: (at) => this.look(at),
    });
    this.handle.setPointerCapture(press.pointerId);
    const { signal } = this.listeners;
    // Another finger or pen has its own pointer id, and must neither steer this drag nor end it.
    const mine = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === press.pointerId) act(event);
    };
    // On the document: a table that is drawn anew meanwhile takes the handle away.
    document.addEventListener(
      "pointermove",
      mine((event) => this.moved(event)),
      { signal },
    );
    document.addEventListener(
      "pointerup",
      mine(() => this.end(true)),
      { signal },
    );
    document.addEventListener(
      "pointercancel",
      mine(() => this.end(false)),
      { signal },
    );
    document.addEventListener(
      "keydown",
      (event) => {
        if (event.key !== "Escape" || !this.ids) return;
        event.preventDefault();
        event.stopPropagation();
        this.end(false);
      },
      { capture: true, signal },
    );
    // The drop line stands in the document's body, outside the view's root, so a view that ends
    // must have it taken away here.
    view.signal.addEventListener("abort", () => this.end(false), { signal });
  }

  private moved(event: PointerEvent): void {
    const { clientX, clientY } = event;
    if (!this.ids) {
      // Measured from the press, not from the last move: 2 px across and 3 down is about 3.6 and
      // still a press, 3 and 3 is about 4.2 and starts the drag.
      if (Math.hypot(clientX - this.press.clientX, clientY - this.press.clientY) < THRESHOLD) return;
      this.start();
    }
    this.scroller.update(clientX, clientY);
    this.look({ clientX, clientY });
  }

  private start(): void {
    const { root } = this.view;
    this.ids = this.options.idsWith(this.row.id);
    for (const id of this.ids) root.querySelector(`.${ROW}[data-id="${CSS.escape(id)}"]`)?.classList.add(DRAGGING);
  }

  private look({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }): void {
    this.clearMarks();
    // The handle has captured the pointer, so the event's own target would not tell what lies
    // under it.
    const under = document.elementFromPoint(clientX, clientY);
    if (!under || !this.view.root.contains(under)) return;
    const row = under.closest<HTMLElement>(`.${ROW}`);
    const body = under.closest<HTMLElement>("tbody[data-group-key]");
    if (row && body) {
      const { top, height } = row.getBoundingClientRect();
      // The middle of the row decides: with top 100 and height 40, a pointer at 119 is before it,
      // at 120 after it.
      const isAfter = clientY >= top + height / 2;
      this.target = { row, isAfter };
      row.classList.add(isAfter ? AFTER : BEFORE);
      this.drawLine(row, isAfter);
    } else if (body) {
      // Over a group's body but on none of its rows, the drop has no row to go before and means
      // the end.
      this.target = { body };
      body.classList.add(GROUP);
    }
  }

  private drawLine(row: HTMLElement, isAfter: boolean): void {
    const box = row.getBoundingClientRect();
    // Keeps the line within the part of the table in sight: a row from -50 to 900 in a container
    // from 0 to 600 gets left 0 and width 600.
    const around = (row.closest(".quimbel-search-table-scroll") ?? row).getBoundingClientRect();
    const left = Math.max(box.left, around.left);
    const width = Math.min(box.right, around.right) - left;
    if (!(width > 0)) return;
    const { style } = this.line;
    style.left = `${left}px`;
    style.width = `${width}px`;
    style.top = `${isAfter ? box.bottom : box.top}px`;
    document.body.append(this.line);
  }

  private clearMarks(): void {
    this.target = null;
    this.line.remove();
    for (const name of [BEFORE, AFTER, GROUP]) {
      for (const marked of this.view.root.querySelectorAll(`.${name}`)) marked.classList.remove(name);
    }
  }

  private end(isDropped: boolean): void {
    // The target is taken out first, because `clearMarks` below sets the field to null.
    const { ids, from, target, handle, press, view } = this;
    // Takes all the listeners off at once, so no later event can end the same drag a second time.
    this.listeners.abort();
    this.scroller.stop();
    this.clearMarks();
    if (handle.hasPointerCapture(press.pointerId)) handle.releasePointerCapture(press.pointerId);
    for (const marked of view.root.querySelectorAll(`.${DRAGGING}`)) marked.classList.remove(DRAGGING);
    if (!isDropped || !ids || !target) return;
    const body = "body" in target ? target.body : target.row.closest<HTMLElement>("tbody");
    const to = placeOf(body);
    const before = "body" in target ? null : this.rowAfter(target.row.dataset["id"] ?? "", target.isAfter, to);
    this.options.drop({ ids, from, to, before });
  }

  /** Long tables hold only the rows in view, so their order is asked of the view. */
  private rowAfter(id: string, isAfter: boolean, place: RowPlace): string | null {
    if (!isAfter) return id;
    const order = orderIn(this.view, place);
    // In [a, b, c], after b means before c, and after c gives null, the end.
    return order[order.indexOf(id) + 1] ?? null;
  }
}

/**
 * Without a body or its attributes, this is the place of a table without groups, for which
 * `orderIn` takes all displayed rows.
 */
function placeOf(body: HTMLElement | null): RowPlace {
  return { groupBy: body?.dataset["groupByKey"] ?? "", groupKey: body?.dataset["groupKey"] ?? ALL_ROWS_KEY };
}

/** The ids of a group's rows as they are shown. */
export function orderIn(view: SearchView, { groupBy, groupKey }: RowPlace): string[] {
  // A group that the view no longer has gives an empty list.
  const rows = groupBy ? (view.groups().find(({ key }) => key === groupKey)?.rows ?? []) : view.displayedRows();
  return rows.map(({ id }) => id);
}
