import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import type { InkBounds, InkGeometryCache, InkPaintItem, InkPoint, InkStrokeGeometry } from "../contracts/geometry";
import type { InkRenderer, InkRenderRequest, InkRenderStatus } from "../contracts/renderer";
import { boundsMeet } from "../geometry/bounds";
import { inkPaintList, inkRenderDirtyBounds } from "../geometry/render-index";
import { appendGeometryPath, drawInkLines } from "./geometry-path";
import { reservePreviewBytes, sharedGeometryCache } from "./pixel-memory";
import { type RenderArea, renderAreaOf } from "./render-area";
import { type Tile, TileGrid } from "./tile-grid";

const RULING_OPACITY = 0.13;
/** Rows that are closer than so many device pixels would be a grey field. */
const MIN_ROW_PIXELS = 4;

/**
 * How many samples of ink one frame draws of what came into view. The rest waits for the next ones: a page may be
 * dense, and some systems draw without help from the graphics card. The number follows what this one manages.
 */
const SAMPLES_PER_FRAME = { least: 2000, first: 4000, most: 400_000 };
/** A tile is drawn in pieces of so many pixels. */
const PIECE_WIDTH = 128;
/** Ink that was never drawn before takes longer: its shape is made first. */
const FRAME_MS = 6;
/** A frame that took so long was late. */
const LATE_MS = 20;

/** Draws the ink of a sheet into `host`, below what else is in there. */
export function createInkRenderer(
  host: HTMLElement,
  { cache = sharedGeometryCache }: { readonly cache?: InkGeometryCache } = {},
): InkRenderer {
  return new TiledRenderer(host, cache);
}

interface Drawn {
  readonly request: InkRenderRequest;
  readonly area: RenderArea;
  /** Sheet units to device pixels. */
  readonly factor: number;
}

class TiledRenderer implements InkRenderer {
  private readonly layer = buildElement("div", { class: "ink-renderer", "aria-hidden": "true" });
  private readonly grid = new TileGrid(this.layer, reservePreviewBytes);
  private key = "";
  private drawn: Drawn | null = null;
  private painted = 0;
  private frame = 0;
  private samplesPerFrame = SAMPLES_PER_FRAME.first;
  private isDestroyed = false;

  constructor(
    host: HTMLElement,
    private readonly cache: InkGeometryCache,
  ) {
    this.layer.style.cssText = "position:absolute;inset:0;overflow:hidden;pointer-events:none";
    host.append(this.layer);
  }

  render(request: InkRenderRequest): InkRenderStatus {
    if (this.isDestroyed) throw new Error("Ink renderer destroyed");
    this.painted = 0;
    const { transform, theme, sheet, layout } = request;
    const area = renderAreaOf(request);
    if (!area || !(transform.scale > 0)) return this.refuse();

    const before = this.drawn;
    const key = JSON.stringify([area.width, area.height, area.scale, transform.scale, theme]);
    if (key !== this.key) this.grid.clear();
    if (!this.grid.show(area)) return this.refuse();
    this.key = key;
    this.layer.style.background = theme.background;
    this.drawn = { request, area, factor: area.scale * transform.scale };

    const isSamePage =
      before?.request.sheet.page === sheet.page && before.request.layout.wrapWidth === layout.wrapWidth;
    if (!isSamePage) this.grid.forget();
    else if (before.request.layout.renderIndex !== layout.renderIndex) {
      // What the pen just wrote must be here in the very frame in which the wet ink goes.
      const dirty = inkRenderDirtyBounds(before.request.layout.renderIndex, layout.renderIndex);
      for (const tile of this.grid.tiles) if (tile.paintedTo > 0) this.repaint(tile, dirty);
    }
    this.paintMissing();
    return { status: "ready" };
  }

  stats() {
    const { tiles, bytes } = this.grid;
    return { tiles: tiles.length, painted: this.painted, bytes };
  }

