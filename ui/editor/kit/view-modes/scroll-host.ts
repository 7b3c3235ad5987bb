import type { StateEffect, TransactionSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";

/** What is drawn late, such as embeds, moves the text once more. */
const SETTLE_MS = 120;

/** The element whose scrolling moves the editor: the editor's own scroller, or one around it. */
export function findScrollHost(view: EditorView): HTMLElement | null {
  const { body, documentElement } = view.contentDOM.ownerDocument;
  let candidate: HTMLElement | null = null;
  for (
    let element = parentOf(view.contentDOM);
    element && element !== body && element !== documentElement;
    element = parentOf(element)
  ) {
    if (!/^(?:auto|scroll|overlay)$/.test(getComputedStyle(element).overflowY)) continue;
    if (element.scrollHeight > element.clientHeight + 1) return element;
    candidate = element;
  }
  return candidate ?? view.scrollDOM;
}

function parentOf(element: Element): HTMLElement | null {
  if (element.assignedSlot) return element.assignedSlot;
  if (element.parentElement) return element.parentElement;
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? (root.host as HTMLElement) : null;
}

/** Dispatches effects that hide or show text, and leaves what is on screen where it is. */
export function dispatchKeepingScroll(
  view: EditorView,
  effects: readonly StateEffect<unknown>[],
  more: Pick<TransactionSpec, "selection"> = {},
): void {
  const host = findScrollHost(view);
  if (!host || host === view.scrollDOM) {
    view.dispatch({ ...more, effects: [...effects, view.scrollSnapshot()] });
    return;
  }
  const top = host.scrollTop;
  // The style keeps the browser from moving the host on its own.
  host.classList.add("editor-fold-scroll-host");
  view.dispatch({ ...more, effects: [...effects] });
  const restore = () => {
    if (host.isConnected && Math.abs(host.scrollTop - top) > 0.5) host.scrollTop = top;
  };
  view.requestMeasure({ read: () => null, write: restore });
  setTimeout(restore, SETTLE_MS);
}
