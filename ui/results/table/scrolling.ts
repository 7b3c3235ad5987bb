import type { SearchView } from "../contract/view";
import type { TableFrame } from "./table-frame";

/**
 * Keeps the header in sight while the rows scroll past within something around the view. Where the table scrolls by
 * itself, the style sheet does it.
 */
export function attachStickyTableHeader(view: SearchView, { table, scroller }: Pick<TableFrame, "table" | "scroller">) {
  const header = table.tHead;
  let frame = 0;
  const place = () => {
    frame = 0;
    if (!header || !table.isConnected) return;
    const around = scroller.scrollHeight > scroller.clientHeight + 1 ? null : view.findScrollContainer();
    const top = around?.getBoundingClientRect().top ?? Number.NEGATIVE_INFINITY;
    const box = table.getBoundingClientRect();
    const scale = box.height / table.offsetHeight;
    const furthest = Math.max(0, table.offsetHeight - header.offsetHeight);
    const offset = Math.min(Math.max(0, (top - box.top) / (scale > 0 && Number.isFinite(scale) ? scale : 1)), furthest);
    header.style.transform = offset > 0 ? `translateY(${offset}px)` : "";
    header.classList.toggle("quimbel-search-thead--stuck", offset > 0);
  };
  const schedule = () => {
    frame ||= requestAnimationFrame(place);
  };
  const scrolled = ({ target }: Event) => {
    if (target !== scroller && target instanceof Node && target.contains(table)) schedule();
  };
  document.addEventListener("scroll", scrolled, { capture: true, passive: true });
  window.addEventListener("resize", schedule, { passive: true });
  schedule();
  return () => {
    cancelAnimationFrame(frame);
    document.removeEventListener("scroll", scrolled, { capture: true });
    window.removeEventListener("resize", schedule);
    if (header) header.style.transform = "";
    header?.classList.remove("quimbel-search-thead--stuck");
  };
}

/** Turning the wheel sideways, or with Shift, moves a wide table. At its end the page goes on. */
export function attachHorizontalWheelScroll(scroller: HTMLElement): () => void {
  const turned = (event: WheelEvent) => {
    const furthest = scroller.scrollWidth - scroller.clientWidth;
    if (event.defaultPrevented || furthest <= 0) return;
    const { deltaX, deltaY, shiftKey } = event;
    const amount = Math.abs(deltaX) >= Math.abs(deltaY) ? deltaX : shiftKey ? deltaY : 0;
    const left = Math.min(furthest, Math.max(0, scroller.scrollLeft + amount));
    if (amount === 0 || left === scroller.scrollLeft) return;
    scroller.scrollLeft = left;
    event.preventDefault();
  };
  scroller.addEventListener("wheel", turned, { passive: false });
  return () => scroller.removeEventListener("wheel", turned);
}

/** Tells the style sheet that columns lie behind the pinned ones. */
export function markMovedSideways(scroller: HTMLElement): () => void {
  const moved = () => scroller.toggleAttribute("data-moved", scroller.scrollLeft > 0);
  scroller.addEventListener("scroll", moved, { passive: true });
  return () => scroller.removeEventListener("scroll", moved);
}
