import type { ChangeSpec, TransactionSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../shared/error-message";
import { copyTextAction } from "../../kit/copy-text-action";
import { showToast } from "../../kit/toast";
import { mergeBodies } from "../../note-session/merge-bodies";
import { liveBodyText } from "../../vault/live/file-bytes";
import { editorNotePart, editorSourceNoteId, editorVault } from "./state-values";
import { documentText } from "./structure/document-text";

/**
 * Writes a text that had to be made ready first, such as the link to a file that is stored. Whoever drops a long film goes on
 * to another note meanwhile: the one that was left gets its link all the same.
 */
export async function insertLate(
  view: EditorView,
  text: string,
  spec: TransactionSpec & { readonly changes: ChangeSpec },
): Promise<void> {
  const { state } = view;
  if (view.dom.isConnected && !state.readOnly) {
    view.dispatch(spec);
    return;
  }
  try {
    const noteId = state.facet(editorSourceNoteId);
    const vault = state.facet(editorVault);
    if (!vault || !noteId || state.facet(editorNotePart)) throw new Error("The text was closed meanwhile.");
    const before = documentText(state.doc);
    const after = documentText(state.changes(spec.changes).apply(state.doc));
    const insert = (body: string) => mergeBodies(before, liveBodyText(body), after);
    await vault.applyStructuralBody(noteId, insert, { source: "late-insertion", isUndoStep: true });
  } catch (error) {
    const message = `What you added could not be written into its note. ${messageOf(error)}`;
    showToast({ message, action: copyTextAction(() => text), duration: 0 });
  }
}
