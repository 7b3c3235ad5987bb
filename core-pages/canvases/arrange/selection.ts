import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import { ARROW_NODE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import type { CanvasNode } from "../../../ui/records/canvas/types";

/** Arrows follow their cards, and a frame would leave its content behind: neither moves in an arrangement. */
export function isArrangeable(node: CanvasNode): boolean {
  return node.type !== ARROW_NODE && node.type !== FRAME_NODE;
}

/** What an arrange command works on, in reading order. What lies in a selected frame stays as it is. */
export function arrangeableSelection(nodes: readonly CanvasNode[], selectedIds: Iterable<string>): CanvasNode[] {
  const selected = new Set(selectedIds);
  const framed = new Set(
    nodes.flatMap(({ id, type, props }) => (type === FRAME_NODE && selected.has(id) ? textIds(props["childIds"]) : [])),
  );
  return inReadingOrder(nodes.filter((node) => selected.has(node.id) && isArrangeable(node) && !framed.has(node.id)));
}

/**
 * Nodes row by row, each row from left to right. Cards placed by hand never share a top edge to the pixel, so a
 * row takes in every card that begins above the middle of its first one.
 */
export function inReadingOrder<Node extends CanvasNode>(nodes: readonly Node[]): Node[] {
  const byTop = nodes
    .map((node) => ({ node, rect: arrowNodeRect(node) }))
    .sort((a, b) => a.rect.y - b.rect.y || a.rect.x - b.rect.x);
  const rows: (typeof byTop)[] = [];
  let rowEnd = Number.NEGATIVE_INFINITY;
  for (const entry of byTop) {
    const row = rows.at(-1);
    if (row && entry.rect.y < rowEnd) {
      row.push(entry);
    } else {
      rows.push([entry]);
      rowEnd = entry.rect.y + entry.rect.height / 2;
    }
  }
  return rows.flatMap((row) => row.sort((a, b) => a.rect.x - b.rect.x).map(({ node }) => node));
}

/** For each node that lies in a frame, that frame. */
export function framesByChild(nodes: readonly CanvasNode[]): Map<string, CanvasNode> {
  const frames = new Map<string, CanvasNode>();
  for (const node of nodes) {
    if (node.type !== FRAME_NODE) continue;
    for (const id of textIds(node.props["childIds"])) if (!frames.has(id)) frames.set(id, node);
  }
  return frames;
}
