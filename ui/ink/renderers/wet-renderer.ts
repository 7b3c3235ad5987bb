import { buildElement } from "../../kit/build-element";
import { INK_LIMITS } from "../../records/ink/constants";
import { encodeInkPoints } from "../../records/ink/points";
import type { InkPointSample, InkStyle } from "../../records/ink/types";
import type { InkPoint, InkStrokeGeometry } from "../contracts/geometry";
import type { InkRenderStatus, InkWetRenderer, InkWetRenderRequest } from "../contracts/renderer";
import { resolveInkBrush } from "../geometry/brushes";
import { resolveInkPaint } from "../geometry/paint";
import { buildStrokeGeometry } from "../geometry/stroke-geometry";
import { appendGeometryPath } from "./geometry-path";
import { reservePreviewBytes } from "./pixel-memory";
import { type RenderArea, renderAreaOf } from "./render-area";

const MAX_PREDICTIONS = 128;

/**
 * In device pixels. Where the processor draws, each frame copies the whole of every picture that changed: those under
 * a pen are small.
 */
const TILE = 256;

/** Draws the stroke under the pen into `host`, above what is in there. */
export function createInkWetRenderer(host: HTMLElement): InkWetRenderer {
  return new WetRenderer(host);
}

interface Tile {
  readonly canvas: HTMLCanvasElement;
  readonly context: CanvasRenderingContext2D;
}

/** What the present stroke is drawn with. */
interface Pen {
  readonly area: RenderArea;
  /** Sheet units to device pixels. */
  readonly factor: number;
  readonly color: string;
}

class WetRenderer implements InkWetRenderer {
  private readonly layer = buildElement("div", { class: "ink-wet", "aria-hidden": "true" });
  /** The tiles that the stroke has reached, by their places. */
  private readonly tiles = new Map<string, Tile>();
  /** Those of earlier strokes: a new picture takes longer than an old one that is wiped. */
  private spare: Tile[] = [];
  /** Holds what is only expected, which each frame draws anew. */
  private tail: Tile | null = null;
  private release: (() => void) | null = null;
  private reserved = "";
  private key = "";
  private pen: Pen | null = null;
  private drawn = 0;
  private isDestroyed = false;

  constructor(host: HTMLElement) {
    this.layer.style.cssText = "position:absolute;inset:0;overflow:hidden;pointer-events:none";
    host.append(this.layer);
  }

  render(request: InkWetRenderRequest): InkRenderStatus {
    if (this.isDestroyed) throw new Error("Ink wet renderer destroyed");
    const { samples, count = samples.length, style, theme, transform, gestureId } = request;
    if (count === 0) {
      this.rest();
      return { status: "ready" };
    }
    const area = renderAreaOf(request);
    if (!area) return this.refuse();
    const { color, opacity } = resolveInkPaint(style, theme, resolveInkBrush(style.brush).id);
    const key = JSON.stringify([gestureId, area, transform.scale, color, opacity]);
    if (key !== this.key || count < this.drawn) {
      this.rest();
      if (!this.reserve(area)) return this.refuse();
      this.key = key;
      this.pen = { area, factor: area.scale * transform.scale, color };
      // Once for the whole stroke, so that it doesn't darken where it crosses itself.
      this.layer.style.opacity = String(opacity);
    }
    const fresh = (request.since ?? ((from) => samples.slice(from)))(Math.max(0, Math.min(this.drawn, count) - 1));
    if (count > this.drawn) {
      for (const piece of shapesOf(fresh, style)) this.draw(this.pen!, piece);
      this.drawn = count;
    }
    this.drawTail(this.pen!, fresh.at(-1), request);
    return { status: "ready" };
  }

  stats() {
    const tiles = this.tiles.size + this.spare.length + (this.tail ? 1 : 0);
    return { samples: this.drawn, bytes: tiles * TILE * TILE * 4 };
  }

  rest(): void {
    if (this.key === "") return;
    for (const tile of this.tiles.values()) {
      tile.canvas.hidden = true;
      this.spare.push(tile);
    }
    this.tiles.clear();
    if (this.tail) this.tail.canvas.hidden = true;
    this.key = "";
    this.pen = null;
    this.drawn = 0;
  }

  clear(): void {
    this.rest();
    for (const { canvas } of this.tail ? [...this.spare, this.tail] : this.spare) {
      // The memory of a canvas is given back at once only when it has no size.
      canvas.width = 0;
      canvas.height = 0;
      canvas.remove();
    }
    this.spare = [];
    this.tail = null;
    this.release?.();
    this.release = null;
    this.reserved = "";
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.clear();
    this.isDestroyed = true;
    this.layer.remove();
  }

  private refuse(): InkRenderStatus {
    this.clear();
    return { status: "capacity" };
  }

