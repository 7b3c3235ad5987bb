import type { NodeChangeset } from "@xyflow/react";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { nodeIndex } from "./node-index";

const CHANGES_IN_PLACE: readonly string[] = ["position", "dimensions", "select"];

/**
 * The nodes after what the component did to some of them. It would go through all of the board at every step of a drag.
 */
export function applyNodeChanges(nodes: CanvasNodeList, changes: NodeChangeset<CanvasBoardNode>): CanvasNodeList {
  const all = changes.toArray();
  if (!all.every(({ type }) => CHANGES_IN_PLACE.includes(type))) return changes.applyTo([...nodes]);
  const { places } = nodeIndex(nodes);
  const next = [...nodes];
  const changed = new Set(all.flatMap((change) => ("id" in change ? (places.get(change.id) ?? []) : [])));
  const after = changes.applyTo([...changed].map((place) => nodes[place]!));
  for (const [index, place] of [...changed].entries()) next[place] = after[index]!;
  return next;
}
