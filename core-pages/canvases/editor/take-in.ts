import { asPlainObject, isPlainObject, jsonEqual } from "../../../shared/json/values";
import { wordsOfBoth } from "../../../ui/note-session/canvas-words";
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasThreeWayClassification } from "../../../ui/records/canvas/three-way-classify";
import type { CanvasDocument, CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { flowNodeToCanvasNode, placeFlowNode, sameFlowNodeBounds } from "./node-forms";

// A board may change elsewhere while it is open here: in another pane, on another device, by another program.

export interface ForeignChange {
  /** What the list on the screen says. */
  readonly shown: CanvasDocument;
  /** What the file says now, the list's own changes included. */
  readonly next: CanvasDocument;
  /** The list that `shown` was made of. What the person has changed since stays as it is. */
  readonly shownNodes: CanvasNodeList;
}

/** The newest list with what changed elsewhere. */
export function takeInForeignChange(
  nodes: CanvasNodeList,
  { shown, next, shownNodes }: ForeignChange,
  make: (nodes: readonly CanvasNode[]) => CanvasNodeList,
): CanvasNodeList {
  const before = new Map(shown.nodes.map((node) => [node.id, node]));
  const foreign = next.nodes.filter((node) => !jsonEqual(before.get(node.id), node));
  const nextIds = new Set(next.nodes.map((node) => node.id));
  if (foreign.length === 0 && shown.nodes.every((node) => nextIds.has(node.id))) return nodes;

  const fresh = new Map(make(foreign).map((node) => [node.id, node]));
  const current = new Map(nodes.map((node) => [node.id, node]));
  const unchanged = new Map(shownNodes.map((node) => [node.id, node]));
  const isEdited = (node: CanvasBoardNode) => {
    const then = unchanged.get(node.id);
    return !then || then.data.props !== node.data.props || !sameFlowNodeBounds(then, flowNodeToCanvasNode(node));
  };
  const list = next.nodes.flatMap(({ id }): CanvasBoardNode[] => {
    const node = current.get(id);
    const other = fresh.get(id);
    // One that is missing here although it was shown has been removed by the person.
    if (!node) return other && !before.has(id) ? [other] : [];
    if (!other) return [node];
    const then = unchanged.get(id);
    if (then && isEdited(node)) return [withOthersParts(node, then, other)];
    return [then ? { ...other, selected: node.selected ?? false } : node];
  });
  // A card that someone removed elsewhere stays when the person works on it, and so does everything that is new here.
  const own = nodes.filter((node) => !nextIds.has(node.id) && (!before.has(node.id) || isEdited(node)));
  return [...list, ...own];
}

/**
 * A card that was changed elsewhere while the person works on it: all that they haven't touched is as it is there, and a
 * text has the words of both.
 */
function withOthersParts(node: CanvasBoardNode, then: CanvasBoardNode, other: CanvasBoardNode): CanvasBoardNode {
  // The course of an arrow counts from its corner: both are from the same side.
  if (node.type === ARROW_NODE || node.type !== other.type) return node;
  const [before, own] = [then.data.props, node.data.props];
  const touched = Object.keys({ ...before, ...own }).filter((name) => !jsonEqual(before[name], own[name]));
  const theirs = other.data.props;
  const props = {
    ...theirs,
    ...Object.fromEntries(touched.map((name) => [name, own[name]])),
    ...wordsOfBoth(before, own, theirs),
  };
  const isMoved = !sameFlowNodeBounds(then, flowNodeToCanvasNode(node));
  const placed = isMoved ? node : placeFlowNode(node, flowNodeToCanvasNode(other));
  return { ...placed, data: { ...placed.data, source: other.data.source, props } };
}

/**
 * The canvas after changes that contradict each other: where both sides changed a node, the stored one stands. What
 * only one side changed, or added, stays, and so does a card that one side removed and the other worked on.
 */
export function settleContestedCanvas(
  base: CanvasDocument,
  ours: CanvasDocument,
  stored: CanvasDocument,
): CanvasDocument {
  const [before, mine, theirs] = [base, ours, stored].map(
    (canvas) => new Map(canvas.nodes.map((node) => [node.id, node])),
  );
  const isChanged = (side: ReadonlyMap<string, CanvasNode>, id: string) => !jsonEqual(side.get(id), before!.get(id));
  const nodes = stored.nodes.flatMap((node) => {
    const own = mine!.get(node.id);
    if (isChanged(theirs!, node.id) || !isChanged(mine!, node.id)) return [node];
    return own ? [own] : [];
  });
  const kept = ours.nodes.filter((node) => !theirs!.has(node.id) && isChanged(mine!, node.id));
  return { ...stored, nodes: [...nodes, ...kept] };
}

export function hasForeignChanges({ changedSide, theirs }: CanvasThreeWayClassification): boolean {
  if (changedSide === "ours") return false;
  return theirs.contentChanges.length + theirs.layoutChanges.length + theirs.stampChanges.length > 0;
}

/** A stored canvas as the board works on it: every node has props, and none is null. Nothing else is changed. */
export function asCanvasDocument(stored: unknown): CanvasDocument {
  const canvas = asPlainObject(stored);
  const nodes = (Array.isArray(canvas["nodes"]) ? canvas["nodes"] : []) as readonly CanvasNode[];
  const isWhole = Array.isArray(canvas["nodes"]) && nodes.every((node) => asPlainObject(node).props !== undefined);
  const whole = isWhole ? nodes : nodes.filter(isPlainObject).map((node) => ({ ...node, props: node.props ?? {} }));
  return { ...canvas, nodes: whole } as unknown as CanvasDocument;
}
