/*
 * Gives gesture tests an editor that lives in memory, and pointer events to drive it with. The
 * nodes sit in one closure variable that the accessors read anew at each call. An edit runs a
 * change function over that list, normalizes what comes back and counts a save, whereas
 * replaceNodes and select swap the list without counting. A test hands in stored nodes, passes the
 * editor to the gesture under test, and reads nodes and saves back through the functions returned
 * beside it.
 */
import { canvasNodesToFlow } from "../../../ui/records/canvas/flow";
import { normalizeNode } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals, CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode, CanvasPointerEvent } from "../contracts/node-data";
import { createBoardView } from "../editor/board-view";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { addNodesWithFrameMembership, applyNodePatch } from "../editor/node-operations";
import { NodeOrder } from "../editor/node-order";

/** A board without a file and a screen: one canvas unit is one pixel. */
export function createTestBoard(stored: readonly Partial<CanvasNode>[], operations: object = {}) {
  const order = new NodeOrder();
  const make = (nodes: readonly CanvasNode[]) => canvasNodesToFlow(nodes) as unknown as CanvasNodeList;
  // The defaults come before the spread, so a test names just what matters to it: { id: "a", x: 5
  // } becomes an item-card of 160 by 100.
  let list = make(stored.map((node) => normalizeNode({ type: "item-card", width: 160, height: 100, ...node })!));
  let saves = 0;
  const element = document.createElement("div");
  // The methods call each other through this object, and operations is spread into it last. An
  // edit that a test passes in therefore also serves applyPatch and addNodes.
  const core = {
    canvasId: "canvas",
    view: createBoardView(),
    element: () => element,
    isReadOnly: () => false,
    nodes: () => list,
    node: (id: string) => list.find((node) => node.id === id),
    canvasNodes: () => list.map(flowNodeToCanvasNode),
    normalizeCanvasFlowNodes: (nodes: CanvasNodeList, options: { smartBindings?: boolean } = {}) =>
      order.apply(nodes, options.smartBindings === true),
    nodesFromCanvas: make,
    replaceNodes: (nodes: CanvasNodeList) => {
      list = nodes;
    },
    edit(change: (nodes: CanvasNodeList) => CanvasNodeList, options: { smartBindings?: boolean } = {}) {
      const next = change(list);
      // A change that returns the very same array counts as no change: nothing is normalized and
      // no save is added.
      if (next === list) return false;
      list = core.normalizeCanvasFlowNodes(next, options);
      saves += 1;
      return true;
    },
    applyPatch: (patch: Parameters<typeof applyNodePatch>[1]) =>
      core.edit((nodes) => applyNodePatch(nodes, patch, make), { smartBindings: true }),
    addNodes: (added: readonly CanvasNode[]) => core.edit((nodes) => addNodesWithFrameMembership(nodes, make(added))),
    scheduleSave: () => {
      saves += 1;
    },
    selectedIds: () => list.filter(({ selected }) => selected).map(({ id }) => id),
    select(ids: readonly string[]) {
      list = list.map((node) => ({ ...node, selected: ids.includes(node.id) }));
    },
    // Ignores the viewport, so both kinds of points stay equal even after a test has zoomed or
    // panned.
    screenToFlow: (point: CanvasPoint) => point,
    setViewport: (viewport: object) => core.view.set({ viewport: viewport as never }),
    announce: () => {},
    ...operations,
  };
  return {
    editor: core as unknown as CanvasEditorInternals,
    saves: () => saves,
    /** The node as its file would have it. */
    stored: (id: string) => flowNodeToCanvasNode(core.node(id)!),
    flow: (id: string): CanvasBoardNode => core.node(id)!,
  };
}

/**
 * Makes a primary mouse press by default; a touch test overrides pointerType, and pointerId for a
 * second finger, through the last argument.
 */
export function pointerEvent(x: number, y: number, more: object = {}): CanvasPointerEvent {
  const event = { button: 0, isPrimary: true, pointerId: 1, pointerType: "mouse", clientX: x, clientY: y };
  return { ...event, preventDefault() {}, stopPropagation() {}, ...more } as unknown as CanvasPointerEvent;
}
