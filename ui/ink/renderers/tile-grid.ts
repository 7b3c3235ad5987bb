import type { RenderArea } from "./render-area";

/** As broad as the view, unless one scrolls to the side too: each tile costs the browser something in every frame. */
const TILE_WIDTH = 1024;
const TILE_HEIGHT = 256;
/** Rows of tiles above and below the view that are drawn before one scrolls there. */
const SPARE_ROWS = 1;

/** One piece of the picture. Its place is that of its first pixel on the whole sheet, drawn at the present size. */
export interface Tile {
  readonly canvas: HTMLCanvasElement;
  readonly context: CanvasRenderingContext2D;
  readonly x: number;
  readonly y: number;
  /** How far it is drawn, from its left edge. */
  paintedTo: number;
}

/**
 * The pieces of a sheet that are in view. They lie on the sheet, not on the window: scrolling moves them, and only
 * what comes into view has to be drawn.
 */
export class TileGrid {
  /** Holds the tiles, so that scrolling moves one element. */
  private readonly board = document.createElement("div");
  private shown = new Map<string, Tile>();
  private release: (() => void) | null = null;
  /** Where the first tile lay when the grid began, so that a page that stands still takes no more than its size. */
  private anchor: { readonly x: number; readonly y: number } | null = null;
  private hasMoved = false;
  bytes = 0;

  constructor(
    layer: HTMLElement,
    private readonly reserve: (bytes: number) => (() => void) | null,
  ) {
    this.board.style.cssText = "position:absolute;left:0;top:0";
    layer.append(this.board);
  }

  get tiles(): readonly Tile[] {
    return [...this.shown.values()];
  }

  /** Answers whether there is memory for all that is in view. */
  show(area: RenderArea): boolean {
    const isNew = !this.anchor;
    const anchor = this.anchor ?? { x: -area.x, y: -area.y };
    this.anchor = anchor;
    this.hasMoved ||= anchor.x !== -area.x || anchor.y !== -area.y;
    if (!this.exchange(placesIn(area, anchor, this.hasMoved))) {
      if (isNew) return false;
      // Tiles that reach beyond the view take more than it. Without them there may be enough.
      this.clear();
      return this.show(area);
    }
    const { scale } = area;
    const shift = `translate(${(area.x + anchor.x) / scale}px, ${(area.y + anchor.y) / scale}px)`;
    if (this.board.style.transform !== shift) this.board.style.transform = shift;
    if (this.hasMoved) this.board.style.willChange = "transform";
    for (const { canvas, x, y, paintedTo } of this.shown.values()) {
      if (paintedTo > 0) continue;
      canvas.style.left = `${(x - anchor.x) / scale}px`;
      canvas.style.top = `${(y - anchor.y) / scale}px`;
      canvas.style.width = `${canvas.width / scale}px`;
      canvas.style.height = `${canvas.height / scale}px`;
    }
    return true;
  }

  /** Everything must be drawn anew, though nothing has moved. */
  forget(): void {
    for (const tile of this.shown.values()) tile.paintedTo = 0;
  }

  clear(): void {
    for (const tile of this.shown.values()) dropCanvas(tile.canvas);
    this.shown.clear();
    this.release?.();
    this.release = null;
    this.anchor = null;
    this.hasMoved = false;
    this.board.style.willChange = "";
    this.bytes = 0;
  }

  private exchange(wanted: readonly Place[]): boolean {
    if (wanted.length === this.shown.size && wanted.every(({ key }) => this.shown.has(key))) return true;
    const bytes = wanted.reduce((sum, { width, height }) => sum + width * height * 4, 0);
    this.release?.();
    this.release = this.reserve(bytes);
    if (!this.release) return false;
    this.bytes = bytes;
    const keys = new Set(wanted.map(({ key }) => key));
    const spare = [...this.shown].filter(([key]) => !keys.has(key)).map(([, tile]) => tile);
    this.shown = new Map(
      wanted.map((place) => [place.key, this.shown.get(place.key) ?? this.makeTile(place, spare)] as const),
    );
    for (const { canvas } of spare) dropCanvas(canvas);
    return true;
  }

  /** Takes a tile that went out of view, if there is one: making pictures costs more than drawing over them. */
  private makeTile({ x, y, width, height }: Place, spare: Tile[]): Tile {
    const at = spare.findIndex(({ canvas }) => canvas.width === width && canvas.height === height);
    const [used] = at < 0 ? [] : spare.splice(at, 1);
    if (used) {
      used.canvas.style.visibility = "hidden";
      return { ...used, x, y, paintedTo: 0 };
    }
    const canvas = document.createElement("canvas");
    canvas.width = width;
    canvas.height = height;
    canvas.style.cssText = "position:absolute;visibility:hidden";
    this.board.append(canvas);
    return { canvas, context: canvas.getContext("2d", { alpha: false })!, x, y, paintedTo: 0 };
  }
}

interface Place {
  readonly key: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Those in view first: they are drawn first. */
function placesIn(area: RenderArea, anchor: { readonly x: number; readonly y: number }, hasMoved: boolean): Place[] {
  const left = -area.x - anchor.x;
  const columns = left === 0 ? [{ start: 0, length: area.width }] : spans(left, area.width, TILE_WIDTH, true);
  const spare = hasMoved ? SPARE_ROWS * TILE_HEIGHT : 0;
  const top = -area.y - anchor.y;
  const rows = spans(top - spare, area.height + 2 * spare, TILE_HEIGHT, hasMoved);
  const isHidden = ({ start, length }: Span) => start + length <= top || start >= top + area.height;
  const sorted = [...rows.filter((row) => !isHidden(row)), ...rows.filter(isHidden)];
  return sorted.flatMap((row) =>
    columns.map((column) => ({
      key: `${column.start},${row.start},${column.length},${row.length}`,
      x: anchor.x + column.start,
      y: anchor.y + row.start,
      width: column.length,
      height: row.length,
    })),
  );
}

/** The tiles along one side of the view. Those of a page that never moved end with the view. */
function spans(from: number, length: number, size: number, hasMoved: boolean): Span[] {
  const result: Span[] = [];
  for (let start = Math.floor(from / size) * size; start < from + length; start += size) {
    result.push({ start, length: hasMoved ? size : Math.min(size, from + length - start) });
  }
  return result;
}

interface Span {
  readonly start: number;
  readonly length: number;
}

/** The memory of a canvas is given back at once only when it has no size. */
function dropCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
  canvas.height = 0;
  canvas.remove();
}
