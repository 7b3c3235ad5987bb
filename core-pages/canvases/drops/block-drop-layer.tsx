import { useEffect } from "react";
import type { CanvasLayerProps } from "../contracts/editor";

/** Hears of blocks that are dragged out of a note's editor over the board. They are no drags of the browser's. */
export function BlockDropLayer({ editor }: CanvasLayerProps) {
  useEffect(() => {
    const drag = (event: Event) => editor.handleCanvasBlockDrag(event as CustomEvent);
    const drop = (event: Event) => void editor.handleCanvasBlockDrop(event as CustomEvent);
    document.addEventListener("quimbel:canvas-block-drag", drag);
    document.addEventListener("quimbel:canvas-block-drop", drop);
    return () => {
      document.removeEventListener("quimbel:canvas-block-drag", drag);
      document.removeEventListener("quimbel:canvas-block-drop", drop);
    };
  }, [editor]);
  return null;
}
