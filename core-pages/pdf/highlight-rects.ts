import { clamp } from "../../shared/clamp";

/** A place on a page, in fractions of its width and height from the top left. */
export interface PageRect {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Places on the screen as places on the page that lies under them, from top to bottom and left to right. What lies
 * beside the page is cut off. Pieces of one line become one.
 */
export function toPageRects(boxes: Iterable<Box>, surface: Box): PageRect[] {
  const rects: PageRect[] = [];
  for (const box of boxes) {
    const x = clamp((box.left - surface.left) / surface.width, 0, 1);
    const y = clamp((box.top - surface.top) / surface.height, 0, 1);
    const right = clamp((box.left + box.width - surface.left) / surface.width, 0, 1);
    const bottom = clamp((box.top + box.height - surface.top) / surface.height, 0, 1);
    if (right > x && bottom > y) rects.push({ x, y, w: right - x, h: bottom - y });
  }
  return joinPieces(rects.sort(inReadingOrder));
}

function inReadingOrder(a: PageRect, b: PageRect): number {
  return a.y - b.y || a.x - b.x;
}

/** Words are elements of their own in a page's text, and an element counts beside its text. */
function joinPieces(rects: readonly PageRect[]): PageRect[] {
  const joined: PageRect[] = [];
  for (const rect of rects) {
    const index = joined.findIndex((other) => isSameLine(rect, other));
    const other = joined[index];
    if (other) joined[index] = union(other, rect);
    else joined.push(rect);
  }
  return joined.length < rects.length ? joinPieces(joined.sort(inReadingOrder)) : joined;
}

function isSameLine(a: PageRect, b: PageRect): boolean {
  const shared = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y);
  const gap = Math.max(a.x, b.x) - Math.min(a.x + a.w, b.x + b.w);
  return shared > Math.max(a.h, b.h) * 0.6 && gap < Math.max(a.h, b.h);
}

function union(a: PageRect, b: PageRect): PageRect {
  const x = Math.min(a.x, b.x);
  const y = Math.min(a.y, b.y);
  return { x, y, w: Math.max(a.x + a.w, b.x + b.w) - x, h: Math.max(a.y + a.h, b.y + b.h) - y };
}

/** The same place on the page turned clockwise by so many degrees. */
export function turnRect({ x, y, w, h }: PageRect, degrees: number): PageRect {
  switch (((degrees % 360) + 360) % 360) {
    case 90:
      return { x: 1 - y - h, y: x, w: h, h: w };
    case 180:
      return { x: 1 - x - w, y: 1 - y - h, w, h };
    case 270:
      return { x: y, y: 1 - x - w, w: h, h: w };
    default:
      return { x, y, w, h };
  }
}
