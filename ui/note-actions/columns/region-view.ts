/*
 * Draws one region of columns and turns presses and keys on its handles into changes of the note.
 * A ResizeObserver drives the layout: a new width, or changed text in auto mode, leads to
 * updateLayout, which has computeColumnsLayout share the space and puts the widths on the
 * elements. Pointer gestures run in region-interactions with this view as their surface, and leave
 * a function in `cancel` by which read-only mode or destroy can end them. Layout settings come
 * from the region given at construction, while key moves and resizes look up the current one.
 */
import { GripHorizontal } from "lucide";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { PopoverHandle } from "../../kit/popover";
import type { Column, ColumnsDocument, ColumnsRegion } from "../../note/structure/columns-document";
import { openColumnMenu } from "./column-menu";
import type { ColumnWrites } from "./column-writes";
import { type ColumnsLayout, computeColumnsLayout, cssLengthToPixels, resizeRange } from "./columns-layout";
import type { ColumnsOperationResult } from "./contracts";
import { measureColumnContentWidth } from "./measure-content";
import { type RegionSurface, resizeByKey, startColumnDrag, startColumnResize } from "./region-interactions";
import "./columns.css";

export interface RegionViewPorts {
  readonly writes: ColumnWrites;
  document(): ColumnsDocument;
  report(result: ColumnsOperationResult): void;
  /** Focuses a handle of the region, which may have been drawn anew since. */
  focusHandle(columnId: string, kind: HandleKind): void;
  /** Puts the caret into the text of a column, which may have been drawn anew since. */
  writeIn(columnId: string): void;
  /** A press beside the text of a column belongs to it, too. */
  focusColumn(columnId: string, x: number, y: number): void;
  /** The region has another height now. */
  onResize(): void;
}

export type HandleKind = "drag" | "resize";

const HANDLE_CLASSES = { drag: "columns-column-drag-handle", resize: "columns-resize-handle" } as const;

/** A region as one sees it: its columns with their handles. Their editors live in the hosts that it offers. */
export class RegionView implements RegionSurface {
  readonly element: HTMLElement;
  readonly writes: ColumnWrites;
  private readonly container: HTMLElement;
  private readonly columns: readonly ColumnElement[];
  private readonly observer: ResizeObserver;
  private readOnly = false;
  /**
   * Null until the first layout, which counts as not stacked.
   */
  private layout: ColumnsLayout | null = null;
  /**
   * Ends the running drag or resize without saving; null while there is none. The gesture's own
   * end callback clears it.
   */
  private cancel: (() => void) | null = null;
  private menu: PopoverHandle | null = null;
  /**
   * Holds updateLayout back while a border is dragged, since it would overwrite the widths that
   * follow the pointer.
   */
  private isResizing = false;
  /**
   * Width and height as last seen, such as "800 300"; empty before the observer has first
   * reported.
   */
  private size = "";
  /**
   * The animation frame that is waiting to lay out, or 0.
   */
  private frame = 0;

  constructor(
    readonly host: HTMLElement,
    private readonly drawn: ColumnsRegion,
    private readonly ports: RegionViewPorts,
  ) {
    this.writes = ports.writes;
    this.columns = drawn.columns.map((column, index) => this.createColumn(column, index));
    this.container = buildElement(
      "div",
      { class: "columns-region-columns", "data-layout": "columns" },
      this.columns.map(({ element }) => element),
    );
    this.element = buildElement(
      "div",
      { class: "columns-region", "data-mode": drawn.layoutMode },
      this.createBoundary("before"),
      this.container,
      this.createBoundary("after"),
    );
    // Whatever the host held before is thrown out, and destroy empties it again, so a host serves
    // one view at a time.
    host.replaceChildren(this.element);
    // Observing reports once at the start, and that gives the first layout; the constructor sets
    // no widths itself.
    this.observer = new ResizeObserver(() => {
      const { offsetWidth, offsetHeight } = this.element;
      const size = `${offsetWidth} ${offsetHeight}`;
      if (size === this.size) return;
      const isFirst = this.size === "";
      // Parsing "800 300" gives 800, so a change of height alone doesn't lay out again. Without
      // this, a layout that changes the height would set off the next one. The empty string gives
      // NaN, which differs from any width, so the first report does lay out.
      const isWider = Number.parseInt(this.size, 10) !== offsetWidth;
      this.size = size;
      if (isWider) this.updateLayout();
      // The first size is no change, so the ports hear from the second on.
      if (!isFirst) ports.onResize();
    });
    this.observer.observe(this.element);
  }

