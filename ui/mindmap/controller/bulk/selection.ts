import type { MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapBlockNode, MindmapHeadingNode } from "../../contracts/layout";

/** What commands on several nodes act on: the centre and summaries take no part. */
export type BulkNode = MindmapHeadingNode | MindmapBlockNode;

export function selectedNodes(map: MindmapControllerInternals): BulkNode[] {
  const ids = new Set(map.state.selectionIds);
  return map
    .getLatest()
    .model.nodes.filter(
      (node): node is BulkNode => ids.has(node.id) && (node.kind === "heading" || node.kind === "block"),
    );
}

/** Those of the selected nodes that are below no other of them. */
export function outermostNodes(map: MindmapControllerInternals): BulkNode[] {
  const ids = new Set(map.state.selectionIds);
  const parents = new Map(map.getLatest().model.nodes.map(({ id, parentId }) => [id, parentId]));
  return selectedNodes(map).filter(({ parentId }) => {
    for (let above = parentId; above; above = parents.get(above) ?? null) if (ids.has(above)) return false;
    return true;
  });
}
