/** Points, rectangles and the ends of connectors. Coordinates are those of the map. */

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Rect {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** The room of a node that connectors go around. */
export interface Obstacle extends Rect {
  readonly id: string;
}

export type BoxSide = "left" | "right" | "top" | "bottom";

export interface ConnectorEnd extends Point {
  /** The side of its node on which the end lies. */
  readonly side: BoxSide;
}

export interface ConnectorPoints {
  readonly source: ConnectorEnd;
  readonly target: ConnectorEnd;
  /** "x" where the connector runs mainly across, "y" where it runs mainly up or down. */
  readonly axis: "x" | "y";
}

/** What the ends of a connector depend on. */
export interface ConnectorBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly side?: number;
}

/** Where the connector from a node to its child leaves and arrives. */
export function connectorEnds(parent: ConnectorBox, child: ConnectorBox): ConnectorPoints {
  const from = { x: parent.x + parent.width / 2, y: parent.y + parent.height / 2 };
  const to = { x: child.x + child.width / 2, y: child.y + child.height / 2 };
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  if (child.side === 1 || child.side === -1 || Math.abs(dx) >= Math.abs(dy)) {
    return dx >= 0
      ? {
          source: { x: parent.x + parent.width, y: from.y, side: "right" },
          target: { x: child.x, y: to.y, side: "left" },
          axis: "x",
        }
      : {
          source: { x: parent.x, y: from.y, side: "left" },
          target: { x: child.x + child.width, y: to.y, side: "right" },
          axis: "x",
        };
  }
  return dy >= 0
    ? {
        source: { x: from.x, y: parent.y + parent.height, side: "bottom" },
        target: { x: to.x, y: child.y, side: "top" },
        axis: "y",
      }
    : {
        source: { x: from.x, y: parent.y, side: "top" },
        target: { x: to.x, y: child.y + child.height, side: "bottom" },
        axis: "y",
      };
}

/**
 * Whether the way from `p` to `q` runs through the inside of a rectangle. Touching its edge, or running along it,
 * doesn't count.
 */
export function segmentCrossesRect(p: Point, q: Point, rect: Rect): boolean {
  return crosses(p.x, p.y, q.x, q.y, rect.left, rect.top, rect.right, rect.bottom);
}

/** `segmentCrossesRect` on bare numbers, for the loops that run it a hundred thousand times. */
export function crosses(
  px: number,
  py: number,
  qx: number,
  qy: number,
  left: number,
  top: number,
  right: number,
  bottom: number,
): boolean {
  if ((px <= left && qx <= left) || (px >= right && qx >= right)) return false;
  if ((py <= top && qy <= top) || (py >= bottom && qy >= bottom)) return false;
  const dx = qx - px;
  const dy = qy - py;
  let enter = 0;
  let leave = 1;
  if (dx !== 0) {
    const a = (left - px) / dx;
    const b = (right - px) / dx;
    enter = Math.max(enter, Math.min(a, b));
    leave = Math.min(leave, Math.max(a, b));
  }
  if (dy !== 0) {
    const a = (top - py) / dy;
    const b = (bottom - py) / dy;
    enter = Math.max(enter, Math.min(a, b));
    leave = Math.min(leave, Math.max(a, b));
  }
  return enter < leave;
}

/** A number as path data has it: plain decimals, nothing that could be read as an exponent. */
export function pathNumber(value: number): string {
  const text = String(value);
  return text.includes("e") ? String(Number(value.toFixed(6))) : text;
}