  get regionId(): string {
    return this.drawn.id;
  }

  /** Where the editor of a column belongs. */
  editorHost(columnId: string): HTMLElement | null {
    return this.columns.find(({ id }) => id === columnId)?.editorHost ?? null;
  }

  columnElement(columnId: string): HTMLElement | null {
    return this.columns.find(({ id }) => id === columnId)?.element ?? null;
  }

  handle(columnId: string, kind: HandleKind): HTMLElement | null {
    return this.columnElement(columnId)?.querySelector<HTMLElement>(`.${HANDLE_CLASSES[kind]}`) ?? null;
  }

  /**
   * The handles ask for `readOnly` when they are used, but a gesture that has already begun
   * wouldn't notice, so it is ended here along with the menu.
   */
  setReadOnly(readOnly: boolean): void {
    this.readOnly = readOnly;
    this.element.classList.toggle("columns-region--read-only", readOnly);
    if (readOnly) this.cancelInteractions();
  }

  /** In "auto" mode the widths follow the text. */
  textChanged(): void {
    // Several changes before the next frame share one measurement. In the other modes the text has
    // no influence on the widths.
    if (this.drawn.layoutMode !== "auto" || this.frame) return;
    this.frame = requestAnimationFrame(() => {
      // Cleared before the layout, so that a later change can ask for another frame.
      this.frame = 0;
      this.updateLayout();
    });
  }

  cancelInteractions(): void {
    this.cancel?.();
    this.menu?.close();
  }

  /**
   * Gestures end first, while their elements are still in place; then nothing may call
   * updateLayout any more, neither the waiting frame nor the observer.
   */
  destroy(): void {
    this.cancelInteractions();
    cancelAnimationFrame(this.frame);
    this.observer.disconnect();
    this.host.replaceChildren();
  }

  // What the handles work on.

  document(): ColumnsDocument {
    return this.ports.document();
  }

  /**
   * The region as the note has it now. Once it is gone from the document, the one that was drawn
   * stands in, so callers needn't deal with null.
   */
  region(): ColumnsRegion {
    return this.document().regions.find(({ id }) => id === this.regionId) ?? this.drawn;
  }

  isStacked(): boolean {
    return this.layout?.stacked === true;
  }

  columnElements(): readonly HTMLElement[] {
    return this.columns.map(({ element }) => element);
  }

  /**
   * The gap is read from the style sheet at each call, so the arithmetic follows the custom
   * property and needs no number of its own.
   */
  space(): { readonly available: number; readonly gap: number } {
    const gap = getComputedStyle(this.element).getPropertyValue("--columns-gap");
    return { available: this.container.clientWidth, gap: cssLengthToPixels(gap, this.element) };
  }

  /**
   * Sets the widths and tells assistive technology where each border stands within its pair. With
   * 180 and 420 pixels and a minimum of 120, the value is 30 in a range from 20 to 80. The last
   * column has no border of its own.
   */
  showWidths(widths: readonly number[]): void {
    this.columns.forEach(({ element, resizeHandle }, index) => {
      const width = widths[index] ?? 0;
      element.style.width = `${width}px`;
      if (!resizeHandle) return;
      const pair = width + (widths[index + 1] ?? 0);
      const { min, max } = resizeRange(pair, this.drawn.minimumColumnWidth);
      resizeHandle.setAttribute("aria-valuemin", String(min));
      resizeHandle.setAttribute("aria-valuemax", String(max));
      // Two columns without width would divide by zero.
      if (pair > 0) resizeHandle.setAttribute("aria-valuenow", String(Math.round((100 * width) / pair)));
    });
  }

