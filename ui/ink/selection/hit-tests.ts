/*
 * Finds the strokes of a laid-out page that an eraser, a rectangle or a loop picks. Each search
 * asks the render index for the entries near an area, drops those whose brush isn't editable, and
 * then tests exactly: the eraser against the stroke's geometry, the other two against the middle
 * of its bounds. The choice by loop builds on the plain loop search and widens the result to whole
 * words with the help of the sheet's order.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkBounds, InkGeometryCache, InkPoint, InkRenderEntry } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { growBounds } from "../geometry/bounds";
import { resolveInkBrush } from "../geometry/brushes";
import { queryInkRenderIndex } from "../geometry/render-index";
import { buildStrokeGeometry, strokeGeometryHits } from "../geometry/stroke-geometry";

export interface EraserMove {
  readonly from: InkPoint;
  readonly to?: InkPoint;
  readonly radius?: number;
  readonly cache?: InkGeometryCache;
}

/** The strokes that a round eraser touches on its way. */
export function hitTestStrokes(
  layout: InkLayout,
  { from, to = from, radius = 0, cache }: EraserMove,
): readonly string[] {
  const hits = ({ stroke, style, origin }: InkRenderEntry) => {
    const geometry = cache ? cache.get(stroke, style) : buildStrokeGeometry(stroke, style);
    // Geometry is kept relative to the stroke's origin, so the eraser's way is moved instead of
    // the stroke. With an origin of (100, 50), the sheet point (103, 54) is tested as (3, 4).
    const local = ({ x, y }: InkPoint) => ({ x: x - origin.x, y: y - origin.y });
    return strokeGeometryHits(geometry, local(from), local(to), radius);
  };
  // The area has to grow by the radius, or a stroke beside the way but within the eraser's reach
  // would never get to the exact test.
  return queryInkRenderIndex(layout.renderIndex, growBounds(boundsBetween(from, to), radius))
    .filter((entry) => isEditable(entry) && hits(entry))
    .map(({ id }) => id);
}

/** The strokes whose middle lies in a rectangle, which may be given from any corner. */
export function strokesInRect(layout: InkLayout, rectangle: InkBounds): readonly string[] {
  const { minX, minY, maxX, maxY } = rectangle;
  const area = boundsBetween({ x: minX, y: minY }, { x: maxX, y: maxY });
  return queryInkRenderIndex(layout.renderIndex, area)
    .filter((entry) => isEditable(entry) && isWithin(middleOf(entry.bounds), area))
    .map(({ id }) => id);
}

/** The strokes whose middle lies in a loop. */
export function strokesInLoop(layout: InkLayout, loop: readonly InkPoint[]): readonly string[] {
  const xs = loop.map(({ x }) => x);
  const ys = loop.map(({ y }) => y);
  // Without points the area runs from Infinity to -Infinity, and isInLoop accepts nothing.
  const area = { minX: Math.min(...xs), minY: Math.min(...ys), maxX: Math.max(...xs), maxY: Math.max(...ys) };
  return queryInkRenderIndex(layout.renderIndex, area)
    .filter((entry) => isEditable(entry) && isInLoop(middleOf(entry.bounds), loop))
    .map(({ id }) => id);
}

/** What a loop around ink chooses. One that holds most of a word means the word. */
export function chooseInLoop(
  sheet: InkSheet,
  layout: InkLayout,
  loop: readonly InkPoint[],
  accepts: (strokeId: string) => boolean = () => true,
): readonly string[] {
  const enclosed = new Set(strokesInLoop(layout, loop).filter(accepts));
  const owners = new Set(Array.from(enclosed, (id) => sheet.placements[id]!.owner.id));
  return [...owners].flatMap((id) => {
    const all = inkSheetOrder(sheet)
      .placements(id)
      .map((placement) => placement.id);
    const inside = all.filter((stroke) => enclosed.has(stroke));
    // Two of four strokes bring the whole word, two of five only themselves. An owner that is no
    // item of the sheet is never widened.
    return sheet.items[id] && inside.length * 2 >= all.length ? all : inside;
  });
}

export function boundsBetween(a: InkPoint, b: InkPoint): InkBounds {
  return {
    minX: Math.min(a.x, b.x),
    minY: Math.min(a.y, b.y),
    maxX: Math.max(a.x, b.x),
    maxY: Math.max(a.y, b.y),
  };
}

export function middleOf({ minX, minY, maxX, maxY }: InkBounds): InkPoint {
  return { x: (minX + maxX) / 2, y: (minY + maxY) / 2 };
}

export function isWithin({ x, y }: InkPoint, { minX, minY, maxX, maxY }: InkBounds): boolean {
  return x >= minX && x <= maxX && y >= minY && y <= maxY;
}

function isEditable({ style }: InkRenderEntry): boolean {
  return resolveInkBrush(style.brush).editable;
}

/** A line from the point crosses the loop an odd number of times when the point lies in it. */
function isInLoop({ x, y }: InkPoint, loop: readonly InkPoint[]): boolean {
  let isInside = false;
  loop.forEach((a, at) => {
    const b = loop[(at + 1) % loop.length]!;
    // An end that lies exactly at y counts as below, so a corner shared by two edges isn't counted
    // twice, and a level edge never gets to the division.
    if (a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x)) isInside = !isInside;
  });
  return isInside;
}
