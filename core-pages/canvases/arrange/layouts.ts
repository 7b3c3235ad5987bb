/*
 * Computes new corners for a set of cards without touching the cards themselves. layoutArrangement
 * turns the nodes into rectangles, settles on one anchor point and lets the placer of the chosen
 * command return a point for each rectangle. Rectangles and points are matched by index alone, so
 * a placer has to keep length and order. Nothing is sorted here: the caller's order decides who
 * comes first.
 */
import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import type { CanvasNode, CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import { ARRANGE_GAP, DIAGONAL_STEP, STACK_STEP } from "./limits";

/** The new top-left corner of a node. */
export interface NodeMove extends CanvasPoint {
  readonly id: string;
}

export const LAYOUT_COMMANDS = ["stack", "diagonalStack", "column", "row", "grid"] as const;
export type LayoutCommand = (typeof LAYOUT_COMMANDS)[number];

/** Places nodes in the order given, from `origin` or else from the corner in which they lie now. */
export function layoutArrangement(
  nodes: readonly CanvasNode[],
  command: LayoutCommand,
  gap: number = ARRANGE_GAP,
  origin?: CanvasPoint,
): NodeMove[] {
  // An empty list has no corner: topLeft would give infinity, and the grid would ask for an array
  // of length NaN, which throws.
  if (nodes.length === 0) return [];
  const rects = nodes.map(arrowNodeRect);
  const anchor = origin ?? topLeft(rects);
  const places = PLACERS[command](rects, anchor, gap);
  return nodes.map(({ id }, index) => ({ id, ...places[index]! }));
}

type Placer = (rects: readonly CanvasRect[], anchor: CanvasPoint, gap: number) => CanvasPoint[];

const PLACERS: Readonly<Record<LayoutCommand, Placer>> = {
  // Heights and gap play no part, so cards overlap: from y 100 they begin at 100, 148 and 196.
  stack: (rects, { x, y }) => rects.map((_, index) => ({ x, y: y + index * STACK_STEP })),
  diagonalStack: (rects, { x, y }) =>
    rects.map((_, index) => ({ x: x + index * DIAGONAL_STEP, y: y + index * DIAGONAL_STEP })),
  column(rects, { x, y }, gap) {
    const tops = offsets(
      rects.map(({ height }) => height),
      gap,
    );
    return tops.map((top) => ({ x, y: y + top }));
  },
  row(rects, { x, y }, gap) {
    const lefts = offsets(
      rects.map(({ width }) => width),
      gap,
    );
    return lefts.map((left) => ({ x: x + left, y }));
  },
  grid,
};

/** As many columns as make the whole about square. */
function grid(rects: readonly CanvasRect[], { x, y }: CanvasPoint, gap: number): CanvasPoint[] {
  const count = rects.length;
  // A mean width of 0 becomes 1, since the column count divides by it.
  const meanWidth = rects.reduce((sum, { width }) => sum + width, 0) / count || 1;
  const meanHeight = rects.reduce((sum, { height }) => sum + height, 0) / count || 1;
  // Setting columns × width equal to rows × height gives this root; gaps are left out. Six cards
  // of 200 by 100 give √3 ≈ 1.73, so 2 columns and 3 rows, 400 by 300. Very wide cards can round
  // to 0, hence the lower bound of 1.
  const columns = Math.min(count, Math.max(1, Math.round(Math.sqrt((count * meanHeight) / meanWidth))));
  const widths: number[] = Array(columns).fill(0);
  const heights: number[] = Array(Math.ceil(count / columns)).fill(0);
  for (const [index, { width, height }] of rects.entries()) {
    const [row, column] = [Math.floor(index / columns), index % columns];
    // A column is as wide as its widest card and a row as high as its tallest, so cards of mixed
    // sizes don't overlap.
    widths[column] = Math.max(widths[column]!, width);
    heights[row] = Math.max(heights[row]!, height);
  }
  const [lefts, tops] = [offsets(widths, gap), offsets(heights, gap)];
  return rects.map((_, index) => ({ x: x + lefts[index % columns]!, y: y + tops[Math.floor(index / columns)]! }));
}

/** Where each of several lengths begins when they follow one another with a gap between them. */
function offsets(lengths: readonly number[], gap: number): number[] {
  // Lengths 100, 50 and 80 with a gap of 24 begin at 0, 124 and 198.
  let next = 0;
  return lengths.map((length) => {
    const offset = next;
    next += length + gap;
    return offset;
  });
}

function topLeft(rects: readonly CanvasRect[]): CanvasPoint {
  const start = { x: Number.POSITIVE_INFINITY, y: Number.POSITIVE_INFINITY };
  return rects.reduce((least, { x, y }) => ({ x: Math.min(least.x, x), y: Math.min(least.y, y) }), start);
}
