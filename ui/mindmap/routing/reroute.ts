import { ROUTE_MARGINS, SEARCH_LIMIT, STUB_LENGTH } from "./constants";
import { type ConnectorPoints, type Obstacle, type Point, type Rect, segmentCrossesRect } from "./geometry";
import { searchGridRoute } from "./grid-search";
import { type ObstacleIndex, transposeRect } from "./obstacle-index";

const WIDEST_MARGIN = Math.max(...ROUTE_MARGINS);

/** The corners of a way around obstacles, and the room that it leaves beside them. */
export interface ReroutedConnector {
  readonly points: readonly Point[];
  readonly margin: number;
}

/**
 * A connector with everything in its way, turned so that it runs across: the search then knows one case. `finish`
 * turns the way found back.
 */
export class RoutingFrame {
  readonly source: Point;
  readonly target: Point;
  /** Where the connector may first turn, and last. */
  readonly stubStart: Point;
  readonly stubEnd: Point;
  /** 1 when it leaves towards greater x, -1 otherwise. */
  readonly direction: 1 | -1;
  readonly index: ObstacleIndex;
  readonly ends: readonly Obstacle[];
  private readonly endIds: readonly string[];
  private readonly turned: boolean;
  private between: readonly Obstacle[] | null = null;

  constructor(points: ConnectorPoints, index: ObstacleIndex, ends: readonly Obstacle[]) {
    this.turned = points.axis === "y";
    this.index = this.turned ? index.transposed() : index;
    this.ends = this.turned ? ends.map((rect) => ({ id: rect.id, ...transposeRect(rect) })) : ends;
    this.endIds = ends.map((rect) => rect.id);
    this.source = this.turn(points.source);
    this.target = this.turn(points.target);
    this.direction = points.source.side === "left" || points.source.side === "top" ? -1 : 1;
    this.stubStart = { x: this.source.x + this.direction * STUB_LENGTH, y: this.source.y };
    this.stubEnd = { x: this.target.x - this.direction * STUB_LENGTH, y: this.target.y };
  }

  get hasForwardRoom(): boolean {
    return (this.stubEnd.x - this.stubStart.x) * this.direction >= 0;
  }

  get hasClearStubs(): boolean {
    return (
      !this.index.crossedBy(this.source, this.stubStart, this.endIds) &&
      !this.index.crossedBy(this.stubEnd, this.target, this.endIds)
    );
  }

  /** Everything between its nodes that the connector must not run through. */
  obstaclesBetween(margin: number): readonly Rect[] {
    this.between ??= this.index.near(grow(boxAround(this.stubStart, this.stubEnd), WIDEST_MARGIN));
    return this.withMargins(this.between, margin);
  }

  /** The same for any area. */
  obstacles(area: Rect, margin: number): readonly Rect[] {
    return this.withMargins(this.index.near(grow(area, margin)), margin);
  }

  /** Whether a way keeps clear of everything at a margin. */
  isClear(way: readonly Point[], margin: number): boolean {
    return way.every((point, i) => {
      const next = way[i + 1];
      if (!next) return true;
      return !this.obstacles(boxAround(point, next), margin).some((rect) => segmentCrossesRect(point, next, rect));
    });
  }

  /** The whole way from node to node, in the coordinates of the map. */
  finish(way: readonly Point[], margin: number): ReroutedConnector {
    const points = simplify([this.source, ...way, this.target]).map((point) => this.turn(point));
    return { points, margin };
  }

  /** Other nodes with room around them, and the connector's own two as they are. */
  private withMargins(near: readonly Obstacle[], margin: number): readonly Rect[] {
    const obstacles: Rect[] = [];
    for (const rect of near) if (!this.endIds.includes(rect.id)) obstacles.push(this.withMargin(rect, margin));
    obstacles.push(...this.ends);
    return obstacles;
  }

  /** A margin never swallows the places where the connector starts and ends: there it stops at them. */
  private withMargin(rect: Rect, margin: number): Rect {
    const grown = grow(rect, margin);
    let { left, top, right, bottom } = grown;
    for (const point of [this.stubStart, this.stubEnd]) {
      if (point.x <= left || point.x >= right || point.y <= top || point.y >= bottom) continue;
      if (point.x <= rect.left) left = point.x;
      else if (point.x >= rect.right) right = point.x;
      else if (point.y <= rect.top) top = point.y;
      else if (point.y >= rect.bottom) bottom = point.y;
    }
    return { left, top, right, bottom };
  }

  private turn(point: Point): Point {
    return this.turned ? { x: point.y, y: point.x } : { x: point.x, y: point.y };
  }
}

/** Finds a way around what stands between two nodes; null leaves the connector as it is. */
export function rerouteConnector(frame: RoutingFrame): ReroutedConnector | null {
  if (!frame.hasClearStubs) return null;
  if (frame.hasForwardRoom) {
    for (const margin of ROUTE_MARGINS) {
      const way = findForwardRoute(frame, margin);
      if (way) return frame.finish(way, margin);
    }
  }
  for (const margin of ROUTE_MARGINS) {
    const nearest = nearestObstacles(frame, margin);
    const way = searchGridRoute(frame.stubStart, frame.stubEnd, frame.direction === 1 ? 0 : 1, nearest);
    if (way && frame.isClear(way, margin)) return frame.finish(way, margin);
  }
  return null;
}

