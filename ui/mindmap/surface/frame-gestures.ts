import type { MindmapViewport } from "../contracts/view-state";
import type { Point } from "../routing/geometry";
import { polylineHitElements } from "./lasso-hits";
import type { SurfaceSession } from "./surface-session";

/** A press in one of these is theirs. */
const CONTROLS = "button:not(.canvas-mindmap-heading-label), input, textarea, .cm-editor";
const FLOATING = ".canvas-mindmap-overlay-palette, .canvas-mindmap-bulk-toolbar, .canvas-mindmap-view-toolbar";
const NODES = ".canvas-mindmap-heading, .canvas-mindmap-preview";
const ZOOM_PER_PIXEL = 0.0022;
const ZOOM_PER_LINE = 0.08;
/** A press that moves less is a click. */
const CLICK_REACH = 4;

type Gesture =
  | {
      readonly kind: "pan";
      readonly start: Point;
      readonly view: MindmapViewport;
      readonly isBackground: boolean;
      /** The node that was pressed with the secondary button. */
      readonly asked: string | null;
    }
  | { readonly kind: "lasso"; readonly start: Point; readonly isAdding: boolean };

/** Panning, zooming and drawing lassos: what presses on the map's ground mean, and those that nodes pass on. */
export class FrameGestures {
  private gesture: (Gesture & { readonly pointerId: number; hasMoved: boolean }) | null = null;
  private readonly touches = new Map<number, Point>();
  private pinch: number | null = null;
  /** While the space bar is held, every drag moves the map. */
  isSpaceHeld = false;
  hasPannedWithSpace = false;

  constructor(private readonly session: SurfaceSession) {}

  get isActive(): boolean {
    return this.gesture !== null;
  }

  /** Takes a press if it is the map's. A node that passes on its own says so. */
  press(event: PointerEvent, { isFromNode = false } = {}): void {
    if (event.pointerType === "touch") this.touches.set(event.pointerId, this.session.framePoint(event));
    if (event.button > 2) return;
    const wantsPan = isFromNode || this.isSpaceHeld;
    const isPrimary = event.button === 0;
    const taken = isPrimary && !wantsPan ? `${NODES}, ${CONTROLS}, button, ${FLOATING}` : `${CONTROLS}, ${FLOATING}`;
    const target = event.target instanceof Element ? event.target : null;
    if (!isFromNode && target?.closest(taken)) return;
    event.preventDefault();
    event.stopPropagation();
    if (this.touches.size > 1) {
      this.abandon();
      return;
    }
    if (this.gesture) return;

    const { session } = this;
    const isFine = event.pointerType !== "touch" && !matchMedia("(pointer: coarse)").matches;
    const start = session.framePoint(event);
    const base = { pointerId: event.pointerId, hasMoved: false, start };
    if (isPrimary && !wantsPan && (session.state.selectMode || isFine)) {
      this.gesture = { ...base, kind: "lasso", isAdding: event.shiftKey };
    } else {
      const asked = event.button === 2 ? nodeIdAt(target) : null;
      const isBackground = isPrimary && !wantsPan;
      this.gesture = { ...base, kind: "pan", view: session.viewport.get(), isBackground, asked };
    }
    session.root?.setPointerCapture(event.pointerId);
    session.root?.focus({ preventScroll: true });
    if (this.gesture.kind === "pan") session.root?.classList.add("is-panning");
  }

  move(event: PointerEvent): void {
    const point = this.session.framePoint(event);
    if (this.touches.has(event.pointerId)) {
      this.touches.set(event.pointerId, point);
      if (this.touches.size === 2) this.pinchTo();
    }
    const { gesture, session } = this;
    if (gesture?.pointerId !== event.pointerId) return;
    const { start } = gesture;
    if (!gesture.hasMoved && Math.hypot(point.x - start.x, point.y - start.y) < CLICK_REACH) return;
    gesture.hasMoved = true;
    if (gesture.kind === "pan") {
      if (this.isSpaceHeld) this.hasPannedWithSpace = true;
      const { x, y, zoom } = gesture.view;
      session.viewport.move({ x: x + point.x - start.x, y: y + point.y - start.y, zoom });
      return;
    }
    const points = [...(session.state.lasso?.points ?? [session.toWorld(start)]), session.toWorld(point)];
    const before = gesture.isAdding ? session.snapshot.selectionIds : [];
    session.store.set({ lasso: { points, hits: new Set([...before, ...this.hitsOf(points)]) } });
  }

  /** The end of a press. One that hasn't moved on the ground selects nothing, and so ends every selection. */
  release(event: PointerEvent, isCancelled = false): void {
    this.touches.delete(event.pointerId);
    if (this.touches.size < 2) this.pinch = null;
    const { gesture, session } = this;
    if (gesture?.pointerId !== event.pointerId) return;
    const { lasso } = session.state;
    this.abandon();
    if (isCancelled) return;
    if (gesture.kind === "pan" && gesture.asked !== null && !gesture.hasMoved) {
      session.select(gesture.asked);
      session.store.set({ wantsPalette: true });
      session.focusSoon();
    } else if (lasso) selectNodes(session, [...lasso.hits]);
    else if (!gesture.hasMoved && (gesture.kind === "lasso" || gesture.isBackground)) {
      if (session.snapshot.selectionIds.length > 0) session.controller.selectMany([]);
      session.select(null);
    }
  }

  /** Ends what is going on, as if it had never begun. */
  abandon(): void {
    const { root, store } = this.session;
    const pointerId = this.gesture?.pointerId;
    if (pointerId !== undefined && root?.hasPointerCapture(pointerId)) root.releasePointerCapture(pointerId);
    root?.classList.remove("is-panning");
    this.gesture = null;
    store.set({ lasso: null });
  }

  /** The wheel zooms to where the pointer is. */
  wheel(event: WheelEvent): void {
    // On a canvas the wheel belongs to the canvas until somebody works in this map.
    const isInCard = this.session.props.transforms.outerZoom !== undefined;
    if (isInCard && !this.session.root?.contains(document.activeElement)) return;
    event.preventDefault();
    event.stopPropagation();
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? ZOOM_PER_PIXEL : ZOOM_PER_LINE;
    // A pinch on a touchpad comes as a wheel with Ctrl, in smaller steps.
    const strength = event.ctrlKey ? 4 : 1;
    this.session.viewport.zoomAt(this.session.framePoint(event), Math.exp(-event.deltaY * unit * strength));
  }

  private hitsOf(points: readonly Point[]): readonly string[] {
    const nodes = this.session.snapshot.model.nodes.filter(({ kind }) => kind === "heading" || kind === "block");
    return polylineHitElements(nodes, points);
  }

  private pinchTo(): void {
    const [a, b] = [...this.touches.values()];
    if (!a || !b) return;
    const distance = Math.max(1, Math.hypot(a.x - b.x, a.y - b.y));
    const middle = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
    if (this.pinch !== null) this.session.viewport.zoomAt(middle, distance / this.pinch);
    this.pinch = distance;
  }
}

function nodeIdAt(target: Element | null): string | null {
  return target?.closest<HTMLElement>("[data-mindmap-node-id]")?.dataset["mindmapNodeId"] ?? null;
}

/** One node is simply selected; several are a selection with a toolbar of its own. */
export function selectNodes(session: SurfaceSession, ids: readonly string[]): void {
  const { controller } = session;
  controller.selectMany(ids.length > 1 ? ids : []);
  controller.select(ids.at(-1) ?? null);
  if (ids.length === 1) session.focusSoon();
}
