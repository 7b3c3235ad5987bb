/*
 * Turns the selected ids into the nodes a bulk command works on, in the order of the latest model
 * and not of the selection.
 */
import type { MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapBlockNode, MindmapHeadingNode } from "../../contracts/layout";
import { outermostSelected } from "../../text-blocks/block-moves";

/** What commands on several nodes act on: the centre and summaries take no part. */
export type BulkNode = MindmapHeadingNode | MindmapBlockNode;

export function selectedNodes(
  map: MindmapControllerInternals,
  selectionIds: readonly (string | null)[] = map.state.selectionIds,
): BulkNode[] {
  // An id given twice still yields its node once, and an id without a node in the model drops out.
  const ids = new Set(selectionIds);
  return map
    .getLatest()
    .model.nodes.filter(
      (node): node is BulkNode => ids.has(node.id) && (node.kind === "heading" || node.kind === "block"),
    );
}

export function outermostNodes(map: MindmapControllerInternals): BulkNode[] {
  return outermostSelected<BulkNode>(map.getLatest().model.nodes, selectedNodes(map));
}
