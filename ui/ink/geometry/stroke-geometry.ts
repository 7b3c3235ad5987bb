/*
 * Turns the samples of a stroke into a shape that can be drawn and hit: a disc at each sample and
 * a quadrilateral between neighbours. The discs and their bounds are made at once, the
 * quadrilaterals at first use. A hit test goes from cheap to costly, through the bounds, the discs
 * and then the quadrilaterals, and stops at the first answer. Where the stroke is placed on the
 * page plays no part here.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkFormatError } from "../../records/ink/errors";
import { decodeInkPoints, summarizeInkPoints } from "../../records/ink/points";
import type { InkStroke, InkStyle } from "../../records/ink/types";
import type { InkBounds, InkPoint, InkStrokeGeometry } from "../contracts/geometry";
import { boundsMeet, growBounds } from "./bounds";
import { inkRadius, resolveInkBrush } from "./brushes";

export function buildStrokeGeometry({ points, channels }: InkStroke, style: InkStyle): InkStrokeGeometry {
  const brush = resolveInkBrush(style.brush);
  inkRadius(brush, style.width, 0);
  const discs: number[] = [];
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  decodeInkPoints(points, channels, (x, y, pressure, altitude) => {
    const radius = inkRadius(brush, style.width, pressure, altitude);
    // Three numbers for each sample in one flat list: quadsOf and strokeGeometryHits step through
    // it by 3.
    discs.push(x, y, radius);
    if (x - radius < minX) minX = x - radius;
    if (y - radius < minY) minY = y - radius;
    if (x + radius > maxX) maxX = x + radius;
    if (y + radius > maxY) maxY = y + radius;
  });
  return new StrokeGeometry(brush, discs, { minX, minY, maxX, maxY });
}

class StrokeGeometry implements InkStrokeGeometry {
  readonly samples: number;
  /**
   * Two samples give 512 + 16 * (6 + 8 * 1) = 736. The sum is fixed from the start, so it stays
   * right when the quads are made later.
   */
  readonly reservedBytes: number;
  private known: readonly number[] | null = null;

  constructor(
    readonly brush: InkStrokeGeometry["brush"],
    readonly discs: readonly number[],
    readonly bounds: InkBounds,
  ) {
    this.samples = discs.length / 3;
    // With all quadrilaterals that there may be.
    this.reservedBytes = 512 + 16 * (discs.length + 8 * (this.samples - 1));
  }

  /** Made when somebody asks: opaque ink is drawn without them. */
  get quads(): readonly number[] {
    this.known ??= quadsOf(this.discs);
    return this.known;
  }
}

function quadsOf(discs: readonly number[]): readonly number[] {
  const quads: number[] = [];
  for (let at = 3; at < discs.length; at += 3) {
    const [lastX, lastY, lastRadius] = [discs[at - 3]!, discs[at - 2]!, discs[at - 1]!];
    const [x, y, radius] = [discs[at]!, discs[at + 1]!, discs[at + 2]!];
    // Two samples at one place have no direction, and dividing by a length of 0 would give NaN.
    // Their discs cover the ink there.
    if (x === lastX && y === lastY) continue;
    const length = Math.hypot(x - lastX, y - lastY);
    const normalX = -(y - lastY) / length;
    const normalY = (x - lastX) / length;
    // The corners go round the shape, which quadHits relies on. From (0, 0) to (100, 0) with
    // radius 5 the normal is (0, 1), and the corners are (0, 5), (0, -5), (100, -5) and (100, 5).
    quads.push(lastX + normalX * lastRadius, lastY + normalY * lastRadius);
    quads.push(lastX - normalX * lastRadius, lastY - normalY * lastRadius);
    quads.push(x - normalX * radius, y - normalY * radius, x + normalX * radius, y + normalY * radius);
  }
  return quads;
}

/** How far the samples of a stroke reach, seen from the first one. */
export function inkSampleBounds({ points, channels }: InkStroke): InkBounds {
  return summarizeInkPoints(points, channels);
}

