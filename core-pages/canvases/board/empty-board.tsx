import type { CanvasLayerProps } from "../contracts/editor";
import { useBoardNodes, useBoardView } from "./use-board";

/** What a canvas is for, as long as nothing lies on it. */
export function EmptyBoard({ editor }: CanvasLayerProps) {
  const isEmpty = useBoardNodes(editor, (nodes) => nodes.length === 0);
  const isReady = useBoardView(editor, ({ status }) => status === "ready");
  if (!isEmpty || !isReady) return null;
  return (
    <p className="canvas-empty-board">
      Lay out notes, pictures and thoughts beside each other. Drag them here from Files, or choose a tool below.
    </p>
  );
}
