import type { MindmapViewport } from "../contracts/view-state";
import { DEFAULT_MINDMAP_VIEWPORT } from "../minimap/viewport";

const PALETTE_GAP = 10;
/** Beside a node stands the button that folds its branch. */
const BRANCH_ROOM = 24;
const OUTLINE = 3;
const INDICATOR_OVERHANG = 6;
const SMALLEST_ZOOM = 0.001;

/** A rectangle on the screen. */
export interface ScreenRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly right: number;
  readonly bottom: number;
}

type RectLike = Partial<ScreenRect> & { readonly x?: number; readonly y?: number };

/** A node on the map, or something whose place on the screen is known. */
export type PaletteAnchor =
  | { readonly x: number; readonly y: number; readonly width?: number; readonly height?: number }
  | (RectLike & { readonly space: "screen"; readonly rect?: RectLike })
  | (RectLike & { readonly screen: true; readonly rect?: RectLike });

export interface AnchorOptions {
  readonly anchor: PaletteAnchor | null | undefined;
  readonly pane?: RectLike | null;
  readonly viewport?: MindmapViewport;
  readonly outerZoom?: number;
  readonly innerZoom?: number;
}

export interface PalettePlacement {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly placement: "above" | "below" | "beside";
  readonly anchor: ScreenRect;
  readonly pane: ScreenRect;
  readonly gap: number;
}

/** Any rectangle with all its sides; null for what is none. */
export function normalizeRect(value: unknown): ScreenRect | null {
  if (typeof value !== "object" || value === null) return null;
  const rect = value as RectLike;
  const left = finite(rect.left, finite(rect.x, 0));
  const top = finite(rect.top, finite(rect.y, 0));
  const width = Math.max(0, finite(rect.width, finite(rect.right, left) - left));
  const height = Math.max(0, finite(rect.height, finite(rect.bottom, top) - top));
  return {
    left,
    top,
    width,
    height,
    right: finite(rect.right, left + width),
    bottom: finite(rect.bottom, top + height),
  };
}

/** Where a node is on the screen, through the zoom of the map and of whatever holds it. */
export function anchorScreenRect(options: AnchorOptions): ScreenRect | null {
  const { anchor, viewport = DEFAULT_MINDMAP_VIEWPORT } = options;
  if (!anchor) return null;
  if ("space" in anchor || "screen" in anchor) return normalizeRect(anchor.rect ?? anchor);
  const pane = normalizeRect(options.pane);
  const outer = usableZoom(options.outerZoom);
  const inner = usableZoom(options.innerZoom ?? viewport.zoom);
  const { x, y } = anchor;
  const width = Math.max(0, finite(anchor.width, 0));
  const height = Math.max(0, finite(anchor.height, 0));
  const across = (at: number) => (pane?.left ?? 0) + (viewport.x + at * inner) * outer;
  const down = (at: number) => (pane?.top ?? 0) + (viewport.y + at * inner) * outer;
  return {
    left: across(x),
    top: down(y),
    width: width * inner * outer,
    height: height * inner * outer,
    right: across(x + width),
    bottom: down(y + height),
  };
}

/**
 * Puts a palette above its node, or below where there is no room; null when the node is out of sight. Where that would
 * cover one of the neighbours, it stands on the side where it covers least.
 */
export function placePalette(
  options: AnchorOptions & {
    readonly palette: RectLike | null | undefined;
    readonly gap?: number;
    readonly neighbours?: readonly ScreenRect[];
  },
): PalettePlacement | null {
  const pane = normalizeRect(options.pane);
  const palette = normalizeRect(options.palette);
  const anchor = anchorScreenRect(options);
  if (!pane || !palette || !anchor) return null;
  const isOutside =
    anchor.right <= pane.left || anchor.left >= pane.right || anchor.bottom <= pane.top || anchor.top >= pane.bottom;
  if (isOutside) return null;
  const gap = Math.max(0, finite(options.gap, PALETTE_GAP));
  const { width, height } = palette;
  const centred = anchor.left + (anchor.width - width) / 2;
  const middle = anchor.top + (anchor.height - height) / 2;
  const far = gap + BRANCH_ROOM;
  const [above, below, ...beside] = [
    { placement: "above", left: centred, top: anchor.top - height - gap },
    { placement: "below", left: centred, top: anchor.bottom + gap },
    { placement: "beside", left: anchor.right + far, top: middle },
    { placement: "beside", left: anchor.left - far - width, top: middle },
  ] as const;
  const usual = above.top >= pane.top ? above : below;
  const others = [
    ...(below.top + height <= pane.bottom ? [below] : []),
    ...beside.filter(({ left }) => left >= pane.left && left + width <= pane.right),
  ];
  const places = [usual, ...others].map(({ placement, left, top }) => ({
    left: within(left, pane.left, pane.right - width),
    top: within(top, pane.top, pane.bottom - height),
    width,
    height,
    placement,
  }));
  const covered = places.map((place) => coveredArea(place, options.neighbours ?? []));
  return Object.freeze({
    ...places[covered.indexOf(Math.min(...covered))]!,
    anchor,
    pane,
    gap,
  });
}

/** The outline of something selected, inside a container that may be drawn at another size. */
export function selectionOutlineStyle(rect: ScreenRect, container: Element | null, zoom = 1) {
  const { left, top, scale } = originOf(container, zoom);
  return {
    left: `${(rect.left - left) / scale - OUTLINE}px`,
    top: `${(rect.top - top) / scale - OUTLINE}px`,
    width: `${rect.width / scale + 2 * OUTLINE}px`,
    height: `${rect.height / scale + 2 * OUTLINE}px`,
  };
}

/** The line before or after something, where what is dragged would go. */
export function dropIndicatorStyle(rect: ScreenRect, container: Element | null, side: "before" | "after", zoom = 1) {
  const { left, top, scale } = originOf(container, zoom);
  const below = side === "after" ? rect.height / scale : 0;
  return {
    left: `${(rect.left - left) / scale - INDICATOR_OVERHANG}px`,
    top: `${(rect.top - top) / scale + below - 1}px`,
    width: `${rect.width / scale + 2 * INDICATOR_OVERHANG}px`,
  };
}

/** How much of some rectangles lies below another. */
function coveredArea(
  { left, top, width, height }: Omit<ScreenRect, "right" | "bottom">,
  others: readonly ScreenRect[],
): number {
  return others.reduce((sum, other) => {
    const across = Math.min(left + width, other.right) - Math.max(left, other.left);
    const down = Math.min(top + height, other.bottom) - Math.max(top, other.top);
    return across > 0 && down > 0 ? sum + across * down : sum;
  }, 0);
}

function originOf(container: Element | null, zoom: number) {
  const box = container?.getBoundingClientRect();
  return { left: box?.left ?? 0, top: box?.top ?? 0, scale: Math.max(SMALLEST_ZOOM, Number(zoom) || 1) };
}

/** The far end gives way when something is larger than its room. */
function within(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), Math.max(least, most));
}

function usableZoom(zoom: number | undefined): number {
  return zoom !== undefined && Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
}

function finite(value: number | undefined, fallback: number): number {
  return value !== undefined && Number.isFinite(value) ? value : fallback;
}
