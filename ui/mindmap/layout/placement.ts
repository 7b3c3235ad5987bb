/*
 * Gives the nodes below a fixed one their x, y and side, writing straight onto the DraftNode
 * objects. Sideways maps go through placeSideTidy and vertical ones through placeVertically; both
 * wrap the drafts in TreeItems, let flextree lay them out and convert breadth and depth into map
 * coordinates. Extents must be set beforehand, since room for stacked text is reserved through
 * them. resolveOverridePositions is a separate pass: it reads autoX and autoY, which must be
 * filled in by then, and returns a map of positions without changing a node.
 */
import { flextree } from "d3-flextree";
import type { MindmapDirection, MindmapLayoutNode, MindmapPoint, MindmapSide, MindmapSize } from "../contracts/layout";
import type { MindmapHeadingRecord } from "../contracts/source";
import { BALANCE_LEVEL, LEVEL_GAP, SIBLING_GAP } from "./constants";
import type { DraftNode } from "./draft";
import { overrideKeyOf, type StoredOverrides } from "./overrides";

/** Places all below a node, which itself stays where it is. */
export function placeBelow(
  centre: DraftNode,
  direction: MindmapDirection,
  headings: readonly MindmapHeadingRecord[],
  before: MindmapLayoutNode | null = null,
): void {
  if (direction === "up" || direction === "down") {
    placeVertically(centre, direction);
    return;
  }
  const sides =
    direction === "balanced"
      ? balanceRootChildren(centre.children, headings)
      : { left: direction === "left" ? centre.children : [], right: direction === "right" ? centre.children : [] };
  placeSideTidy(centre, sides.right, 1, before);
  placeSideTidy(centre, sides.left, -1, before);
}

/**
 * Shares the branches out so that both sides carry about as many important headings. They run clockwise: the first
 * ones down the preferred side, the last ones up the other.
 */
export function balanceRootChildren(
  children: readonly DraftNode[],
  headings: readonly MindmapHeadingRecord[],
  preferredSide: MindmapSide = 1,
): { readonly left: readonly DraftNode[]; readonly right: readonly DraftNode[] } {
  const important = countImportantHeadings(headings);
  // A branch without important headings still weighs 1, as does one that isn't a heading, so each
  // counts towards the balance.
  const weights = children.map((child) => (child.kind === "heading" && important[child.sourceIndex]) || 1);
  const total = weights.reduce((sum, weight) => sum + weight, 0);
  let count = 0;
  let least = Number.POSITIVE_INFINITY;
  let sum = 0;
  weights.forEach((weight, index) => {
    sum += weight;
    // This is the difference in weight between the two sides if the cut came after this branch.
    // Weights 3, 1, 1, 1 give 0, 2, 4, 6, so only the first branch goes to the preferred side.
    const difference = Math.abs(total - 2 * sum);
    // A tie passes on to the later cut: weights 1, 1, 1 give 1, 1, 3, which puts two branches on
    // the preferred side.
    if (difference > least) return;
    least = difference;
    count = index + 1;
  });
  const first = children.slice(0, count);
  // The slice is a copy, so reversing it leaves the order of the parent's children alone.
  const rest = children.slice(count).reverse();
  return preferredSide < 0 ? { left: first, right: rest } : { left: rest, right: first };
}

function countImportantHeadings(headings: readonly MindmapHeadingRecord[]): number[] {
  const counts = headings.map(({ level }) => (level <= BALANCE_LEVEL ? 1 : 0) as number);
  // Running backwards adds a heading's finished total to its parent. This relies on parents
  // standing before their children in the list.
  for (let index = headings.length - 1; index >= 0; index -= 1) {
    const parent = headings[index]!.parentIndex;
    if (parent !== null) counts[parent]! += counts[index]!;
  }
  return counts;
}

/** The box that a node needs, its stack included. */
export function extentOf(node: DraftNode | MindmapLayoutNode): MindmapSize {
  return (node.kind === "heading" ? node.extent : null) ?? node;
}

/** A node as the tree layout sees it: breadth runs across the direction in which the map grows, depth along it. */
interface TreeItem {
  readonly node: DraftNode;
  /**
   * For left and right, breadth is height and depth is width; for up and down it is the other way
   * round. Depth includes the gap to the next level.
   */
  readonly size: readonly [breadth: number, depth: number];
  readonly children: readonly TreeItem[];
  x: number;
  y: number;
}

const placeTree = flextree<TreeItem>({ nodeSize: ({ size }) => size, spacing: SIBLING_GAP });

/**
 * Places the branches of one side as a tree that grows away from their parent. `before` is the parent in the layout that
 * was made last: a side on which nothing has another size or place in the tree stands as it stood there.
 */
export function placeSideTidy(
  parent: DraftNode,
  children: readonly DraftNode[],
  side: -1 | 1,
  before: MindmapLayoutNode | null = null,
): void {
  if (children.length === 0 || (before && placeAsBefore(parent, children, side, before))) return;
  const item = (node: DraftNode, below: readonly DraftNode[]): TreeItem => {
    const { width, height } = extentOf(node);
    return {
      node,
      size: [height, width + LEVEL_GAP],
      children: below.map((one) => item(one, one.children)),
      x: 0,
      y: 0,
    };
  };
  const root = placeTree(item(parent, children));
  // flextree gives the centre of a node's breadth, so this shift brings the root's centre to the
  // middle of the parent's extent, stack included.
  const middle = parent.y + extentOf(parent).height / 2 - root.x;
  eachBelow(root, ({ node, size, x: breadth, y: depth }) => {
    node.side = side;
    // The left side is mirrored about the parent's right edge. With a parent at x 0, 100 wide, a
    // depth of 140 and a node 60 wide, the node starts at 140 on the right and at -100 on the
    // left, 40 away from the parent either way.
    node.x = side > 0 ? parent.x + depth : parent.x + parent.width - depth - node.width;
    node.y = Math.round(middle + breadth - size[0] / 2);
  });
}

