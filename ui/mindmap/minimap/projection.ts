import {
  atLeastZero,
  boundsAround,
  type FrameSize,
  type MapBounds,
  normalizeMindmapViewport,
  type PlacedBox,
  visibleWorldRect,
} from "./viewport";

export const MINIMAP_WIDTH = 144;
export const MINIMAP_HEIGHT = 96;
/** Larger maps are recognisable by their first nodes. */
export const MINIMAP_NODE_CAP = 1500;
/** Free room around what the minimap shows, as a share of its size. */
const MARGIN = 0.04;

export interface MinimapNode extends PlacedBox {
  readonly id: string;
  readonly kind?: string;
}

export interface MinimapRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface MinimapProjection {
  /** The part of the world that the minimap shows. */
  readonly world: MapBounds;
  readonly rectangles: readonly (MinimapRect & { readonly id: string; readonly kind: string | undefined })[];
  /** What the frame shows of it. */
  readonly indicator: MinimapRect | null;
  /** Whether the map reaches beyond the frame. */
  readonly overflow: boolean;
  readonly truncated: boolean;
  readonly omittedCount: number;
  readonly size: FrameSize;
}

export interface MinimapOptions extends Partial<FrameSize> {
  readonly truncated?: boolean;
  readonly omittedCount?: number;
}

export function minimapNodeBounds(nodes: readonly PlacedBox[]): MapBounds | null {
  return boundsAround(nodes.slice(0, MINIMAP_NODE_CAP), 1);
}

/** Draws a map, and the part of it in view, into the minimap's own units. */
export function projectMinimap(
  nodes: readonly MinimapNode[],
  viewport: unknown,
  frame: FrameSize,
  options: MinimapOptions = {},
): MinimapProjection {
  const bounds = minimapNodeBounds(nodes);
  const visible = visibleWorldRect(normalizeMindmapViewport(viewport), frame);
  const world = worldAround(bounds, visible);
  const size = {
    width: Math.max(1, options.width ?? MINIMAP_WIDTH),
    height: Math.max(1, options.height ?? MINIMAP_HEIGHT),
  };
  const project = (left: number, top: number, right: number, bottom: number): MinimapRect => {
    const scaleX = size.width / (world.maxX - world.minX);
    const scaleY = size.height / (world.maxY - world.minY);
    return {
      x: (left - world.minX) * scaleX,
      y: (top - world.minY) * scaleY,
      width: Math.max(1, (right - left) * scaleX),
      height: Math.max(1, (bottom - top) * scaleY),
    };
  };
  const omittedCount = atLeastZero(options.omittedCount);
  return {
    world,
    rectangles: nodes
      .slice(0, MINIMAP_NODE_CAP)
      .filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
      .map(({ id, kind, x, y, width, height }) => ({
        id,
        kind,
        ...project(x, y, x + Math.max(1, atLeastZero(width)), y + Math.max(1, atLeastZero(height))),
      })),
    indicator: visible && project(visible.minX, visible.minY, visible.maxX, visible.maxY),
    overflow: bounds !== null && visible !== null && reachesBeyond(bounds, visible),
    truncated: options.truncated === true || omittedCount > 0,
    omittedCount,
    size,
  };
}

/** The point of the map under a pointer on the minimap, however large that is drawn. */
export function minimapPointToWorld(
  event: { readonly clientX: number; readonly clientY: number },
  drawing: Element,
  { world, size }: MinimapProjection,
): { readonly x: number; readonly y: number } {
  const box = drawing.getBoundingClientRect();
  const acrossShare = (event.clientX - box.left) / Math.max(1, box.width || size.width);
  const downShare = (event.clientY - box.top) / Math.max(1, box.height || size.height);
  return {
    x: world.minX + acrossShare * (world.maxX - world.minX),
    y: world.minY + downShare * (world.maxY - world.minY),
  };
}

/** Everything to be shown with a margin, widened to the minimap's proportions so that nothing looks squeezed. */
function worldAround(bounds: MapBounds | null, visible: MapBounds | null): MapBounds {
  const shown = [bounds, visible].filter((part) => part !== null);
  if (shown.length === 0) shown.push({ minX: 0, minY: 0, maxX: 1, maxY: 1 });
  const minX = Math.min(...shown.map((part) => part.minX));
  const minY = Math.min(...shown.map((part) => part.minY));
  const maxX = Math.max(...shown.map((part) => part.maxX));
  const maxY = Math.max(...shown.map((part) => part.maxY));
  const proportion = MINIMAP_WIDTH / MINIMAP_HEIGHT;
  const least = Math.max(1, maxX - minX, (maxY - minY) * proportion) * (1 + 2 * MARGIN);
  const centreX = (minX + maxX) / 2;
  const centreY = (minY + maxY) / 2;
  return {
    minX: centreX - least / 2,
    maxX: centreX + least / 2,
    minY: centreY - least / proportion / 2,
    maxY: centreY + least / proportion / 2,
  };
}

function reachesBeyond(bounds: MapBounds, visible: MapBounds): boolean {
  return (
    bounds.minX < visible.minX || bounds.minY < visible.minY || bounds.maxX > visible.maxX || bounds.maxY > visible.maxY
  );
}
