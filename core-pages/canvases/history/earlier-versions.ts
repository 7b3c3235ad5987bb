/*
 * Hands the open canvas to the shared version list, along with a callback that writes the editor's
 * pending saves when called.
 */
import { openBoardVersions } from "../../../ui/note-actions/earlier-versions";
import type { CanvasEditorInternals } from "../contracts/editor";

/** Offers the earlier boards of a canvas. */
export function openEarlierVersions(editor: CanvasEditorInternals, anchor: Element): Promise<void> {
  const { canvasId: noteId, data } = editor;
  return openBoardVersions({ noteId, kind: "canvas", data, flush: () => editor.flushSaves() }, anchor);
}