  report(result: ColumnsOperationResult): void {
    if (!result.ok) this.ports.report(result);
  }

  writeIn(columnId: string): void {
    this.ports.writeIn(columnId);
  }

  private updateLayout(): void {
    const { available, gap } = this.space();
    // A hidden region has no width to share, so it keeps the widths it had.
    if (available <= 0 || this.isResizing) return;
    const { drawn } = this;
    // Reading the styles of every line costs time, and the widths that the texts want matter in
    // auto mode alone.
    const wanted =
      drawn.layoutMode === "auto"
        ? this.columns.map(({ editorHost }) => measureColumnContentWidth(editorHost, drawn.maximumAutoWidth))
        : [];
    const layout = computeColumnsLayout(drawn, available, gap, wanted);
    // Has to be asked before `layout` is replaced, because isStacked reads it from there.
    const wasStacked = this.isStacked();
    this.layout = layout;
    if (layout.stacked !== wasStacked) this.turnStacked(layout.stacked);
    this.showWidths(layout.widths);
  }

  private turnStacked(stacked: boolean): void {
    this.element.classList.toggle("columns-region--stacked", stacked);
    this.container.dataset.layout = stacked ? "stacked" : "columns";
    if (!stacked) return;
    // Resize handles do nothing while stacked, so the keyboard focus moves to the drag handle of
    // the same column instead of staying on a dead control.
    const focused = this.columns.find(({ resizeHandle }) => resizeHandle && resizeHandle === document.activeElement);
    focused?.dragHandle.focus({ preventScroll: true });
  }

  private createColumn(column: Column, index: number): ColumnElement {
    const dragHandle = this.createDragHandle(column.id);
    const editorHost = buildElement("div", { class: "columns-column-editor" });
    const isLast = index === this.drawn.columns.length - 1;
    const resizeHandle = isLast ? null : this.createResizeHandle(column.id, index);
    const element = buildElement(
      "div",
      {
        class: "columns-column",
        role: "group",
        "aria-label": `Column ${index + 1}`,
        "data-column-id": column.id,
        "data-region-id": this.drawn.id,
        onMousedown: (event) => {
          const target = event.target as Node;
          // Presses on the text or on a handle have a deeper target and are left to those. What
          // remains is the empty area of the column and of its editor's host.
          if (event.button !== 0 || (target !== element && target !== editorHost)) return;
          // Keeps the browser from moving the focus by itself, as the port decides where it goes.
          event.preventDefault();
          this.ports.focusColumn(column.id, event.clientX, event.clientY);
        },
      },
      dragHandle,
      editorHost,
      resizeHandle,
    );
    showAppearance(element, column);
    return { id: column.id, element, editorHost, dragHandle, resizeHandle };
  }

  private createDragHandle(columnId: string): HTMLButtonElement {
    /** The click that follows a drag opens nothing. */
    let wasDragged = false;
    const handle = buildElement(
      "button",
      {
        type: "button",
        class: HANDLE_CLASSES.drag,
        "aria-label": "Column options",
        "aria-haspopup": "dialog",
        "aria-expanded": "false",
        "aria-keyshortcuts": "ArrowLeft ArrowRight",
        "data-tooltip": "Drag to move, click for options",
        onPointerdown: (event) => {
          // Reset at each press, or a click by keyboard after some earlier drag would be
          // swallowed.
          wasDragged = false;
          if (this.readOnly || event.button !== 0) return;
          this.cancel?.();
          const column = this.columnElement(columnId)!;
          // The callback runs before the move is written, so `cancel` is already clear if writing
          // draws the region anew. `moved` also holds for a drag that was dropped nowhere or given
          // up.
          this.cancel = startColumnDrag(this, handle, column, event, (moved) => {
            this.cancel = null;
            wasDragged = moved;
          });
        },
        onClick: () => {
          if (wasDragged || this.readOnly) return;
          this.menu = openColumnMenu({
            surface: this,
            handle,
            column: this.columnElement(columnId)!,
            onClose: () => {
              this.menu = null;
            },
          });
        },
        onKeydown: (event) => {
          // Arrow keys with a modifier stay with the browser and the editor.
          if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
          const [back, forward] = this.isStacked() ? ["ArrowUp", "ArrowDown"] : ["ArrowLeft", "ArrowRight"];
          const step = event.key === back ? -1 : event.key === forward ? 1 : 0;
          // At the outer edge there is no neighbour, and the key keeps its usual effect.
          if (step !== 0 && this.moveColumn(columnId, step)) event.preventDefault();
        },
      },
      createIcon(GripHorizontal),
    );
    return handle;
  }

