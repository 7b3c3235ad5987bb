/*
 * Builds the operations of one editor by calling the maker of each family and spreading the
 * results into a single object. The editor's create function copies that object onto the same
 * editor, so a family can reach the others through it, but only once all of them are made.
 */
import { createArrangeOperations } from "../arrange/arrange-operations";
import { arrowOperations } from "../arrows/arrow-operations";
import { nodeChangeOperations } from "../arrows/node-changes";
import { clipboardOperations } from "../clipboard/clipboard-operations";
import { connectionOperations } from "../connections/connection-operations";
import type { CanvasEditorInternals, CanvasEditorOperations } from "../contracts/editor";
import { dropOperations } from "../drops/drop-operations";
import { createExportOperations } from "../export/export-operations";
import { gestureOperations } from "../gestures";
import { createHistoryOperations } from "../history/history-operations";
import { createMenuOperations } from "../menus/menu-operations";
import { createPileOperations } from "../piles/pile-actions";

/** Every operation on the board, by family. */
export function editorOperations(editor: CanvasEditorInternals): CanvasEditorOperations {
  // Where two families use the same name, the later one wins.
  return {
    ...createHistoryOperations(editor),
    ...createArrangeOperations(editor),
    ...createExportOperations(editor),
    ...createPileOperations(editor),
    ...createMenuOperations(editor),
    ...gestureOperations(editor),
    ...arrowOperations(editor),
    ...nodeChangeOperations(editor),
    ...dropOperations(editor),
    ...clipboardOperations(editor),
    ...connectionOperations(editor),
  };
}
