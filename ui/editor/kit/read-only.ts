import { Annotation, EditorState, type Extension, Transaction } from "@codemirror/state";
import { ySyncAnnotation } from "y-codemirror.next";

/** Marks a change that the application makes itself, such as text that came from the note's file. */
export const programmaticChange = Annotation.define<boolean>();

/**
 * Keeps the text of a read-only editor as it is, whatever command, menu, drag or widget tries to change it.
 * Text from the note's file and from other people still arrives.
 */
export const keepReadOnlyText: Extension = EditorState.changeFilter.of((transaction) => {
  if (!transaction.startState.readOnly) return true;
  return (
    transaction.annotation(programmaticChange) === true ||
    transaction.annotation(Transaction.remote) === true ||
    transaction.annotation(ySyncAnnotation) !== undefined
  );
});
