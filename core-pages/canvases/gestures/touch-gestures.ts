/*
 * Turns touch pointer events into one gesture at a time: dragging nodes, panning, selecting with a
 * marquee, or pinching to zoom. A press chooses the gesture and keeps the point and viewport it
 * began with; moves are worked out from those starting values, and lifting the finger settles what
 * a mere tap does. The three event methods share the map of fingers that are down, the current
 * gesture and the long-press timer. Their boolean result tells the caller whether the event was
 * taken. Listeners on the board's element keep the same touches from the component inside it.
 */
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasPoint, CanvasRect, CanvasViewport } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasBoardNode, CanvasPointerEvent } from "../contracts/node-data";
import { flowNodeToCanvasNode, rectBetween } from "../editor/node-forms";
import { LONG_PRESS_MS, MIN_DIVIDING_ZOOM, NODE_DRAG_THRESHOLD, PAN_THRESHOLD } from "./constants";
import "./gestures.css";

interface GestureStart {
  /** Both from the corner of the board's element. */
  readonly startPoint: CanvasPoint;
  /**
   * Pans and pinches are computed from this viewport and not from the current one, so small errors
   * don't add up from move to move.
   */
  readonly startViewport: CanvasViewport;
}

interface NodeGesture extends GestureStart {
  readonly mode: "node";
  readonly pointerId: number;
  readonly startNode: CanvasBoardNode;
  /** Every node that goes with the finger. */
  readonly startPositions: ReadonlyMap<string, CanvasPoint>;
  /** The node as it was last moved; null before the drag has begun. */
  lastNode: CanvasBoardNode | null;
}

interface PinchGesture extends GestureStart {
  readonly mode: "pinch";
  readonly startDistance: number;
  /** The canvas point between the fingers, which stays there. */
  readonly startFocusFlow: CanvasPoint;
}

/**
 * A press that isn't on a movable node. It is "pending" until it moves past the threshold and
 * pans, or rests long enough to select. With something selected it starts as "outside-selection",
 * which drops that selection on a tap or a pan.
 */
interface BoardGesture extends GestureStart {
  readonly mode: "pending" | "outside-selection" | "pan" | "select";
  readonly moved: boolean;
}

type CanvasTouchGesture = NodeGesture | PinchGesture | BoardGesture;

/** What answers a finger itself. */
const CONTROLS = ".nodrag, .canvas-palette, input, textarea, select, [contenteditable=true]";

/** Fingers on the board: one drags a node, pans or selects, two zoom. One gesture at a time. */
export class TouchGestures {
  /**
   * Last place of each finger that is down, in client coordinates. Gesture points are measured
   * from the board's corner instead, so convert before comparing the two.
   */
  private readonly pointers = new Map<number, CanvasPoint>();
  private gesture: CanvasTouchGesture | null = null;
  private longPress = 0;
  /**
   * Elements that already have the listeners, so that later presses don't add them twice. Held
   * weakly, which lets a discarded board be collected.
   */
  private readonly guarded = new WeakSet<Element>();

  constructor(private readonly editor: CanvasEditorInternals) {}

  /**
   * Registers the finger and picks the gesture. A press on a movable node returns false although
   * the gesture is stored: until the finger has moved far enough it may still be a tap meant for
   * the node.
   */
  start(event: CanvasPointerEvent): boolean {
    const { editor } = this;
    const board = editor.element();
    const pressed = event.target instanceof Element ? event.target : null;
    if (event.pointerType !== "touch" || !board || !pressed || editor.view.get().tool === "arrow") return false;
    // A control keeps the first finger for itself. With another finger already down, a press on a
    // control counts as part of the gesture.
    if (pressed.closest(CONTROLS) && this.pointers.size === 0) return false;
    this.keepFromComponent(board);
    this.pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    // Once a node is really moving, further fingers are tracked but can't turn the drag into a
    // pinch. Before that, a second finger replaces the node gesture.
    if (this.gesture?.mode === "node" && this.gesture.lastNode) return true;
    clearTimeout(this.longPress);
    if (this.pointers.size >= 2) {
      this.startPinch();
      return true;
    }

    const start = { startPoint: this.pointOf(event), startViewport: editor.view.get().viewport };
    const node = editor.node(pressed.closest<HTMLElement>(".react-flow__node")?.dataset.id ?? "");
    if (node && !isCanvasNodeLocked(node.data)) {
      // A selected node takes the rest of the selection along, except what is locked; an
      // unselected one goes alone.
      const moving = node.selected
        ? editor.nodes().filter(({ selected, data }) => selected && !isCanvasNodeLocked(data))
        : [node];
      this.gesture = {
        ...start,
        mode: "node",
        pointerId: event.pointerId,
        startNode: node,
        startPositions: new Map(moving.map(({ id, position }) => [id, position])),
        lastNode: null,
      };
      return false;
    }
    const selects = editor.view.get().selectionMode;
    // Selection mode wins over an existing selection, so a new marquee can start while nodes are
    // still selected.
    const mode = selects ? "select" : editor.selectedIds().length > 0 ? "outside-selection" : "pending";
    this.gesture = { ...start, mode, moved: false };
    if (!selects) {
      this.longPress = window.setTimeout(() => {
        // The mode is checked again when the timer fires, because the gesture may have changed
        // meanwhile; with "outside-selection" a long press changes nothing.
        if (this.gesture?.mode === "pending") this.gesture = { ...start, mode: "select", moved: false };
      }, LONG_PRESS_MS);
    }
    return true;
  }

