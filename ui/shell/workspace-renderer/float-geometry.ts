import { clamp } from "../../../shared/clamp";
import type { PaneRect } from "../../records/workspace/layout";
import type { AnchorRect } from "../../records/workspace/page-context";

export interface Size {
  readonly width: number;
  readonly height: number;
}

type Edges = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

const FLOAT_SIZE: Size = { width: 640, height: 520 };
/** Fits beside the file panel in the smallest window, where a wider one would cover the row that it shows. */
const HOVER_SIZE: Size = { width: 392, height: 360 };
const MIN_FLOAT_SIZE: Size = { width: 280, height: 180 };
const MAX_MARGIN = 12;
/** Between a hover preview and what it belongs to. */
const ANCHOR_GAP = 8;
/** Where new panes begin, under the tab bars. */
const FIRST_TOP = 80;

/** The room that panes keep to the window's edges; a tiny window has less. */
function marginOf({ width, height }: Size): number {
  return Math.min(MAX_MARGIN, Math.max(0, Math.floor(Math.min(width, height) / 2) - 1));
}

function availableSize(viewport: Size): Size {
  const margin = marginOf(viewport);
  return { width: Math.max(1, viewport.width - 2 * margin), height: Math.max(1, viewport.height - 2 * margin) };
}

/** The nearest rectangle that lies wholly inside the window. */
export function clampRect(rect: Partial<PaneRect>, viewport: Size, size: Size = FLOAT_SIZE): PaneRect {
  const margin = marginOf(viewport);
  const available = availableSize(viewport);
  const finite = (value: number | undefined, otherwise: number) => (Number.isFinite(value) ? value! : otherwise);
  const width = Math.min(finite(rect.width, size.width), available.width);
  const height = Math.min(finite(rect.height, size.height), available.height);
  return {
    x: clamp(finite(rect.x, margin), margin, viewport.width - margin - width),
    y: clamp(finite(rect.y, margin), margin, viewport.height - margin - height),
    width,
    height,
  };
}

/** Where a new pane opens: beside the sidebar and the file panel, whose right edge is `edge`. */
export function defaultFloatRect(edge: number, viewport: Size): PaneRect {
  return clampRect({ x: edge + marginOf(viewport), y: FIRST_TOP }, viewport);
}

/** Whether a pane lies over a place in the window. */
export function covers({ x, y, width, height }: PaneRect, place: Edges): boolean {
  return x < place.right && x + width > place.left && y < place.bottom && y + height > place.top;
}

/** Where a pane gives way to the line in which somebody writes: the opposite corner, or what is free above or below it. */
export function clearOf(line: Edges, pane: PaneRect, viewport: Size): PaneRect {
  const isUpper = line.top + line.bottom < viewport.height;
  const x = line.left < viewport.width / 2 ? viewport.width : 0;
  const moved = clampRect({ ...pane, x, y: isUpper ? viewport.height : 0 }, viewport);
  if (!covers(moved, line)) return moved;
  const room = (isUpper ? viewport.height - line.bottom : line.top) - ANCHOR_GAP - marginOf(viewport);
  return clampRect({ ...moved, y: isUpper ? line.bottom + ANCHOR_GAP : 0, height: room }, viewport);
}

export function maximizedRect(viewport: Size): PaneRect {
  const margin = marginOf(viewport);
  return { x: margin, y: margin, ...availableSize(viewport) };
}

/** Beside an anchor: to its right, else to its left, else over it. */
export function hoverRect(anchor: AnchorRect, viewport: Size): PaneRect {
  const margin = marginOf(viewport);
  const { width } = clampRect(HOVER_SIZE, viewport);
  const right = anchor.right + ANCHOR_GAP;
  const left = anchor.left - ANCHOR_GAP - width;
  const x = right + width <= viewport.width - margin ? right : left >= margin ? left : anchor.left;
  return clampRect({ x, y: anchor.top, ...HOVER_SIZE }, viewport);
}

/**
 * Drags the edges named by letters of `edges` (n, s, w, e). A pane that would become too small stops there, and
 * its other edge stays where it is.
 */
export function resizeRect(start: PaneRect, edges: string, dx: number, dy: number, viewport: Size): PaneRect {
  const available = availableSize(viewport);
  const leastWidth = Math.min(MIN_FLOAT_SIZE.width, available.width);
  const leastHeight = Math.min(MIN_FLOAT_SIZE.height, available.height);
  const width = Math.max(leastWidth, start.width + (edges.includes("e") ? dx : edges.includes("w") ? -dx : 0));
  const height = Math.max(leastHeight, start.height + (edges.includes("s") ? dy : edges.includes("n") ? -dy : 0));
  return clampRect(
    {
      x: edges.includes("w") ? start.x + start.width - width : start.x,
      y: edges.includes("n") ? start.y + start.height - height : start.y,
      width,
      height,
    },
    viewport,
  );
}
