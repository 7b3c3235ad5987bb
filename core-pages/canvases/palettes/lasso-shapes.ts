import type { CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";

/** Points closer than this to the last one tell nothing new, in canvas units. */
const POINT_DISTANCE = 4;
/** Fewer points enclose nothing. */
export const MIN_LASSO_POINTS = 3;

type Placed = CanvasRect & { readonly id: string };

export function appendLassoPoint(points: readonly CanvasPoint[], point: CanvasPoint): readonly CanvasPoint[] {
  const last = points.at(-1);
  const isNear = last && Math.hypot(point.x - last.x, point.y - last.y) < POINT_DISTANCE;
  return isNear ? points : [...points, point];
}

/** The nodes whose middle lies in the closed shape. */
export function nodesInLasso(nodes: readonly Placed[], shape: readonly CanvasPoint[]): string[] {
  return nodes.flatMap((node) => {
    const centre = { x: node.x + node.width / 2, y: node.y + node.height / 2 };
    return isInside(shape, centre) ? [node.id] : [];
  });
}

/** The nodes that a stroke crosses. */
export function nodesUnderStroke(nodes: readonly Placed[], stroke: readonly CanvasPoint[]): string[] {
  const crosses = (node: Placed) =>
    stroke.some((point, index) => meetsRect(stroke[Math.max(0, index - 1)]!, point, node));
  return nodes.filter(crosses).map((node) => node.id);
}

function isInside(shape: readonly CanvasPoint[], { x, y }: CanvasPoint): boolean {
  let inside = false;
  for (const [index, a] of shape.entries()) {
    const b = shape.at(index - 1)!;
    if (a.y > y !== b.y > y && x < ((b.x - a.x) * (y - a.y)) / (b.y - a.y) + a.x) inside = !inside;
  }
  return inside;
}

/** Cuts the line from `a` to `b` at the edges of the box, and tells whether some of it is left. */
function meetsRect(a: CanvasPoint, b: CanvasPoint, { x, y, width, height }: CanvasRect): boolean {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  let [from, to] = [0, 1];
  for (const [step, room] of [
    [-dx, a.x - x],
    [dx, x + width - a.x],
    [-dy, a.y - y],
    [dy, y + height - a.y],
  ] as const) {
    if (step === 0 && room < 0) return false;
    if (step < 0) from = Math.max(from, room / step);
    if (step > 0) to = Math.min(to, room / step);
  }
  return from <= to;
}