  move(event: CanvasPointerEvent): boolean {
    if (event.pointerType !== "touch" || !this.pointers.has(event.pointerId)) return false;
    this.pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    const { gesture } = this;
    if (!gesture) return false;
    event.preventDefault();
    event.stopPropagation();
    if (gesture.mode === "node") {
      // Other fingers don't steer the node, yet their moves are still swallowed.
      if (event.pointerId === gesture.pointerId) this.dragNode(gesture, event);
    } else if (gesture.mode === "pinch") {
      this.pinch(gesture);
    } else {
      this.moveOnBoard(gesture, event);
    }
    return true;
  }

  /** False when a tap is left to what was tapped. */
  end(event: CanvasPointerEvent, isCancelled: boolean): boolean {
    // Deleting doubles as the check that this finger was registered, so a finger that start turned
    // away is ignored here too.
    if (event.pointerType !== "touch" || !this.pointers.delete(event.pointerId)) return false;
    const { gesture, editor } = this;
    if (!gesture) return false;
    clearTimeout(this.longPress);
    if (gesture.mode === "node") {
      if (event.pointerId !== gesture.pointerId) return true;
      this.gesture = null;
      // Forgets fingers that are still down as well: their moves and ends count for nothing until
      // they press again.
      this.pointers.clear();
      // No last node means that the finger stayed within the threshold, so this was a tap.
      if (!gesture.lastNode) return false;
      event.preventDefault();
      event.stopPropagation();
      editor.handleCanvasNodeDragStop(event, { ...gesture.lastNode, dragging: false });
      return true;
    }
    event.preventDefault();
    event.stopPropagation();
    // The gesture ends with the last finger. After a pinch the remaining finger therefore doesn't
    // start to pan.
    if (this.pointers.size > 0) return true;
    this.gesture = null;
    editor.view.set({ marquee: null });
    if (isCancelled || gesture.mode === "pinch" || gesture.moved) return true;
    if (gesture.mode === "outside-selection") editor.select([]);
    // Reached by a long press that was held still, or by a tap in selection mode.
    if (gesture.mode === "select") editor.onCanvasContextMenu(event);
    return true;
  }

  private dragNode(gesture: NodeGesture, event: CanvasPointerEvent): void {
    const { editor } = this;
    const { startPoint, startViewport, startNode, startPositions } = gesture;
    // On a read-only board a finger on a node pans. The new "pending" gesture makes moveOnBoard
    // apply the pan threshold and then replace the node gesture with a pan.
    if (editor.isReadOnly()) {
      this.moveOnBoard({ startPoint, startViewport, mode: "pending", moved: false }, event);
      return;
    }
    const point = this.pointOf(event);
    if (!gesture.lastNode) {
      if (distance(startPoint, point) <= NODE_DRAG_THRESHOLD) return;
      editor.handleCanvasNodeDragStart(event, startNode);
      if (!startNode.selected) editor.select([startNode.id]);
    }
    // Finger distances are pixels and positions are canvas units: at zoom 0.5, 20 pixels move a
    // node by 40. The lower bound keeps the division from blowing up at a tiny zoom.
    const zoom = Math.max(MIN_DIVIDING_ZOOM, finiteOr(editor.view.get().viewport.zoom, 1));
    const dx = (point.x - startPoint.x) / zoom;
    const dy = (point.y - startPoint.y) / zoom;
    const moved = (from: CanvasPoint) => ({ x: from.x + dx, y: from.y + dy });
    gesture.lastNode = { ...startNode, position: moved(startNode.position), selected: true, dragging: true };
    // Starts from the positions at the press, so whatever normalizing adjusted in the last move
    // isn't carried into this one.
    const nodes = editor.nodes().map((node) => {
      const from = startPositions.get(node.id);
      return from ? { ...node, position: moved(from) } : node;
    });
    editor.replaceNodes(editor.normalizeCanvasFlowNodes(nodes, { smartBindings: startNode.type !== ARROW_NODE }));
    editor.handleCanvasNodeDrag(event, gesture.lastNode);
  }

  private startPinch(): void {
    const { editor } = this;
    const startViewport = editor.view.get().viewport;
    const { focus, spread } = this.fingers();
    this.gesture = {
      mode: "pinch",
      startPoint: focus,
      startViewport,
      startDistance: spread,
      startFocusFlow: {
        x: (focus.x - startViewport.x) / startViewport.zoom,
        y: (focus.y - startViewport.y) / startViewport.zoom,
      },
    };
    editor.view.set({ marquee: null });
  }

