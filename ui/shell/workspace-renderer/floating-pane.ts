/*
 * Draws the frame around one floating page and turns pointer work on it into rectangles. The pane
 * never changes its own record: it reports through the ports, and the owner answers by calling
 * update with a new one, from which place derives what is shown. During a drag or resize the
 * element's style runs ahead of the record, and the final rectangle is handed over once, on
 * release.
 */
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import type { FloatingPaneRecord, PaneRect } from "../../records/workspace/layout";
import type { FloatingPaneHandle } from "../../records/workspace/page-context";
import { clampRect, maximizedRect, resizeRect, type Size } from "./float-geometry";
import { capturePointer } from "./split-resize";
import { setAttribute } from "./tab-view";

export interface FloatingPanePorts {
  raise(): void;
  /** Puts the keyboard into the page. */
  enter(): void;
  /** A drag or resize came to rest. */
  moved(position: PaneRect, dragged: boolean): void;
  /**
   * FloatingPanes answers this by turning a preview into a pane that stays; it doesn't switch
   * back, and update hides the button once the pane is no preview.
   */
  togglePin(): void;
  toggleMaximize(): void;
  close(): void;
  pointerInside(inside: boolean): void;
  /**
   * Returns the function that ends the hold. In FloatingPanes a hold also covers the previews from
   * which this one was opened, and releasing twice counts once.
   */
  holdOpen(): () => void;
}

/** A press moves the pane only after the pointer went further than this. */
const DRAG_THRESHOLD_PX = 2;
/**
 * A read-only input is left out, so a title shown in one can still serve as a drag handle until it
 * becomes editable.
 */
const NO_DRAG =
  'button, a, input:not([readonly]), textarea, select, [contenteditable="true"], .structure-dropdown, .kebab-dropdown';

/** The window around a floating page: its bar, its edges, its place. */
export class FloatingPane implements FloatingPaneHandle {
  readonly element: HTMLElement;
  readonly container = buildElement("div", { class: "floating-page" });
  private readonly titleIcon = buildElement("span", { class: "floating-title-icon" });
  private readonly titleText = buildElement("span", { class: "floating-title" });
  private readonly bar: HTMLElement;
  private readonly header: HTMLElement;
  private readonly pinButton: HTMLButtonElement;
  private readonly maximizeButton: HTMLButtonElement;
  private iconKey = "";
  private titleEdit: { element: HTMLElement; begin: () => void } | null = null;
  /**
   * Replaced whole by update. A running drag leaves it alone, so place would draw the old position
   * until the owner has stored the new one.
   */
  private record: FloatingPaneRecord;

  constructor(
    record: FloatingPaneRecord,
    private readonly ports: FloatingPanePorts,
  ) {
    this.record = record;
    this.pinButton = createIconButton({ label: "Keep open", icon: "pin", pressed: false, onClick: ports.togglePin });
    this.maximizeButton = createIconButton({ label: "Maximize", icon: "maximize", onClick: ports.toggleMaximize });
    this.bar = buildElement("div", { class: "floating-topbar" }, this.titleIcon, this.titleText);
    this.header = buildElement(
      "header",
      {
        class: "floating-header",
        onPointerdown: (event) => this.startDrag(event),
        onMousedown: (event) => this.pressFrame(event),
      },
      [
        this.bar,
        buildElement("div", { class: "floating-controls" }, [
          this.pinButton,
          this.maximizeButton,
          createIconButton({ label: "Close", icon: "close", onClick: ports.close }),
        ]),
      ],
    );
    // resizeRect looks for single letters in these names, so "nw" moves the top and the left edge
    // together.
    const edges = ["n", "s", "w", "e", "nw", "ne", "sw", "se"].map((dir) =>
      buildElement("div", {
        class: "floating-resize",
        "data-dir": dir,
        onPointerdown: (event) => this.startResize(event, dir),
        onMousedown: (event) => this.pressFrame(event),
      }),
    );
    this.element = buildElement(
      "section",
      { class: "floating-editor", role: "dialog", "data-float-id": record.id },
      this.header,
      this.container,
      edges,
    );
    // Listens in the capture phase, so the pane comes forward even if something inside stops the
    // event.
    this.element.addEventListener("pointerdown", ports.raise, true);
    this.element.addEventListener("focusin", ports.raise);
    this.element.addEventListener("pointerenter", () => ports.pointerInside(true));
    this.element.addEventListener("pointerleave", () => ports.pointerInside(false));
    this.element.addEventListener("click", (event) => this.editTitle(event));
  }

  update(record: FloatingPaneRecord, look: { text: string; iconKey: string; createIcon(): Node }): void {
    this.record = record;
    const { element, pinButton, maximizeButton } = this;
    if (this.titleText.textContent !== look.text) this.titleText.textContent = look.text;
    setAttribute(element, "aria-label", look.text || "Floating pane");
    if (this.iconKey !== look.iconKey) {
      this.iconKey = look.iconKey;
      this.titleIcon.replaceChildren(look.createIcon());
    }
    element.classList.toggle("floating-editor--hover", record.hover);
    // The class doubles as the memory of what the button last showed. A new element lacks it,
    // which matches the "Maximize" button built in the constructor.
    if (element.classList.contains("floating-editor--maximized") !== record.maximized) {
      element.classList.toggle("floating-editor--maximized", record.maximized);
      const label = record.maximized ? "Restore" : "Maximize";
      maximizeButton.setAttribute("aria-label", label);
      maximizeButton.dataset.tooltip = label;
      maximizeButton.replaceChildren(createIcon(record.maximized ? "restore" : "maximize"));
    }
    pinButton.hidden = !record.hover;
    setAttribute(pinButton, "aria-pressed", String(record.pinned));
    this.place();
  }

