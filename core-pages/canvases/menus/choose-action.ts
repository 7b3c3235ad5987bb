import { DEFAULT_ITEM_CARD_SIZE, defaultSizeForType, ITEM_CARD_NODE } from "../../../ui/vault/canvas/records/constants";
import type { CanvasEditorInternals } from "../contracts/editor";
import { CANVAS_ACTIONS, type CanvasAction, SELECTION_MODE } from "./canvas-actions";

/** A tool is taken up, or put down again; anything else happens at once. */
export function chooseAction(editor: CanvasEditorInternals, { id, tool, adds }: CanvasAction): void {
  const { tool: active, selectionMode } = editor.view.get();
  if (tool === SELECTION_MODE) editor.view.set({ selectionMode: !selectionMode });
  else if (tool) editor.view.set({ tool: tool === active ? "select" : tool });
  else {
    const size = defaultSizeForType(adds ?? ITEM_CARD_NODE);
    editor.runCanvasAction(id, editor.insertionPoint(size, size.width > DEFAULT_ITEM_CARD_SIZE.width));
  }
}

/** The action of a letter on the keyboard. */
export function actionOfKey(key: string): CanvasAction | undefined {
  return CANVAS_ACTIONS.find(({ shortcut }) => shortcut?.toLowerCase() === key);
}
