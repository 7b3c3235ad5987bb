/*
 * Turns a mouse drag over a scrolling list into a rectangle that selects the rows it touches. A
 * press on the list sets up one drag with its own listeners on the document. Mouse moves and
 * animation frames both end in the same drawing step, which places the rectangle and hands the new
 * selection to the caller. Rows and selection stay with the caller and are reached through the
 * ports.
 */
import { buildElement } from "../../ui/kit/build-element";

/** What the hand moves by itself is no marquee yet. */
const THRESHOLD = 4;
/** So near to an edge the list begins to scroll. */
const SCROLL_BAND = 40;

export interface MarqueePorts {
  readonly list: HTMLElement;
  /** The present selection, on which a marquee with a modifier key builds. */
  selected(): ReadonlySet<string>;
  /** The rows that a stretch of the list's content touches. */
  keysWithin(top: number, bottom: number): readonly string[];
  select(keys: ReadonlySet<string>): void;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

/** Selects rows by drawing a rectangle over them. The answer ends that. */
export function listenForMarquees({ list, selected, keysWithin, select }: MarqueePorts): () => void {
  const listeners = new AbortController();
  let endDrag = () => {};
  list.addEventListener("mousedown", start, { signal: listeners.signal });

  function start(event: MouseEvent): void {
    const { target, button } = event;
    const onControl = target instanceof Element && target.closest("input, button");
    const onScrollBar = target === list && event.offsetX >= list.clientWidth;
    if (button !== 0 || onControl || onScrollBar) return;
    // A drag whose mouseup never arrived would otherwise go on beside the new one.
    endDrag();
    // Measures from the top of the list's content, so the starting point stays on its row while
    // the list scrolls. With the list's top at 100 and scrollTop at 50, a pointer at y 130 gives
    // 80.
    const pointOf = (pointer: Point): Point => {
      const box = list.getBoundingClientRect();
      return { x: pointer.x - box.left + list.scrollLeft, y: pointer.y - box.top + list.scrollTop };
    };
    const from = pointOf(event);
    // Copied once at the start: a row that the rectangle leaves again drops out, unless it was
    // selected before the drag.
    const before = event.shiftKey || event.metaKey || event.ctrlKey ? [...selected()] : [];
    const marquee = buildElement("div", { class: "trash-marquee" });
    const drag = new AbortController();
    const { signal } = drag;
    let pointer: Point = event;
    let frame = 0;

    const draw = () => {
      const to = pointOf(pointer);
      const top = Math.min(from.y, to.y);
      const height = Math.abs(from.y - to.y);
      marquee.style.left = `${Math.min(from.x, to.x)}px`;
      marquee.style.top = `${top}px`;
      marquee.style.width = `${Math.abs(from.x - to.x)}px`;
      marquee.style.height = `${height}px`;
      select(new Set([...before, ...keysWithin(top, top + height)]));
    };
    const scroll = () => {
      frame = 0;
      const { top, bottom } = list.getBoundingClientRect();
      const above = top + SCROLL_BAND - pointer.y;
      const below = pointer.y - (bottom - SCROLL_BAND);
      // Grows with the depth in the band: a pointer 20 px inside the upper one moves the list up
      // by 5 px a frame.
      const step = above > 0 ? -Math.ceil(above / 4) : below > 0 ? Math.ceil(below / 4) : 0;
      const position = list.scrollTop;
      list.scrollTop += step;
      // At the end of the list, or outside both bands, nothing has moved and the frames stop. The
      // next mouse move starts them again.
      if (list.scrollTop === position) return;
      draw();
      frame = requestAnimationFrame(scroll);
    };

    document.addEventListener(
      "mousemove",
      (moved) => {
        const isFar = Math.max(Math.abs(moved.x - event.x), Math.abs(moved.y - event.y)) >= THRESHOLD;
        // The threshold counts only until the rectangle is shown. After that it may shrink to
        // nothing without ending.
        if (!marquee.isConnected && !isFar) return;
        if (!marquee.isConnected) list.append(marquee);
        moved.preventDefault();
        pointer = moved;
        draw();
        // Keeps to one chain of frames, however many moves arrive before the next one.
        frame ||= requestAnimationFrame(scroll);
      },
      { signal },
    );
    document.addEventListener("mouseup", () => endDrag(), { signal });
    endDrag = () => {
      drag.abort();
      cancelAnimationFrame(frame);
      marquee.remove();
    };
  }

  return () => {
    listeners.abort();
    endDrag();
  };
}
