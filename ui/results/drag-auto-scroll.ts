export type ScrollAxes = "x" | "y" | "vertical" | "both";

export interface DragAutoScrollOptions {
  /** The scrolling begins near the edges of this element. */
  readonly element: HTMLElement;
  /** What scrolls: one element, or several, of which the first that still can does. */
  readonly scrollElement: () => HTMLElement | null | readonly (HTMLElement | null)[];
  readonly axes: ScrollAxes;
  /** After each step, where the pointer stands over something else. */
  readonly onScroll?: (at: { readonly clientX: number; readonly clientY: number }) => void;
}

export interface DragAutoScroll {
  update(clientX: number, clientY: number): void;
  stop(): void;
}

const EDGE = 48;
const FASTEST = 18;

/** Scrolls while something is dragged near an edge, the faster the nearer. */
export function createDragAutoScroll({
  element,
  scrollElement,
  axes,
  onScroll,
}: DragAutoScrollOptions): DragAutoScroll {
  let pointer = { clientX: 0, clientY: 0 };
  let frame = 0;
  const step = () => {
    frame = 0;
    const answer = scrollElement();
    const scrollers = (Array.isArray(answer) ? answer : [answer]).filter((one): one is HTMLElement => one !== null);
    const isScrolled = scrollers.some((scroller) => scroll(scroller));
    if (!isScrolled) return;
    onScroll?.(pointer);
    frame = requestAnimationFrame(step);
  };
  const scroll = (scroller: HTMLElement): boolean => {
    const box = visibleBox(scroller, element);
    const dx = axes === "x" || axes === "both" ? speed(pointer.clientX, box.left, box.right) : 0;
    const dy = axes === "x" ? 0 : speed(pointer.clientY, box.top, box.bottom);
    const before = [scroller.scrollLeft, scroller.scrollTop];
    scroller.scrollLeft += dx;
    scroller.scrollTop += dy;
    return scroller.scrollLeft !== before[0] || scroller.scrollTop !== before[1];
  };
  return {
    update(clientX, clientY) {
      pointer = { clientX, clientY };
      frame ||= requestAnimationFrame(step);
    },
    stop() {
      cancelAnimationFrame(frame);
      frame = 0;
    },
  };
}

/** The part of the scroller that is on screen: of a long one in a note, its edges are far away. */
function visibleBox(scroller: HTMLElement, element: HTMLElement) {
  const box = (scroller.contains(element) ? scroller : element).getBoundingClientRect();
  return {
    left: Math.max(0, box.left),
    top: Math.max(0, box.top),
    right: Math.min(window.innerWidth, box.right),
    bottom: Math.min(window.innerHeight, box.bottom),
  };
}

function speed(at: number, from: number, to: number): number {
  const edge = Math.min(EDGE, (to - from) / 3);
  if (at < from + edge) return -Math.ceil((FASTEST * Math.min(edge, from + edge - at)) / edge);
  if (at > to - edge) return Math.ceil((FASTEST * Math.min(edge, at - to + edge)) / edge);
  return 0;
}
