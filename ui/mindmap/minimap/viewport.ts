import type { FrameSize, MindmapViewport } from "../contracts/view-state";

export const MINDMAP_MIN_ZOOM = 0.08;
export const MINDMAP_MAX_ZOOM = 2.5;
export const DEFAULT_MINDMAP_VIEWPORT: MindmapViewport = { x: 0, y: 0, zoom: 1 };

const DEFAULT_INSET = 24;

/** A rectangle of the map by its edges. */
export interface MapBounds {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

export type { FrameSize };

/** Room on all sides, or by axis. */
export type Inset = number | { readonly x?: number; readonly y?: number };

export interface PlacedBox {
  readonly x: number;
  readonly y: number;
  readonly width?: number;
  readonly height?: number;
}

export interface FitToFrameResult {
  /** The viewport so far, when nothing could be fitted. */
  readonly viewport: MindmapViewport;
  /** The map doesn't fit even at the smallest zoom. */
  readonly limited: boolean;
  readonly limitedAtMinimumZoom?: boolean;
  readonly limitedReason?: "minimum-zoom" | null;
  readonly valid: boolean;
}

export type ContainerFit =
  | { readonly valid: false }
  | { readonly valid: true; readonly width: number; readonly height: number; readonly viewport: MindmapViewport };

/** A viewport that can be drawn, whatever was stored. */
export function normalizeMindmapViewport(value: unknown): MindmapViewport {
  const { x, y, zoom } = (typeof value === "object" && value !== null ? value : {}) as Partial<
    Record<keyof MindmapViewport, unknown>
  >;
  const wanted = numberOr(zoom, DEFAULT_MINDMAP_VIEWPORT.zoom);
  return {
    x: numberOr(x, DEFAULT_MINDMAP_VIEWPORT.x),
    y: numberOr(y, DEFAULT_MINDMAP_VIEWPORT.y),
    zoom: clampZoom(wanted > 0 ? wanted : DEFAULT_MINDMAP_VIEWPORT.zoom),
  };
}

export function clampZoom(zoom: number): number {
  return Math.min(MINDMAP_MAX_ZOOM, Math.max(MINDMAP_MIN_ZOOM, zoom));
}

/** Bounds of a record with either edges or a corner and a size; null when a side can't be told. */
export function normalizeMindmapBounds(value: unknown): MapBounds | null {
  if (typeof value !== "object" || value === null) return null;
  const box = value as Readonly<Record<string, unknown>>;
  const left = Number(box["minX"] ?? box["x"] ?? Number.NaN);
  const top = Number(box["minY"] ?? box["y"] ?? Number.NaN);
  const right = Number(box["maxX"] ?? left + Number(box["width"]));
  const bottom = Number(box["maxY"] ?? top + Number(box["height"]));
  if (![left, top, right, bottom].every(Number.isFinite)) return null;
  return {
    minX: Math.min(left, right),
    minY: Math.min(top, bottom),
    maxX: Math.max(left, right),
    maxY: Math.max(top, bottom),
  };
}

/** The viewport that shows a map whole and centred. */
export function fitBoundsToFrame(
  bounds: unknown,
  frame: FrameSize,
  options: { readonly viewport?: unknown; readonly padding?: Inset; readonly maxZoom?: number } = {},
): FitToFrameResult {
  const current = normalizeMindmapViewport(options.viewport ?? DEFAULT_MINDMAP_VIEWPORT);
  const map = normalizeMindmapBounds(bounds);
  const inset = insetOf(options.padding, 0);
  const width = Number(frame.width) - 2 * inset.x;
  const height = Number(frame.height) - 2 * inset.y;
  if (!map || !(frame.width > 0 && frame.height > 0 && width > 0 && height > 0) || !Number.isFinite(width + height)) {
    return { viewport: current, limited: false, valid: false };
  }
  const mapWidth = Math.max(1, map.maxX - map.minX);
  const mapHeight = Math.max(1, map.maxY - map.minY);
  const fitting = Math.min(width / mapWidth, height / mapHeight);
  const capped = Number.isFinite(options.maxZoom) ? Math.min(fitting, options.maxZoom ?? fitting) : fitting;
  const zoom = clampZoom(capped);
  const limited = fitting < MINDMAP_MIN_ZOOM;
  return {
    viewport: {
      x: inset.x + (width - mapWidth * zoom) / 2 - map.minX * zoom,
      y: inset.y + (height - mapHeight * zoom) / 2 - map.minY * zoom,
      zoom,
    },
    limited,
    limitedAtMinimumZoom: limited,
    limitedReason: limited ? "minimum-zoom" : null,
    valid: true,
  };
}

/** The viewport that still shows in the middle of its frame what was there before the frame got another size. */
export function keepMiddle(viewport: MindmapViewport, before: FrameSize, frame: FrameSize): MindmapViewport {
  const [dx, dy] = [(frame.width - before.width) / 2, (frame.height - before.height) / 2];
  return { ...viewport, x: viewport.x + dx, y: viewport.y + dy };
}

/** How large a container must be to hold a map at full size, and the viewport that centres the map in it. */
export function fitContainerToBounds(
  bounds: unknown,
  options: {
    readonly padding?: Inset;
    readonly titleSpace?: number;
    readonly minWidth?: number;
    readonly minHeight?: number;
    readonly minSize?: Partial<FrameSize>;
  } = {},
): ContainerFit {
  const map = normalizeMindmapBounds(bounds);
  if (!map) return { valid: false };
  const inset = insetOf(options.padding, DEFAULT_INSET);
  const room = { x: Math.max(0, inset.x), y: Math.max(0, inset.y) };
  const title = atLeastZero(options.titleSpace);
  const mapWidth = map.maxX - map.minX;
  const mapHeight = map.maxY - map.minY;
  const width = Math.ceil(Math.max(atLeastZero(options.minWidth ?? options.minSize?.width), mapWidth + 2 * room.x));
  const height = Math.ceil(
    Math.max(atLeastZero(options.minHeight ?? options.minSize?.height), title + mapHeight + 2 * room.y),
  );
  const spareX = Math.max(0, width - Math.max(1, mapWidth) - 2 * room.x);
  const spareY = Math.max(0, height - title - Math.max(1, mapHeight) - 2 * room.y);
  const viewport = { x: room.x + spareX / 2 - map.minX, y: room.y + spareY / 2 - map.minY, zoom: 1 };
  return { valid: true, width, height, viewport };
}

/** The smallest bounds around nodes; null without any that has a place. */
export function boundsOfNodes(nodes: readonly PlacedBox[]): MapBounds | null {
  return boundsAround(nodes, 0);
}

/** Bounds in which each node takes up at least `smallest`. */
export function boundsAround(nodes: readonly PlacedBox[], smallest: number): MapBounds | null {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (const { x, y, width, height } of nodes) {
    if (!Number.isFinite(x) || !Number.isFinite(y)) continue;
    bounds.minX = Math.min(bounds.minX, x);
    bounds.minY = Math.min(bounds.minY, y);
    bounds.maxX = Math.max(bounds.maxX, x + Math.max(smallest, numberOr(width, smallest)));
    bounds.maxY = Math.max(bounds.maxY, y + Math.max(smallest, numberOr(height, smallest)));
  }
  return bounds.minX <= bounds.maxX ? bounds : null;
}

/** The part of the map that a frame shows. */
export function visibleWorldRect(viewport: unknown, frame: FrameSize): MapBounds | null {
  const width = atLeastZero(frame.width);
  const height = atLeastZero(frame.height);
  if (width === 0 || height === 0) return null;
  const { x, y, zoom } = normalizeMindmapViewport(viewport);
  return { minX: -x / zoom, minY: -y / zoom, maxX: (width - x) / zoom, maxY: (height - y) / zoom };
}

/** Whether any of a node lies in a part of the map. */
export function isWithin({ x, y, width, height }: Required<PlacedBox>, { minX, minY, maxX, maxY }: MapBounds): boolean {
  return x < maxX && y < maxY && x + width > minX && y + height > minY;
}

export function atLeastZero(value: unknown): number {
  return Math.max(0, numberOr(value, 0));
}

function numberOr(value: unknown, fallback: number): number {
  const number = value === null || value === undefined || value === "" ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

/** An axis that a record leaves out takes `missing`. */
function insetOf(padding: Inset | undefined, missing: number): { readonly x: number; readonly y: number } {
  if (typeof padding === "object") return { x: numberOr(padding.x, missing), y: numberOr(padding.y, missing) };
  const both = Math.max(0, numberOr(padding, DEFAULT_INSET));
  return { x: both, y: both };
}
