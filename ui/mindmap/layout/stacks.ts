/*
 * Handles stacked text in two steps around the tree layout. stackText must run first: it takes
 * text out of the children and records an extent that makes the layout keep room. placeStacks runs
 * once headings have x, y and side, and fills the reserved room in the same order.
 */
import { STACK_GAP, STACK_INDENT, STACK_MARGIN } from "./constants";
import type { DraftHeading, DraftNode, DraftTextNode } from "./draft";

/** Takes the text below a heading out of the tree, to stand as an indented list under the heading. */
export function stackText(heading: DraftHeading): void {
  const items: DraftTextNode[] = [];
  let widest = heading.width;
  const takeFrom = (node: DraftNode, indent: number) => {
    const headings: DraftNode[] = [];
    for (const child of node.children) {
      if (child.kind === "heading" || child.kind === "root") {
        headings.push(child);
        continue;
      }
      child.stacked = true;
      // Parents are pushed before their children, so placeStacks finds the item above already
      // placed.
      items.push(child);
      widest = Math.max(widest, indent * STACK_INDENT + child.width + STACK_MARGIN);
      takeFrom(child, indent + 1);
    }
    node.children = headings;
  };
  takeFrom(heading, 1);
  if (items.length === 0) return;
  heading.stacked = true;
  heading.stackItems = items;
  heading.extent = {
    width: widest,
    height: items.reduce((sum, item) => sum + item.height + STACK_GAP, heading.height),
  };
}

/** Puts the stacks under their headings, which have their places by now. */
export function placeStacks(nodes: readonly DraftNode[]): void {
  for (const heading of nodes) {
    if (heading.kind !== "heading" || heading.stackItems.length === 0) continue;
    const placed = new Map<string, DraftNode>([[heading.id, heading]]);
    let y = heading.y + heading.height + STACK_GAP;
    for (const item of heading.stackItems) {
      const above = placed.get(item.parentId ?? "") ?? heading;
      item.side = heading.side;
      // On the left, the indent runs inwards from the right edge; side 0, used by vertical maps,
      // indents like the right.
      item.x = heading.side < 0 ? above.x + above.width - STACK_INDENT - item.width : above.x + STACK_INDENT;
      item.y = y;
      y += item.height + STACK_GAP;
      placed.set(item.id, item);
    }
  }
}
