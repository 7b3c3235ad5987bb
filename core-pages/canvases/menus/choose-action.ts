import { DEFAULT_ITEM_CARD_SIZE, defaultSizeForType, ITEM_CARD_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasEditorInternals } from "../contracts/editor";
import { CANVAS_ACTIONS, type CanvasAction, SELECTION_MODE } from "./canvas-actions";

/** A tool is taken up, or put down again; anything else happens at once. */
export function chooseAction(editor: CanvasEditorInternals, action: CanvasAction): void {
  const { tool: active, selectionMode } = editor.view.get();
  const { tool } = action;
  if (tool === SELECTION_MODE) editor.view.set({ selectionMode: !selectionMode });
  else if (tool) editor.view.set({ tool: tool === active ? "select" : tool });
  else addInView(editor, action);
}

/** What puts into view what the tool in hand would put where one presses; undefined with a tool that adds nothing. */
export function commandOfTool({ view }: CanvasEditorInternals): ((editor: CanvasEditorInternals) => void) | undefined {
  const action = CANVAS_ACTIONS.find(({ tool, paletteOnly }) => tool === view.get().tool && !paletteOnly);
  if (!action) return undefined;
  return (editor) => {
    editor.view.set({ tool: "select" });
    addInView(editor, action);
  };
}

function addInView(editor: CanvasEditorInternals, { id, tool, adds }: CanvasAction): void {
  const size = defaultSizeForType(adds ?? tool ?? ITEM_CARD_NODE);
  editor.runCanvasAction(id, editor.insertionPoint(size, size.width > DEFAULT_ITEM_CARD_SIZE.width));
}

/** The action of a letter on the keyboard. */
export function actionOfKey(key: string): CanvasAction | undefined {
  return CANVAS_ACTIONS.find(({ shortcut }) => shortcut?.toLowerCase() === key);
}