  /** As much as a stroke all over the view takes: none may come to an end in its middle. */
  private reserve({ width, height }: RenderArea): boolean {
    const size = `${width} ${height}`;
    if (this.reserved === size) return true;
    this.clear();
    const count = Math.ceil(width / TILE) * Math.ceil(height / TILE) + 1;
    this.release = reservePreviewBytes(count * TILE * TILE * 4);
    if (this.release) this.reserved = size;
    return this.release !== null;
  }

  private draw(pen: Pen, { geometry, origin }: Shape): void {
    const { area, factor } = pen;
    const { minX, minY, maxX, maxY } = geometry.bounds;
    // Soft edges reach a pixel further.
    const columnOf = (x: number) => Math.floor(((origin.x + x) * factor + area.x) / TILE);
    const rowOf = (y: number) => Math.floor(((origin.y + y) * factor + area.y) / TILE);
    const soft = 1 / factor;
    const [left, right] = [Math.max(0, columnOf(minX - soft)), columnOf(maxX + soft)];
    const [top, bottom] = [Math.max(0, rowOf(minY - soft)), rowOf(maxY + soft)];
    for (let row = top; row <= bottom && row * TILE < area.height; row++) {
      for (let column = left; column <= right && column * TILE < area.width; column++) {
        fillShape(this.tileAt(pen, column, row).context, { geometry, origin });
      }
    }
  }

  private tileAt(pen: Pen, column: number, row: number): Tile {
    const key = `${column} ${row}`;
    const known = this.tiles.get(key);
    if (known) return known;
    const tile = this.spare.pop() ?? this.makeTile();
    this.tiles.set(key, tile);
    wipe(tile, pen, column * TILE, row * TILE);
    return tile;
  }

  private makeTile(): Tile {
    const canvas = buildElement("canvas", { width: TILE, height: TILE });
    canvas.style.cssText = "position:absolute;left:0;top:0";
    this.layer.append(canvas);
    // The picture goes to the screen without waiting for the rest of the page, where the system can do that.
    return { canvas, context: canvas.getContext("2d", { desynchronized: true })! };
  }

  private drawTail(pen: Pen, last: InkPointSample | undefined, { predictions = [], style }: InkWetRenderRequest): void {
    const expected = predictions
      .slice(0, MAX_PREDICTIONS)
      .filter(
        ({ x, y, timeMs, pressure }) =>
          Number.isFinite(x) && Number.isFinite(y) && timeMs >= last!.timeMs && pressure >= 0 && pressure <= 1,
      );
    if (!last || expected.length === 0) {
      if (this.tail) this.tail.canvas.hidden = true;
      return;
    }
    this.tail ??= this.makeTile();
    const { area, factor } = pen;
    // The pen is in the middle of it. Nobody can foretell where it will be beyond its edges.
    const centre = (at: number) => Math.round(at) - TILE / 2;
    wipe(this.tail, pen, centre(last.x * factor + area.x), centre(last.y * factor + area.y));
    try {
      const samples = [last, ...expected.map((sample) => ({ ...sample, predicted: false }))];
      for (const shape of shapesOf(samples, style)) fillShape(this.tail.context, shape);
    } catch {
      // A guess that can't be drawn is no loss.
    }
  }
}

/** Gets a tile ready for ink at its place in the view, in device pixels. */
function wipe({ canvas, context }: Tile, { area, factor, color }: Pen, x: number, y: number): void {
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.clearRect(0, 0, TILE, TILE);
  context.setTransform(factor, 0, 0, factor, area.x - x, area.y - y);
  context.fillStyle = color;
  const { scale } = area;
  const size = `${TILE / scale}px`;
  if (canvas.style.width !== size) {
    canvas.style.width = size;
    canvas.style.height = size;
  }
  canvas.style.transform = `translate(${x / scale}px, ${y / scale}px)`;
  canvas.hidden = false;
}

interface Shape {
  readonly geometry: InkStrokeGeometry;
  readonly origin: InkPoint;
}

function fillShape(context: CanvasRenderingContext2D, { geometry, origin }: Shape): void {
  context.beginPath();
  appendGeometryPath(context, geometry, origin);
  context.fill();
}

/** Samples exactly as they will look once they are stored. */
function shapesOf(samples: readonly InkPointSample[], style: InkStyle): readonly Shape[] {
  const shapes: Shape[] = [];
  const held = samples[0]?.altitude === undefined ? "xypt" : "xypt-tilt";
  // Pieces overlap by a sample, so that nothing opens between them.
  for (let from = 0; from === 0 || from < samples.length - 1; from += INK_LIMITS.samplesPerStroke - 1) {
    const { points, channels, origin } = encodeInkPoints(samples.slice(from, from + INK_LIMITS.samplesPerStroke), held);
    const capture = { sessionId: "wet", gestureId: "wet" };
    shapes.push({ geometry: buildStrokeGeometry({ id: "wet", channels, points, capture }, style), origin });
  }
  return shapes;
}
