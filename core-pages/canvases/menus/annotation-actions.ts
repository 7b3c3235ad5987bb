/*
 * Handles the entries of an annotation's menu, starting from the trimmed text of the node. A
 * question goes straight to the assistant, while both kinds of extraction ask for a destination
 * and then let the shared extraction code write the note. That code calls back into the board to
 * swap the annotation for a card, and the callback answers whether the swap took place. The board
 * can change while the dialog is open, so the node is read again at that point.
 */
import { messageOf } from "../../../shared/error-message";
import { openWhenLoaded } from "../../../ui/kit/keep-typing";
import { showToast } from "../../../ui/kit/toast";
import { newNoteDialogOptions } from "../../../ui/note-actions/new-note-options";
import { createTemplates } from "../../../ui/note-actions/templates";
import { textIds } from "../../../ui/records/canvas/memberships";
import { makeItemCardNode } from "../../../ui/records/canvas/node-factories";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import { shellActions } from "../../../ui/records/workspace/shell-actions";
import { hasPage } from "../../../ui/records/workspace/workspace-state";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { AnnotationAction } from "./canvas-actions";

/** Does something with the text of an annotation. */
export async function runAnnotationAction(
  editor: CanvasEditorInternals,
  action: AnnotationAction,
  nodeId: string,
): Promise<void> {
  // A node that is gone and one without text both end up as the empty string, so one check covers
  // them.
  const text = String(editor.node(nodeId)?.data.props["text"] ?? "").trim();
  if (text === "") {
    showToast({ message: "This annotation has no text yet." });
    return;
  }
  if (action === "ask-ai") {
    if (!shellActions.openAiForQuestion) showToast({ message: "The assistant isn't available." });
    shellActions.openAiForQuestion?.({ question: text, scope: { type: "file", fileId: editor.canvasId } });
    return;
  }
  try {
    // Awaited here so that a failed import, dialog or write reaches the catch below and becomes a
    // toast.
    await extract(editor, action === "extract-new" ? "new" : "existing", nodeId, text);
  } catch (error) {
    showToast({ message: `The text could not be extracted: ${messageOf(error)}` });
  }
}

/** Moves the text into a note. A card of that note takes the place of the annotation. */
async function extract(
  editor: CanvasEditorInternals,
  mode: "new" | "existing",
  nodeId: string,
  text: string,
): Promise<void> {
  const { data } = editor;
  const templates = createTemplates(data);
  const ports = { data, templates, newNoteOptions: () => newNoteDialogOptions(data, templates, hasPage) };
  // The promise is kept because it is used twice: to open the dialog, and again below to get
  // performExtraction from the same module.
  const extraction = import("../../../ui/note-actions/extract-selection");
  const destination = await openWhenLoaded(extraction, ({ chooseExtractionDestination }) =>
    chooseExtractionDestination(ports, { mode, sourceNoteId: editor.canvasId, selectedText: text }),
  );
  // No destination means that nothing was chosen, so neither note nor board is touched.
  if (!destination) return;
  const { performExtraction } = await extraction;
  await performExtraction(ports, {
    sourceNoteId: editor.canvasId,
    selectedText: text,
    destination,
    sourceText: () => "",
    removeFromSource(_replacement, id, takeBack) {
      const annotation = editor.node(nodeId);
      // It says something else by now, or may not be moved: both texts stay.
      if (!annotation || isCanvasNodeLocked(annotation.data)) return false;
      // Compared after trimming, just as the text was first read, so added spaces at the ends
      // don't count as a change.
      if (String(annotation.data.props["text"] ?? "").trim() !== text) return false;
      const card = makeItemCardNode({ kind: "meta", id }, annotation.position);
      // The card joins the frame that listed the annotation; without this it would lie there
      // without belonging to the frame. With no such frame the set part of the patch stays empty.
      const frame = editor.nodes().find(({ data: { props } }) => textIds(props["childIds"]).includes(nodeId));
      const props = frame?.data.props;
      const childIds = [...textIds(props?.["childIds"]), card.id];
      const set = frame ? { [frame.id]: { props: { ...props, childIds } } } : {};
      if (!editor.applyPatch({ add: [card], set, remove: [nodeId] })) return false;
      // Registered only once the patch went through, and tied to the new card, so that undoing the
      // card also runs takeBack.
      if (takeBack) editor.whenNodeUndone(card.id, takeBack);
      return true;
    },
  });
}
