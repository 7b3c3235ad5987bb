/*
 * Keeps the board in step with a dragged node. The start records the places of what moves, the
 * frames that stand still and a snapshot of all nodes; each step places carried children from that
 * record and updates the hint for a drop; the stop plans the drop and asks for a save. A step or
 * stop that doesn't match the recorded node changes no nodes. After Escape the record stays until
 * the stop, so that later steps can be undone from the snapshot.
 */
import { jsonEqual } from "../../../shared/json/values";
import { detachArrowEnds } from "../../../ui/records/canvas/arrows";
import { ARROW_NODE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { frameIdForChild, textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { applyArrowToFlowNode, arrowTargetMap } from "../editor/arrow-nodes";
import { flowNodeToCanvasNode, placeFlowNode } from "../editor/node-forms";
import { applyNodePatch, frameDropFeedback, mapChanged } from "../editor/node-operations";
import { type NodeDrag, planNodeDrop } from "./plan-node-drop";

interface Dragging extends NodeDrag {
  /**
   * Whether Alt was held at the start. A stop that comes without an event falls back on it.
   */
  readonly suppressed: boolean;
  /**
   * Carried nodes move by the distance of the dragged node from here.
   */
  readonly start: CanvasPoint;
  /** What lies in the dragged frames and goes with them. */
  readonly carried: ReadonlyMap<string, CanvasPoint>;
  /** Ends of arrows look for the side that faces their other end. */
  readonly smartBindings: boolean;
  /** The board as it was. */
  readonly before: ReadonlyMap<string, CanvasBoardNode>;
  /** Ends the watch for Escape. */
  readonly listening: AbortController;
  /**
   * Set by Escape and never reset, as the next start makes a new record.
   */
  isCalledOff: boolean;
}

/** Follows the node that is being dragged, whoever drags it: what goes along, what follows, and what becomes of it. */
export class NodeDragging {
  private dragging: Dragging | null = null;

  constructor(private readonly editor: CanvasEditorInternals) {}

  start(event: unknown, touched: CanvasBoardNode): void {
    const { editor } = this;
    // Taken before an arrow lets go of its nodes, so that Escape can give it back its bindings.
    const before = new Map(editor.nodes().map((node) => [node.id, node]));
    editor.view.set({ draggedId: touched.id, frameDrop: null });
    if (touched.type === ARROW_NODE) this.letGoOfNodes(touched);
    // Read again, because letting go of an arrow has replaced the list.
    const nodes = editor.nodes();
    // A node that isn't selected is dragged alone, whatever else is selected.
    const selected = new Set(touched.selected ? editor.selectedIds() : []);
    // What is locked stays, also when it is selected with the others, and keeps what lies in it.
    const moving = nodes.filter(({ id, data }) => id === touched.id || (selected.has(id) && !isCanvasNodeLocked(data)));
    const movingIds = new Set(moving.map(({ id }) => id));
    const carriedIds = new Set(
      moving.flatMap(({ type, data }) => (type === FRAME_NODE ? textIds(data.props["childIds"]) : [])),
    );
    const carried = new Map(
      nodes.flatMap(({ id, position }) => (carriedIds.has(id) && !movingIds.has(id) ? [[id, position] as const] : [])),
    );
    // What a dragged frame holds stays in it, also when it was selected itself.
    const origins = new Map(
      moving.flatMap((node) => {
        // A frame gets no origin, so a step that drags one ends before looking for a frame to drop
        // it in.
        if (node.type === FRAME_NODE || carriedIds.has(node.id)) return [];
        const { x, y, width, height } = flowNodeToCanvasNode(node);
        return [[node.id, { x, y, width, height }] as const];
      }),
    );
    const canvasNodes = editor.canvasNodes();
    this.dragging = {
      nodeId: touched.id,
      start: touched.position,
      origins,
      startFrameIds: new Map([...origins.keys()].map((id) => [id, frameIdForChild(canvasNodes, id)])),
      frames: canvasNodes.filter(({ id, type }) => type === FRAME_NODE && !movingIds.has(id)),
      suppressed: keepsMemberships(event),
      carried,
      smartBindings: touched.type !== ARROW_NODE,
      before,
      listening: this.watchForEscape(),
      isCalledOff: false,
    };
  }

  /** The component drags on until the button is up. Its steps are taken back until then. */
  private watchForEscape(): AbortController {
    // One for each drag. Aborting it at the stop removes the listener.
    const listening = new AbortController();
    const callOff = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || !this.dragging) return;
      event.preventDefault();
      event.stopPropagation();
      this.dragging.isCalledOff = true;
      this.editor.view.set({ frameDrop: null });
      this.putBack(this.dragging);
    };
    // Capturing at the window gets the key before handlers deeper in the page, and stopping it
    // there keeps it from them.
    window.addEventListener("keydown", callOff, { capture: true, signal: listening.signal });
    return listening;
  }

  private putBack({ before, origins, carried, frames, nodeId }: Dragging): void {
    const { editor } = this;
    const isMoved = (id: string) => id === nodeId || origins.has(id) || carried.has(id);
    const standing = new Set(frames.map(({ id }) => id));
    editor.replaceNodes(
      mapChanged(editor.nodes(), (node) => {
        const was = before.get(node.id);
        // Nodes that were added since the start have no earlier form, and frames that weren't
        // dragged have nothing to take back.
        if (!was || standing.has(node.id)) return node;
        const form = flowNodeToCanvasNode(was);
        if (node.type !== ARROW_NODE) {
          // Frames that moved with the selection have no origin, so their type has to let them
          // through.
          return isMoved(node.id) || node.type === FRAME_NODE ? placeFlowNode(node, form) : node;
        }
        const { points, bindings } = was.data.props;
        // Arrows that followed a moved node may have other points by now and are then built again
        // from the old ones. An unchanged arrow is just put in its place.
        const isSame = jsonEqual([points, bindings], [node.data.props["points"], node.data.props["bindings"]]);
        const props = { ...node.data.props, points, bindings };
        return isSame ? placeFlowNode(node, form) : applyArrowToFlowNode(node, { ...form, props });
      }),
    );
  }

  step(event: unknown, touched: CanvasBoardNode): void {
    const { dragging, editor } = this;
    if (dragging?.nodeId !== touched.id) return;
    // The component has moved the node once more, so it is put back again.
    if (dragging.isCalledOff) {
      this.putBack(dragging);
      return;
    }
    const nodes = this.carryAlong(dragging, touched.position);
    // With nothing to carry, the editor's own list comes back and nothing is replaced.
    if (nodes !== editor.nodes()) editor.replaceNodes(editor.normalizeCanvasFlowNodes(nodes, dragging));
    if (!dragging.origins.has(touched.id)) return;
    const frameDrop = frameDropFeedback({
      frames: dragging.frames,
      node: flowNodeToCanvasNode(touched),
      originalFrameId: dragging.startFrameIds.get(touched.id) ?? null,
      suppressed: keepsMemberships(event),
    });
    // Set only when the hint differs, not at every step over the same frame.
    if (!jsonEqual(frameDrop, editor.view.get().frameDrop)) editor.view.set({ frameDrop });
  }

  stop(event?: unknown, touched?: CanvasBoardNode): void {
    const { dragging, editor } = this;
    // Cleared ahead of the early returns below, so that none of them leaves a drag or its key
    // listener behind.
    this.dragging = null;
    dragging?.listening.abort();
    editor.view.set({ draggedId: null, frameDrop: null });
    if (!dragging || (touched && touched.id !== dragging.nodeId)) return;
    if (dragging.isCalledOff) {
      this.putBack(dragging);
      editor.scheduleSave();
      return;
    }
    const position = touched?.position ?? editor.node(dragging.nodeId)?.position;
    const hasMoved = position && (position.x !== dragging.start.x || position.y !== dragging.start.y);
    // An arrow goes on even when it hasn't moved: the start may have taken it off its nodes, and
    // that has to be saved.
    if (!position || (!hasMoved && dragging.smartBindings)) return;

    // The final position may differ from that of the last step, so the children are placed once
    // more before the drop is planned.
    const placed = mapChanged(this.carryAlong(dragging, position), (node) =>
      node.id === dragging.nodeId ? placeFlowNode(node, position) : node,
    );
    const patch = planNodeDrop(placed.map(flowNodeToCanvasNode), dragging, {
      suppressed: event ? keepsMemberships(event) : dragging.suppressed,
      makesRoom: editor.view.get().snapToGrid,
    });
    const dropped = applyNodePatch(placed, patch, editor.nodesFromCanvas);
    // The places were changed on the way already, so there is something to save also when the drop changes nothing.
    editor.replaceNodes(editor.normalizeCanvasFlowNodes(dropped, dragging));
    editor.scheduleSave();
  }

  private carryAlong({ carried, start }: Dragging, position: CanvasPoint): readonly CanvasBoardNode[] {
    const nodes = this.editor.nodes();
    if (carried.size === 0) return nodes;
    // Measured from the start and not from the last step, so repeated calls don't add up. With a
    // frame going from 400 to 500, a child from 420 lands at 520 after one step or twenty.
    const dx = position.x - start.x;
    const dy = position.y - start.y;
    return mapChanged(nodes, (node) => {
      const from = carried.get(node.id);
      return from ? placeFlowNode(node, { x: from.x + dx, y: from.y + dy }) : node;
    });
  }

  /** An arrow that is dragged by its body leaves the nodes at both ends. */
  private letGoOfNodes(arrow: CanvasBoardNode): void {
    const { editor } = this;
    const nodes = editor.nodes();
    const free: CanvasNode = detachArrowEnds(flowNodeToCanvasNode(arrow), arrowTargetMap(nodes));
    // Only the dragged arrow is replaced; the others keep their bindings.
    editor.replaceNodes(nodes.map((node) => (node.id === arrow.id ? applyArrowToFlowNode(node, free) : node)));
  }
}

/** With Alt held, a node can cross frames without joining or leaving any. */
function keepsMemberships(event: unknown): boolean {
  // Null, or an event that knows no Alt key, counts as not held.
  return (event as { readonly altKey?: boolean } | null)?.altKey === true;
}
