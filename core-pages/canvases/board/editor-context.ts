/*
 * Hands the board's editor down to the components inside it; outside a provider it throws, so
 * callers never have to handle null.
 */
import { createContext, useContext } from "react";
import type { CanvasEditorInternals } from "../contracts/editor";

export const EditorContext = createContext<CanvasEditorInternals | null>(null);

/** The editor of the board around the component. */
export function useCanvasEditor(): CanvasEditorInternals {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error("There is no board around this component.");
  return editor;
}
