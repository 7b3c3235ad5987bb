import { keepTyping } from "../../../ui/kit/keep-typing";
import type { CanvasEditorInternals } from "../contracts/editor";

/**
 * Once the board is drawn anew, gives the keyboard to a node, or to the board when what had it is gone. What is typed
 * before that waits for it.
 */
export function keepFocusOnBoard(editor: CanvasEditorInternals, nodeId?: string): void {
  const handOverTyping = keepTyping();
  requestAnimationFrame(() => {
    const board = editor.element();
    const node = nodeId && board?.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
    if (node) node.focus({ preventScroll: true });
    else if (document.activeElement === document.body) board?.focus({ preventScroll: true });
    handOverTyping(board !== null);
  });
}
