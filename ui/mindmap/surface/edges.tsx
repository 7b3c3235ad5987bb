/*
 * Turns a map's nodes and edges into SVG paths. The nodes become a ground of lookups and padded
 * obstacles, which is kept as long as the list of nodes is the same one. Stacked edges get their
 * path directly; the others are collected, routed together and matched up again by order. A
 * comparison of old and new props decides whether any of this runs.
 */
import { memo, useMemo } from "react";
import type { MindmapLayoutEdge, MindmapLayoutNode } from "../contracts/layout";
import { OBSTACLE_PADDING } from "../routing/constants";
import { type ConnectorPoints, connectorEnds, type Obstacle } from "../routing/geometry";
import { type ConnectorRoute, type ObstacleIndexes, routeConnectors } from "../routing/route-connectors";
import { stackedConnectorPath } from "../routing/stacked-path";
import { collapseSide, textSide, togglesReach } from "./node-sides";
import { isSameList, standsTheSame } from "./same-node";

export interface MindmapEdgesProps {
  readonly nodes: readonly MindmapLayoutNode[];
  readonly edges: readonly MindmapLayoutEdge[];
  readonly connector?: string;
}

/** More branches than this leave the centre as one thick trunk, unless each is thin. */
const DENSE_AFTER = 24;

/** The connectors of a map. Most keys in a label move nothing, and nothing is routed anew. */
export const MindmapEdges = memo(function MindmapEdges({ nodes, edges, connector = "curved" }: MindmapEdgesProps) {
  const ground = useMemo(() => groundOf(nodes), [nodes]);
  const drawn = drawEdges(ground, edges, connector);
  // Exactly 24 connectors of the first level are not yet dense; the 25th makes them so.
  const isDense = drawn.filter(({ className }) => className === "level-1").length > DENSE_AFTER;
  return (
    <svg className={`canvas-mindmap-edges${isDense ? " is-dense" : ""}`} aria-hidden="true">
      {drawn.map(({ id, className, path }) => (
        <path key={id} className={className} d={path} />
      ))}
    </svg>
  );
}, isSamePicture);

/**
 * True keeps the old picture. Whatever the drawing comes to depend on must be compared here or in
 * the node comparison, or a change to it won't show. Edges are compared by id and stacking, not by
 * their ends.
 */
function isSamePicture(before: MindmapEdgesProps, after: MindmapEdgesProps): boolean {
  return (
    before.connector === after.connector &&
    isSameList(before.edges, after.edges, (a, b) => a.id === b.id && a.stacked === b.stacked) &&
    isSameList(before.nodes, after.nodes, standsTheSame)
  );
}

interface DrawnEdge {
  readonly id: string;
  readonly className: string;
  readonly path: string;
}

/**
 * A null path marks an edge that still waits for its route.
 */
type UnroutedEdge = Omit<DrawnEdge, "path"> & { readonly path: string | null };

/** What the connectors run between and past. It stays as it is while the view moves over the map. */
interface Ground {
  readonly byId: ReadonlyMap<string, MindmapLayoutNode>;
  readonly blocks: readonly Obstacle[];
  readonly blockOf: ReadonlyMap<string, Obstacle>;
  /**
   * Starts empty and is handed to the router on every draw over this ground. It belongs to these
   * blocks, so new nodes need a new one.
   */
  readonly indexes: ObstacleIndexes;
}

export function groundOf(nodes: readonly MindmapLayoutNode[]): Ground {
  const blocks = nodes.map(obstacleOf);
  return {
    byId: new Map(nodes.map((node) => [node.id, node])),
    blocks,
    blockOf: new Map(blocks.map((block) => [block.id, block])),
    indexes: new Map(),
  };
}

/** What is drawn for each connector whose two nodes are there. */
export function drawEdges(
  { byId, blocks, blockOf, indexes }: Ground,
  edges: readonly MindmapLayoutEdge[],
  connector: string,
): readonly DrawnEdge[] {
  const routes: ConnectorRoute[] = [];
  const drawn = edges.flatMap<UnroutedEdge>(({ id, source, target, stacked }) => {
    const parent = byId.get(source);
    const child = byId.get(target);
    if (!parent || !child) return [];
    // Returns before a route is added, so a stacked edge must bring its own path and takes none
    // from the router.
    if (stacked) return [{ id, className: "is-block is-stacked", path: stackedConnectorPath(parent, child) }];
    const grandparent = parent.parentId === null ? undefined : byId.get(parent.parentId);
    const points = beyondToggles(connectorEnds(parent, child), parent, grandparent);
    // Both ends are sure to be found, as the blocks are made from the same nodes as the lookup
    // above.
    routes.push({ points, blocks, ends: [blockOf.get(source)!, blockOf.get(target)!] });
    return [{ id, className: classOf(child), path: null }];
  });
  const paths = routeConnectors(routes, connector, indexes).values();
  // The router's paths must come in the order of the routes. With a stacked edge between two
  // routed ones, the first takes path one, the stacked edge keeps its own, and the last takes path
  // two.
  return drawn.map((edge) => ({ ...edge, path: edge.path ?? paths.next().value ?? "" }));
}

function classOf(node: MindmapLayoutNode): string {
  if (node.kind !== "heading") return "is-block";
  // Keeps the level within 1 to 6: 0 becomes 1 and 9 becomes 6. A level that isn't finite becomes
  // 1, since NaN would pass through both limits.
  return `level-${Math.min(6, Math.max(1, Number.isFinite(node.level) ? node.level : 1))}`;
}

function obstacleOf({ id, x, y, width, height }: MindmapLayoutNode): Obstacle {
  return {
    id,
    left: x - OBSTACLE_PADDING,
    top: y - OBSTACLE_PADDING,
    right: x + width + OBSTACLE_PADDING,
    bottom: y + height + OBSTACLE_PADDING,
  };
}

/** The connector begins where the heading's toggles end. */
function beyondToggles(
  points: ConnectorPoints,
  node: MindmapLayoutNode,
  parent: MindmapLayoutNode | undefined,
): ConnectorPoints {
  const { source } = points;
  const reach = togglesReach(source.side, collapseSide(node, parent), textSide(node, parent));
  if (reach === 0) return points;
  // Outwards is negative on the left and top: with a reach of 20, a start at x 100 on the left
  // side moves to 80.
  const direction = source.side === "left" || source.side === "top" ? -reach : reach;
  const moved = points.axis === "x" ? { x: source.x + direction } : { y: source.y + direction };
  return { ...points, source: { ...source, ...moved } };
}
