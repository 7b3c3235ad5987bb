/*
 * Draws a box over every highlighted card by turning its rectangle on the board into screen
 * pixels. The outer component reads the ids alone, so the viewport is followed just while
 * something is highlighted.
 */
import { useBoardView } from "../board/use-board";
import type { CanvasLayerProps } from "../contracts/editor";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import "./finder.css";

/** Points out the cards that something beside the board speaks of. */
export function FinderHighlights({ editor }: CanvasLayerProps) {
  const ids = useBoardView(editor, (view) => view.highlightedIds);
  return ids.length > 0 ? <Highlights editor={editor} ids={ids} /> : null;
}

function Highlights({ editor, ids }: CanvasLayerProps & { readonly ids: readonly string[] }) {
  const { x, y, zoom } = useBoardView(editor, (view) => view.viewport);
  return ids.map((id) => {
    const node = editor.node(id);
    // An id whose node has left the board draws nothing.
    if (!node) return null;
    const rect = flowNodeToCanvasNode(node);
    // At zoom 2 with x 40, a card at 100 gets left 240.
    const style = {
      left: rect.x * zoom + x,
      top: rect.y * zoom + y,
      width: rect.width * zoom,
      height: rect.height * zoom,
    };
    return <div key={id} className="canvas-finder-match" aria-hidden="true" style={style} />;
  });
}
