import { buildElement } from "../../shell/kit/build-element";
import type { InkBounds, InkPaint } from "../contracts/geometry";
import type { InkRenderStatus, InkWetRenderer, InkWetRenderRequest } from "../contracts/renderer";
import { moveBounds, uniteBounds } from "../geometry/bounds";
import { resolveInkBrush } from "../geometry/brushes";
import { resolveInkPaint } from "../geometry/paint";
import { buildStrokeGeometry } from "../geometry/stroke-geometry";
import { INK_LIMITS } from "../records/constants";
import { encodeInkPoints } from "../records/points";
import type { InkPointSample, InkStyle } from "../records/types";
import { appendGeometryPath } from "./geometry-path";
import { reservePreviewBytes } from "./pixel-memory";
import { type RenderArea, renderAreaOf } from "./render-area";

const MAX_PREDICTIONS = 128;

/** Draws the stroke under the pen into `host`, above what is in there. */
export function createInkWetRenderer(host: HTMLElement): InkWetRenderer {
  return new WetRenderer(host);
}

class WetRenderer implements InkWetRenderer {
  private readonly canvas = buildElement("canvas", { class: "ink-wet", "aria-hidden": "true" });
  /** The picture goes to the screen without waiting for the rest of the page, where the system can do that. */
  private readonly context = this.canvas.getContext("2d", { desynchronized: true })!;
  /** The real samples alone, without the tail that is only expected. */
  private readonly kept = document.createElement("canvas");
  private readonly keptContext = this.kept.getContext("2d")!;
  private release: (() => void) | null = null;
  private key = "";
  private drawn = 0;
  /** Where the tail of the last frame was, in sheet units. */
  private tail: InkBounds | null = null;
  private isDestroyed = false;

  constructor(host: HTMLElement) {
    this.canvas.style.cssText = "position:absolute;left:0;top:0;pointer-events:none";
    this.canvas.hidden = true;
    this.resize(0, 0);
    host.append(this.canvas);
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
    const paint = resolveInkPaint(style, theme, resolveInkBrush(style.brush).id);
    const key = JSON.stringify([gestureId, area, transform.scale, paint.color, paint.opacity]);
    if (key !== this.key || count < this.drawn) {
      if (!this.prepare(area, transform.scale, paint)) return this.refuse();
      this.key = key;
    }
    const fresh = (request.since ?? ((from) => samples.slice(from)))(Math.max(0, Math.min(this.drawn, count) - 1));
    let changed = this.tail;
    if (count > this.drawn) {
      const bounds = fillSamples(this.keptContext, fresh, style);
      changed = changed ? uniteBounds(changed, bounds) : bounds;
      this.drawn = count;
    }
    if (changed) this.show(changed, area.scale * transform.scale, area);
    this.tail = this.drawTail(fresh.at(-1), request);
    return { status: "ready" };
  }

  stats() {
    return { samples: this.drawn, bytes: this.canvas.width * this.canvas.height * 8 };
  }

  rest(): void {
    if (this.key === "") return;
    for (const context of [this.context, this.keptContext]) {
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.clearRect(0, 0, this.canvas.width, this.canvas.height);
    }
    this.canvas.hidden = true;
    this.key = "";
    this.drawn = 0;
    this.tail = null;
  }

  clear(): void {
    this.rest();
    this.resize(0, 0);
    this.release?.();
    this.release = null;
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.clear();
    this.isDestroyed = true;
    this.canvas.remove();
  }

  private refuse(): InkRenderStatus {
    this.clear();
    return { status: "capacity" };
  }

  private prepare(area: RenderArea, viewScale: number, paint: InkPaint): boolean {
    this.rest();
    if (!this.release || this.canvas.width !== area.width || this.canvas.height !== area.height) {
      this.clear();
      this.release = reservePreviewBytes(area.width * area.height * 8);
      if (!this.release) return false;
      this.resize(area.width, area.height);
    }
    const factor = area.scale * viewScale;
    for (const context of [this.context, this.keptContext]) {
      context.setTransform(factor, 0, 0, factor, area.x, area.y);
      context.fillStyle = paint.color;
    }
    this.canvas.style.width = `${area.width / area.scale}px`;
    this.canvas.style.height = `${area.height / area.scale}px`;
    // Once for the whole stroke, so that it doesn't darken where it crosses itself.
    this.canvas.style.opacity = String(paint.opacity);
    this.canvas.hidden = false;
    return true;
  }

  /** Takes tens of milliseconds where the processor draws, so each stroke can't begin with it. */
  private resize(width: number, height: number): void {
    for (const canvas of [this.canvas, this.kept]) {
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
    }
  }

  /** Copies only what changed: the cost of a frame depends neither on the stroke's length nor on the window's size. */
  private show(changed: InkBounds, factor: number, area: RenderArea): void {
    const left = Math.max(0, Math.floor(changed.minX * factor + area.x) - 1);
    const top = Math.max(0, Math.floor(changed.minY * factor + area.y) - 1);
    const width = Math.min(area.width, Math.ceil(changed.maxX * factor + area.x) + 1) - left;
    const height = Math.min(area.height, Math.ceil(changed.maxY * factor + area.y) + 1) - top;
    if (width <= 0 || height <= 0) return;
    const { context } = this;
    context.save();
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(left, top, width, height);
    context.drawImage(this.kept, left, top, width, height, left, top, width, height);
    context.restore();
  }

  private drawTail(last: InkPointSample | undefined, request: InkWetRenderRequest): InkBounds | null {
    if (!last) return null;
    const expected = (request.predictions ?? [])
      .slice(0, MAX_PREDICTIONS)
      .filter(
        ({ x, y, timeMs, pressure }) =>
          Number.isFinite(x) && Number.isFinite(y) && timeMs >= last.timeMs && pressure >= 0 && pressure <= 1,
      );
    if (expected.length === 0) return null;
    try {
      const samples = [last, ...expected.map((sample) => ({ ...sample, predicted: false }))];
      return fillSamples(this.context, samples, request.style);
    } catch {
      // A guess that can't be drawn is no loss.
      return null;
    }
  }
}

/** Draws samples exactly as they will look once they are stored, and answers where. */
function fillSamples(
  context: CanvasRenderingContext2D,
  samples: readonly InkPointSample[],
  style: InkStyle,
): InkBounds {
  let bounds: InkBounds | null = null;
  context.beginPath();
  const held = samples[0]?.altitude === undefined ? "xypt" : "xypt-tilt";
  // Pieces overlap by a sample, so that nothing opens between them.
  for (let from = 0; from === 0 || from < samples.length - 1; from += INK_LIMITS.samplesPerStroke - 1) {
    const { points, channels, origin } = encodeInkPoints(samples.slice(from, from + INK_LIMITS.samplesPerStroke), held);
    const capture = { sessionId: "wet", gestureId: "wet" };
    const geometry = buildStrokeGeometry({ id: "wet", channels, points, capture }, style);
    appendGeometryPath(context, geometry, origin);
    const piece = moveBounds(geometry.bounds, origin);
    bounds = bounds ? uniteBounds(bounds, piece) : piece;
  }
  context.fill();
  return bounds!;
}
