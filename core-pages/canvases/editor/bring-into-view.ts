/*
 * Compares the corners of the nodes' common bounds with the board's edges, both in screen
 * coordinates, and fits the view if one lies outside. Without a board element or any known node,
 * nothing happens.
 */
import type { CanvasEditorInternals } from "../contracts/editor";
import { flowNodesBounds } from "./node-forms";

/** Moves the view to nodes that don't lie in it whole. */
export function bringIntoView(editor: CanvasEditorInternals, ids: readonly string[]): void {
  const board = editor.element()?.getBoundingClientRect();
  const bounds = flowNodesBounds(ids.flatMap((id) => editor.node(id) ?? []));
  if (!board || !bounds) return;
  const start = editor.flowToScreen(bounds);
  const end = editor.flowToScreen({ x: bounds.x + bounds.width, y: bounds.y + bounds.height });
  const isInView = start.x >= board.left && start.y >= board.top && end.x <= board.right && end.y <= board.bottom;
  if (!isInView) editor.fitNodes(ids);
}
