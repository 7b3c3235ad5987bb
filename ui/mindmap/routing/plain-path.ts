/*
 * Turns the two ends of a connector into SVG path data, and into plain geometry for checking what
 * that drawing would run through. The path and the polyline branch on the same style names, so a
 * style added to one needs its counterpart in the other. A name that neither knows is drawn as a
 * curve, and everything about curves rests on the same pair of control points. Nothing is kept
 * between calls.
 */
import { CURVE_MIN_OFFSET, CURVE_SAMPLES, ROUNDED_RADIUS } from "./constants";
import { type ConnectorEnd, type ConnectorPoints, type Point, pathNumber, type Rect } from "./geometry";

/** The drawing of a connector that nothing stands in the way of. */
export function connectorPath(points: ConnectorPoints, style: string): string {
  const { source, target } = points;
  switch (style) {
    case "straight":
      return `M ${at(source)} L ${at(target)}`;
    case "elbow":
      return orthogonalConnectorPath(points, 0);
    case "rounded":
      return orthogonalConnectorPath(points, ROUNDED_RADIUS);
    default: {
      const [first, second] = curveControls(points);
      return `M ${at(source)} C ${at(first)}, ${at(second)}, ${at(target)}`;
    }
  }
}

/** The way with one step halfway between the nodes, its two corners rounded as far as there is room. */
export function orthogonalConnectorPath(points: ConnectorPoints, radius: number): string {
  const { source, target, axis } = points;
  const across = axis === "x";
  const s = across ? source.x : source.y;
  const t = across ? target.x : target.y;
  const sCross = across ? source.y : source.x;
  const tCross = across ? target.y : target.x;
  // From here on the code thinks in main and cross coordinates; this puts them back in x, y order,
  // so one set of formulas serves both axes.
  const point = (main: number, cross: number) =>
    across ? `${pathNumber(main)} ${pathNumber(cross)}` : `${pathNumber(cross)} ${pathNumber(main)}`;

  const middle = (s + t) / 2;
  const a = Math.sign(t - s) || 1;
  const c = Math.sign(tCross - sCross);
  // Both corners share the cross step, so each gets at most half of it. From 0,0 to 100,20 with
  // radius 14, r is min(14, 50, 10) = 10, and the two arcs meet at 50,10.
  const r = Math.min(radius, Math.abs(middle - s), Math.abs(tCross - sCross) / 2);
  if (c === 0 || r <= 0) {
    return `M ${at(source)} L ${point(middle, sCross)} L ${point(middle, tCross)} L ${at(target)}`;
  }
  return [
    `M ${at(source)}`,
    `L ${point(middle - a * r, sCross)}`,
    `Q ${point(middle, sCross)}, ${point(middle, sCross + c * r)}`,
    `L ${point(middle, tCross - c * r)}`,
    `Q ${point(middle, tCross)}, ${point(middle + a * r, tCross)}`,
    `L ${at(target)}`,
  ].join(" ");
}

/** The plain path as straight pieces, to find out what it runs through. */
export function connectorPolyline(points: ConnectorPoints, style: string): readonly Point[] {
  const { source, target, axis } = points;
  if (style === "straight") return [source, target];
  if (style === "elbow" || style === "rounded") {
    // Rounded corners count as square here; the arcs only cut inside them.
    const middle = axis === "x" ? (source.x + target.x) / 2 : (source.y + target.y) / 2;
    return axis === "x"
      ? [source, { x: middle, y: source.y }, { x: middle, y: target.y }, target]
      : [source, { x: source.x, y: middle }, { x: target.x, y: middle }, target];
  }
  const [first, second] = curveControls(points);
  const line: Point[] = [];
  for (let i = 0; i <= CURVE_SAMPLES; i++) {
    const u = i / CURVE_SAMPLES;
    const v = 1 - u;
    // Bernstein weights of a cubic curve, which add up to 1. At u = 0 and u = 1 they give exactly
    // the source and the target.
    const w0 = v * v * v;
    const w1 = 3 * v * v * u;
    const w2 = 3 * v * u * u;
    const w3 = u * u * u;
    line.push({
      x: w0 * source.x + w1 * first.x + w2 * second.x + w3 * target.x,
      y: w0 * source.y + w1 * first.y + w2 * second.y + w3 * target.y,
    });
  }
  return line;
}

/** The area that the plain path stays in, whatever its style. */
export function connectorArea(points: ConnectorPoints): Rect {
  const { source, target } = points;
  // A cubic curve stays within the hull of its four points, and the other styles stay within the
  // box of both ends.
  const [first, second] = curveControls(points);
  return {
    left: Math.min(source.x, first.x, second.x, target.x),
    top: Math.min(source.y, first.y, second.y, target.y),
    right: Math.max(source.x, first.x, second.x, target.x),
    bottom: Math.max(source.y, first.y, second.y, target.y),
  };
}

function curveControls({ source, target, axis }: ConnectorPoints): readonly [Point, Point] {
  const distance = axis === "x" ? Math.abs(target.x - source.x) : Math.abs(target.y - source.y);
  // Ends 100 apart get an offset of 50; ends 20 apart get 22, so their control points pass each
  // other and reach beyond the ends.
  const offset = Math.max(distance / 2, CURVE_MIN_OFFSET);
  return [outward(source, offset), outward(target, offset)];
}

/** The point `distance` in front of the side on which an end lies. */
function outward(end: ConnectorEnd, distance: number): Point {
  switch (end.side) {
    case "left":
      return { x: end.x - distance, y: end.y };
    case "right":
      return { x: end.x + distance, y: end.y };
    case "top":
      return { x: end.x, y: end.y - distance };
    case "bottom":
      return { x: end.x, y: end.y + distance };
  }
}

function at(point: Point): string {
  return `${pathNumber(point.x)} ${pathNumber(point.y)}`;
}
