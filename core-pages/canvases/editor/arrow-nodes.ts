import { asPlainObject, jsonEqual } from "../../../shared/json/values";
import { normalizeArrowProps, reanchorArrowBindings, routeArrowToBindings } from "../../../ui/records/canvas/arrows";
import { ARROW_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { ARROW_LAYER } from "../../../ui/records/canvas/flow";
import { textIds } from "../../../ui/records/canvas/memberships";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { flowNodeToCanvasNode, placeFlowNode, sameRect } from "./node-forms";

/** A selected arrow lies above the cards, so that its ends can be taken. */
const SELECTED_ARROW_LAYER = 30;

export type ArrowTargetMap = ReadonlyMap<string, CanvasNode>;

/** What arrows may hold on to. The cards of a collapsed pile lie under its face, and so do their arrows' ends. */
export function arrowTargetMap(nodes: CanvasNodeList): ArrowTargetMap {
  const targets = new Map<string, CanvasNode>();
  for (const node of nodes) if (node.type !== ARROW_NODE) targets.set(node.id, flowNodeToCanvasNode(node));
  for (const node of nodes) {
    if (node.type !== PILE_NODE || node.data.props["collapsed"] === false) continue;
    const pile = flowNodeToCanvasNode(node);
    for (const id of textIds(node.data.props["memberIds"])) targets.set(id, { ...pile, id });
  }
  return targets;
}

export function applyArrowToFlowNode(node: CanvasBoardNode, arrow: CanvasNode): CanvasBoardNode {
  const placed = placeFlowNode(node, { x: arrow.x, y: arrow.y, width: arrow.width, height: arrow.height });
  const zIndex = arrowLayer(node);
  if (placed.zIndex === zIndex && placed.data.props === arrow.props) return placed;
  return { ...placed, zIndex, data: { ...placed.data, props: arrow.props } };
}

export function arrowLayer(node: CanvasBoardNode): number {
  return node.selected ? SELECTED_ARROW_LAYER : ARROW_LAYER;
}

/** The arrow with its bound ends on their nodes, and free where a node is gone. Itself when that is so already. */
export function rebindArrowNode(node: CanvasBoardNode, targets: ArrowTargetMap, reanchor = false): CanvasBoardNode {
  const props = normalizeArrowProps(node.data.props);
  const { start, end } = props.bindings;
  const bindings = {
    ...props.bindings,
    start: start && targets.has(start.nodeId) ? start : null,
    end: end && targets.has(end.nodeId) ? end : null,
  };
  const now = flowNodeToCanvasNode(node);
  const arrow = { ...now, props: { ...props, bindings } };
  const routed = reanchor ? reanchorArrowBindings(arrow, targets) : routeArrowToBindings(arrow, targets);
  return sameRect(routed, now) && jsonEqual(routed.props, now.props) ? node : applyArrowToFlowNode(node, routed);
}

/** Lets go of nodes that are about to be removed. The arrows' ends stay where the nodes were. */
export function detachArrowsFromRemoved(nodes: CanvasNodeList, removed: ReadonlySet<string>): CanvasNodeList {
  const isBound = (node: CanvasBoardNode) => {
    const { start, end } = asPlainObject(node.data.props["bindings"]);
    return [start, end].some((anchor) => removed.has(asPlainObject(anchor)["nodeId"] as string));
  };
  const affected = new Set(nodes.filter((node) => node.type === ARROW_NODE && !removed.has(node.id) && isBound(node)));
  if (affected.size === 0) return nodes;
  const targets = arrowTargetMap(nodes);
  return nodes.map((node) => {
    if (!affected.has(node)) return node;
    const routed = routeArrowToBindings(flowNodeToCanvasNode(node), targets);
    const props = normalizeArrowProps(routed.props);
    const { start, end } = props.bindings;
    const bindings = {
      ...props.bindings,
      start: start && removed.has(start.nodeId) ? null : start,
      end: end && removed.has(end.nodeId) ? null : end,
    };
    return applyArrowToFlowNode(node, { ...routed, props: { ...props, bindings } });
  });
}
