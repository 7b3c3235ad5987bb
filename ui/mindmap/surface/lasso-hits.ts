/*
 * Finds which elements a lasso stroke selects, by testing each piece between neighbouring points
 * against the element's upright rectangle. Ids come back in the order of the elements, and no
 * points give no hits.
 */
import type { Point } from "../routing/geometry";

/** What a stroke may run through without selecting it. */
const EXCLUDED_TYPES: ReadonlySet<string> = new Set(["arrow", "line", "freedraw"]);

export interface LassoElement {
  readonly id: string;
  readonly type?: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** The elements that a stroke touches, or that a single point lies in. Their edges count. */
export function polylineHitElements(
  elements: readonly (LassoElement | null | undefined)[],
  points: readonly Point[],
): readonly string[] {
  const [first] = points;
  if (!first) return [];
  const hits: string[] = [];
  for (const element of elements) {
    if (!element || EXCLUDED_TYPES.has(element.type ?? "")) continue;
    const isHit =
      points.length === 1
        ? segmentTouchesRect(first, first, element)
        : points.some((point, i) => i > 0 && segmentTouchesRect(points[i - 1]!, point, element));
    if (isHit) hits.push(element.id);
  }
  return hits;
}

/**
 * Clips the segment against the four sides and keeps the share of it, from enter to leave, that
 * lies inside. From (-5, 5) to (5, 5) against a 10 by 10 box at the origin, enter becomes 0.5 and
 * leave stays 1: a hit.
 */
function segmentTouchesRect(p: Point, q: Point, { x, y, width, height }: LassoElement): boolean {
  const dx = q.x - p.x;
  const dy = q.y - p.y;
  const limits = [
    [-dx, p.x - x],
    [dx, x + width - p.x],
    [-dy, p.y - y],
    [dy, y + height - p.y],
  ] as const;
  let enter = 0;
  let leave = 1;
  for (const [speed, room] of limits) {
    // Parallel to this side, or a single point: there is no crossing to compute, only a side to be
    // on.
    if (speed === 0) {
      if (room < 0) return false;
      continue;
    }
    const at = room / speed;
    if (speed < 0) enter = Math.max(enter, at);
    else leave = Math.min(leave, at);
    if (enter > leave) return false;
  }
  return true;
}
