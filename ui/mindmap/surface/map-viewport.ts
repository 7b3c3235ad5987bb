import type { MindmapViewport } from "../contracts/view-state";
import { clampZoom, type FrameSize, normalizeMindmapViewport } from "../minimap/viewport";
import type { Point, Rect } from "../routing/geometry";

const ANIMATION_MS = 180;
/** In frames. */
const LONGEST_GLIDE = 3;
/** The host hears of a movement once it has come to rest for this long. */
const SETTLE_MS = 160;
/** What is brought into view keeps this distance from the frame's edge. */
export const VIEW_MARGIN = 48;

/**
 * The part of the map in view. It moves many times a second, so what follows it listens to it alone, and the map itself
 * isn't drawn anew.
 */
export class MapViewport {
  private current: MindmapViewport;
  private reported: MindmapViewport;
  private readonly listeners = new Set<() => void>();
  private animation = 0;
  private settling: ReturnType<typeof setTimeout> | undefined;

  constructor(
    initial: unknown,
    /** Hears where the person has moved the map. */
    private readonly onSettled: (viewport: MindmapViewport) => void,
  ) {
    this.current = normalizeMindmapViewport(initial);
    this.reported = this.current;
  }

  readonly get = (): MindmapViewport => this.current;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Takes the host's viewport, unless it is one that the map has told the host itself. */
  adopt(value: unknown): void {
    const next = normalizeMindmapViewport(value);
    if (isSameViewport(next, this.reported)) return;
    this.reported = next;
    this.show(next);
  }

  /** Shows a part that the host knows of already. */
  show(next: MindmapViewport): void {
    cancelAnimationFrame(this.animation);
    this.apply(next);
    this.reported = this.current;
  }

  /** Moves the map, as the person asks. */
  move(next: MindmapViewport): void {
    cancelAnimationFrame(this.animation);
    this.apply(next);
    this.settleSoon();
  }

  zoomAt(point: Point, factor: number): void {
    const { x, y, zoom } = this.current;
    const next = clampZoom(zoom * factor);
    const scale = next / zoom;
    this.move({ x: point.x - (point.x - x) * scale, y: point.y - (point.y - y) * scale, zoom: next });
  }

  /** Glides there, so that one sees where one is going. */
  glideTo(next: MindmapViewport): void {
    cancelAnimationFrame(this.animation);
    const from = this.current;
    const started = performance.now();
    const length = matchMedia("(prefers-reduced-motion: reduce)").matches ? 1 : ANIMATION_MS;
    const step = () => {
      const share = Math.min(1, (performance.now() - started) / length);
      const eased = 1 - (1 - share) ** 3;
      const between = (a: number, b: number) => a + (b - a) * eased;
      this.apply({
        x: between(from.x, next.x),
        y: between(from.y, next.y),
        zoom: between(from.zoom, next.zoom),
      });
      if (share < 1) this.animation = requestAnimationFrame(step);
      else this.settleSoon();
    };
    step();
  }

  /** Moves the map just as far as it takes to see all of a place. */
  reveal(place: Rect, frame: FrameSize): void {
    const { x, y, zoom } = this.current;
    const dx = shiftInto(x + place.left * zoom, x + place.right * zoom, frame.width);
    const dy = shiftInto(y + place.top * zoom, y + place.bottom * zoom, frame.height);
    if (dx === 0 && dy === 0) return;
    const next = { x: x + dx, y: y + dy, zoom };
    // Nobody can follow a long way with the eyes, and all that lies on it would be drawn.
    if (Math.abs(dx) > LONGEST_GLIDE * frame.width || Math.abs(dy) > LONGEST_GLIDE * frame.height) this.move(next);
    else this.glideTo(next);
  }

  /** Tells the host at once what it hasn't heard yet. */
  flush(): void {
    clearTimeout(this.settling);
    if (isSameViewport(this.current, this.reported)) return;
    this.reported = this.current;
    this.onSettled(this.current);
  }

  dispose(): void {
    cancelAnimationFrame(this.animation);
    this.flush();
    this.listeners.clear();
  }

  private apply(next: MindmapViewport): void {
    this.current = normalizeMindmapViewport(next);
    for (const listener of this.listeners) listener();
  }

  private settleSoon(): void {
    clearTimeout(this.settling);
    this.settling = setTimeout(() => this.flush(), SETTLE_MS);
  }
}

export function isSameViewport(a: MindmapViewport, b: MindmapViewport): boolean {
  return a.x === b.x && a.y === b.y && a.zoom === b.zoom;
}

/** What is larger than the frame shows its beginning. */
function shiftInto(from: number, to: number, length: number): number {
  const margin = Math.min(VIEW_MARGIN, length / 8);
  if (from < margin || to - from > length - 2 * margin) return margin - from;
  return Math.min(0, length - margin - to);
}