  /**
   * Scales by how far the fingers have spread, then shifts the board so that the focus point stays
   * under them. With canvas x 100 between the fingers, zoom 2 and a spread from 100 to 150, the
   * zoom becomes 3; if the focus is now at 320, the viewport's x is 320 - 100 * 3 = 20.
   */
  private pinch({ startViewport, startDistance, startFocusFlow }: PinchGesture): void {
    // One finger of the two is up, and the other stays where it is.
    if (this.pointers.size < 2) return;
    const { focus, spread } = this.fingers();
    const zoom = (startViewport.zoom * spread) / startDistance;
    this.editor.setViewport({
      x: focus.x - startFocusFlow.x * zoom,
      y: focus.y - startFocusFlow.y * zoom,
      zoom,
    });
  }

  private moveOnBoard(gesture: BoardGesture, event: CanvasPointerEvent): void {
    const { editor } = this;
    const { startPoint, startViewport } = gesture;
    const point = this.pointOf(event);
    if (!gesture.moved) {
      if (distance(startPoint, point) <= PAN_THRESHOLD) return;
      clearTimeout(this.longPress);
      if (gesture.mode === "outside-selection") editor.select([]);
      // Stored as a new object, which the check below reads from the field: the parameter still
      // has the old mode.
      this.gesture = { ...gesture, mode: gesture.mode === "select" ? "select" : "pan", moved: true };
    }
    if (this.gesture?.mode !== "select") {
      editor.setViewport({
        x: startViewport.x + point.x - startPoint.x,
        y: startViewport.y + point.y - startPoint.y,
        zoom: startViewport.zoom,
      });
      return;
    }
    const marquee = rectBetween(startPoint, point);
    const { x, y, zoom } = editor.view.get().viewport;
    // The marquee is in board pixels, the nodes in canvas units. With the viewport at x -100 and
    // zoom 2, a marquee at 50 that is 80 wide covers canvas x 75 to 115.
    const area = {
      x: (marquee.x - x) / zoom,
      y: (marquee.y - y) / zoom,
      width: marquee.width / zoom,
      height: marquee.height / zoom,
    };
    editor.view.set({ marquee });
    // Selects afresh on each move, so nodes drop out again when the marquee shrinks.
    editor.select(
      editor
        .nodes()
        .filter((node) => !node.hidden && overlaps(flowNodeToCanvasNode(node), area))
        .map(({ id }) => id),
    );
  }

  /**
   * Needs at least two fingers down. A map keeps the order of insertion, so a third finger has no
   * say while the first two stay. The spread is at least 1, which spares the pinch a division by
   * zero when both touch the same spot.
   */
  private fingers(): { readonly focus: CanvasPoint; readonly spread: number } {
    const [a, b] = [...this.pointers.values()] as [CanvasPoint, CanvasPoint];
    return {
      focus: this.fromCorner({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }),
      spread: Math.max(1, distance(a, b)),
    };
  }

  private pointOf({ clientX, clientY }: CanvasPointerEvent): CanvasPoint {
    return this.fromCorner({ x: clientX, y: clientY });
  }

  private fromCorner({ x, y }: CanvasPoint): CanvasPoint {
    const { left = 0, top = 0 } = this.editor.element()?.getBoundingClientRect() ?? {};
    return { x: x - left, y: y - top };
  }

  /** The component would drag and zoom by the same touches. It hears of them after the press, and so never. */
  private keepFromComponent(board: HTMLElement): void {
    if (this.guarded.has(board)) return;
    this.guarded.add(board);
    // Runs in the capture phase, before the touch reaches anything inside the board; controls
    // still get theirs. It doesn't prevent the default, so the listeners can be passive.
    const keep = (event: Event) => {
      if (event.target instanceof Element && !event.target.closest(CONTROLS)) event.stopPropagation();
    };
    for (const type of ["touchstart", "touchmove"]) {
      board.addEventListener(type, keep, { capture: true, passive: true });
    }
    // A finger that rests on the board may select yet. It gets the menu once it leaves.
    const wait = (event: Event) => {
      const mode = this.gesture?.mode;
      if (!mode || mode === "node" || mode === "outside-selection") return;
      event.preventDefault();
      event.stopPropagation();
    };
    board.addEventListener("contextmenu", wait, { capture: true });
  }
}

/**
 * Edges that merely touch count: a node that ends at x 100 overlaps an area that begins there.
 */
function overlaps(a: CanvasRect, b: CanvasRect): boolean {
  return a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;
}

function distance(a: CanvasPoint, b: CanvasPoint): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}

function finiteOr(value: number, fallback: number): number {
  return Number.isFinite(value) ? value : fallback;
}
