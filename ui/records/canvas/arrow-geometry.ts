/*
 * Works out what is needed to draw an arrow: an SVG path, its ends, the neighbouring point that
 * gives each end its direction, and a midpoint. Stored props are normalized first, so the drawing
 * code can count on at least two valid points. A curve uses only the outer points and the sides
 * its ends are bound to, while a straight arrow visits every point. Results are in the coordinates
 * of the points passed in.
 */
import { normalizeArrowProps } from "./arrows";
import { ARROW_STROKE_WIDTHS } from "./constants";
import type { ArrowAnchor, ArrowGeometry, ArrowSide, ArrowStyle, CanvasPoint } from "./types";

/** How far the handles of a curve reach out: a share of the straight distance, within bounds. */
const HANDLE_SHARE = 0.35;
const MIN_HANDLE = 24;
const MAX_HANDLE = 160;

/**
 * Canvas y grows downwards, so the way out of the top side is negative y.
 */
const OUTWARD: Readonly<Record<ArrowSide, CanvasPoint>> = {
  top: { x: 0, y: -1 },
  right: { x: 1, y: 0 },
  bottom: { x: 0, y: 1 },
  left: { x: -1, y: 0 },
};

/** The path of an arrow: a polyline through all its points, or one curve from the first to the last. */
export function arrowGeometry(value: unknown): ArrowGeometry {
  const { points, pathStyle, bindings } = normalizeArrowProps(value);
  // Normalizing never returns fewer than two points, which is why neither end can be undefined.
  const start = points[0]!;
  const end = points.at(-1)!;
  if (pathStyle === "curved") return curve(start, end, bindings.start, bindings.end);
  return {
    path: points.map(({ x, y }, index) => `${index === 0 ? "M" : "L"} ${x} ${y}`).join(" "),
    start,
    end,
    startAdjacent: points[1] ?? end,
    endAdjacent: points.at(-2) ?? start,
    midpoint: polylineMidpoint(points),
  };
}

function curve(
  start: CanvasPoint,
  end: CanvasPoint,
  startAnchor: ArrowAnchor | null,
  endAnchor: ArrowAnchor | null,
): ArrowGeometry {
  const length = Math.hypot(end.x - start.x, end.y - start.y);
  // Coinciding ends have no direction; dividing by their zero distance would put NaN into the
  // path.
  const along = length === 0 ? { x: 0, y: 0 } : { x: (end.x - start.x) / length, y: (end.y - start.y) / length };
  // A distance of 100 gives 35, while 10 is raised to 24 and 1000 is cut to 160.
  const handle = Math.min(MAX_HANDLE, Math.max(MIN_HANDLE, length * HANDLE_SHARE));
  // A bound end leaves at a right angle to its node's side, even when the other end lies
  // elsewhere; a free end heads straight for it.
  const out = startAnchor ? OUTWARD[startAnchor.side] : along;
  const back = endAnchor ? OUTWARD[endAnchor.side] : { x: -along.x, y: -along.y };
  const first = { x: start.x + out.x * handle, y: start.y + out.y * handle };
  const second = { x: end.x + back.x * handle, y: end.y + back.y * handle };
  return {
    path: `M ${start.x} ${start.y} C ${first.x} ${first.y} ${second.x} ${second.y} ${end.x} ${end.y}`,
    start,
    end,
    startAdjacent: first,
    endAdjacent: second,
    midpoint: {
      x: (start.x + 3 * first.x + 3 * second.x + end.x) / 8,
      y: (start.y + 3 * first.y + 3 * second.y + end.y) / 8,
    },
  };
}

/** The corners of an open arrowhead: its tip and the two ends of its strokes. */
export function arrowheadPoints(
  tip: CanvasPoint | null | undefined,
  adjacent: CanvasPoint | null | undefined,
  strokeWidth = 4,
): [CanvasPoint, CanvasPoint, CanvasPoint] {
  const at = tip ?? { x: 0, y: 0 };
  const from = adjacent ?? at;
  const distance = Math.hypot(at.x - from.x, at.y - from.y);
  if (distance === 0) return [{ ...at }, { ...at }, { ...at }];
  // Width 8 gives a head 24 long, and a width outside the list is treated as 4.
  const length = 8 + 2 * (ARROW_STROKE_WIDTHS.find((width) => width === strokeWidth) ?? 4);
  const half = 0.45 * length;
  const ux = (at.x - from.x) / distance;
  const uy = (at.y - from.y) / distance;
  const base = { x: at.x - length * ux, y: at.y - length * uy };
  return [
    { ...at },
    { x: base.x + uy * half, y: base.y - ux * half },
    { x: base.x - uy * half, y: base.y + ux * half },
  ];
}

/** The point halfway along a polyline. */
export function polylineMidpoint(points: readonly CanvasPoint[]): CanvasPoint {
  // Dropping the first point shifts the indexes by one, so points[index] is the predecessor.
  const lengths = points.slice(1).map((point, index) => {
    const before = points[index]!;
    return Math.hypot(point.x - before.x, point.y - before.y);
  });
  const total = lengths.reduce((sum, length) => sum + length, 0);
  const first = points[0] ?? { x: 0, y: 0 };
  if (total === 0) return { ...first };
  let remaining = total / 2;
  for (const [index, length] of lengths.entries()) {
    // A half that ends exactly on a corner stays in this segment with share 1.
    if (remaining > length) {
      remaining -= length;
      continue;
    }
    const from = points[index]!;
    const to = points[index + 1]!;
    const share = length === 0 ? 0 : remaining / length;
    return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
  }
  return { ...points.at(-1)! };
}

/** The dash pattern of a line, or undefined for a solid one. Dots need round caps. */
export function arrowDashArray(style: ArrowStyle["strokeStyle"], strokeWidth: number): string | undefined {
  switch (style) {
    case "dashed":
      return `${strokeWidth * 3} ${strokeWidth * 2}`;
    case "dotted":
      // Zero-length dashes show only through their caps.
      return `0 ${strokeWidth * 2}`;
    case "solid":
      return undefined;
  }
}
