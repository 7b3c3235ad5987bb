import { StateField } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

const CLOSES_WORD = /^[.,;:!?)]$/;

/** Where the blank stands that a choice from a menu brought along, as long as the caret is right behind it. */
const addedBlank = StateField.define<number | null>({
  create: () => null,
  update(blank, transaction) {
    if (!transaction.docChanged && !transaction.selection) return blank;
    if (!transaction.docChanged || !transaction.isUserEvent("input.complete")) return null;
    const { head } = transaction.newSelection.main;
    let added: number | null = null;
    transaction.changes.iterChanges((_from, _to, _fromNow, toNow, inserted) => {
      if (toNow === head && inserted.sliceString(inserted.length - 1) === " ") added = head - 1;
    });
    return added;
  },
});

/** Whoever types on as if the choice had brought no blank gets neither two blanks nor one before a comma. */
export const typeBehindChoice = [
  addedBlank,
  EditorView.inputHandler.of((view, from, to, text) => {
    const blank = view.state.field(addedBlank);
    if (blank === null || from !== to || from !== blank + 1) return false;
    if (text === " ") {
      view.dispatch({ selection: { anchor: from } });
      return true;
    }
    if (!CLOSES_WORD.test(text)) return false;
    view.dispatch({
      changes: { from: blank, to: from, insert: text },
      selection: { anchor: from },
      userEvent: "input.type",
    });
    return true;
  }),
];
