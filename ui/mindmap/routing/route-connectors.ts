import { RADIUS_PER_MARGIN, REROUTE_RADII, ROUTE_MARGINS } from "./constants";
import type { ConnectorPoints, Obstacle, Point } from "./geometry";
import { ObstacleIndex } from "./obstacle-index";
import { connectorArea, connectorPath, connectorPolyline } from "./plain-path";
import {
  ChannelRoom,
  channelCandidates,
  channelPath,
  type ReroutedConnector,
  RoutingFrame,
  rerouteConnector,
} from "./reroute";

export interface ConnectorRoute {
  readonly points: ConnectorPoints;
  /**
   * What may stand in the way. Routes that share one list, which may name their own ends too, share its index: that
   * is what makes thousands of them fast.
   */
  readonly blocks: readonly Obstacle[];
  /** The connector's own two nodes, its source first. */
  readonly ends: readonly Obstacle[];
}

/** The indexes made so far, by what they hold. */
export type ObstacleIndexes = Map<readonly Obstacle[], ObstacleIndex>;

/**
 * The drawings of all connectors, in their order. Those that would run through a node go around it, and in the
 * angular styles siblings keep to one channel when one of them has to move. Whoever draws others past the same blocks
 * later keeps `indexes`.
 */
export function routeConnectors(
  routes: readonly ConnectorRoute[],
  style: string,
  indexes: ObstacleIndexes = new Map(),
): readonly string[] {
  const indexOf = (blocks: readonly Obstacle[]) => {
    const index = indexes.get(blocks) ?? new ObstacleIndex(blocks);
    indexes.set(blocks, index);
    return index;
  };
  const blocked = routes.map((route) => isBlocked(route, indexOf(route.blocks), style));
  if (!blocked.includes(true)) return routes.map((route) => connectorPath(route.points, style));

  const frameOf = (route: ConnectorRoute) => new RoutingFrame(route.points, indexOf(route.blocks), route.ends);
  const ways = new Map<ConnectorRoute, ReroutedConnector>();
  if (style === "elbow" || style === "rounded") {
    for (const group of groupBySide(routes)) {
      if (group.length < 2 || !group.some((i) => blocked[i])) continue;
      const members = group.flatMap((i) => {
        const route = routes[i];
        return route ? [{ route, frame: frameOf(route), blocked: blocked[i] === true }] : [];
      });
      for (const [route, way] of shareChannel(members)) ways.set(route, way);
    }
  }
  return routes.map((route, i) => {
    const way = ways.get(route) ?? (blocked[i] ? rerouteConnector(frameOf(route)) : null);
    return way ? roundedPolylinePath(way, style) : connectorPath(route.points, style);
  });
}

function isBlocked(route: ConnectorRoute, index: ObstacleIndex, style: string): boolean {
  const own = route.ends.map((rect) => rect.id);
  // Most connectors have nothing around them. One look tells, and they are thousands for each key that is typed.
  if (!index.touches(connectorArea(route.points), own)) return false;
  const line = connectorPolyline(route.points, style);
  return line.some((point, i) => {
    const next = line[i + 1];
    return next !== undefined && index.crossedBy(point, next, own);
  });
}

/** Connectors that leave one node on one side belong together. */
function groupBySide(routes: readonly ConnectorRoute[]): readonly (readonly number[])[] {
  const groups = new Map<string, number[]>();
  routes.forEach((route, i) => {
    const key = `${route.points.source.side} ${route.ends[0]?.id ?? ""}`;
    const group = groups.get(key);
    if (group) group.push(i);
    else groups.set(key, [i]);
  });
  return [...groups.values()];
}

interface ChannelMember {
  readonly route: ConnectorRoute;
  readonly frame: RoutingFrame;
  readonly blocked: boolean;
}

/** One coordinate at which all connectors of a group can turn, and the ways that follow from it. */
function shareChannel(group: readonly ChannelMember[]): ReadonlyMap<ConnectorRoute, ReroutedConnector> {
  const ways = new Map<ConnectorRoute, ReroutedConnector>();
  const members = group.filter(({ frame }) => frame.hasForwardRoom && frame.hasClearStubs);
  if (members.length < 2 || !members.some((member) => member.blocked)) return ways;
  const low = Math.max(...members.map(({ frame }) => Math.min(frame.stubStart.x, frame.stubEnd.x)));
  const high = Math.min(...members.map(({ frame }) => Math.max(frame.stubStart.x, frame.stubEnd.x)));
  if (low > high) return ways;

  for (const margin of ROUTE_MARGINS) {
    const obstacles = members.map(({ frame }) => frame.obstaclesBetween(margin));
    const rooms = members.map(({ frame }, i) => new ChannelRoom(frame, obstacles[i] ?? []));
    const channel = channelCandidates(low, high, obstacles.flat()).find((x) => rooms.every((room) => room.admits(x)));
    if (channel === undefined) continue;
    for (const { route, frame } of members) ways.set(route, frame.finish(channelPath(frame, channel), margin));
    return ways;
  }
  return ways;
}

/** The drawing of a way around obstacles, its corners rounded as the style and the room beside it allow. */
export function roundedPolylinePath({ points, margin }: ReroutedConnector, style: string): string {
  const radius = Math.min(REROUTE_RADII[style] ?? REROUTE_RADII["curved"] ?? 0, margin * RADIUS_PER_MARGIN);
  return points
    .map((point, i) => {
      const before = points[i - 1];
      const after = points[i + 1];
      if (!before) return `M ${at(point)}`;
      if (!after) return `L ${at(point)}`;
      const r = Math.min(radius, distance(before, point) / 2, distance(point, after) / 2);
      if (r <= 0) return `L ${at(point)}`;
      return `L ${at(towards(point, before, r))} Q ${at(point)}, ${at(towards(point, after, r))}`;
    })
    .join(" ");
}

function distance(a: Point, b: Point): number {
  return Math.hypot(b.x - a.x, b.y - a.y);
}

function towards(from: Point, to: Point, length: number): Point {
  const share = length / distance(from, to);
  return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
}

function at(point: Point): string {
  return `${twoDecimals(point.x)} ${twoDecimals(point.y)}`;
}

function twoDecimals(value: number): number {
  // Adding zero keeps a minus sign away from 0.
  return Math.round(value * 100) / 100 + 0;
}
