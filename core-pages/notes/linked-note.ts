/*
 * Offers one action that opens the page's new-file dialog, or the shell's where the page has none.
 */
import { linkInnerForNote } from "../../ui/editor/kit/block-links/link-text";
import { beginningWith } from "../../ui/note-actions/linked-note";
import { shellActions } from "../../ui/shell/workspace-renderer/records/shell-actions";
import type { NoteExtraFactory } from "./contracts";

/** Makes a new note that begins with a link to this one. */
export const createLinkedNote: NoteExtraFactory = ({ noteId, data, ctx }) => ({
  actions: [
    {
      label: "New linked note…",
      icon: "new-file",
      run() {
        // Looked up at the press, so the link is made from the note's current data; without a file
        // no dialog opens.
        const meta = data.getFile(noteId);
        if (meta) (ctx.openNewFileDialog ?? shellActions.newNoteFromShell)?.(beginningWith(linkInnerForNote(meta)));
      },
    },
  ],
  dispose() {},
});
