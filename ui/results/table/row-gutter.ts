/*
 * Follows the pointer over a table's rows and shows one drag handle, level with the middle of the
 * row beneath it. The pointer listeners pick a row, `show` swaps the handle and `place` sets its
 * height; all of them share `shown`. The caller runs `refresh` when rows may have moved, and
 * `dispose` to take off listeners and strip.
 */
import { buildElement } from "../../kit/build-element";
import type { SearchView } from "../contract/view";
import type { TableFrame } from "./table-frame";

/** A strip beside the rows with the handle of the row under the pointer. */
export function attachRowGutter(view: SearchView, table: TableFrame): { refresh(): void; dispose(): void } {
  const { scroller } = table;
  const gutter = buildElement("div", { class: "quimbel-search-row-gutter" });
  let shown: HTMLTableRowElement | null = null;
  scroller.prepend(gutter);
  // Boxes and circles leave room for the handle beside them.
  scroller.classList.toggle("quimbel-search-table-scroll--gutter", !table.showsControls);

  // Does nothing without a handle. If the row has left the document meanwhile, it is let go and
  // the strip emptied.
  const place = () => {
    const handle = gutter.firstElementChild as HTMLElement | null;
    if (!handle || !shown) return;
    if (!shown.isConnected) return show(null);
    // Turns a viewport position into one within the scrolled content: a row at 300 in a scroller
    // at 100, scrolled by 50, gives 250, and a row height of 40 puts the handle at 270px.
    const top = shown.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;
    handle.style.top = `${Number.isFinite(top) ? top + shown.offsetHeight / 2 : 0}px`;
  };
  const show = (element: HTMLTableRowElement | null) => {
    // `pointerover` also fires between the cells of one row, which must not rebuild the handle.
    if (element === shown) return;
    shown = element;
    const row = table.rowOfElement(element);
    if (!element || !row || view.isRowReadOnly(row)) return gutter.replaceChildren();
    const handle = view.parts.selection?.createRowDragHandle(element, row);
    if (!handle) return;
    handle.classList.add("quimbel-search-row-handle--gutter", "quimbel-search-row-handle--visible");
    handle.dataset["rowId"] = row.id;
    gutter.replaceChildren(handle);
    place();
  };
  const moved = ({ target, buttons }: PointerEvent) => {
    // A handle that is being dragged stays.
    if (buttons !== 0 || (target instanceof Node && gutter.contains(target))) return;
    show(target instanceof Element ? target.closest<HTMLTableRowElement>(".quimbel-search-data-row") : null);
  };
  // With a button held the pointer may be dragging the handle, so it stays even outside the
  // scroller.
  const left = ({ buttons }: PointerEvent) => {
    if (buttons === 0) show(null);
  };
  scroller.addEventListener("pointerover", moved);
  scroller.addEventListener("pointerleave", left);
  return {
    refresh: place,
    dispose() {
      scroller.removeEventListener("pointerover", moved);
      scroller.removeEventListener("pointerleave", left);
      gutter.remove();
    },
  };
}
