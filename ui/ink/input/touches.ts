/*
 * Turns the client positions of pointers that are down into relative steps of pan and zoom. The
 * caller takes a frame once, builds a PagePan from it, feeds it moves, and drops it when a lift
 * leaves no pointer. Each step is measured from the one reported before, so none is a total.
 */
import type { InkPoint } from "../contracts/geometry";
import type { InkPan } from "../contracts/pen-input";
import { PAN_SLOP } from "./constants";

/** How a surface's element stands in the window. */
export interface ElementFrame {
  readonly left: number;
  readonly top: number;
  /** Client pixels for each layout pixel. */
  readonly zoom: number;
}

export function frameOf(element: HTMLElement): ElementFrame {
  const rect = element.getBoundingClientRect();
  // 400 layout pixels shown 600 wide give 1.5. Without a width it is 1, so dividing by it stays
  // finite.
  const zoom = rect.width > 0 && element.offsetWidth > 0 ? rect.width / element.offsetWidth : 1;
  return { left: rect.left, top: rect.top, zoom };
}

/** Moves the page by one pointer, or by two that also make it larger or smaller. */
export class PagePan {
  private readonly points = new Map<number, InkPoint>();
  private hold: { center: InkPoint; spread: number } | null = null;
  private moving = false;

  constructor(
    private readonly frame: ElementFrame,
    pointers: ReadonlyMap<number, InkPoint>,
    private readonly onPan: (pan: InkPan) => void,
  ) {
    for (const [id, point] of pointers) this.points.set(id, point);
    this.hold = holdOf(this.points);
  }

  has(pointerId: number): boolean {
    return this.points.has(pointerId);
  }

  move(pointerId: number, point: InkPoint): void {
    if (!this.points.has(pointerId) || !this.hold) return;
    this.points.set(pointerId, point);
    const before = this.hold;
    const now = holdOf(this.points)!;
    if (!this.moving) {
      const way = Math.hypot(now.center.x - before.center.x, now.center.y - before.center.y);
      // The hold stays put here, so slow movement adds up and the first step carries the whole
      // way.
      if (way < PAN_SLOP && Math.abs(now.spread - before.spread) < PAN_SLOP) return;
      this.moving = true;
    }
    this.hold = now;
    const { left, top, zoom } = this.frame;
    // Fingers going from 100 to 150 apart give a zoom of 1.5; a single pointer has no spread and
    // gives 1.
    this.onPan({
      dx: (now.center.x - before.center.x) / zoom,
      dy: (now.center.y - before.center.y) / zoom,
      zoom: now.spread > 0 && before.spread > 0 ? now.spread / before.spread : 1,
      center: { x: (now.center.x - left) / zoom, y: (now.center.y - top) / zoom },
    });
  }

  /** Those that stay down go on from where they are. Tells whether any does. */
  lift(pointerId: number): boolean {
    this.points.delete(pointerId);
    // Measured afresh, or the centre's jump to the remaining finger would count as a pan.
    this.hold = holdOf(this.points);
    return this.points.size > 0;
  }
}

function holdOf(points: ReadonlyMap<number, InkPoint>): { center: InkPoint; spread: number } | null {
  // Only the two earliest pointers count; a third matters once one of them lifts.
  const [first, second] = points.values();
  if (!first) return null;
  if (!second) return { center: first, spread: 0 };
  return {
    center: { x: (first.x + second.x) / 2, y: (first.y + second.y) / 2 },
    spread: Math.hypot(first.x - second.x, first.y - second.y),
  };
}
