/*
 * Draws the knob at one end of an arrow and turns pointer and keyboard input into calls to the
 * board. A press opens a drag, moves report to it, and a release or cancel closes it; the drag
 * lives in a ref, so following the pointer causes no render here. The knob doesn't move itself: it
 * stands where the point prop puts it. Drags report client coordinates, whereas key presses report
 * a relative step.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef } from "react";
import type { ArrowEnd, CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasNodeCallbacks } from "../contracts/node-data";
import { LARGE_NUDGE_STEP, NUDGE_STEP } from "./constants";

export interface ArrowEndpointHandleProps
  extends Pick<CanvasNodeCallbacks, "onArrowEndpointDrag" | "onArrowEndpointNudge"> {
  readonly arrowId: string;
  readonly endpoint: ArrowEnd;
  /** In the arrow's own coordinates. */
  readonly point: CanvasPoint;
}

interface EndpointDrag {
  readonly element: Element;
  readonly pointerId: number;
  /**
   * The latest position seen, in client coordinates; a cancelled drag ends with it.
   */
  lastPoint: CanvasPoint;
}

/**
 * Directions of length one, with y growing downwards. Other keys find no entry here.
 */
const NUDGES: Readonly<Record<string, CanvasPoint>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** The knob by which one end of a selected arrow is moved. */
export function ArrowEndpointHandle(props: ArrowEndpointHandleProps) {
  const { arrowId, endpoint, point, onArrowEndpointDrag, onArrowEndpointNudge } = props;
  const drag = useRef<EndpointDrag | null>(null);
  const label = endpoint === "start" ? "Move arrow start" : "Move arrow end";

  // biome-ignore lint/correctness/useExhaustiveDependencies: a drag belongs to the end with which it began
  useEffect(() => () => letGo(drag), [arrowId, endpoint]);

  function press(event: PointerEvent): void {
    // Only the main button of the primary pointer starts a drag, so a second finger can't replace
    // a running one.
    if (event.button !== 0 || !event.isPrimary) return;
    stop(event);
    const lastPoint = clientPoint(event);
    drag.current = { element: event.currentTarget, pointerId: event.pointerId, lastPoint };
    // With the pointer captured, moves and the release still arrive here when the pointer has left
    // the small knob.
    capture(event.currentTarget, event.pointerId);
    onArrowEndpointDrag(arrowId, endpoint, "start", lastPoint);
  }

  function move(event: PointerEvent): void {
    // Also turns away plain hovering: without a drag the left side is undefined and equals no
    // pointer id.
    if (drag.current?.pointerId !== event.pointerId) return;
    stop(event);
    drag.current.lastPoint = clientPoint(event);
    onArrowEndpointDrag(arrowId, endpoint, "move", drag.current.lastPoint);
  }

  function end(event: PointerEvent, isCancelled: boolean): void {
    if (drag.current?.pointerId !== event.pointerId) return;
    stop(event);
    // A cancel event needn't carry a useful position, so the last known one stands in.
    const point = isCancelled ? drag.current.lastPoint : clientPoint(event);
    // The drag is cleared before the board hears of its end, so a later event of the same pointer
    // finds nothing to end twice.
    letGo(drag);
    onArrowEndpointDrag(arrowId, endpoint, isCancelled ? "cancel" : "end", point);
  }

  function pressKey(event: KeyboardEvent): void {
    const nudge = NUDGES[event.key];
    // Escape leads out, and commands such as undo are meant for the board.
    if (event.key === "Escape" || event.ctrlKey || event.metaKey || event.altKey) return;
    // Stopped even for keys that don't nudge, so that a plain key pressed on the knob doesn't also
    // act on the handlers around it.
    event.stopPropagation();
    if (!nudge) return;
    event.preventDefault();
    const step = event.shiftKey ? LARGE_NUDGE_STEP : NUDGE_STEP;
    onArrowEndpointNudge(arrowId, endpoint, { x: nudge.x * step, y: nudge.y * step });
  }

  return (
    <button
      type="button"
      className="canvas-arrow-endpoint nodrag nowheel"
      style={{ left: point.x, top: point.y }}
      aria-label={label}
      title={label}
      onClick={(event) => event.stopPropagation()}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={(event) => end(event, false)}
      onPointerCancel={(event) => end(event, true)}
      onKeyDown={pressKey}
    />
  );
}

function letGo(drag: { current: EndpointDrag | null }): void {
  // Also runs as effect cleanup, when there may be no drag; the empty object then leaves both
  // values undefined.
  const { element, pointerId } = drag.current ?? {};
  drag.current = null;
  if (!element || pointerId === undefined) return;
  try {
    element.releasePointerCapture(pointerId);
  } catch {
    // The pointer is gone already.
  }
}

function capture(element: Element, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId);
  } catch {
    // The pointer is gone already.
  }
}

function stop(event: PointerEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

function clientPoint({ clientX, clientY }: PointerEvent): CanvasPoint {
  return { x: clientX, y: clientY };
}
