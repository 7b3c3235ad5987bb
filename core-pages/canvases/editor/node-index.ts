import { ARROW_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { collapsedPileMemberIds, textIds } from "../../../ui/records/canvas/memberships";
import type { CanvasNodeList } from "../contracts/editor";

/** What every step of a drag asks of a list of thousands of nodes. */
export interface NodeIndex {
  readonly arrows: CanvasNodeList;
  readonly piles: CanvasNodeList;
  /** The pile of each card that is in one. */
  readonly pileOf: ReadonlyMap<string, string>;
  readonly hiddenIds: ReadonlySet<string>;
}

const NO_PILES: Pick<NodeIndex, "pileOf" | "hiddenIds"> = { pileOf: new Map(), hiddenIds: new Set() };
const indexes = new WeakMap<CanvasNodeList, NodeIndex>();

export function nodeIndex(nodes: CanvasNodeList): NodeIndex {
  const known = indexes.get(nodes);
  if (known) return known;
  const arrows = [];
  const piles = [];
  for (const node of nodes) {
    if (node.type === ARROW_NODE) arrows.push(node);
    else if (node.type === PILE_NODE) piles.push(node);
  }
  const index: NodeIndex = { arrows, piles, ...(piles.length === 0 ? NO_PILES : memberships(piles)) };
  indexes.set(nodes, index);
  return index;
}

function memberships(piles: CanvasNodeList): Pick<NodeIndex, "pileOf" | "hiddenIds"> {
  const pileOf = new Map<string, string>();
  for (const pile of piles) for (const id of textIds(pile.data.props["memberIds"])) pileOf.set(id, pile.id);
  return { pileOf, hiddenIds: collapsedPileMemberIds(piles.map(({ data }) => ({ type: PILE_NODE, data }))) };
}
