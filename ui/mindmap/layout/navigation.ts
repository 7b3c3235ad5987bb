import type { MindmapLayoutNode } from "../contracts/layout";

/**
 * Where an arrow key leads sideways: to a node, nowhere, or to the first child or the parent, whichever lies that way.
 * From the centre it leads to the topmost branch of that side.
 */
export function arrowTarget(
  nodes: readonly MindmapLayoutNode[],
  node: MindmapLayoutNode,
  key: "left" | "right",
): MindmapLayoutNode | "child" | "parent" | null {
  const pressed = key === "left" ? -1 : 1;
  if (node.side === 0) {
    const branches = nodes.filter(({ parentId, side }) => parentId === node.id && side !== 0);
    if (branches.length > 0) return branches.filter(({ side }) => side === pressed).sort(fromTop)[0] ?? null;
  }
  return pressed === (node.side || 1) ? "child" : "parent";
}

/** The node above or below, on the same side of the centre: of the same column first, or else the nearest one beside. */
export function verticalTarget(
  nodes: readonly MindmapLayoutNode[],
  node: MindmapLayoutNode,
  key: "up" | "down",
): MindmapLayoutNode | null {
  if (node.parentId === null) return null;
  const byId = new Map(nodes.map((one) => [one.id, one]));
  const columnOf = (one: MindmapLayoutNode): number => {
    const isStacked = (one.kind === "block" || one.kind === "more") && one.stacked;
    const above = isStacked && one.parentId !== null ? byId.get(one.parentId) : undefined;
    return above ? columnOf(above) : one.depth;
  };
  const column = columnOf(node);
  // A map that grows up or down has its columns lying on their side.
  const place = node.side === 0 ? middleX : middleY;
  const ahead = (one: MindmapLayoutNode) => (place(one) - place(node)) * (key === "up" ? -1 : 1);
  const beyond = nodes
    .filter((one) => one.parentId !== null && one.side === node.side && ahead(one) > 0)
    .sort((a, b) => ahead(a) - ahead(b));
  const isBelow = (one: MindmapLayoutNode, other: MindmapLayoutNode): boolean => {
    const parent = byId.get(one.parentId ?? "");
    return parent !== undefined && (parent === other || isBelow(parent, other));
  };
  return (
    beyond.find((one) => columnOf(one) === column) ??
    beyond.find((one) => !isBelow(one, node) && !isBelow(node, one)) ??
    null
  );
}

function middleX({ x, width }: MindmapLayoutNode): number {
  return x + width / 2;
}

function middleY({ y, height }: MindmapLayoutNode): number {
  return y + height / 2;
}

function fromTop(a: MindmapLayoutNode, b: MindmapLayoutNode): number {
  return a.y - b.y;
}
