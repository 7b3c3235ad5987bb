import type { ChangeSpec, TransactionSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { copyTextAction } from "../../../shell/kit/copy-text-action";
import { showToast } from "../../../shell/kit/toast";
import { mergeBodies } from "../../../shell/note-session/merge-bodies";
import { getWorkspaceScope } from "../../../vault/data-layer/workspace-scope";
import { liveBodyText } from "../../../vault/live/file-bytes";
import { editorNotePart, editorSourceNoteId } from "../state-values";
import { documentText } from "../structure/document-text";

/**
 * Writes the links to files that had to be stored first. Whoever drops a long film goes on to another note meanwhile: the
 * one that was left gets its link all the same.
 */
export async function insertLate(
  view: EditorView,
  links: string,
  spec: TransactionSpec & { readonly changes: ChangeSpec },
): Promise<void> {
  const { state } = view;
  if (view.dom.isConnected && !state.readOnly) {
    view.dispatch(spec);
    return;
  }
  try {
    const noteId = state.facet(editorSourceNoteId);
    const { dataLayer } = getWorkspaceScope();
    if (!dataLayer || !noteId || state.facet(editorNotePart)) throw new Error("The text was closed meanwhile.");
    const before = documentText(state.doc);
    const after = documentText(state.changes(spec.changes).apply(state.doc));
    const insert = (body: string) => mergeBodies(before, liveBodyText(body), after);
    await dataLayer.applyStructuralBody(noteId, insert, { source: "stored-file" });
  } catch (error) {
    const message = `What you added is stored, but could not be shown in its note. ${messageOf(error)}`;
    showToast({ message, action: copyTextAction(() => links), duration: 0 });
  }
}
