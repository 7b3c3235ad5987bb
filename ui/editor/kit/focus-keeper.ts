import { buildElement } from "../../kit/build-element";
import "./focus-keeper.css";

/** How long an element may be out of the text before it is gone for good. */
const PARKING_MS = 200;

interface Parked {
  readonly timer: ReturnType<typeof setTimeout>;
  readonly selection: readonly [Node, number, Node, number] | null;
}

/**
 * Keeps the focus in a drawn block while the text around it is drawn anew. The editor takes such an element out and
 * puts it back, and that alone would end the typing in it. The answer undoes the patch.
 */
export function installFocusKeeper(container: HTMLElement, isDrawn: (child: Node) => child is HTMLElement): () => void {
  const { body } = container.ownerDocument;
  // Moves a node without tearing down what lives in it: focus, selection, frames. Not every browser can.
  if (!body || typeof container.moveBefore !== "function") return () => {};
  const parked = new Map<Node, Parked>();
  let parking: HTMLElement | null = null;

  function park<T extends Node>(child: T): T {
    if (!isDrawn(child) || child.parentNode !== container || !child.contains(document.activeElement)) {
      return Node.prototype.removeChild.call(container, child) as T;
    }
    const selection = readSelection(child);
    if (!parking) {
      parking = buildElement("div", { class: "cm-widget-parking", "aria-hidden": "true" });
      body.append(parking);
    }
    parking.moveBefore(child, null);
    const timer = setTimeout(() => {
      parked.delete(child);
      if (child.parentNode === parking) child.remove();
    }, PARKING_MS);
    parked.set(child, { timer, selection });
    return child;
  }

  function putBack<T extends Node>(child: T, before: Node | null): T {
    const entry = parked.get(child);
    if (!entry) return Node.prototype.insertBefore.call(container, child, before) as T;
    clearTimeout(entry.timer);
    parked.delete(child);
    container.moveBefore(child, before);
    if (entry.selection) restoreSelection(entry.selection);
    return child;
  }

  Object.assign(container, { removeChild: park, insertBefore: putBack });
  return () => {
    for (const { timer } of parked.values()) clearTimeout(timer);
    parked.clear();
    parking?.remove();
    const own = container as Partial<HTMLElement>;
    delete own.removeChild;
    delete own.insertBefore;
  };
}

function readSelection(element: HTMLElement): Parked["selection"] {
  const selection = document.getSelection();
  if (!selection?.anchorNode || !selection.focusNode || !element.contains(selection.anchorNode)) return null;
  return [selection.anchorNode, selection.anchorOffset, selection.focusNode, selection.focusOffset];
}

function restoreSelection([anchor, anchorOffset, focus, focusOffset]: NonNullable<Parked["selection"]>): void {
  if (anchor.isConnected && focus.isConnected) {
    document.getSelection()?.setBaseAndExtent(anchor, anchorOffset, focus, focusOffset);
  }
}
