/*
 * Decides whether a drawn line closes around an area, and returns that area as frozen points. The
 * line is first resampled to evenly spaced points, so the speed of the pen doesn't matter. Then a
 * crossing of the line with itself is looked for, or else ends that nearly meet, and the loop
 * found must be roomy in relation to the line height.
 */
import type { InkPoint } from "../contracts/geometry";

/** A loop is searched among so many points: enough for its shape, few enough to compare all with all. */
const LOOP_POINTS = 64;
const MIN_POINTS = 12;

/** The area that a stroke drew a line around, if that is what it did. Letters and thin slivers don't count. */
export function detectLassoLoop(
  points: readonly InkPoint[],
  { lineHeight }: { readonly lineHeight: number },
): readonly InkPoint[] | null {
  // Written with a negation, the test also turns away a line height that is NaN.
  if (points.length < MIN_POINTS || !(lineHeight > 0)) return null;
  const length = lengthOf(points);
  if (length < 2 * lineHeight) return null;
  const way = resamplePolyline(points, LOOP_POINTS);
  const loop = findCrossing(way) ?? (distance(way[0]!, way.at(-1)!) <= 0.1 * length ? way : null);
  if (!loop || !isRoomy(loop, length, lineHeight)) return null;
  return Object.freeze(loop.map(({ x, y }) => Object.freeze({ x, y })));
}

/** So many points at equal distances along a line. */
export function resamplePolyline(points: readonly InkPoint[], count: number): readonly InkPoint[] {
  const spacing = lengthOf(points) / (count - 1);
  const result = [points[0]!];
  let carried = 0;
  for (let at = 1; at < points.length && result.length < count && spacing > 0; at++) {
    let from = points[at - 1]!;
    const to = points[at]!;
    let rest = distance(from, to);
    while (carried + rest >= spacing && result.length < count) {
      // `carried` is the way already covered since the last point. From (0, 0) to (10, 0) with a
      // count of 3, the spacing is 5: the points fall at 5 and 10.
      const part = (spacing - carried) / rest;
      from = { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part };
      result.push(from);
      rest = distance(from, to);
      carried = 0;
    }
    carried += rest;
  }
  // Rounding may leave the last point out, and a line without length skips the loop altogether.
  // The end of the line fills up the count.
  while (result.length < count) result.push(points.at(-1)!);
  return result;
}

/** Where two segments cross. Touching isn't crossing. */
export function segmentIntersection(a: InkPoint, b: InkPoint, c: InkPoint, d: InkPoint): InkPoint | null {
  const [toC, toD] = [cross(a, b, c), cross(a, b, d)];
  const [toA, toB] = [cross(c, d, a), cross(c, d, b)];
  if (toC * toD >= 0 || toA * toB >= 0) return null;
  // Here toA and toB have opposite signs, so the divisor can't be zero.
  const part = toA / (toA - toB);
  return { x: a.x + (b.x - a.x) * part, y: a.y + (b.y - a.y) * part };
}

function findCrossing(way: readonly InkPoint[]): readonly InkPoint[] | null {
  for (let end = 3; end < way.length - 1; end++) {
    for (let start = 0; start <= end - 3; start++) {
      const crossing = segmentIntersection(way[start]!, way[start + 1]!, way[end]!, way[end + 1]!);
      // The crossing replaces what came before it and after it. Since `end` grows outside, the
      // loop that the pen closed first wins.
      if (crossing) return [crossing, ...way.slice(start + 1, end + 1)];
    }
  }
  return null;
}

function isRoomy(loop: readonly InkPoint[], length: number, lineHeight: number): boolean {
  const perimeter = lengthOf([...loop, loop[0]!]);
  const xs = loop.map(({ x }) => x);
  const ys = loop.map(({ y }) => y);
  const width = Math.max(...xs) - Math.min(...xs);
  const height = Math.max(...ys) - Math.min(...ys);
  const twiceArea = Math.abs(
    loop.reduce((sum, { x, y }, at) => {
      const next = loop[(at + 1) % loop.length]!;
      return sum + x * next.y - next.x * y;
    }, 0),
  );
  // The last test catches a slanted sliver, whose box is roomy though its area is small. For a
  // square of side 100 it compares 20000 / 400 = 50, half the side.
  return (
    perimeter >= 0.6 * length &&
    Math.max(width, height) >= lineHeight &&
    Math.min(width, height) >= 0.5 * lineHeight &&
    twiceArea / perimeter >= 0.2 * lineHeight
  );
}

function lengthOf(points: readonly InkPoint[]): number {
  return points.reduce((sum, point, at) => (at === 0 ? 0 : sum + distance(points[at - 1]!, point)), 0);
}

function distance(a: InkPoint, b: InkPoint): number {
  return Math.hypot(b.x - a.x, b.y - a.y);
}

function cross(a: InkPoint, b: InkPoint, c: InkPoint): number {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}
