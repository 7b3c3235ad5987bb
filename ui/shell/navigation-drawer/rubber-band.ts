/*
 * Turns a mouse drag that begins on empty space of the tree into a selection of the rows it spans.
 * One pointerdown listener stays until the returned function is called. Each press that qualifies
 * adds its own move, up and cancel listeners under a second AbortController, so ending a drag
 * leaves the first listener in place. Only the vertical extent counts, measured from the top of
 * the rows' canvas.
 */
import { buildElement } from "../../kit/build-element";
import type { FileTree } from "./file-tree";
import { isSelectable } from "./tree-rows";

/** What the hand moves by itself is no band yet. */
const THRESHOLD = 5;

/** Selects files by drawing a band over them, from the empty space of the tree. The answer ends that. */
export function listenForBands(tree: FileTree): () => void {
  const { element } = tree;
  const listeners = new AbortController();
  element.addEventListener("pointerdown", start, { signal: listeners.signal });

  function start(event: PointerEvent): void {
    const { target, pointerType, button } = event;
    const onEmptySpace = target instanceof Element && !target.closest(".fp-row, input, button");
    // offsetX counts from the edge of the target, so comparing it with the width of the tree means
    // something only when the target is the tree itself, as the condition below demands.
    const onScrollBar = event.offsetX >= element.clientWidth;
    if (button !== 0 || pointerType !== "mouse" || !onEmptySpace || (target === element && onScrollBar)) return;
    const canvas = element.querySelector(".virtual-rows")!;
    const startY = event.clientY - canvas.getBoundingClientRect().top;
    // A copy taken once: every move adds the spanned rows to it afresh, so rows the band has left
    // again drop out.
    const before = event.ctrlKey || event.metaKey ? [...tree.view.selectedFiles] : [];
    const band = buildElement("div", { class: "fp-band" });
    const drag = new AbortController();
    const options = { signal: drag.signal };
    // Moves and the release keep arriving here even when the pointer leaves the tree.
    element.setPointerCapture(event.pointerId);

    element.addEventListener(
      "pointermove",
      (moved) => {
        const y = moved.clientY - canvas.getBoundingClientRect().top;
        // The threshold holds only until the band is shown. From 150, a move to 153 does nothing
        // and one to 156 shows it; going back to 153 then shrinks it to 3px.
        if (!band.isConnected && Math.abs(y - startY) < THRESHOLD) return;
        if (!band.isConnected) canvas.append(band);
        band.style.top = `${Math.min(y, startY)}px`;
        band.style.height = `${Math.abs(y - startY)}px`;
        const rows = tree.rows.within(startY, y).filter(({ item }) => isSelectable(item));
        tree.select(new Set([...before, ...rows.map(({ key }) => key)]));
      },
      options,
    );
    const end = () => {
      drag.abort();
      // The click that follows would clear what was just selected.
      if (band.isConnected) element.addEventListener("click", swallow, { capture: true, once: true });
      // If no click follows, the listener must go, or it would swallow the next real one.
      setTimeout(() => element.removeEventListener("click", swallow, true));
      band.remove();
    };
    element.addEventListener("pointerup", end, options);
    element.addEventListener("pointercancel", end, options);
  }

  return () => listeners.abort();
}

function swallow(event: Event): void {
  event.stopPropagation();
}
