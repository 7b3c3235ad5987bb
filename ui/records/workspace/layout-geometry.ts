import type { LayoutRegion, LayoutTabGroup } from "./layout";
import { groupOfLeaf, weightOf } from "./layout-tree";

export interface TabGroupRect {
  readonly group: LayoutTabGroup;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

type Rect = Omit<TabGroupRect, "group">;

/** Lays the tab groups below a node into a rectangle, adding each with its place to `out`. */
export function layoutTabGroupRects(node: LayoutRegion, rect: Rect, out: TabGroupRect[]): void {
  if (node.type === "tabs") {
    out.push({ group: node, left: rect.left, top: rect.top, width: rect.width, height: rect.height });
    return;
  }
  const weights = node.children.map((_, index) => weightOf(node.sizes[index]));
  const total = weights.reduce((sum, weight) => sum + weight, 0);
  let { left, top } = rect;
  node.children.forEach((child, index) => {
    const share = weights[index]! / total;
    const width = node.direction === "horizontal" ? rect.width * share : rect.width;
    const height = node.direction === "vertical" ? rect.height * share : rect.height;
    layoutTabGroupRects(child, { left, top, width, height }, out);
    if (node.direction === "horizontal") left += width;
    else top += height;
  });
}

/** Lengths closer than this are equal: they come from sums of fractions. */
const EPSILON = 1e-9;

/** The nearest group to the right of a tab's group that shares some of its height. */
export function findTabGroupToRight(root: LayoutRegion, leafId: string): LayoutTabGroup | null {
  const group = groupOfLeaf(root, leafId);
  const rects: TabGroupRect[] = [];
  layoutTabGroupRects(root, { left: 0, top: 0, width: 1, height: 1 }, rects);
  const from = rects.find((rect) => rect.group === group);
  if (!from) return null;
  const candidates = rects
    .map((rect) => ({
      group: rect.group,
      across: rect.left + rect.width / 2 - (from.left + from.width / 2),
      overlap: Math.min(rect.top + rect.height, from.top + from.height) - Math.max(rect.top, from.top),
      down: Math.abs(rect.top + rect.height / 2 - (from.top + from.height / 2)),
    }))
    .filter(({ across, overlap }) => across > EPSILON && overlap > EPSILON);
  const differ = (a: number, b: number) => (Math.abs(a - b) > EPSILON ? a - b : 0);
  candidates.sort((a, b) => differ(a.across, b.across) || differ(b.overlap, a.overlap) || a.down - b.down);
  return candidates[0]?.group ?? null;
}
