/*
 * Moves the column headers of a board down by a transform while the page's scroller passes over
 * them. Scrolling, window resizes and changes of size ask for one computation in the next frame,
 * which measures the columns first and writes the shifts afterwards. The headers are gathered
 * once, so columns that are added later need a new attachment.
 */
import { clamp } from "../../../../shared/clamp";

const HEADER = ":scope > .quimbel-search-board-col-header, :scope > .quimbel-search-board-hidden-header";
const STUCK = "quimbel-search-board-col-header--stuck";

/**
 * Keeps the headers of a board in sight while the page around it scrolls. The board scrolls sideways by itself, so
 * they can't simply stick to the page.
 */
export function attachStickyHeaders(
  board: HTMLElement,
  scroller: HTMLElement | null,
): { readonly update: () => void; dispose(): void } | null {
  if (!scroller) return null;
  const columns = [...board.children].flatMap((column) => {
    const header = column.querySelector<HTMLElement>(HEADER);
    return header ? [{ column: column as HTMLElement, header }] : [];
  });
  if (columns.length === 0) return null;
  const listeners = new AbortController();
  const { signal } = listeners;
  let frame = 0;

  const compute = () => {
    frame = 0;
    if (!board.isConnected) return;
    const { top } = scroller.getBoundingClientRect();
    let reach = 0;
    let offset = 0;
    for (const { column } of columns) {
      const height = column.offsetHeight;
      const shown = column.getBoundingClientRect();
      // A canvas shows its nodes larger or smaller than they are.
      const scale = height > 0 && shown.height > 0 ? shown.height / height : 1;
      reach = Math.max(reach, height);
      // Screen distances are divided by the scale because the transform is applied in the board's
      // own, unscaled pixels.
      offset = Math.max(offset, (top - shown.top) / scale);
    }
    // With the scroller's top at 100, the columns' top at -200 and a scale of 1, the offset is
    // 300. A tallest column of 250 and a header of 40 hold the shift at 210, so the header stays
    // within the board.
    const shifts = columns.map(({ header }) => clamp(offset, 0, Math.max(0, reach - header.offsetHeight)));
    for (const [index, { header }] of columns.entries()) {
      const shift = shifts[index]!;
      header.classList.toggle(STUCK, shift > 0);
      header.style.transform = shift > 0 ? `translateY(${shift}px)` : "";
    }
  };
  const computeSoon = () => {
    // Keeps a frame that is already asked for; compute sets it back to 0.
    frame ||= requestAnimationFrame(compute);
  };
  const sizes = new ResizeObserver(computeSoon);
  for (const element of [board, ...columns.map(({ column }) => column)]) sizes.observe(element);
  for (const target of [scroller, board]) target.addEventListener("scroll", computeSoon, { passive: true, signal });
  window.addEventListener("resize", computeSoon, { passive: true, signal });
  compute();

  return {
    update: computeSoon,
    dispose() {
      cancelAnimationFrame(frame);
      listeners.abort();
      sizes.disconnect();
      for (const { header } of columns) {
        header.classList.remove(STUCK);
        header.style.transform = "";
      }
    },
  };
}
