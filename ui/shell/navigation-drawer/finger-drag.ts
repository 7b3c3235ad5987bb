import { buildElement, shownText } from "../../kit/build-element";
import { isTouchPlatform } from "../../platform/touch-platform";
import { createDragAutoScroll } from "../../results/drag-auto-scroll";
import type { FileTree } from "./file-tree";
import type { TreeRow } from "./tree-rows";

/** Fingers tremble. */
const THRESHOLD = 8;

/** What a drag does, the same as one by mouse. */
export interface FingerDragPorts {
  /** How many items go along with the row. */
  begin(row: TreeRow): number;
  hover(under: Element | null): void;
  drop(under: Element | null): void;
  /** Leaves everything as it was. */
  end(): void;
}

/** Lets files be dragged by the handles of their rows, and opens their menus by a tap there. The answer ends that. */
export function listenToFingers(tree: FileTree, ports: FingerDragPorts): () => void {
  const { element } = tree;
  const listeners = new AbortController();
  const { signal } = listeners;
  let stopDrag = () => {};
  /** The pointer that was last pressed on a handle. */
  let taken: number | null = null;

  element.classList.toggle("fp-by-finger", isTouchPlatform());
  for (const type of ["click", "pointercancel", "pointermove"] as const) {
    element.addEventListener(type, (event) => showHandles(event as PointerEvent), { signal });
  }
  element.addEventListener("pointerdown", press, { signal, capture: true });
  element.addEventListener("click", click, { signal, capture: true });
  // The browser would drag the row as well, and a finger that rests before it moves asks for no menu.
  for (const type of ["dragstart", "contextmenu"])
    element.addEventListener(type, keepFromRow, { signal, capture: true });
  // Or the click that follows hits the menu that has opened there.
  element.addEventListener("touchend", keepFromRow, { signal, passive: false });

  /** A mouse takes the row itself. Handles come after the tap, or it would hit one that wasn't there. */
  function showHandles({ type, pointerType }: PointerEvent): void {
    if (type === "pointermove" ? pointerType === "mouse" : pointerType === "touch") {
      element.classList.toggle("fp-by-finger", pointerType === "touch");
    }
  }

  function isOnHandle({ target }: Event): boolean {
    return target instanceof Element && target.closest(".fp-mobile-drag-handle") !== null;
  }

  function keepFromRow(event: Event): void {
    if (!isOnHandle(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** A mouse, or a screen reader, has only the menu there. */
  function click(event: MouseEvent): void {
    if (taken !== null && (event as PointerEvent).pointerId === taken) {
      event.stopPropagation();
      return;
    }
    const row = isOnHandle(event) && tree.rowAt(event.target);
    keepFromRow(event);
    if (row) openMenu(row);
  }

  function openMenu(row: TreeRow): void {
    const rowElement = tree.rows.elementOf(row.key);
    const handle = rowElement?.querySelector(".fp-mobile-drag-handle");
    if (!handle || (tree.isSelecting && !row.selected)) return;
    const { left: clientX, bottom: clientY } = handle.getBoundingClientRect();
    const menu = { bubbles: true, cancelable: true, clientX, clientY, button: 2 };
    rowElement!.dispatchEvent(new MouseEvent("contextmenu", menu));
  }

  function press(event: PointerEvent): void {
    const row = isOnHandle(event) && event.pointerType !== "mouse" && event.button <= 0 && tree.rowAt(event.target);
    taken = row ? event.pointerId : null;
    if (!row) return;
    event.preventDefault();
    event.stopPropagation();
    stopDrag();
    if (tree.isSelecting && !row.selected) return;
    // The row may scroll out of the tree, and its element with it.
    element.setPointerCapture(event.pointerId);
    stopDrag = follow(event, row);
  }

  function follow(start: PointerEvent, row: TreeRow): () => void {
    const drag = new AbortController();
    const options = { signal: drag.signal };
    let hasMoved = false;
    let preview: HTMLElement | null = null;
    const scroller = createDragAutoScroll({
      element,
      scrollElement: () => element,
      axes: "y",
      onScroll: ({ clientX, clientY }) => ports.hover(document.elementFromPoint(clientX, clientY)),
    });
    const stop = () => {
      drag.abort();
      scroller.stop();
      preview?.remove();
      if (preview) ports.end();
    };
    const mine = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === start.pointerId) act(event);
    };
    const move = ({ clientX, clientY }: PointerEvent) => {
      if (!hasMoved) {
        hasMoved = Math.hypot(clientX - start.clientX, clientY - start.clientY) >= THRESHOLD;
        const count = hasMoved ? ports.begin(row) : 0;
        if (count > 0)
          preview = document.body.appendChild(createPreview("name" in row.item ? row.item.name : "", count));
      }
      if (!preview) return;
      preview.style.left = `${clientX}px`;
      preview.style.top = `${clientY}px`;
      ports.hover(document.elementFromPoint(clientX, clientY));
      scroller.update(clientX, clientY);
    };
    const release = ({ clientX, clientY }: PointerEvent) => {
      if (preview) ports.drop(document.elementFromPoint(clientX, clientY));
      stop();
      if (!hasMoved) openMenu(row);
    };
    element.addEventListener("pointermove", mine(move), options);
    element.addEventListener("pointerup", mine(release), options);
    element.addEventListener("pointercancel", mine(stop), options);
    return stop;
  }

  return () => {
    stopDrag();
    listeners.abort();
  };
}

function createPreview(name: string, count: number): HTMLElement {
  return buildElement(
    "div",
    { class: "kit-raised fp-mobile-drag-preview" },
    buildElement("span", { class: "fp-mobile-drag-preview-label", text: shownText(name) || "File" }),
    count > 1 &&
      buildElement("span", {
        class: "fp-mobile-drag-preview-count",
        "aria-label": `${count} items`,
        text: String(count),
      }),
  );
}
