/*
 * Draws boxes, bands and trails over the ink in one SVG element. A request holds sheet coordinates
 * and a placement; the drawing helpers convert them with `toView` or `pointsInView`, and `rect`
 * and `shape` turn the result into elements. Nothing is kept between draws except the element
 * itself: each draw builds its shapes afresh and swaps them for the old children.
 */
import type { InkGesturePreview } from "../contracts/edit-controller";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLinkDecoration } from "../contracts/links";
import type { InkViewPlacement } from "../contracts/pen-input";
import { growBounds } from "../geometry/bounds";
import { LINK_PADDING } from "./constants";

const SVG = "http://www.w3.org/2000/svg";
/**
 * Bounds for the font size of the link marker, in view units, so zooming can't make it unreadable
 * or huge.
 */
const MARKER_SIZES = { least: 10, most: 18 };
/** A box this far outside the band is left out. */
const OUTSIDE = 4;

export interface OverlayRequest {
  readonly transform: InkViewPlacement;
  readonly width: number;
  readonly height: number;
  readonly lineHeight: number;
  /** How far bands across the page reach, in sheet units. */
  readonly pageWidth: number;
  readonly links: readonly InkLinkDecoration[];
  readonly isMissing: (link: InkLinkDecoration) => boolean;
  readonly flashingLink: string | null;
  readonly flashingBox: InkBounds | null;
  /** Null outside editing. */
  readonly editing: { readonly selection: InkBounds | null; readonly preview: InkGesturePreview | null } | null;
}

/** Draws what lies over the ink: boxes of links, the selection, and what the gesture of a tool would do. */
export class SurfaceOverlay {
  readonly element = document.createElementNS(SVG, "svg");

  constructor() {
    this.element.setAttribute("class", "ink-overlay");
    this.element.setAttribute("aria-hidden", "true");
  }

  clear(): void {
    if (this.element.firstChild) this.element.replaceChildren();
  }

  draw(request: OverlayRequest): void {
    const { width, height, transform, flashingBox, editing } = request;
    // The viewBox equals the element's size, so one SVG unit is one pixel of the view and
    // converted coordinates can be used as they are.
    this.element.setAttribute("viewBox", `0 0 ${width} ${height}`);
    this.element.setAttribute("width", String(width));
    this.element.setAttribute("height", String(height));
    // SVG paints in document order: links lie lowest, then the flash, then the shapes of editing.
    const shapes = request.links.flatMap((link) => drawLink(link, request));
    if (flashingBox) {
      // Dividing by the scale keeps the margin at 6 pixels for any zoom: at scale 2 the box grows
      // by 3 sheet units, which `toView` doubles.
      shapes.push(rect("ink-bookmark-flash", toView(growBounds(flashingBox, 6 / transform.scale), transform), 4));
    }
    if (editing) shapes.push(...drawEditing(editing, request));
    // With nothing to show and nothing shown, the DOM is left alone.
    if (shapes.length > 0 || this.element.firstChild) this.element.replaceChildren(...shapes);
  }
}

function drawLink(link: InkLinkDecoration, request: OverlayRequest): SVGElement[] {
  const { transform, lineHeight, height, flashingLink, isMissing } = request;
  const classes = [
    "ink-link-box",
    isMissing(link) && "ink-link-box--missing",
    link.id === flashingLink && "ink-link-box--flash",
  ];
  // Only the vertical position decides: in a view 600 high, a box ending at -5 is dropped and one
  // starting at 604 stays.
  const boxes = link.segments
    .map(({ box }) => toView(growBounds(box, lineHeight * LINK_PADDING), transform))
    .filter((box) => box.maxY >= -OUTSIDE && box.minY <= height + OUTSIDE);
  const shapes: SVGElement[] = boxes.map((box) => rect(classes.filter(Boolean).join(" "), box, 5));
  // The last box still in view carries the marker, so a link whose final line is scrolled away
  // shows it on an earlier line. With no box in view there is none.
  const last = boxes.at(-1);
  if (last && link.target.kind === "url") {
    // For a line height of 40, scale 1 gives 8.8, raised to 10; scale 2 gives 17.6; scale 3 gives
    // 26.4, cut to 18.
    const size = Math.min(MARKER_SIZES.most, Math.max(MARKER_SIZES.least, lineHeight * 0.22 * transform.scale));
    // The y of SVG text is its baseline, so it is set below the top of the box by most of the font
    // size.
    const marker = shape("text", "ink-link-marker", { x: last.maxX + 2, y: last.minY + 0.8 * size, "font-size": size });
    marker.textContent = "↗";
    shapes.push(marker);
  }
  return shapes;
}

