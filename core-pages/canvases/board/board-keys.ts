import type { KeyboardEvent } from "react";
import { clamp } from "../../../shared/clamp";
import { commandKey } from "../../../ui/kit/command-key";
import { keepTyping } from "../../../ui/kit/keep-typing";
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import { shellActions } from "../../../ui/records/workspace/shell-actions";
import type { CanvasEditorInternals } from "../contracts/editor";
import { beginEditing } from "../editor/begin-editing";
import { commandOfTool } from "../menus/choose-action";
import { goToViewport } from "../menus/viewport-history";
import { letterKeys } from "./letter-keys";

export const MIN_ZOOM = 0.1;
export const MAX_ZOOM = 4;

/** A map on a card has keys of its own. What it has no use for is the window's. */
export const TYPING = "input, textarea, select, [contenteditable]:not([contenteditable=false]), .canvas-card-map";

/** The board's own keys. What is typed into a card belongs to the card. */
export function handleBoardKey(editor: CanvasEditorInternals, event: KeyboardEvent): void {
  const { target, key } = event;
  if (event.defaultPrevented || (target instanceof Element && target.closest(TYPING))) return;
  if (letterKeys.press(editor, event)) {
    // Held down, it moves the view; on a button it is a press.
    if (key === " ") return;
    event.preventDefault();
    event.stopPropagation();
    return;
  }
  const command = key === "Enter" ? commandOfEnter(editor, target) : commandOf(event);
  if (!command) return;
  if (key === "Escape" && !leaveOne(editor)) return;
  event.preventDefault();
  event.stopPropagation();
  command(editor);
}

/** With Alt, an arrow goes to another page; the component would move the selected cards with it. */
export function leaveAltArrowsToTheWindow(event: KeyboardEvent): void {
  const { target, key, altKey, nativeEvent } = event;
  if (!altKey || !key.startsWith("Arrow") || !(target instanceof Element && target.matches(".react-flow__node")))
    return;
  shellActions.handleGlobalKeydown?.(nativeEvent);
  event.stopPropagation();
}

type Command = (editor: CanvasEditorInternals) => void;

/** On the board or on a card itself, not on a button in them. */
function commandOfEnter(editor: CanvasEditorInternals, target: EventTarget): Command | null {
  const card = target instanceof Element && target.matches(".react-flow__node") ? target : null;
  if (!card && target !== editor.element()) return null;
  const id = card?.getAttribute("data-id") ?? "";
  const isEndOfArrow = card && editor.view.get().tool === "arrow" && editor.node(id)?.type !== ARROW_NODE;
  if (isEndOfArrow) return () => editor.chooseArrowEnd(id);
  return commandOfTool(editor) ?? (card && (() => beginEditing(editor, id)));
}

function commandOf(event: KeyboardEvent): Command | null {
  const hasModifier = event.ctrlKey || event.metaKey;
  const key = commandKey(event);
  if (!hasModifier) return event.altKey || event.shiftKey ? null : (PLAIN[key] ?? null);
  if (key === "z") return event.shiftKey ? redo : undo;
  return event.shiftKey || event.altKey ? null : (WITH_MODIFIER[key] ?? null);
}

const remove: Command = (editor) => editor.removeCanvasNodes(editor.selectedIds());
const undo: Command = (editor) => goThroughHistory(editor, "undo");
const redo: Command = (editor) => goThroughHistory(editor, "redo");
const PLAIN: Readonly<Record<string, Command>> = { delete: remove, backspace: remove, escape: () => {} };
const WITH_MODIFIER: Readonly<Record<string, Command>> = {
  y: redo,
  a: (editor) => editor.select(editor.nodes().flatMap((node) => (node.hidden ? [] : [node.id]))),
  "=": (editor) => zoomBy(editor, 1.2),
  "+": (editor) => zoomBy(editor, 1.2),
  "-": (editor) => zoomBy(editor, 1 / 1.2),
  "0": (editor) => editor.fitNodes(),
  "[": (editor) => goToViewport(editor, "back"),
  "]": (editor) => goToViewport(editor, "forward"),
};

/** The next keys wait for it: what they do would be taken back in place of what was done before. */
function goThroughHistory(editor: CanvasEditorInternals, direction: "undo" | "redo"): void {
  const handOverTyping = keepTyping();
  void editor.applyCanvasUndoRedo(direction).finally(() => handOverTyping(editor.element() !== null));
}

/** Zooms around the middle of the board. */
export function zoomBy(editor: CanvasEditorInternals, factor: number): void {
  zoomTo(editor, editor.view.get().viewport.zoom * factor);
}

export function zoomTo(editor: CanvasEditorInternals, wanted: number): void {
  const { x, y, zoom } = editor.view.get().viewport;
  const next = clamp(wanted, MIN_ZOOM, MAX_ZOOM);
  const box = editor.element()?.getBoundingClientRect();
  const [midX, midY] = box ? [box.width / 2, box.height / 2] : [0, 0];
  const ratio = next / zoom;
  editor.setViewport({ x: midX - (midX - x) * ratio, y: midY - (midY - y) * ratio, zoom: next }, { duration: 120 });
}

/** Leaves what one is in, the innermost first. False when there is nothing to leave. */
function leaveOne(editor: CanvasEditorInternals): boolean {
  const { view } = editor;
  const { menu, isFinderOpen, connectionsOf, editingId, tool, selectionMode, fannedPileId } = view.get();
  if (menu) view.set({ menu: null });
  else if (connectionsOf) view.set({ connectionsOf: null });
  else if (isFinderOpen) view.set({ isFinderOpen: false });
  else if (editingId) view.set({ editingId: null });
  else if (tool !== "select" || selectionMode) view.set({ tool: "select", selectionMode: false });
  else if (fannedPileId) view.set({ fannedPileId: null });
  else if (editor.selectedIds().length > 0) editor.select([]);
  else return false;
  return true;
}
