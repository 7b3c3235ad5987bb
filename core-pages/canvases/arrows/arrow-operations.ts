/*
 * Draws new arrows by pointer or keyboard, and moves, nudges or restyles those on the board. One
 * `ArrowDrawing` and one `ArrowEnds` per editor hold the state of a gesture between calls. A drawn
 * arrow goes through a start, `move` and `end`, where events of other pointers are refused; the
 * keyboard takes two choices instead, and both ways meet in `create`. While an arrow is drawn only
 * the editor's view changes, with its preview, hover target and tool. Dragging an existing end
 * rewrites the node at each step and schedules a save when it is over.
 */
import { jsonEqual } from "../../../shared/json/values";
import {
  anchorPoint,
  anchorTowardPoint,
  arrowPointsAbsolute,
  centreOf,
  detachArrowEnds,
  moveArrowEndpoint,
  nearestSideAnchor,
  normalizeArrowProps,
  routeArrowToBindings,
} from "../../../ui/records/canvas/arrows";
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import { makeArrowNode } from "../../../ui/records/canvas/node-factories";
import type { ArrowAnchor, ArrowEnd, CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import { getSettings } from "../../../ui/vault/settings/settings";
import type { ArrowOperations, CanvasEditorInternals } from "../contracts/editor";
import type { CanvasBoardNode, CanvasPointerEvent } from "../contracts/node-data";
import { applyArrowToFlowNode, arrowTargetMap } from "../editor/arrow-nodes";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { topNodeAtPoint } from "../editor/node-operations";
import { keepFocusOnBoard } from "../gestures/keep-focus";
import { MIN_DRAWN_LENGTH } from "./constants";

type OwnOperations = Pick<
  ArrowOperations,
  | "onArrowConnectionStart"
  | "onArrowEndpointDrag"
  | "onArrowEndpointNudge"
  | "onArrowStyleChange"
  | "chooseArrowEnd"
  | "startArrowFromCanvas"
  | "moveArrowInProgress"
  | "endArrowInProgress"
>;

/** Drawing arrows and changing them. */
export function arrowOperations(editor: CanvasEditorInternals): OwnOperations {
  // These two live as long as the returned operations. A start chosen by keyboard is remembered
  // here until the next call.
  const drawing = new ArrowDrawing(editor);
  const ends = new ArrowEnds(editor);
  return {
    chooseArrowEnd: (nodeId) => drawing.chooseByKeyboard(nodeId),
    startArrowFromCanvas: (event) => drawing.startOnBoard(event),
    onArrowConnectionStart: (nodeId, side, event, { keyboard = false } = {}) => {
      const anchor: ArrowAnchor = { nodeId, side, ratio: 0.5 };
      // The keyboard path needs no pointer. Without that flag, an event that carries no pointer id
      // begins nothing, as there would be nothing to capture or to match later.
      if (keyboard) drawing.startByKeyboard(anchor);
      else if ("pointerId" in event) drawing.startAtNode(anchor, event);
    },
    moveArrowInProgress: (event) => drawing.move(event),
    endArrowInProgress: (event, isCancelled) => drawing.end(event, isCancelled),
    onArrowEndpointDrag: (arrowId, endpoint, phase, client) => ends.drag(arrowId, endpoint, phase, client),
    onArrowEndpointNudge: (arrowId, endpoint, offset) => ends.nudge(arrowId, endpoint, offset),
    onArrowStyleChange: (arrowId, patch) =>
      void editor.edit((nodes) =>
        changeArrow(nodes, arrowId, (node) => {
          // Both versions are normalised before they are compared, so a patch that spells the same
          // style differently returns the same node, and `changeArrow` then returns the same list.
          const before = normalizeArrowProps(node.data.props);
          const after = normalizeArrowProps({ ...before, ...patch });
          return jsonEqual(before, after) ? node : { ...node, data: { ...node.data, props: after } };
        }),
      ),
  };
}

/** Where arrows are never begun: on what has controls of its own. */
const CONTROLS = [
  ".canvas-palette",
  ".canvas-floating-palette",
  ".canvas-finder",
  ".canvas-connections-dialog",
  ".canvas-connection-handle",
  ".canvas-annotation-editor",
  ".canvas-annotation-resize-control",
  ".canvas-arrow-endpoint",
  ".canvas-card-editor-host",
  ".react-flow__minimap",
].join(",");

interface DrawnArrow {
  /**
   * Later events are matched against this id, so a second finger neither moves nor ends the arrow.
   */
  readonly pointerId: number;
  /**
   * Kept so that `stop` releases the capture on the very element that took it.
   */
  readonly captured: Element | null;
  /**
   * In canvas coordinates, unlike `pressedAt`.
   */
  readonly start: CanvasPoint;
  readonly startBinding: ArrowAnchor | null;
  /**
   * Null when the arrow began on the empty canvas. Otherwise `move` leaves this card out as a
   * hover target, and a release on it gives the arrow up.
   */
  readonly sourceNodeId: string | null;
  /**
   * In client pixels, so the test for a click doesn't depend on the zoom.
   */
  readonly pressedAt: CanvasPoint;
  /** Ends the watch for Escape. */
  readonly listening: AbortController;
}

/** The arrow that is being drawn, one at a time. */
class ArrowDrawing {
  private arrow: DrawnArrow | null = null;
  /** Where an arrow begins whose other end is still to be chosen with the keyboard or the next press. */
  private pendingStart: ArrowAnchor | null = null;
  /** The last start of which nobody has chosen the side. */
  private sideless: ArrowAnchor | null = null;

  constructor(private readonly editor: CanvasEditorInternals) {
    // Who takes another tool has given it up.
    editor.view.subscribe(() => {
      // This runs on changes of the view in general, also those made by this class, so
      // `pendingStart` lasts only while the tool is "arrow".
      if (editor.view.get().tool !== "arrow") this.pendingStart = null;
    });
  }

  /**
   * Returns true only when an arrow was begun, false when the press is left to others.
   */
  startOnBoard(event: CanvasPointerEvent): boolean {
    const { editor } = this;
    const pressed = event.target instanceof Element ? event.target : null;
    // `closest` also looks at the pressed element itself, so a press on a control or on anything
    // inside it is refused.
    if (editor.view.get().tool !== "arrow" || editor.isReadOnly() || pressed?.closest(CONTROLS)) return false;
    if (event.button !== 0 || !event.isPrimary) return false;
    // Taken only after the checks above: a refused press must not use up the start chosen by
    // keyboard.
    const pending = this.takePendingStart();
    const point = this.pointOf(event);
    const nodes = editor.nodes();
    const under = topNodeAtPoint(nodes, point, pending?.nodeId);
    // A pending start wins over the card under the pointer. The arrow then leaves from its anchor,
    // wherever the press was.
    const start = pending && anchorPoint(pending, arrowTargetMap(nodes));
    // Without a pending start, the card under the press is bound at its side nearest to the point.
    // The preview still begins at the point itself, and `create` later routes the arrow to the
    // anchor.
    const startBinding = pending ?? (under ? nearestSideAnchor(flowNodeToCanvasNode(under), point) : null);
    this.begin(event, {
      start: start ?? point,
      startBinding,
      sourceNodeId: startBinding?.nodeId ?? null,
      hoverTargetId: under?.id ?? null,
    });
    return true;
  }

  startAtNode(anchor: ArrowAnchor, event: CanvasPointerEvent): void {
    if (event.button !== 0 || !this.canHold(anchor.nodeId)) return;
    // A start by pointer replaces one chosen by keyboard.
    this.pendingStart = null;
    // The pointer's place is used when the anchor can't be resolved.
    const start = anchorPoint(anchor, arrowTargetMap(this.editor.nodes())) ?? this.pointOf(event);
    this.begin(event, { start, startBinding: anchor, sourceNodeId: anchor.nodeId, hoverTargetId: null });
  }

  /** The same for whole cards: the arrow leaves and meets them on the sides that face each other. */
  chooseByKeyboard(nodeId: string): void {
    const targets = arrowTargetMap(this.editor.nodes());
    // Null without a pending start, and undefined when its card is no longer among the targets.
    const from = this.pendingStart && targets.get(this.pendingStart.nodeId);
    const to = targets.get(nodeId);
    if (!to) return;
    // Compared by identity: only the very anchor made below, without a chosen side, may be turned
    // towards the second card. A side picked through a handle stays. This has to happen before
    // `startByKeyboard`, which takes the pending start. From "c" centred at 380, 450 to "b" at
    // 380, 50 the start becomes the top side.
    if (from && this.pendingStart === this.sideless) this.pendingStart = anchorTowardPoint(from, centreOf(to));
    // The first card has no other centre to face yet, so the middle of its right side is handed
    // over as the provisional anchor.
    const anchor = anchorTowardPoint(to, from && centreOf(from), { nodeId, side: "right", ratio: 0.5 });
    if (!from) this.sideless = anchor;
    this.startByKeyboard(anchor);
  }

  /** The first card begins an arrow, the second ends it. */
  startByKeyboard(anchor: ArrowAnchor): void {
    const { editor } = this;
    // Checked before the pending start is taken, so an unsuitable second choice leaves the first
    // one standing.
    if (!this.canHold(anchor.nodeId)) return;
    const pending = this.takePendingStart();
    // Choosing the same card again doesn't end the arrow there. It falls through and replaces the
    // start, so another side of the card can be picked.
    if (pending && pending.nodeId !== anchor.nodeId) {
      const targets = arrowTargetMap(editor.nodes());
      const points = [anchorPoint(pending, targets), anchorPoint(anchor, targets)];
      // Both cards have just passed `canHold`, which is why the anchors are used without a check
      // for null.
      this.create(points[0]!, points[1]!, pending, anchor);
      return;
    }
    this.pendingStart = anchor;
    // Tool and hover target go in together. A change of the view made while another tool is still
    // set would let the subscription in the constructor clear the start remembered above.
    editor.view.set({ hoverTargetId: null, tool: "arrow" });
    editor.announce("Choose where the arrow leads: a side of another card, or a place on the canvas.");
  }

  move(event: CanvasPointerEvent): boolean {
    const { arrow } = this;
    // Without an arrow in progress the left side is undefined and equals no pointer id, so this
    // covers both cases.
    if (arrow?.pointerId !== event.pointerId) return false;
    event.preventDefault();
    const end = this.pointOf(event);
    // The source card is left out of the search, so it isn't marked as a target while the pointer
    // is still over it.
    this.editor.view.set({
      arrowPreview: { start: arrow.start, end, startBinding: arrow.startBinding },
      hoverTargetId: topNodeAtPoint(this.editor.nodes(), end, arrow.sourceNodeId ?? undefined)?.id ?? null,
    });
    return true;
  }

  end(event: CanvasPointerEvent, isCancelled: boolean): boolean {
    const { arrow } = this;
    if (arrow?.pointerId !== event.pointerId) return false;
    event.preventDefault();
    event.stopPropagation();
    // Everything temporary goes before the first return, so a click, a cancel and a finished arrow
    // alike clear the preview. The local `arrow` is needed because `stop` sets the field to null.
    this.stop();
    // From 100 to 102 is 2 pixels, a click. Exactly 8 is enough for an arrow. A click still
    // returns true, since the event belonged to this gesture.
    const moved = Math.hypot(event.clientX - arrow.pressedAt.x, event.clientY - arrow.pressedAt.y);
    if (isCancelled || moved < MIN_DRAWN_LENGTH) return true;
    const end = this.pointOf(event);
    const nodes = this.editor.nodes();
    // The source card is not left out here, unlike in `move`: the check below has to find it.
    const under = topNodeAtPoint(nodes, end);
    // Back on the card where it began, the arrow was given up.
    if (under && under.id === arrow.sourceNodeId && arrow.startBinding) return true;
    // With no card under the release the second anchor is null, and the end stays free at the
    // pointer.
    this.create(arrow.start, end, arrow.startBinding, under && nearestSideAnchor(flowNodeToCanvasNode(under), end));
    return true;
  }

  private create(start: CanvasPoint, end: CanvasPoint, from: ArrowAnchor | null, to: ArrowAnchor | null): void {
    const { editor } = this;
    // Read for each arrow, so a changed setting holds from the next one on.
    const pathStyle = getSettings().general.canvasArrowPathStyle;
    const arrow = makeArrowNode([start, end], { pathStyle, bindings: { start: from, end: to } });
    // Routed before it is added, so the arrow enters the board with its ends on the anchors and
    // needs no second change.
    editor.addNodes([routeArrowToBindings(arrow, arrowTargetMap(editor.nodes()))], { select: true });
    // Also clears `pendingStart`, through the subscription in the constructor.
    editor.view.set({ tool: "select" });
    keepFocusOnBoard(editor, arrow.id);
  }

  private begin(
    event: CanvasPointerEvent,
    start: Pick<DrawnArrow, "start" | "startBinding" | "sourceNodeId"> & { readonly hoverTargetId: string | null },
  ): void {
    const { editor } = this;
    event.preventDefault();
    event.stopPropagation();
    // Ends an arrow still in progress before its record is overwritten. Otherwise its Escape
    // listener could no longer be aborted.
    this.stop();
    // The hover target belongs to the view, the rest to the record.
    const { hoverTargetId, ...arrow } = start;
    const listening = new AbortController();
    // The board's own element hears the pointer to its end, whatever becomes of the card's handle.
    const captured = editor.element() ?? (event.currentTarget as Element | null);
    try {
      captured?.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is gone already.
    }
    this.arrow = {
      ...arrow,
      pointerId: event.pointerId,
      captured,
      pressedAt: { x: event.clientX, y: event.clientY },
      listening,
    };
    // Listening on the window in the capture phase, this hears Escape before the elements below.
    // Stopping it there keeps the same key press from also doing something on the board.
    const giveUp = (key: KeyboardEvent) => {
      if (key.key !== "Escape") return;
      key.preventDefault();
      key.stopPropagation();
      this.stop();
    };
    window.addEventListener("keydown", giveUp, { capture: true, signal: listening.signal });
    // Start and end are the same point until the first `move`.
    editor.view.set({
      arrowPreview: { start: arrow.start, end: arrow.start, startBinding: arrow.startBinding },
      hoverTargetId,
    });
  }

  private stop(): void {
    const { arrow } = this;
    this.arrow = null;
    // With nothing in progress the view is left alone, so `begin` can call this without a check.
    if (!arrow) return;
    arrow.listening.abort();
    try {
      arrow.captured?.releasePointerCapture(arrow.pointerId);
    } catch {
      // The pointer is gone already.
    }
    this.editor.view.set({ arrowPreview: null, hoverTargetId: null });
  }

  private takePendingStart(): ArrowAnchor | null {
    const pending = this.pendingStart;
    this.pendingStart = null;
    // The card may have been removed, or the board made read-only, since the start was chosen. The
    // start is forgotten in either case.
    return pending && this.canHold(pending.nodeId) ? pending : null;
  }

  private canHold(nodeId: string): boolean {
    const node = this.editor.node(nodeId);
    // An arrow can't be the end of another arrow.
    return node !== undefined && node.type !== ARROW_NODE && !this.editor.isReadOnly();
  }

  private pointOf({ clientX, clientY }: CanvasPointerEvent): CanvasPoint {
    return this.editor.screenToFlow({ x: clientX, y: clientY });
  }
}

/** The ends of arrows that are there already. */
class ArrowEnds {
  /**
   * The drag in progress, or null. Both points are in canvas coordinates and stay as they were at
   * the start of the drag.
   */
  private record: {
    readonly arrowId: string;
    readonly endpoint: ArrowEnd;
    readonly pointerStart: CanvasPoint;
    readonly endpointStart: CanvasPoint;
  } | null = null;

  constructor(private readonly editor: CanvasEditorInternals) {}

  drag(arrowId: string, endpoint: ArrowEnd, phase: "start" | "move" | "end" | "cancel", client: CanvasPoint): void {
    const { editor } = this;
    const pointer = editor.screenToFlow({ x: finiteOr0(client.x), y: finiteOr0(client.y) });
    if (phase === "start") {
      // Missing nodes and nodes that aren't arrows give null here and begin no drag.
      const arrow = this.detached(arrowId, endpoint);
      if (!arrow || editor.isReadOnly()) return;
      this.record = { arrowId, endpoint, pointerStart: pointer, endpointStart: endOf(arrow, endpoint) };
      editor.view.set({ activeEndpoint: { nodeId: arrowId, endpoint }, hoverTargetId: null });
      // The end is let go on the board at once. The later steps read the node from the editor and
      // rely on that.
      this.show(arrow);
      return;
    }
    const { record } = this;
    // Steps of another arrow or of the other end are ignored, as are steps without a start.
    if (record?.arrowId !== arrowId || record.endpoint !== endpoint) return;
    const node = editor.node(arrowId);
    // The end moves by as much as the pointer did, so it doesn't jump to the pointer when grasped
    // beside its centre. An end at 300, 50 grasped at 304, 52 is at 250, 300 when the pointer
    // reaches 254, 302.
    const point = {
      x: record.endpointStart.x + pointer.x - record.pointerStart.x,
      y: record.endpointStart.y + pointer.y - record.pointerStart.y,
    };
    const under = topNodeAtPoint(editor.nodes(), pointer);
    const isOver = phase !== "move";
    if (isOver) this.record = null;
    // Cleared before the check for the node, so an arrow removed during its drag leaves no active
    // end behind. During a move, the spread of false adds nothing and the active end stays.
    editor.view.set({ hoverTargetId: isOver ? null : (under?.id ?? null), ...(isOver && { activeEndpoint: null }) });
    if (!node) return;
    const moved = moveArrowEndpoint(flowNodeToCanvasNode(node), endpoint, point);
    // A cancel is treated like a move: the end stays free where it was left and doesn't go back.
    // Only "end" binds it, to the card under the pointer, at the side nearest to the end itself.
    if (phase !== "end") this.show(moved);
    else this.show(this.bound(moved, endpoint, under && nearestSideAnchor(flowNodeToCanvasNode(under), point)));
    // What was shown on the way isn't saved yet, also when the last step changed nothing.
    if (isOver) editor.scheduleSave();
  }

  nudge(arrowId: string, endpoint: ArrowEnd, offset: CanvasPoint): void {
    const arrow = this.detached(arrowId, endpoint);
    if (!arrow || this.editor.isReadOnly()) return;
    const from = endOf(arrow, endpoint);
    const to = { x: from.x + finiteOr0(offset.x), y: from.y + finiteOr0(offset.y) };
    // The end was let go first, so it stays where it is put: from 300, an offset of -10 gives 290.
    // Binding it again takes a drag.
    const moved = moveArrowEndpoint(arrow, endpoint, to);
    this.editor.edit((nodes) => changeArrow(nodes, arrowId, (node) => applyArrowToFlowNode(node, moved)));
  }

  private bound(arrow: CanvasNode, endpoint: ArrowEnd, anchor: ArrowAnchor | null): CanvasNode {
    const props = normalizeArrowProps(arrow.props);
    // Only this end's binding is replaced, and null leaves it free. Routing then moves the arrow's
    // points to whatever is bound.
    const bindings = { ...props.bindings, [endpoint]: anchor };
    return routeArrowToBindings({ ...arrow, props: { ...props, bindings } }, arrowTargetMap(this.editor.nodes()));
  }

  /** The arrow with this end let go, where it is on the screen. */
  private detached(arrowId: string, endpoint: ArrowEnd): CanvasNode | null {
    const node = this.editor.node(arrowId);
    if (node?.type !== ARROW_NODE) return null;
    // The other end keeps its binding.
    return detachArrowEnds(flowNodeToCanvasNode(node), arrowTargetMap(this.editor.nodes()), endpoint);
  }

  /** Only this arrow changes: the others needn't be looked at for each step. */
  private show(arrow: CanvasNode): void {
    const { editor } = this;
    // `replaceNodes` doesn't save. `drag` schedules that itself when it is over.
    editor.replaceNodes(changeArrow(editor.nodes(), arrow.id, (node) => applyArrowToFlowNode(node, arrow)));
  }
}

function endOf(arrow: CanvasNode, endpoint: ArrowEnd): CanvasPoint {
  // The points are stored relative to the arrow's node, hence the conversion before they are
  // compared with the pointer.
  const points = arrowPointsAbsolute(normalizeArrowProps(arrow.props).points, arrow);
  return endpoint === "start" ? points[0]! : points.at(-1)!;
}

/** The same list when the arrow is missing or stays as it is. */
function changeArrow(
  nodes: readonly CanvasBoardNode[],
  arrowId: string,
  change: (node: CanvasBoardNode) => CanvasBoardNode,
): readonly CanvasBoardNode[] {
  // A missing arrow gives index -1, so `node` is undefined and the list comes back as it is.
  // Otherwise `with` copies the list and leaves the old one untouched.
  const index = nodes.findIndex(({ id, type }) => id === arrowId && type === ARROW_NODE);
  const node = nodes[index];
  const changed = node && change(node);
  return changed && changed !== node ? nodes.with(index, changed) : nodes;
}

function finiteOr0(value: number): number {
  // NaN and the infinities become 0, which for a nudge means no movement on that axis.
  return Number.isFinite(value) ? value : 0;
}