  clear(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    this.grid.clear();
    this.key = "";
    this.drawn = null;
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

  private paintMissing(): void {
    // This frame has done its share: the rest goes on in the next one, whoever asks.
    if (this.frame !== 0) return;
    let samples = 0;
    const start = performance.now();
    for (const tile of this.grid.tiles) {
      const { width, height } = tile.canvas;
      while (tile.paintedTo < width) {
        const now = performance.now();
        if (samples >= this.samplesPerFrame || now - start > FRAME_MS) {
          this.paintRestLater(now);
          return;
        }
        if (tile.paintedTo === 0) this.prepare(tile);
        const right = Math.min(width, tile.paintedTo + PIECE_WIDTH);
        samples += this.paint(tile, { left: tile.paintedTo, top: 0, right, bottom: height });
        tile.paintedTo = right;
      }
    }
  }

  /** A tile may have shown another place, of which nothing may be left while it is drawn. */
  private prepare({ canvas, context }: Tile): void {
    context.fillStyle = this.drawn!.request.theme.background;
    context.fillRect(0, 0, canvas.width, canvas.height);
    canvas.style.visibility = "";
    this.painted += 1;
  }

  private paintRestLater(since: number): void {
    this.frame = requestAnimationFrame(() => {
      this.frame = 0;
      const { least, most } = SAMPLES_PER_FRAME;
      const isLate = performance.now() - since > LATE_MS;
      this.samplesPerFrame = clamp(this.samplesPerFrame * (isLate ? 0.5 : 1.25), least, most);
      this.paintMissing();
    });
  }

  /** Draws the changed parts of a tile again, each with all that reaches into it. */
  private repaint(tile: Tile, dirty: readonly InkBounds[]): void {
    const { factor } = this.drawn!;
    const { width, height } = tile.canvas;
    const view = this.boundsOf(tile, { left: 0, top: 0, right: width, bottom: height });
    const touched = dirty.filter((bounds) => boundsMeet(bounds, view));
    if (touched.length === 0) return;
    const box = { left: width, top: height, right: 0, bottom: 0 };
    for (const { minX, minY, maxX, maxY } of touched) {
      // Soft edges reach a pixel further.
      box.left = Math.min(box.left, Math.floor(minX * factor - tile.x) - 1);
      box.top = Math.min(box.top, Math.floor(minY * factor - tile.y) - 1);
      box.right = Math.max(box.right, Math.ceil(maxX * factor - tile.x) + 1);
      box.bottom = Math.max(box.bottom, Math.ceil(maxY * factor - tile.y) + 1);
    }
    this.painted += 1;
    this.paint(tile, {
      left: Math.max(0, box.left),
      top: Math.max(0, box.top),
      right: Math.min(width, box.right),
      bottom: Math.min(height, box.bottom),
    });
  }

  /** Answers how many samples it drew. */
  private paint(tile: Tile, box: PixelBox): number {
    const { request, factor } = this.drawn!;
    const { context } = tile;
    context.save();
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.beginPath();
    context.rect(box.left, box.top, box.right - box.left, box.bottom - box.top);
    context.clip();
    context.globalAlpha = 1;
    context.fillStyle = request.theme.background;
    context.fillRect(box.left, box.top, box.right - box.left, box.bottom - box.top);
    context.setTransform(factor, 0, 0, factor, -tile.x, -tile.y);
    const view = this.boundsOf(tile, box);
    this.paintRuling(context, view);
    const { theme, layout } = request;
    const items = inkPaintList(layout.renderIndex, { viewport: view, theme, cache: this.cache });
    paintInk(context, items, factor);
    context.restore();
    return items.reduce((sum, { geometry }) => sum + geometry.samples, 0);
  }

  private boundsOf(tile: Tile, box: PixelBox): InkBounds {
    const { factor } = this.drawn!;
    return {
      minX: (tile.x + box.left) / factor,
      minY: (tile.y + box.top) / factor,
      maxX: (tile.x + box.right) / factor,
      maxY: (tile.y + box.bottom) / factor,
    };
  }

  private paintRuling(context: CanvasRenderingContext2D, view: InkBounds): void {
    const { request, factor } = this.drawn!;
    const { ruling, lineHeight } = request.sheet.page;
    const { wrapWidth } = request.layout;
    if (ruling === "blank" || lineHeight * factor < MIN_ROW_PIXELS) return;
    // A line of one pixel is sharp only in the middle of one.
    const sharp = (at: number) => (Math.round(at * factor) + 0.5) / factor;
    const [left, right] = [Math.max(0, view.minX), Math.min(wrapWidth, view.maxX)];
    const top = Math.max(0, view.minY);
    context.beginPath();
    for (let row = Math.floor(top / lineHeight); row <= Math.ceil(view.maxY / lineHeight) && left < right; row++) {
      context.moveTo(left, sharp(row * lineHeight));
      context.lineTo(right, sharp(row * lineHeight));
    }
    if (ruling === "grid") {
      const last = Math.min(Math.ceil(wrapWidth / lineHeight), Math.ceil(view.maxX / lineHeight));
      for (let column = Math.floor(Math.max(0, view.minX) / lineHeight); column <= last; column++) {
        context.moveTo(sharp(column * lineHeight), top);
        context.lineTo(sharp(column * lineHeight), view.maxY);
      }
    }
    context.globalAlpha = RULING_OPACITY;
    context.strokeStyle = request.theme.ink;
    context.lineWidth = 1 / factor;
    context.stroke();
  }
}

interface PixelBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Draws ink in the context's own units, of which each is `factor` pixels. */
export function paintInk(context: CanvasRenderingContext2D, items: readonly InkPaintItem[], factor: number): void {
  for (let at = 0; at < items.length; ) {
    const { maskGroup, paint } = items[at]!;
    context.globalAlpha = paint.opacity;
    context.fillStyle = paint.color;
    context.strokeStyle = paint.color;
    // Strokes of one mask are filled at once, so that translucent ink is as dark where they cross as elsewhere.
    const isOpaque = paint.opacity === 1;
    if (!isOpaque) context.beginPath();
    for (; items[at]?.maskGroup === maskGroup; at++) {
      const { geometry, origin } = items[at]!;
      if (!isOpaque) appendGeometryPath(context, geometry, origin);
      else if (!isDot(geometry)) drawInkLines(context, geometry, origin, factor);
      else fillShape(context, geometry, origin);
    }
    if (!isOpaque) context.fill();
  }
}

/** Whether the pen stayed in one place: there is no line to draw. */
function isDot({ discs, samples }: InkStrokeGeometry): boolean {
  for (let at = 1; at < samples; at++) {
    if (discs[3 * at] !== discs[0] || discs[3 * at + 1] !== discs[1]) return false;
  }
  return true;
}

function fillShape(context: CanvasRenderingContext2D, geometry: InkStrokeGeometry, origin: InkPoint): void {
  context.beginPath();
  appendGeometryPath(context, geometry, origin);
  context.fill();
}
