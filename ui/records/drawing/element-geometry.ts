/*
 * Finds the upright box around a turned element by rotating its four corners about its centre and
 * taking the outermost values.
 */
import { asPlainObject, readNumber } from "../../../shared/json/values";

/** Left, top, right and bottom of an element in scene coordinates, its rotation included. */
export function drawingElementBounds(element: unknown): [number, number, number, number] {
  const { x, y, width, height, angle } = boxOf(element);
  // Unturned boxes skip sine and cosine, so their edges carry no rounding from them.
  if (angle === 0) return [x, y, x + width, y + height];
  const centre = { x: x + width / 2, y: y + height / 2 };
  // The corners are taken relative to the centre because rotate turns about the origin; the centre
  // is added back afterwards.
  const corners = [
    [x, y],
    [x + width, y],
    [x, y + height],
    [x + width, y + height],
  ].map(([left, top]) => rotate(left! - centre.x, top! - centre.y, angle));
  const xs = corners.map((corner) => centre.x + corner.x);
  const ys = corners.map((corner) => centre.y + corner.y);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

function rotate(x: number, y: number, angle: number): { x: number; y: number } {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

function boxOf(element: unknown): Record<"x" | "y" | "width" | "height" | "angle", number> {
  const members = asPlainObject(element);
  // Null, undefined and NaN become 0 here. A single NaN would otherwise spread through Math.min
  // and Math.max.
  const numberAt = (name: string) => readNumber(members[name]) || 0;
  return {
    x: numberAt("x"),
    y: numberAt("y"),
    width: numberAt("width"),
    height: numberAt("height"),
    angle: numberAt("angle"),
  };
}
