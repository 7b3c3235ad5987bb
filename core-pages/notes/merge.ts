/*
 * Offers merging where the note qualifies, and afterwards leads the page to the note that was
 * merged into.
 */
import { isMergeableNote, mergeOpenNote } from "../../ui/note-actions/merge-notes";
import type { NoteExtraFactory } from "./contracts";

/** Appends the note to another one. */
export const createMerge: NoteExtraFactory = ({ noteId, data, ctx }) => ({
  actions: [
    {
      label: "Merge into another note…",
      icon: "arrow-right",
      isAvailable: () => {
        const meta = data.getFile(noteId);
        return meta ? isMergeableNote(meta) : false;
      },
      run: async () => {
        const targetId = await mergeOpenNote(data, noteId);
        // Without a target id the page stays on this note.
        if (targetId) ctx.navigate("notes", { noteId: targetId });
      },
    },
  ],
  dispose() {},
});
