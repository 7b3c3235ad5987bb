import { ARROW_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { collapsedPileMemberIds, textIds } from "../../../ui/records/canvas/memberships";
import type { CanvasNodeList } from "../contracts/editor";

/** What every step of a drag asks of a list of thousands of nodes. It stays the same while nodes only move. */
export interface NodeIndex {
  /** Where in the list each node is. */
  readonly places: ReadonlyMap<string, number>;
  /** The places of the arrows. */
  readonly arrows: readonly number[];
  /** The pile of each card that is in one. */
  readonly pileOf: ReadonlyMap<string, string>;
  readonly hiddenIds: ReadonlySet<string>;
}

const NO_PILES: Pick<NodeIndex, "pileOf" | "hiddenIds"> = { pileOf: new Map(), hiddenIds: new Set() };
const indexes = new WeakMap<CanvasNodeList, NodeIndex>();
const selections = new WeakMap<CanvasNodeList, readonly number[]>();

export function nodeIndex(nodes: CanvasNodeList): NodeIndex {
  const known = indexes.get(nodes);
  if (known) return known;
  const places = new Map<string, number>();
  const arrows: number[] = [];
  const piles = [];
  for (const [place, node] of nodes.entries()) {
    if (!places.has(node.id)) places.set(node.id, place);
    if (node.type === ARROW_NODE) arrows.push(place);
    else if (node.type === PILE_NODE) piles.push(node);
  }
  const index: NodeIndex = { places, arrows, ...(piles.length === 0 ? NO_PILES : memberships(piles)) };
  indexes.set(nodes, index);
  return index;
}

export function selectedNodes(nodes: CanvasNodeList): CanvasNodeList {
  let places = selections.get(nodes);
  if (!places) {
    places = [...nodes.keys()].filter((place) => nodes[place]!.selected);
    selections.set(nodes, places);
  }
  return places.map((place) => nodes[place]!);
}

/** Hands on what is known of a list to one that has the same nodes, changed at these places alone. */
export function inheritIndex(from: CanvasNodeList, to: CanvasNodeList, changed: readonly number[]): void {
  const index = indexes.get(from);
  const isSameKind = (place: number) => to[place]!.type !== PILE_NODE && to[place]!.type === from[place]!.type;
  if (index && changed.every(isSameKind)) indexes.set(to, index);
  const selection = selections.get(from);
  const isAsSelected = (place: number) => (to[place]!.selected ?? false) === (from[place]!.selected ?? false);
  if (selection && changed.every(isAsSelected)) selections.set(to, selection);
}

function memberships(piles: CanvasNodeList): Pick<NodeIndex, "pileOf" | "hiddenIds"> {
  const pileOf = new Map<string, string>();
  for (const pile of piles) for (const id of textIds(pile.data.props["memberIds"])) pileOf.set(id, pile.id);
  return { pileOf, hiddenIds: collapsedPileMemberIds(piles.map(({ data }) => ({ type: PILE_NODE, data }))) };
}
