import { useRef, useSyncExternalStore } from "react";
import type { CanvasEditorInternals, CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardView } from "../contracts/view";

/** Follows a part of the view. The component is drawn again when that part is another one. */
export function useBoardView<T>(editor: CanvasEditorInternals, select: (view: CanvasBoardView) => T): T {
  return useSyncExternalStore(editor.view.subscribe, () => select(editor.view.get()));
}

/** Follows the nodes. With `select`, give something that stays the same while nothing changed for you. */
export function useBoardNodes(editor: CanvasEditorInternals): CanvasNodeList;
export function useBoardNodes<T>(editor: CanvasEditorInternals, select: (nodes: CanvasNodeList) => T): T;
export function useBoardNodes<T>(editor: CanvasEditorInternals, select?: (nodes: CanvasNodeList) => T) {
  // A selection that makes something new each time is asked once for each list, or it would never come to rest.
  const last = useRef<{ nodes: CanvasNodeList; select: unknown; value: unknown } | null>(null);
  return useSyncExternalStore(editor.subscribeNodes, () => {
    const nodes = editor.nodes();
    if (last.current?.nodes !== nodes || last.current.select !== select) {
      last.current = { nodes, select, value: select ? select(nodes) : nodes };
    }
    return last.current.value;
  });
}
