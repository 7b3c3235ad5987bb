/*
 * Makes a frozen pair of mappings, view = sheet * scale + offset and its inverse, which return
 * copies of points with their other fields kept.
 */
import type { InkPoint, InkViewTransform } from "../contracts/geometry";
import { InkFormatError } from "../records/errors";

/** Between the units of a sheet and those of a view. */
export function createInkViewTransform(
  options: { readonly scale?: number; readonly x?: number; readonly y?: number } = {},
): InkViewTransform {
  const { scale = 1, x = 0, y = 0 } = options;
  // The reciprocal is tested too: 1e-310 is above zero, yet 1 / scale overflows to Infinity.
  if (!(scale > 0 && Number.isFinite(1 / scale) && [scale, x, y].every(Number.isFinite))) throw invalidScale();
  return Object.freeze({
    scale,
    x,
    y,
    toView: <Point extends InkPoint>(point: Point) => at(point, point.x * scale + x, point.y * scale + y),
    toSheet: <Point extends InkPoint>(point: Point) => at(point, (point.x - x) / scale, (point.y - y) / scale),
  });
}

function at<Point extends InkPoint>(point: Point, x: number, y: number): Point {
  // Finite input can still overflow when it is scaled.
  if (!Number.isFinite(x) || !Number.isFinite(y)) throw invalidScale();
  return { ...point, x, y };
}

function invalidScale(): InkFormatError {
  return new InkFormatError("invalid-geometry", "Invalid view scale");
}
