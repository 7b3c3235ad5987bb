import type { MindmapLayoutNode } from "../contracts/layout";
import { COLLAPSE_TOGGLE_OFFSET, TEXT_TOGGLE_OFFSET } from "../routing/constants";
import type { Point, Rect } from "../routing/geometry";
import { collapseSide, textSide } from "./node-sides";

/** The area's outline, which is drawn wide to round its corners, adds as much again. */
const REGION_PADDING = 3;
/** How strongly a branch's colour shows, in its area and on its headings. */
export const BRANCH_PERCENTAGE = 12;

/** The area of a coloured heading and all below it. */
export interface BranchRegion {
  readonly id: string;
  readonly color: string;
  readonly paths: readonly string[];
}

export interface BranchRegions {
  readonly regions: readonly BranchRegion[];
  /** The ground of each heading in a coloured branch, by its id. */
  readonly fills: ReadonlyMap<string, string>;
}

/** A colour that somebody is trying out on a heading. */
export interface BranchColorPreview {
  readonly id: string;
  readonly color: string;
}

type RegionNode = Pick<
  MindmapLayoutNode,
  "id" | "parentId" | "kind" | "x" | "y" | "width" | "height" | "side" | "capabilities"
> & { readonly color?: string | null };

/** The areas and grounds of all coloured branches, the outermost first. */
export function branchRegions(nodes: readonly RegionNode[], preview?: BranchColorPreview | null): BranchRegions {
  const fills = new Map<string, string>();
  const colorOf = (node: RegionNode) => (preview?.id === node.id ? preview.color : node.color) || null;
  const coloured = nodes.filter((node) => node.kind === "heading" && colorOf(node));
  if (coloured.length === 0) return { regions: [], fills };

  const byId = new Map(nodes.map((node) => [node.id, node]));
  const parentOf = (node: RegionNode) => (node.parentId === null ? undefined : byId.get(node.parentId));
  const children = new Map<string, RegionNode[]>();
  for (const node of nodes) {
    const parent = parentOf(node);
    if (!parent) continue;
    const siblings = children.get(parent.id);
    if (siblings) siblings.push(node);
    else children.set(parent.id, [node]);
  }
  const depthOf = (node: RegionNode) => {
    let depth = 0;
    for (let above = parentOf(node); above; above = parentOf(above)) depth += 1;
    return depth;
  };
  const depths = new Map(coloured.map((node) => [node, depthOf(node)]));
  const outermostFirst = coloured.sort((a, b) => depths.get(a)! - depths.get(b)!);

  const regions = outermostFirst.map((heading): BranchRegion => {
    const color = colorOf(heading)!;
    const paths: string[] = [];
    const open = [heading];
    for (let node = open.pop(); node; node = open.pop()) {
      const below = children.get(node.id) ?? [];
      open.push(...below);
      const corners = [node, ...below].flatMap((one) => cornersOf(regionRect(one, parentOf(one))));
      const hull = convexHull(corners);
      if (hull.length >= 3) paths.push(hullPath(hull));
      if (node.kind !== "heading") continue;
      const ground = fills.get(node.id) ?? "var(--color-bg)";
      fills.set(node.id, `color-mix(in srgb, ${color} ${BRANCH_PERCENTAGE}%, ${ground})`);
    }
    return { id: heading.id, color, paths };
  });
  return { regions, fills };
}

/** The room of a node in its branch's area, its toggles included. */
export function regionRect(node: RegionNode, parent?: RegionNode): Rect {
  const rect = {
    left: node.x - REGION_PADDING,
    top: node.y - REGION_PADDING,
    right: node.x + node.width + REGION_PADDING,
    bottom: node.y + node.height + REGION_PADDING,
  };
  const text = textSide(node, parent);
  const side = collapseSide(node, parent) ?? text;
  if (!side) return rect;
  const reach = COLLAPSE_TOGGLE_OFFSET + (text ? TEXT_TOGGLE_OFFSET : 0);
  const isFar = side === "right" || side === "bottom";
  return { ...rect, [side]: rect[side] + (isFar ? reach : -reach) };
}

function cornersOf({ left, top, right, bottom }: Rect): readonly Point[] {
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ];
}

/** The outermost of some points, counter-clockwise. Those in the middle of a straight edge are left out. */
export function convexHull(points: readonly Point[]): readonly Point[] {
  const sorted = [...points].sort((a, b) => a.x - b.x || a.y - b.y);
  if (sorted.length < 3) return sorted;
  return [...halfHull(sorted), ...halfHull(sorted.reverse())];
}

function halfHull(points: readonly Point[]): readonly Point[] {
  const chain: Point[] = [];
  for (const point of points) {
    while (chain.length >= 2 && turn(chain.at(-2)!, chain.at(-1)!, point) <= 0) chain.pop();
    chain.push(point);
  }
  return chain.slice(0, -1);
}

function turn(a: Point, b: Point, p: Point): number {
  return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
}

function hullPath(hull: readonly Point[]): string {
  return `M${hull.map(({ x, y }) => `${Math.round(x)} ${Math.round(y)}`).join("L")}Z`;
}