/** The way with a single step up or down, at the first place between the nodes where it fits. */
function findForwardRoute(frame: RoutingFrame, margin: number): readonly Point[] | null {
  const obstacles = frame.obstaclesBetween(margin);
  const room = new ChannelRoom(frame, obstacles);
  const x = channelCandidates(frame.stubStart.x, frame.stubEnd.x, obstacles).find((at) => room.admits(at));
  return x === undefined ? null : channelPath(frame, x);
}

/** Where a connector could change its height. Asked for hundreds of places, it looks at the obstacles once. */
export class ChannelRoom {
  /** How far the connector gets at the height of its start, and from where on at that of its end. */
  private low = Number.NEGATIVE_INFINITY;
  private high = Number.POSITIVE_INFINITY;
  /** What stands between both heights, from left to right and without overlaps. */
  private readonly walls: { readonly left: number; right: number }[] = [];

  constructor({ stubStart, stubEnd }: RoutingFrame, obstacles: readonly Rect[]) {
    this.reach(stubStart, Math.sign(stubEnd.x - stubStart.x), obstacles);
    this.reach(stubEnd, Math.sign(stubStart.x - stubEnd.x), obstacles);
    const top = Math.min(stubStart.y, stubEnd.y);
    const bottom = Math.max(stubStart.y, stubEnd.y);
    const between = obstacles.filter((rect) => rect.top < bottom && rect.bottom > top);
    for (const { left, right } of between.sort((a, b) => a.left - b.left)) {
      const last = this.walls.at(-1);
      if (last && left < last.right) last.right = Math.max(last.right, right);
      else this.walls.push({ left, right });
    }
  }

  admits(x: number): boolean {
    if (x < this.low || x > this.high) return false;
    return !this.walls.some((wall) => wall.left < x && x < wall.right);
  }

  private reach(from: Point, direction: number, obstacles: readonly Rect[]): void {
    for (const { left, top, right, bottom } of obstacles) {
      if (top >= from.y || bottom <= from.y) continue;
      if (left < from.x && right > from.x) this.low = Number.POSITIVE_INFINITY;
      else if (direction > 0 && left >= from.x) this.high = Math.min(this.high, left);
      else if (direction < 0 && right <= from.x) this.low = Math.max(this.low, right);
    }
  }
}

/** From stub to stub, changing height at `x`. */
export function channelPath({ stubStart, stubEnd }: RoutingFrame, x: number): readonly Point[] {
  return [stubStart, { x, y: stubStart.y }, { x, y: stubEnd.y }, stubEnd];
}

/** Where between two coordinates a channel could run: in the middle, and between the edges of what stands there. */
export function channelCandidates(a: number, b: number, obstacles: readonly Rect[]): readonly number[] {
  const low = Math.min(a, b);
  const high = Math.max(a, b);
  const edges = new Set([low, high]);
  for (const { left, right } of obstacles) {
    if (left > low && left < high) edges.add(left);
    if (right > low && right < high) edges.add(right);
  }
  const sorted = [...edges].sort((x, y) => x - y);
  const middle = (low + high) / 2;
  const between = sorted.slice(1).map((edge, i) => (edge + (sorted[i] ?? edge)) / 2);
  return [middle, ...between].sort((x, y) => Math.abs(x - middle) - Math.abs(y - middle));
}

/** The obstacles closest to the room between two nodes, as many as the search takes. */
function nearestObstacles(frame: RoutingFrame, margin: number): readonly Rect[] {
  const box = boxAround(frame.stubStart, frame.stubEnd);
  const total = frame.index.all.length;
  for (let reach = 100; ; reach *= 2) {
    const found = frame.obstacles(grow(box, reach), margin);
    const ranked = found.map((rect) => ({ rect, distance: distanceBetween(rect, box) }));
    // Only what lies within reach is known to be complete; further out, something nearer may be missing.
    const complete = ranked.filter(({ distance }) => distance <= reach);
    if (complete.length < SEARCH_LIMIT && found.length < total) continue;
    const chosen = complete.length < SEARCH_LIMIT ? ranked : complete;
    return chosen
      .sort((a, b) => a.distance - b.distance)
      .slice(0, SEARCH_LIMIT)
      .map(({ rect }) => rect);
  }
}

/** How far two rectangles lie apart, across and down together; 0 where they overlap. */
function distanceBetween(a: Rect, b: Rect): number {
  const across = Math.max(0, a.left - b.right, b.left - a.right);
  const down = Math.max(0, a.top - b.bottom, b.top - a.bottom);
  return across + down;
}

function boxAround(p: Point, q: Point): Rect {
  return {
    left: Math.min(p.x, q.x),
    top: Math.min(p.y, q.y),
    right: Math.max(p.x, q.x),
    bottom: Math.max(p.y, q.y),
  };
}

function grow(rect: Rect, by: number): Rect {
  return { left: rect.left - by, top: rect.top - by, right: rect.right + by, bottom: rect.bottom + by };
}

/** Without repeated points and those in the middle of a straight run. */
function simplify(points: readonly Point[]): readonly Point[] {
  const kept: Point[] = [];
  for (const point of points) {
    const last = kept.at(-1);
    const before = kept.at(-2);
    if (last && last.x === point.x && last.y === point.y) continue;
    if (last && before && isBetween(before, last, point)) kept.pop();
    kept.push(point);
  }
  return kept;
}

function isBetween(a: Point, b: Point, c: Point): boolean {
  const sameColumn = a.x === b.x && b.x === c.x && (b.y - a.y) * (c.y - b.y) >= 0;
  const sameRow = a.y === b.y && b.y === c.y && (b.x - a.x) * (c.x - b.x) >= 0;
  return sameColumn || sameRow;
}