  /** Puts the pane where its record says, or as near as the window allows. */
  place(): void {
    const { position, maximized } = this.record;
    // Only the drawn place is clamped, not the record, so a pane squeezed by a small window
    // returns when the window grows. Without a position, a 1000 by 800 window gives x 12, y 12 and
    // 640 by 520.
    this.show(maximized ? maximizedRect(viewportSize()) : clampRect(position ?? {}, viewportSize()));
  }

  mountTopbar(
    bar: HTMLElement,
    { titleEl, beginTitleEdit }: { titleEl?: HTMLElement | null; beginTitleEdit?: () => void } = {},
  ): void {
    this.bar.hidden = true;
    this.header.insertBefore(bar, this.bar);
    this.titleEdit = titleEl && beginTitleEdit ? { element: titleEl, begin: beginTitleEdit } : null;
  }

  get isPreview(): boolean {
    return this.record.hover;
  }

  holdOpen(): () => void {
    return this.ports.holdOpen();
  }

  private editTitle(event: MouseEvent): void {
    const { titleEdit } = this;
    if (!titleEdit?.element.isConnected || !titleEdit.element.contains(event.target as Node)) return;
    // A title that is already editable keeps its click, which then just sets the caret.
    if (titleEdit.element.hasAttribute("readonly") || titleEdit.element.getAttribute("contenteditable") === "false") {
      titleEdit.begin();
    }
  }

  private show(rect: PaneRect): void {
    const { style } = this.element;
    style.left = `${Math.round(rect.x)}px`;
    style.top = `${Math.round(rect.y)}px`;
    style.width = `${Math.round(rect.width)}px`;
    style.height = `${Math.round(rect.height)}px`;
  }

  /** To move, resize or maximize a pane selects none of its words, and one goes on in it. */
  private pressFrame(event: MouseEvent): void {
    // Without a match the chain gives undefined, and for a button true, so neither counts as a
    // field. Text inputs, links and dropdowns do, and keep their normal press.
    const isField = event.target instanceof Element && event.target.closest(NO_DRAG)?.matches("button") === false;
    if (event.button !== 0 || isField) return;
    event.preventDefault();
    if (!this.element.contains(document.activeElement)) this.ports.enter();
  }

  private startDrag(event: PointerEvent): void {
    if (event.target instanceof Element && event.target.closest(NO_DRAG)) return;
    this.follow(
      event,
      (start, dx, dy) => clampRect({ ...start, x: start.x + dx, y: start.y + dy }, viewportSize()),
      true,
    );
  }

  private startResize(event: PointerEvent, edges: string): void {
    event.stopPropagation();
    this.ports.raise();
    this.follow(event, (start, dx, dy) => resizeRect(start, edges, dx, dy, viewportSize()), false);
  }

  /** Lets the pane follow the pointer until it is released. A cancelled resize goes back to where it began. */
  private follow(
    down: PointerEvent,
    next: (start: PaneRect, dx: number, dy: number) => PaneRect,
    dragging: boolean,
  ): void {
    if (this.record.maximized || !down.isPrimary || down.button !== 0) return;
    // Must be read now: the browser clears currentTarget once the event has been dispatched,
    // before move runs.
    const handle = down.currentTarget as HTMLElement;
    // Measured from the screen because the record's position may be missing or lie outside the
    // window.
    const { left, top, width, height } = this.element.getBoundingClientRect();
    const start: PaneRect = { x: left, y: top, width, height };
    const listeners = new AbortController();
    const { signal } = listeners;
    let rect = start;
    let moved = false;

    const move = (event: PointerEvent) => {
      if (event.pointerId !== down.pointerId) return;
      const dx = event.clientX - down.clientX;
      const dy = event.clientY - down.clientY;
      if (!moved) {
        // Two pixels on both axes are still a click, three on either one start the move.
        if (Math.abs(dx) <= DRAG_THRESHOLD_PX && Math.abs(dy) <= DRAG_THRESHOLD_PX) return;
        moved = true;
        // Not earlier: a captured pointer takes its click away from what lies under it.
        capturePointer(handle, down.pointerId);
        document.body.classList.add("ws-resizing");
      }
      // Computed from the start, not from the last rectangle, so clamping doesn't add up. From x
      // 100, a pull of -200 stops at margin 12, and coming back to -50 gives 50.
      rect = next(start, dx, dy);
      this.show(rect);
    };
    const finish = (event: PointerEvent) => {
      if (event.pointerId !== down.pointerId) return;
      listeners.abort();
      document.body.classList.remove("ws-resizing");
      // A mere click reports nothing, so it doesn't turn a preview into a lasting pane.
      if (!moved) return;
      // A cancelled drag keeps the place it reached.
      if (dragging || event.type === "pointerup") this.ports.moved(rect, dragging);
      else this.show(start);
    };
    // On the window, since the pointer isn't captured until the threshold is passed and may have
    // left a thin handle by then.
    window.addEventListener("pointermove", move, { signal });
    window.addEventListener("pointerup", finish, { signal });
    window.addEventListener("pointercancel", finish, { signal });
  }
}

export function viewportSize(): Size {
  return { width: window.innerWidth, height: window.innerHeight };
}
