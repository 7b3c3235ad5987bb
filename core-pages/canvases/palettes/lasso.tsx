/*
 * Lets a pointer held with Alt select nodes by a drawn shape, and draws that shape while it grows.
 * A press starts a gesture and adds the listeners that live as long as it does; moves append
 * points; the release ends the gesture and applies it to the nodes. Points are kept twice, in flow
 * coordinates for finding nodes and relative to the container for drawing. Escape, a cancelled
 * pointer or unmounting ends it without selecting.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { appendLassoPoint, MIN_LASSO_POINTS, nodesInLasso, nodesUnderStroke } from "./lasso-shapes";

/** Where Alt and a press mean something else. */
const EXCLUDED =
  ".canvas-palette, .canvas-view-palette, .canvas-bottom-palette, .canvas-selection-palette, .canvas-palette-popover, .canvas-finder, .canvas-arrow-endpoint, .canvas-annotation-resize-control, .canvas-resize-handle, .canvas-card-map, input, textarea, [contenteditable=true]";

export interface CanvasLassoOverlayProps {
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly screenToFlow: (point: CanvasPoint) => CanvasPoint;
  readonly getNodes: () => CanvasNodeList;
  readonly getSelectedIds: () => readonly string[];
  readonly onSelect: (ids: readonly string[]) => void;
}

/**
 * The mode is settled at the press; letting go of Shift later does not change it.
 */
interface Gesture {
  readonly pointerId: number;
  readonly mode: "lasso" | "scrub";
  readonly flowPoints: readonly CanvasPoint[];
  readonly screenPoints: readonly CanvasPoint[];
}

/** Selects with Alt: by drawing around cards or, with Shift too, by crossing them. */
export function CanvasLassoOverlay(props: CanvasLassoOverlayProps) {
  const [gesture, setGesture] = useState<Gesture | null>(null);
  // The effect runs once for a container, so its handlers read the callbacks from here to get
  // those of the latest render.
  const newest = useRef(props);
  newest.current = props;
  const { containerRef } = props;

  useEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    // The handlers need the gesture at once, while React state changes only with the next render.
    // `show` keeps the two in step.
    let current: Gesture | null = null;
    let listening = new AbortController();
    const show = (next: Gesture | null) => {
      current = next;
      setGesture(next);
    };
    // One abort takes off all the listeners that the press added.
    const end = () => {
      listening.abort();
      show(null);
    };
    const pointOf = (event: PointerEvent): CanvasPoint => {
      const box = container.getBoundingClientRect();
      return { x: event.clientX - box.left, y: event.clientY - box.top };
    };
    const flowPointOf = (event: PointerEvent) => newest.current.screenToFlow({ x: event.clientX, y: event.clientY });

    const move = (event: PointerEvent) => {
      if (!current || event.pointerId !== current.pointerId) return;
      event.preventDefault();
      event.stopPropagation();
      // The points for finding nodes are thinned by distance; those for drawing are all kept.
      show({
        ...current,
        flowPoints: appendLassoPoint(current.flowPoints, flowPointOf(event)),
        screenPoints: [...current.screenPoints, pointOf(event)],
      });
    };
    const release = (event: PointerEvent) => {
      if (!current || event.pointerId !== current.pointerId) return;
      event.stopPropagation();
      // Read before `end`, which sets the gesture to null.
      const { mode, flowPoints } = current;
      end();
      skipNextClick();
      applyLasso(newest.current, mode, flowPoints);
    };
    const press = (event: PointerEvent) => {
      const { target } = event;
      // A second pointer cannot start a gesture while one is running, and touch is left to the
      // board.
      if (current || !event.altKey || event.button !== 0 || event.pointerType === "touch") return;
      if (!(target instanceof Element) || !container.contains(target) || target.closest(EXCLUDED)) return;
      event.preventDefault();
      event.stopPropagation();
      listening = new AbortController();
      const options = { capture: true, signal: listening.signal };
      window.addEventListener("pointermove", move, options);
      window.addEventListener("pointerup", release, options);
      window.addEventListener("pointercancel", (cancel) => cancel.pointerId === current?.pointerId && end(), options);
      window.addEventListener(
        "keydown",
        (key) => {
          // Stopped here, so that the same Escape does not also reach what lies below the window.
          if (key.key !== "Escape") return;
          key.stopPropagation();
          end();
        },
        options,
      );
      show({
        pointerId: event.pointerId,
        mode: event.shiftKey ? "scrub" : "lasso",
        flowPoints: [flowPointOf(event)],
        screenPoints: [pointOf(event)],
      });
    };
    // On the window, because only there it comes before everything that takes the press for a drag.
    window.addEventListener("pointerdown", press, { capture: true });
    return () => {
      listening.abort();
      window.removeEventListener("pointerdown", press, { capture: true });
    };
  }, [containerRef]);

  if (!gesture) return null;
  // A gesture begins with one point, so the first is there from the first drawing on.
  const [first, ...others] = gesture.screenPoints;
  const line = others.map(({ x, y }) => `L ${x} ${y}`).join(" ");
  return (
    <svg className={`canvas-lasso-overlay is-${gesture.mode}`} aria-hidden="true">
      <path d={`M ${first!.x} ${first!.y} ${line}${gesture.mode === "lasso" ? " Z" : ""}`} />
    </svg>
  );
}

/** The click that follows the release would clear what was just selected. */
function skipNextClick(): void {
  const skip = (event: Event) => event.stopPropagation();
  window.addEventListener("click", skip, { capture: true });
  // If no click follows, the timer takes the listener away before it could swallow a later,
  // unrelated one.
  setTimeout(() => window.removeEventListener("click", skip, { capture: true }), 0);
}

function applyLasso(
  { getNodes, getSelectedIds, onSelect }: CanvasLassoOverlayProps,
  mode: Gesture["mode"],
  points: readonly CanvasPoint[],
): void {
  // Hidden nodes are left out, since a shape could otherwise select what nobody sees.
  const nodes = getNodes()
    .filter((node) => !node.hidden)
    .map(flowNodeToCanvasNode);
  // Crossing adds to the selection, and the set drops ids that were already in it; even a single
  // point counts, so a press without a move adds the node under it. Drawing around replaces the
  // selection, but a shape with fewer than three points leaves it as it was.
  if (mode === "scrub") onSelect([...new Set([...getSelectedIds(), ...nodesUnderStroke(nodes, points)])]);
  else if (points.length >= MIN_LASSO_POINTS) onSelect(nodesInLasso(nodes, points));
}
