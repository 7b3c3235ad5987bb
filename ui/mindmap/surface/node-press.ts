/*
 * Turns a press on a node into a selection and, after a short way, into one of two drags.
 * pressNode listens on the window until the pointer has moved far enough or is let go; then either
 * startHierarchyDrag takes over, or dragPosition, which previews the new place frame by frame and
 * commits it on release. The listeners of each stage hang on an AbortController, so one abort ends
 * them together.
 */
import type { MindmapLayoutNode } from "../contracts/layout";
import type { FrameGestures } from "./frame-gestures";
import { startHierarchyDrag } from "./hierarchy-drag";
import type { SurfaceSession } from "./surface-session";

const OWN_CONTROLS =
  ".canvas-mindmap-hierarchy-grip, button, input, textarea, select, [contenteditable=true], [role=textbox]";
/** A press that moves this far is a drag. */
const DRAG_REACH = 5;

/** A press on a node: it selects, and once it moves far enough it drags the node. True when the press is taken. */
export function pressNode(
  { session, gestures }: { readonly session: SurfaceSession; readonly gestures: FrameGestures },
  event: PointerEvent,
  id: string,
): boolean {
  if (event.button !== 0 || (event.target instanceof Element && event.target.closest(OWN_CONTROLS))) return false;
  const node = session.node(id);
  if (!node) return false;
  if (gestures.isSpaceHeld) {
    gestures.press(event, { isFromNode: true });
    return true;
  }
  session.select(id);
  const canRestructure = node.kind !== "root" && node.capabilities.hierarchyDrag && session.isWritable;
  const canPosition = isPositioned(session, node);
  if (!canRestructure && !canPosition) return true;

  const pressed = new AbortController();
  const options = { capture: true, signal: pressed.signal };
  const move = (moved: PointerEvent) => {
    if (moved.pointerId !== event.pointerId) return;
    // Measured as a straight line from the press: 3 right and 4 down make 5, which starts the
    // drag.
    if (Math.hypot(moved.clientX - event.clientX, moved.clientY - event.clientY) < DRAG_REACH) return;
    pressed.abort();
    // Alt chooses placing by hand when both drags are possible. dragPosition gets the first press,
    // not this move, so the way already gone counts too.
    if ((moved.altKey && canPosition) || !canRestructure) dragPosition(session, event, id);
    else startHierarchyDrag(session, moved, id);
  };
  const end = ({ pointerId }: PointerEvent) => pointerId === event.pointerId && pressed.abort();
  window.addEventListener("pointermove", move, options);
  window.addEventListener("pointerup", end, options);
  window.addEventListener("pointercancel", end, options);
  return true;
}

/** Whether a node can be given a place by hand: its heading needs an anchor, or room for one in the note. */
function isPositioned(session: SurfaceSession, node: MindmapLayoutNode): boolean {
  if (node.kind !== "heading" || node.focusRoot || session.snapshot.focus) return false;
  return session.props.capabilities.layoutWritable && (node.blockId !== null || session.isWritable);
}

/** Moves a heading over the map with the pointer, and keeps it where it is let go. */
function dragPosition(session: SurfaceSession, press: PointerEvent, id: string): void {
  const node = session.node(id);
  const element = session.meter.elementOf(id);
  if (!node || !element) return;
  const { pointerId } = press;
  const start = session.toWorld(session.framePoint(press));
  let position = { x: node.x, y: node.y };
  let frame = 0;
  const dragging = new AbortController();
  const options = { capture: true, signal: dragging.signal };
  const end = () => {
    dragging.abort();
    cancelAnimationFrame(frame);
  };
  const move = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    event.preventDefault();
    event.stopPropagation();
    const point = session.toWorld(session.framePoint(event));
    // Counted from the start and not from the last move, so rounding errors don't add up. A node
    // at x 100, pressed at world x 40 and now at 55.4, goes to 115. World points keep this right
    // at other zooms.
    position = { x: Math.round(node.x + point.x - start.x), y: Math.round(node.y + point.y - start.y) };
    // Several moves in one frame lead to one preview with the latest position.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      session.controller.previewPosition(id, position);
    });
  };
  const release = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    event.stopPropagation();
    end();
    // The call of end has cancelled a preview that was still waiting, so the last position is
    // shown here before it is saved.
    session.controller.previewPosition(id, position);
    const { onMove } = session.props;
    void session.report(onMove ? onMove(node, position) : session.controller.commitPosition(id, position));
  };
  const cancel = (event: Event) => {
    // Serves pointercancel and the keyboard alike: keys other than Escape pass through.
    if (event instanceof KeyboardEvent && event.key !== "Escape") return;
    event.stopPropagation();
    end();
    session.controller.clearPreviewPosition(id);
  };
  window.addEventListener("pointermove", move, options);
  window.addEventListener("pointerup", release, options);
  window.addEventListener("pointercancel", cancel, options);
  window.addEventListener("keydown", cancel, options);
}