function drawEditing(editing: NonNullable<OverlayRequest["editing"]>, request: OverlayRequest): SVGElement[] {
  const { selection, preview } = editing;
  const { transform, pageWidth } = request;
  const shapes: SVGElement[] = [];
  // During a move the box is drawn at its shifted place instead, or the selection would show
  // twice.
  if (selection && preview?.kind !== "move") shapes.push(rect("ink-selection-box", toView(selection, transform), 3));
  if (!preview) return shapes;
  const { scale } = transform;
  switch (preview.kind) {
    case "rect":
      return [...shapes, rect("ink-selection-marquee", toView(preview.bounds, transform), 2)];
    case "loop":
      return [
        ...shapes,
        shape("polygon", "ink-selection-marquee", { points: pointsInView(preview.points, transform) }),
      ];
    case "move": {
      const { bounds, dx, dy } = preview;
      const moved = { minX: bounds.minX + dx, minY: bounds.minY + dy, maxX: bounds.maxX + dx, maxY: bounds.maxY + dy };
      return [...shapes, rect("ink-selection-box", toView(moved, transform), 3)];
    }
    case "erase": {
      const points = pointsInView(preview.points, transform);
      // The stroke covers the eraser's diameter at the current zoom, but stays at least 2 wide so
      // that the trail is visible when zoomed far out.
      const width = Math.max(2, preview.radius * 2 * scale);
      return [...shapes, shape("polyline", "ink-eraser-trail", { points, "stroke-width": width })];
    }
    case "space": {
      const { from, to, lineHeight } = preview;
      // The band fills the whole row in which the gesture began: with a line height of 40, a start
      // at y 95 gives 80 to 120. The height of `to` plays no part.
      const top = Math.floor(from.y / lineHeight) * lineHeight;
      const band = { minX: Math.min(from.x, to.x), maxX: Math.max(from.x, to.x), minY: top, maxY: top + lineHeight };
      return [...shapes, rect(to.x >= from.x ? "ink-space-insert" : "ink-space-remove", toView(band, transform), 2)];
    }
    case "lines": {
      const { boundary, delta, lineHeight } = preview;
      // A negative delta puts the second edge above the first, hence the min and max below:
      // boundary 3, delta -2 and line height 40 give 120 and 40, a band from 40 to 120 marked as
      // removal.
      const edges = [boundary * lineHeight, (boundary + delta) * lineHeight];
      const band = { minX: 0, maxX: pageWidth, minY: Math.min(...edges), maxY: Math.max(...edges) };
      return [...shapes, rect(delta >= 0 ? "ink-space-insert" : "ink-space-remove", toView(band, transform), 0)];
    }
  }
}

function pointsInView(points: readonly InkPoint[], { scale, x, y }: InkViewPlacement): string {
  return points.map((point) => `${point.x * scale + x},${point.y * scale + y}`).join(" ");
}

export function toView(box: InkBounds, { scale, x, y }: InkViewPlacement): InkBounds {
  return {
    minX: box.minX * scale + x,
    minY: box.minY * scale + y,
    maxX: box.maxX * scale + x,
    maxY: box.maxY * scale + y,
  };
}

function rect(name: string, { minX, minY, maxX, maxY }: InkBounds, radius: number): SVGElement {
  // A band without extent, such as one for a delta of 0, still shows as a line one pixel thick.
  const width = Math.max(1, maxX - minX);
  const height = Math.max(1, maxY - minY);
  return shape("rect", name, { x: minX, y: minY, width, height, rx: radius });
}

function shape(tag: string, name: string, attributes: Readonly<Record<string, string | number>>): SVGElement {
  // Elements made without the SVG namespace wouldn't be drawn. The class is set as an attribute
  // because `className` of an SVG element isn't a plain string.
  const element = document.createElementNS(SVG, tag) as SVGElement;
  element.setAttribute("class", name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
  return element;
}
