import type { MindmapLayoutNode } from "../contracts/layout";
import { COLLAPSE_TOGGLE_OFFSET, TEXT_TOGGLE_OFFSET } from "../routing/constants";
import type { BoxSide } from "../routing/geometry";

type Placed = Pick<MindmapLayoutNode, "y" | "side" | "kind" | "capabilities"> & {
  readonly collapsed?: boolean;
  readonly stacked?: boolean;
};

/** Where a heading's children are, which is where its fold is switched; null for what can't be folded. */
export function collapseSide(node: Placed, parent: { readonly y: number } | undefined): BoxSide | null {
  if (node.kind !== "heading" || !(node.capabilities.collapse || node.collapsed)) return null;
  return outwardSide(node, parent);
}

/** Where a node's text is shown and hidden; null without text. */
export function textSide(node: Placed, parent: { readonly y: number } | undefined): BoxSide | null {
  if (node.kind === "root" || !(node.capabilities.stackText || (node.kind === "heading" && node.stacked))) return null;
  // The text stands below its heading, unless the children do.
  return outwardSide(node, parent) === "bottom" ? "right" : "bottom";
}

function outwardSide(node: Placed, parent: { readonly y: number } | undefined): BoxSide {
  if (node.side !== 0) return node.side < 0 ? "left" : "right";
  return parent && node.y < parent.y ? "top" : "bottom";
}

/** How far the toggles on one side of a node reach out of it. */
export function togglesReach(side: BoxSide, collapse: BoxSide | null, text: BoxSide | null): number {
  if (side !== collapse) return 0;
  return COLLAPSE_TOGGLE_OFFSET + (side === text ? TEXT_TOGGLE_OFFSET : 0);
}
