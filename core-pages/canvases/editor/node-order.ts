import { asPlainObject } from "../../../shared/json/values";
import { ARROW_NODE, FRAME_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { CARD_LAYER } from "../../../ui/records/canvas/flow";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasProps } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { type ArrowTargetMap, arrowLayer, arrowTargetMap, rebindArrowNode } from "./arrow-nodes";
import { flowNodeToCanvasNode, sameRect } from "./node-forms";
import { inheritIndex, type NodeIndex, nodeIndex } from "./node-index";

const SELECTED_CARD_LAYER = CARD_LAYER + 5;
const PILE_LAYER = CARD_LAYER - 1;

/**
 * Keeps a list of nodes in order after each change: arrows hold on to their nodes, selected ones lie above the cards,
 * locked nodes can't be dragged, and what lies in a collapsed pile is hidden. Only what changed since the last list is
 * looked at, since a drag asks for this at every step.
 */
export class NodeOrder {
  private last: CanvasNodeList = [];

  /** With `smartBindings`, arrows whose nodes moved leave them on the sides that face each other. */
  apply(nodes: CanvasNodeList, smartBindings: boolean): CanvasNodeList {
    const changed = this.changedSince(nodes);
    const next = changed ? this.applyTo(nodes, changed, smartBindings) : this.applyToAll(nodes, smartBindings);
    this.last = next;
    return next;
  }

  /** The places of the nodes that are others than in the last list; null when all have to be looked at. */
  private changedSince(nodes: CanvasNodeList): readonly number[] | null {
    const { last } = this;
    const changed: number[] = [];
    for (let place = 0; place < nodes.length; place += 1) {
      const [node, before] = [nodes[place]!, last[place]];
      if (node === before) continue;
      if (node.id !== before?.id || node.type === PILE_NODE) return null;
      changed.push(place);
    }
    if (nodes.length !== last.length) return null;
    inheritIndex(last, nodes, changed);
    return changed;
  }

  private applyToAll(nodes: CanvasNodeList, smartBindings: boolean): CanvasNodeList {
    const index = nodeIndex(nodes);
    const targets = arrowTargetMap(nodes);
    return mapSome(nodes, nodes.keys(), (node) => bindArrow(inLayer(node, index), targets, smartBindings));
  }

  private applyTo(nodes: CanvasNodeList, changed: readonly number[], smartBindings: boolean): CanvasNodeList {
    if (changed.length === 0) return nodes;
    const index = nodeIndex(nodes);
    const ids = new Set(changed.map((place) => nodes[place]!.id));
    const isAffected = (arrow: CanvasBoardNode) => ids.has(arrow.id) || endIds(arrow).some((id) => ids.has(id));
    const bound = index.arrows.filter((place) => isAffected(nodes[place]!));
    // Hidden cards lend their arrows the place of their pile.
    const targets = index.pileOf.size > 0 && bound.length > 0 ? arrowTargetMap(nodes) : targetsOf(nodes, bound, index);
    const places = [...new Set([...changed, ...bound])];
    const next = mapSome(nodes, places, (node) => bindArrow(inLayer(node, index), targets, smartBindings));
    if (next !== nodes) inheritIndex(nodes, next, places);
    return next;
  }
}

function targetsOf(nodes: CanvasNodeList, arrows: readonly number[], { places }: NodeIndex): ArrowTargetMap {
  const targets = new Map<string, CanvasNode>();
  for (const id of arrows.flatMap((place) => endIds(nodes[place]!))) {
    const node = nodes[places.get(id) ?? -1];
    if (node && node.type !== ARROW_NODE) targets.set(id, flowNodeToCanvasNode(node));
  }
  return targets;
}

interface Ends {
  readonly start: CanvasNode | undefined;
  readonly end: CanvasNode | undefined;
}

/** Where the nodes at its ends lay when an arrow was last bound. One whose nodes lie there still keeps its sides. */
const boundFor = new WeakMap<CanvasBoardNode, Ends>();

function bindArrow(node: CanvasBoardNode, targets: ArrowTargetMap, smartBindings: boolean): CanvasBoardNode {
  if (node.type !== ARROW_NODE) return node;
  const { start, end } = asPlainObject(node.data.props["bindings"]);
  const ends = { start: targets.get(nodeIdOf(start)), end: targets.get(nodeIdOf(end)) };
  const before = boundFor.get(node);
  if (before && sameEnd(before.start, ends.start) && sameEnd(before.end, ends.end)) return node;
  const bound = rebindArrowNode(node, targets, smartBindings);
  boundFor.set(bound, ends);
  return bound;
}

function inLayer(node: CanvasBoardNode, index: NodeIndex): CanvasBoardNode {
  const hidden = index.hiddenIds.has(node.id) || isWithinPile(node, index);
  const zIndex = layerOf(node);
  const isLocked = isCanvasNodeLocked(node.data);
  const isSame = (node.hidden ?? false) === hidden && zIndex === node.zIndex && (node.draggable === false) === isLocked;
  if (isSame) return node;
  const { draggable: _, ...others } = node;
  return { ...others, hidden, ...(zIndex !== undefined && { zIndex }), ...(isLocked && { draggable: false }) };
}

/**
 * A selected card lies above the others, so that one can work with all of it. A frame stays below what is in it, and a
 * pile below the cards, since a card taken out of it comes to lie where it is.
 */
function layerOf(node: CanvasBoardNode): number | undefined {
  if (node.type === ARROW_NODE) return arrowLayer(node);
  if (node.type === FRAME_NODE) return node.zIndex;
  if (node.selected) return SELECTED_CARD_LAYER;
  return node.type === PILE_NODE ? PILE_LAYER : CARD_LAYER;
}

/** An arrow between cards of one collapsed pile would run from its face to its face. */
function isWithinPile(node: CanvasBoardNode, { hiddenIds, pileOf }: NodeIndex): boolean {
  if (node.type !== ARROW_NODE || hiddenIds.size === 0) return false;
  const [start, end] = endIds(node);
  if (start === undefined || end === undefined || !(hiddenIds.has(start) || hiddenIds.has(end))) return false;
  const shownBy = (id: string) => (hiddenIds.has(id) ? pileOf.get(id) : id);
  return shownBy(start) === shownBy(end);
}

function mapSome(
  nodes: CanvasNodeList,
  places: Iterable<number>,
  change: (node: CanvasBoardNode) => CanvasBoardNode,
): CanvasNodeList {
  let next: CanvasBoardNode[] | null = null;
  for (const place of places) {
    const node = nodes[place]!;
    const changed = change(node);
    if (changed === node) continue;
    next ??= [...nodes];
    next[place] = changed;
  }
  return next ?? nodes;
}

const knownEnds = new WeakMap<CanvasProps, readonly string[]>();

function endIds({ data }: CanvasBoardNode): readonly string[] {
  const known = knownEnds.get(data.props);
  if (known) return known;
  const { start, end } = asPlainObject(data.props["bindings"]);
  const ids = [nodeIdOf(start), nodeIdOf(end)].filter((id) => id !== "");
  knownEnds.set(data.props, ids);
  return ids;
}

function nodeIdOf(anchor: unknown): string {
  const { nodeId } = asPlainObject(anchor);
  return typeof nodeId === "string" ? nodeId : "";
}

function sameEnd(a: CanvasNode | undefined, b: CanvasNode | undefined): boolean {
  return a === b || (a !== undefined && b !== undefined && sameRect(a, b));
}
