/*
 * Keeps the caret in view while typing on a touch platform; elsewhere the plugin stays idle.
 * Touches are noted as a time, while movements of the visual viewport and editor updates lead to
 * schedule, which gathers them into one animation frame. In that frame CodeMirror is asked to
 * measure: measureCaretVisibility reads the geometry and scrollToCaret gets its answer and moves
 * the scroller. Reading and writing stay apart so that a scroll doesn't disturb layout that other
 * measurements are still reading.
 */
import { type EditorView, type PluginValue, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { isTouchPlatform } from "../../platform/touch-platform";
import { findScrollHost } from "../kit/view-modes/scroll-host";
import { type VisibleViewport, visibleViewportRect } from "./visible-viewport";

/** Between the caret and what covers the text. */
const CARET_MARGIN = 24;
/** After a touch the editor counts as used, though a button may have the focus. */
const TOUCH_WINDOW_MS = 1000;
/** Keyboards slide in. */
const SETTLE_MS = 300;

export interface CaretVisibility {
  readonly scroller: HTMLElement;
  readonly caretTop: number;
  readonly caretBottom: number;
  /** Between these the caret is seen. */
  readonly visibleTop: number;
  readonly visibleBottom: number;
}

export interface CaretVisibilityOptions {
  readonly scroller?: HTMLElement;
  readonly viewport?: VisibleViewport;
  readonly scrollerRect?: Pick<DOMRect, "top" | "bottom">;
  readonly margin?: number;
}

/** Null where the caret isn't drawn, or there is no room to show it. */
export function measureCaretVisibility(view: EditorView, options: CaretVisibilityOptions = {}): CaretVisibility | null {
  const { scroller = findScrollHost(view), margin = CARET_MARGIN } = options;
  if (!scroller) return null;
  const { head, assoc } = view.state.selection.main;
  // At a soft wrap one position has two places on the screen. The side follows assoc, so a caret
  // at the end of the upper row is measured there and not on the row below.
  const caret = view.coordsAtPos(head, assoc < 0 ? -1 : 1);
  if (!caret) return null;
  const viewport = options.viewport ?? visibleViewportRect(view.dom.ownerDocument.defaultView ?? window);
  const box = options.scrollerRect ?? scroller.getBoundingClientRect();
  const visibleTop = Math.max(viewport.top, box.top) + margin;
  // With a viewport from 0 to 400, a scroller from 50 to 700 and a margin of 24, the caret must
  // lie between 74 and 376.
  const visibleBottom = Math.min(viewport.bottom, box.bottom) - margin;
  if (visibleBottom <= visibleTop) return null;
  return { scroller, caretTop: caret.top, caretBottom: caret.bottom, visibleTop, visibleBottom };
}

class SafeCaret implements PluginValue {
  private readonly enabled = isTouchPlatform();
  private readonly listening = new AbortController();
  private lastTouchAt = Number.NEGATIVE_INFINITY;
  private raf = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly view: EditorView) {
    if (!this.enabled) return;
    const { signal } = this.listening;
    const touched = () => {
      this.lastTouchAt = performance.now();
    };
    view.dom.addEventListener("touchstart", touched, { passive: true, signal });
    view.dom.addEventListener("pointerdown", (event) => event.pointerType !== "mouse" && touched(), { signal });
    const moved = () => view.hasFocus && this.schedule(true);
    for (const type of ["resize", "scroll"]) window.visualViewport?.addEventListener(type, moved, { signal });
  }

  update({ focusChanged, selectionSet, docChanged, transactions, view }: ViewUpdate): void {
    if (!this.enabled) return;
    const isDeletion = transactions.some((transaction) => transaction.isUserEvent("delete.line"));
    if (!focusChanged && !selectionSet && !docChanged && !isDeletion) return;
    const isTouching = performance.now() - this.lastTouchAt < TOUCH_WINDOW_MS;
    // Pressing a button can take the focus from the text, so a recent touch counts too. A change
    // of focus alone asks for no second look.
    if (view.hasFocus || isTouching) this.schedule(docChanged || selectionSet);
  }

  private schedule(settles: boolean): void {
    if (this.raf !== 0) return;
    this.raf = requestAnimationFrame(() => {
      this.raf = 0;
      // The key lets a newer request replace one of this plugin that is still waiting.
      this.view.requestMeasure({ key: this, read: measureCaretVisibility, write: scrollToCaret });
      if (!settles) return;
      clearTimeout(this.timer);
      // The second look passes false, which ends the chain after one repeat.
      this.timer = setTimeout(() => this.schedule(false), SETTLE_MS);
    });
  }

  destroy(): void {
    // One signal removes the listeners on the visual viewport too, which would otherwise outlive
    // the view.
    this.listening.abort();
    cancelAnimationFrame(this.raf);
    clearTimeout(this.timer);
  }
}

/** Scrolls so that a keyboard on the screen never covers the line in which one types. */
export const KeyboardSafeCaret = ViewPlugin.fromClass(SafeCaret);

function scrollToCaret(measured: CaretVisibility | null): void {
  if (!measured) return;
  const { scroller, caretTop, caretBottom, visibleTop, visibleBottom } = measured;
  // With a lower bound of 376, a caret ending at 400 scrolls the text by 24. The top is checked
  // first, so it wins when both ends stick out.
  if (caretTop < visibleTop) scroller.scrollTop -= visibleTop - caretTop;
  else if (caretBottom > visibleBottom) scroller.scrollTop += caretBottom - visibleBottom;
}
