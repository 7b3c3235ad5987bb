/*
 * Maps card ids to pile ids, building the map once for each node list and keeping it only as long
 * as that list lives.
 */
import { PILE_NODE } from "../../../ui/vault/canvas/records/constants";
import { textIds } from "../../../ui/vault/canvas/records/memberships";
import type { CanvasNodeList } from "../contracts/editor";

const indexes = new WeakMap<CanvasNodeList, ReadonlyMap<string, string>>();

/** The pile of each card that is in one. */
export function pileIndexOf(nodes: CanvasNodeList): ReadonlyMap<string, string> {
  const known = indexes.get(nodes);
  if (known) return known;
  const index = new Map<string, string>();
  for (const node of nodes) {
    if (node.type !== PILE_NODE) continue;
    // A card listed in two piles gets the later one in the list.
    for (const id of textIds(node.data.props["memberIds"])) index.set(id, node.id);
  }
  indexes.set(nodes, index);
  return index;
}