function placeAsBefore(
  parent: DraftNode,
  children: readonly DraftNode[],
  side: -1 | 1,
  before: MindmapLayoutNode,
): boolean {
  // Sorting by height on the map restores the order in which the side was laid out, which is the
  // reverse of the children's order on one side of a balanced map.
  const onSide = before.children.filter((one) => one.side === side).sort((a, b) => a.autoY - b.autoY);
  const isSame =
    onSide.length === children.length &&
    hasSameBox(parent, before) &&
    children.every((child, index) => isSameTree(child, onSide[index]!));
  // Nothing has been written up to here, so a mismatch leaves the drafts untouched for the full
  // layout.
  if (!isSame) return false;
  // The old places are read from autoX and autoY, not from where a node moved by hand ended up;
  // the branches shift by as much as their parent did.
  const [dx, dy] = [parent.x - before.autoX, parent.y - before.autoY];
  const place = (node: DraftNode, { autoX, autoY, children: below }: MindmapLayoutNode) => {
    node.side = side;
    node.x = autoX + dx;
    node.y = autoY + dy;
    node.children.forEach((child, index) => void place(child, below[index]!));
  };
  children.forEach((child, index) => void place(child, onSide[index]!));
  return true;
}

/**
 * Compares shape and boxes only, not ids or text, because the layout depends on nothing else of a
 * node.
 */
function isSameTree(node: DraftNode, before: MindmapLayoutNode): boolean {
  return (
    node.children.length === before.children.length &&
    hasSameBox(node, before) &&
    node.children.every((child, index) => isSameTree(child, before.children[index]!))
  );
}

/**
 * The bare box counts besides the extent: on the left, a node's x depends on its own width.
 */
function hasSameBox(node: DraftNode, before: MindmapLayoutNode): boolean {
  const [extent, extentBefore] = [extentOf(node), extentOf(before)];
  return (
    node.width === before.width &&
    node.height === before.height &&
    extent.width === extentBefore.width &&
    extent.height === extentBefore.height
  );
}

function placeVertically(centre: DraftNode, direction: "up" | "down"): void {
  const item = (node: DraftNode): TreeItem => {
    const { width, height } = extentOf(node);
    return { node, size: [width, height + LEVEL_GAP], children: node.children.map(item), x: 0, y: 0 };
  };
  const root = placeTree(item(centre));
  const own = extentOf(centre);
  const middle = centre.x + own.width / 2 - root.x;
  eachBelow(root, ({ node, size, x: breadth, y: depth }) => {
    node.side = 0;
    node.x = Math.round(middle + breadth - size[0] / 2);
    // Upwards, the whole extent must end above the parent, as a stack hangs below its heading;
    // hence the node's extent is subtracted, not its bare height.
    node.y = direction === "down" ? centre.y + depth : centre.y + own.height - depth - extentOf(node).height;
  });
}

/**
 * Leaves out the item it starts from, which is why the centre keeps its place.
 */
function eachBelow(item: TreeItem, visit: (item: TreeItem) => void): void {
  for (const child of item.children) {
    visit(child);
    eachBelow(child, visit);
  }
}

export interface OverrideSources {
  readonly stored: StoredOverrides;
  /** By node id, key or anchor id. */
  readonly temporary: ReadonlyMap<string, MindmapPoint>;
}

export interface ResolvedPosition extends MindmapPoint {
  readonly overridden: boolean;
}

/** Where each node stands once those that were moved by hand have taken their branches along. */
export function resolveOverridePositions(
  nodes: readonly DraftNode[],
  headings: readonly MindmapHeadingRecord[],
  { stored, temporary }: OverrideSources,
): Map<string, ResolvedPosition> {
  const findOverride = (node: DraftNode): MindmapPoint | null => {
    if (node.kind !== "heading") return null;
    const { id, key, blockId } = node;
    // A drag in progress wins over a stored position, and is looked up by id first, then key, then
    // anchor id.
    const dragged = temporary.get(id) ?? temporary.get(key) ?? (blockId === null ? undefined : temporary.get(blockId));
    if (dragged) return dragged;
    const storedAs = overrideKeyOf(headings[node.sourceIndex]!, stored);
    return storedAs === null ? null : stored[storedAs]!;
  };
  const known = new Set(nodes.map((node) => node.id));
  const below = new Map<string | null, DraftNode[]>();
  for (const node of nodes) {
    // A node whose parent isn't in the list is treated as a root, so that it still gets a
    // position.
    const parent = node.parentId !== null && known.has(node.parentId) ? node.parentId : null;
    const siblings = below.get(parent);
    if (siblings) siblings.push(node);
    else below.set(parent, [node]);
  }
  const positions = new Map<string, ResolvedPosition>();
  const place = (parentId: string | null, dx: number, dy: number) => {
    for (const node of below.get(parentId) ?? []) {
      // Of nodes that share an id, the first one placed counts.
      if (positions.has(node.id)) continue;
      const moved = findOverride(node);
      // A node's own override replaces the inherited shift instead of adding to it. Moved from 100
      // to 130, a node takes a child at 200 along to 230, but a child with its own override at 500
      // stands at 500.
      const [ownX, ownY] = moved ? [moved.x - node.autoX, moved.y - node.autoY] : [dx, dy];
      positions.set(node.id, { x: node.autoX + ownX, y: node.autoY + ownY, overridden: moved !== null });
      place(node.id, ownX, ownY);
    }
  };
  place(null, 0, 0);
  return positions;
}
