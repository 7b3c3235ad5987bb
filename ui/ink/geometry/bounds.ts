/*
 * Plain arithmetic on rectangles, none of which changes its arguments; touching edges count as
 * held and as meeting.
 */
import type { InkBounds, InkPoint } from "../contracts/geometry";

export function moveBounds({ minX, minY, maxX, maxY }: InkBounds, { x, y }: InkPoint): InkBounds {
  return { minX: minX + x, minY: minY + y, maxX: maxX + x, maxY: maxY + y };
}

/**
 * Grows on all four sides, so a width of 10 grown by 3 becomes 16.
 */
export function growBounds({ minX, minY, maxX, maxY }: InkBounds, by: number): InkBounds {
  return { minX: minX - by, minY: minY - by, maxX: maxX + by, maxY: maxY + by };
}

/** The smallest bounds around both. Gives one of them back when it holds the other. */
export function uniteBounds(a: InkBounds | null | undefined, b: InkBounds): InkBounds {
  // Without a first rectangle the second is the result, so a running union can start from null.
  if (!a || boundsHold(b, a)) return b;
  if (boundsHold(a, b)) return a;
  return {
    minX: Math.min(a.minX, b.minX),
    minY: Math.min(a.minY, b.minY),
    maxX: Math.max(a.maxX, b.maxX),
    maxY: Math.max(a.maxY, b.maxY),
  };
}

export function boundsHold(outer: InkBounds, inner: InkBounds): boolean {
  return outer.minX <= inner.minX && outer.minY <= inner.minY && outer.maxX >= inner.maxX && outer.maxY >= inner.maxY;
}

/** Whether bounds share at least a point. */
export function boundsMeet(a: InkBounds, b: InkBounds): boolean {
  // Ranges from 0 to 10 and from 10 to 20 meet, as they share 10.
  return a.minX <= b.maxX && b.minX <= a.maxX && a.minY <= b.maxY && b.minY <= a.maxY;
}
