/*
 * Settles a move that has already been made, by comparing the nodes before and after it. Moved
 * frames first hand their step on to their children, and then the other moved nodes are checked
 * for the frame they lie in. The check needs the places that result from the first part.
 */
import { ARROW_NODE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import { flowNodeToCanvasNode, placeFlowNode } from "../editor/node-forms";
import { applyNodePatch, mapChanged } from "../editor/node-operations";
import { planFrameMembership } from "./plan-node-drop";

/** Nodes that were moved with the arrow keys: frames take along what lies in them, and others join the frame they reach. */
export function settleKeyMoves(
  before: CanvasNodeList,
  after: CanvasNodeList,
  movedIds: ReadonlySet<string>,
): CanvasNodeList {
  const steps = new Map<string, CanvasPoint>();
  const places = new Map(before.map(({ id, position }) => [id, position]));
  for (const { id, type, position, data } of after) {
    const from = places.get(id);
    if (type !== FRAME_NODE || !movedIds.has(id) || !from) continue;
    // A frame that went from 400 to 430 gives its children a step of 30.
    const step = { x: position.x - from.x, y: position.y - from.y };
    // A child that the keys moved itself has made its step already and would go twice as far.
    for (const child of textIds(data.props["childIds"])) if (!movedIds.has(child)) steps.set(child, step);
  }
  const carried = mapChanged(after, (node) => {
    const step = steps.get(node.id);
    return step ? placeFlowNode(node, { x: node.position.x + step.x, y: node.position.y + step.y }) : node;
  });
  const alone = after.filter(({ id, type }) => movedIds.has(id) && type !== FRAME_NODE && type !== ARROW_NODE);
  // When only frames or arrows were moved, no membership changes.
  if (alone.length === 0) return carried;
  const patch = planFrameMembership(carried.map(flowNodeToCanvasNode), new Set(alone.map(({ id }) => id)));
  return applyNodePatch(carried, patch, () => []);
}
