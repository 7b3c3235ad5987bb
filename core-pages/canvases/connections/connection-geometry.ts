import type { CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import type { DerivedConnection } from "./derive-link-connections";

/** Distances below this count as none. */
const NEAR = 0.001;

/** Where the line from a node's centre towards a point leaves the node; the middle of its top edge for the centre itself. */
export function nodeBoundaryPointToward(rect: CanvasRect, point: CanvasPoint): CanvasPoint {
  const x = rect.x + rect.width / 2;
  const y = rect.y + rect.height / 2;
  const dx = point.x - x;
  const dy = point.y - y;
  const across = Math.abs(dx) < NEAR ? Number.POSITIVE_INFINITY : rect.width / 2 / Math.abs(dx);
  const down = Math.abs(dy) < NEAR ? Number.POSITIVE_INFINITY : rect.height / 2 / Math.abs(dy);
  const share = Math.min(across, down);
  return Number.isFinite(share) ? { x: x + dx * share, y: y + dy * share } : { x, y: rect.y };
}

export interface ConnectionCurve {
  /** SVG path data. */
  readonly path: string;
  /** Where the label sits. */
  readonly midpoint: CanvasPoint;
}

/** The curve between two nodes, from edge to edge. */
export function connectionCurve(source: CanvasRect, target: CanvasRect): ConnectionCurve {
  const from = nodeBoundaryPointToward(source, centreOf(target));
  const to = nodeBoundaryPointToward(target, centreOf(source));
  const middle = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 };
  const isAcross = Math.abs(to.x - from.x) >= Math.abs(to.y - from.y);
  const [first, second] = isAcross
    ? [`${middle.x} ${from.y}`, `${middle.x} ${to.y}`]
    : [`${from.x} ${middle.y}`, `${to.x} ${middle.y}`];
  return { path: `M ${from.x} ${from.y} C ${first} ${second} ${to.x} ${to.y}`, midpoint: middle };
}

export function connectionLabel({ kind, count }: Pick<DerivedConnection, "kind" | "count">): {
  readonly text: string;
  readonly width: number;
} {
  if (kind === "origin") return { text: "origin", width: 40 };
  return count > 1 ? { text: `link ×${count}`, width: 48 } : { text: "link", width: 30 };
}

function centreOf(rect: CanvasRect): CanvasPoint {
  return { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
}
