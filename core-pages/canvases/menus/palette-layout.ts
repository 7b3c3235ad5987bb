import { canvasBottomPaletteLeft } from "../board/presentation";

const GAP = 12;

/**
 * Keeps the tools clear of the view's own buttons, which stand to their left: in the middle while there is room, else
 * beside them, and above them on a narrow board. Measures anew whenever one of them changes its size, until the answer
 * is called.
 */
export function bindCanvasPaletteLayout(row: HTMLElement): () => void {
  const view = row.querySelector<HTMLElement>(".canvas-view-palette");
  const tools = row.querySelector<HTMLElement>(".canvas-bottom-palette");
  if (!view || !tools) return () => {};
  const place = () => {
    // On a narrow board they stand in the middle, which says nothing of the room beside them.
    row.classList.remove("canvas-palettes--narrow");
    const widths = {
      flowWidth: row.clientWidth,
      viewLeft: view.offsetLeft,
      viewWidth: view.offsetWidth,
      paletteWidth: tools.offsetWidth,
    };
    const isNarrow = widths.viewLeft + widths.viewWidth + widths.paletteWidth + 2 * GAP > widths.flowWidth;
    const left = isNarrow ? null : canvasBottomPaletteLeft(widths);
    row.classList.toggle("canvas-palettes--narrow", isNarrow);
    tools.style.left = left === null ? "" : `${left}px`;
    tools.style.transform = left === null ? "" : "none";
  };
  const observer = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(place);
  for (const element of [row, view, tools]) observer?.observe(element);
  window.addEventListener("resize", place);
  place();
  return () => {
    observer?.disconnect();
    window.removeEventListener("resize", place);
  };
}