/** Whether a round eraser, moved from one point to another, touches the ink. Points are seen from the first sample. */
export function strokeGeometryHits(geometry: InkStrokeGeometry, a: InkPoint, b: InkPoint = a, radius = 0): boolean {
  if (!(radius >= 0 && radius <= INK_LIMITS.coordinate)) {
    throw new InkFormatError("invalid-geometry", "Invalid eraser radius");
  }
  const sweep = {
    minX: Math.min(a.x, b.x),
    minY: Math.min(a.y, b.y),
    maxX: Math.max(a.x, b.x),
    maxY: Math.max(a.y, b.y),
  };
  // Has to come before quads is read below, since reading builds them: a sweep that misses the
  // bounds is spared that work.
  if (!boundsMeet(geometry.bounds, growBounds(sweep, radius))) return false;
  const { discs, quads } = geometry;
  for (let at = 0; at < discs.length; at += 3) {
    if (distanceToSegment(discs[at]!, discs[at + 1]!, a.x, a.y, b.x, b.y) <= discs[at + 2]! + radius) return true;
  }
  for (let at = 0; at < quads.length; at += 8) if (quadHits(quads, at, a, b, radius)) return true;
  return false;
}

/**
 * Looks for the sweep at each edge first. If it comes near none, it lies wholly inside or wholly
 * outside, and point a decides for all of it: from inside, no two edges have it on opposite sides.
 */
function quadHits(quads: readonly number[], at: number, a: InkPoint, b: InkPoint, radius: number): boolean {
  let [isLeft, isRight] = [false, false];
  for (let corner = 0; corner < 8; corner += 2) {
    const next = (corner + 2) % 8;
    const [x1, y1] = [quads[at + corner]!, quads[at + corner + 1]!];
    const [x2, y2] = [quads[at + next]!, quads[at + next + 1]!];
    if (crosses(a.x, a.y, b.x, b.y, x1, y1, x2, y2)) return true;
    // Segments that don't cross are closest at an end of one of them. The edge's second corner
    // isn't tested here, because it is the first corner of the next edge.
    const isNear =
      distanceToSegment(a.x, a.y, x1, y1, x2, y2) <= radius ||
      distanceToSegment(b.x, b.y, x1, y1, x2, y2) <= radius ||
      distanceToSegment(x1, y1, a.x, a.y, b.x, b.y) <= radius;
    if (isNear) return true;
    const side = turn(x1, y1, x2, y2, a.x, a.y);
    if (side > 0) isLeft = true;
    else if (side < 0) isRight = true;
  }
  return !(isLeft && isRight);
}

/** Positive when r lies to one side of the way from p to q, negative on the other. */
function turn(px: number, py: number, qx: number, qy: number, rx: number, ry: number): number {
  return (qx - px) * (ry - py) - (qy - py) * (rx - px);
}

/** Whether two segments meet, at their ends too. */
function crosses(
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
  dx: number,
  dy: number,
): boolean {
  // The last four settle segments on one line.
  return (
    turn(ax, ay, bx, by, cx, cy) * turn(ax, ay, bx, by, dx, dy) <= 0 &&
    turn(cx, cy, dx, dy, ax, ay) * turn(cx, cy, dx, dy, bx, by) <= 0 &&
    Math.max(ax, bx) >= Math.min(cx, dx) &&
    Math.max(cx, dx) >= Math.min(ax, bx) &&
    Math.max(ay, by) >= Math.min(cy, dy) &&
    Math.max(cy, dy) >= Math.min(ay, by)
  );
}

function distanceToSegment(x: number, y: number, ax: number, ay: number, bx: number, by: number): number {
  const [dx, dy] = [bx - ax, by - ay];
  const length = dx * dx + dy * dy;
  // For the point (0, 0) and the way from (20, 12) to (80, 12) this is -1200 / 3600, clamped to 0:
  // the closest point is the start, 23.3 away. A tap has length 0 and is measured as a point.
  const at = length === 0 ? 0 : Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / length));
  return Math.hypot(x - ax - at * dx, y - ay - at * dy);
}
