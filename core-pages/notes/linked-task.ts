import { shellActions } from "../../ui/records/workspace/shell-actions";
import type { NoteExtraFactory } from "./contracts";

/** Makes a task, and leaves it with its box where the caret is. */
export const createLinkedTask: NoteExtraFactory = ({ pane, ctx }) => ({
  isForText: true,
  actions: [
    {
      label: "New linked task…",
      icon: "tasks",
      isAvailable: () => !pane.isReadOnly(),
      run() {
        // The link goes to where the keys are.
        pane.getEditor()?.focus();
        (ctx.openNewFileDialog ?? shellActions.newNoteFromShell)?.({ defaultType: "task", showInsertLinkOption: true });
      },
    },
  ],
  dispose() {},
});
