/*
 * Connects the board's pointer and drag events to one drag tracker and one touch tracker, made
 * once for each call. The drag tracker keeps its record between events, so start, step and stop
 * have to reach the same instance.
 */
import type { CanvasEditorInternals, GestureOperations } from "../contracts/editor";
import { NodeDragging } from "./node-dragging";
import { TouchGestures } from "./touch-gestures";

/** Dragging nodes, and fingers on the board. */
export function gestureOperations(editor: CanvasEditorInternals): GestureOperations {
  const dragging = new NodeDragging(editor);
  const touches = new TouchGestures(editor);
  return {
    handleCanvasTouchStart: (event) => touches.start(event),
    handleCanvasTouchMove: (event) => touches.move(event),
    handleCanvasTouchEnd: (event, isCancelled) => touches.end(event, isCancelled),
    handleCanvasNodeDragStart: (event, node) => dragging.start(event, node),
    handleCanvasNodeDrag: (event, node) => dragging.step(event, node),
    handleCanvasNodeDragStop: (event, node) => dragging.stop(event, node),
  };
}