  private moveColumn(columnId: string, step: -1 | 1): boolean {
    // The order comes from the current document. Moving the first of three columns forward puts it
    // after the second, moving the last one back puts it before the second.
    const ids = this.region().columns.map(({ id }) => id);
    const neighbour = ids[ids.indexOf(columnId) + step];
    if (this.readOnly || !neighbour) return false;
    const result = this.writes.moveColumn(this.regionId, columnId, neighbour, step < 0 ? "before" : "after");
    this.report(result);
    // Writing may have replaced this handle, so the focus is sought by the column's id and further
    // key presses go on moving the same column.
    if (result.ok) this.ports.focusHandle(columnId, "drag");
    // True even if writing failed: the key was meant for the column, and the failure has been
    // reported.
    return true;
  }

  private createResizeHandle(columnId: string, index: number): HTMLElement {
    const handle = buildElement("div", {
      class: HANDLE_CLASSES.resize,
      role: "separator",
      tabindex: "0",
      "aria-label": "Width of the columns",
      "aria-orientation": "vertical",
      onPointerdown: (event) => {
        if (this.readOnly || this.isStacked() || event.button !== 0) return;
        event.preventDefault();
        this.cancelInteractions();
        // Null comes back while some column has no width on the screen, and then no resize has
        // begun. The callback clears the flag before the final widths are shown or saved.
        this.cancel = startColumnResize(this, handle, index, event, () => {
          this.cancel = null;
          this.isResizing = false;
        });
        this.isResizing = this.cancel !== null;
      },
      onKeydown: (event) => {
        const direction = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
        if (direction === 0 || this.readOnly || this.isStacked()) return;
        event.preventDefault();
        // Focus needs restoring after a saved step only; otherwise the handle is still the same
        // one.
        if (resizeByKey(this, index, direction)) this.ports.focusHandle(columnId, "resize");
      },
    });
    return handle;
  }

  private createBoundary(placement: "before" | "after"): HTMLElement {
    return buildElement("div", {
      class: "columns-region-drop-boundary",
      "data-columns-boundary": placement,
      "data-region-id": this.drawn.id,
    });
  }
}

/**
 * What the view keeps of a drawn column. The order is that of the drawn region, so an index fits
 * both the widths and the region's columns.
 */
interface ColumnElement {
  readonly id: string;
  readonly element: HTMLElement;
  readonly editorHost: HTMLElement;
  readonly dragHandle: HTMLElement;
  readonly resizeHandle: HTMLElement | null;
}

/**
 * Passes a column's look to the style sheet through custom properties. A color without a width
 * stays invisible, and a width without a color takes the theme's border color. A background alone
 * makes the column decorated, but gives it no custom border.
 */
function showAppearance(element: HTMLElement, { borderColor, borderWidth, backgroundColor }: Column): void {
  const width = borderWidth ?? 0;
  const color = width > 0 ? (borderColor ?? "var(--color-border)") : "transparent";
  element.style.setProperty("--columns-border-width", `${width}px`);
  element.style.setProperty("--columns-border-color", color);
  element.style.setProperty("--columns-background", backgroundColor ?? "transparent");
  element.classList.toggle("columns-column--custom-border", width > 0);
  element.classList.toggle("columns-column--decorated", width > 0 || backgroundColor !== null);
}
