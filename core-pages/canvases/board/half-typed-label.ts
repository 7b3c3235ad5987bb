import { type RefObject, useLayoutEffect } from "react";
import { asPlainObject } from "../../../shared/json/values";
import { forgetWords, HalfTyped, leftWords, type TypingPlace } from "../../../ui/note-session/half-typed";
import type { CanvasEditorCore, CanvasNodeList } from "../contracts/editor";
import type { CanvasNodeCallbacks } from "../contracts/node-data";
import { useCanvasEditor } from "./editor-context";

/** Where the words of a node stand: "label" on an arrow, "title" above a frame. */
type LabelName = "label" | "title";

interface HalfTypedLabel {
  readonly nodeId: string;
  readonly name: LabelName;
  readonly words: string;
}

/** One label of a canvas is written at a time. */
function labelPlace(canvasId: string): TypingPlace {
  return { at: "label", noteId: canvasId };
}

/** Keeps a label on this device while it is written. The board gets it at the end. */
export function useKeptLabel(
  field: RefObject<HTMLInputElement | HTMLTextAreaElement | null>,
  nodeId: string,
  name: LabelName,
): void {
  const { canvasId } = useCanvasEditor();
  useLayoutEffect(() => {
    const element = field.current;
    if (!element) return;
    const before = element.value;
    const label = (): HalfTypedLabel => ({ nodeId, name, words: element.value });
    let half: HalfTyped | null = null;
    const typed = () => {
      half ??= new HalfTyped(labelPlace(canvasId), () => JSON.stringify(label()));
      half.typed();
    };
    element.addEventListener("input", typed);
    return () => {
      element.removeEventListener("input", typed);
      if (!half) return;
      // Escape may have put the old words there, and then nothing is saved.
      if (element.value === before) half.forget();
      else typed();
      half.dispose();
    };
  }, [canvasId, field, nodeId, name]);
}

/** Writes the label that somebody was writing as the window ended. They can take it back as any other step. */
export function writeLeftLabel(
  { canvasId, nodes }: Pick<CanvasEditorCore, "canvasId" | "nodes">,
  { onNodePropsChange, onArrowStyleChange }: Pick<CanvasNodeCallbacks, "onNodePropsChange" | "onArrowStyleChange">,
): void {
  const left = leftLabel(canvasId);
  if (!left || forgetWrittenLabel(canvasId, nodes())) return;
  const { nodeId, name, words } = left;
  const change = name === "label" ? onArrowStyleChange : onNodePropsChange;
  change(nodeId, { [name]: words.trim() });
}

/** Forgets the label once the canvas's file has it, or no longer its node. */
export function forgetWrittenLabel(canvasId: string, saved: CanvasNodeList): boolean {
  const left = leftLabel(canvasId);
  if (!left) return false;
  const { nodeId, name, words } = left;
  const node = saved.find(({ id }) => id === nodeId);
  const isOver = !node || (name === "title" && words.trim() === "") || (node.data.props[name] ?? "") === words.trim();
  if (isOver) forgetWords(labelPlace(canvasId));
  return isOver;
}

function leftLabel(canvasId: string): HalfTypedLabel | null {
  const text = leftWords(labelPlace(canvasId));
  const { nodeId, name, words } = asPlainObject(JSON.parse(text ?? "null"));
  const isLabel = typeof nodeId === "string" && typeof words === "string" && (name === "label" || name === "title");
  return isLabel ? { nodeId, name, words } : null;
}
