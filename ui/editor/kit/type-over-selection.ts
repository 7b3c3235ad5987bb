import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { TextRange } from "./contracts/view-modes";

/** Tells which word of the new selection is seen, where that holds the word's format, too. */
export const selectFormattedWord = StateEffect.define<TextRange>();

const formattedWord = StateField.define<TextRange | null>({
  create: () => null,
  update(word, { effects, docChanged, startState, newSelection }) {
    const selected = effects.find((effect) => effect.is(selectFormattedWord));
    if (selected) return selected.value;
    return docChanged || !newSelection.eq(startState.selection) ? null : word;
  },
});

/** Who types over a bold word means the word. */
function keepFormat(view: EditorView): void {
  const word = view.state.field(formattedWord, false);
  if (word && !view.state.readOnly) view.dispatch({ selection: { anchor: word.from, head: word.to } });
}

/**
 * Writes what is typed in the place of the selection. The browser would do so among the elements on the screen, where
 * hidden text and drawn blocks make it leave line breaks behind or write beside them.
 */
const typeOver = EditorView.domEventHandlers({
  beforeinput({ inputType, data, isComposing }, view) {
    if (inputType === "insertText" && data && !isComposing) keepFormat(view);
    const { state } = view;
    const { main, ranges } = state.selection;
    if (inputType !== "insertText" || !data || isComposing || main.empty || ranges.length > 1) return false;
    const insert = () => state.update(state.replaceSelection(data), { userEvent: "input.type", scrollIntoView: true });
    const isHandled = state
      .facet(EditorView.inputHandler)
      .some((handle) => handle(view, main.from, main.to, data, insert));
    if (!isHandled) view.dispatch(insert());
    return true;
  },
  // An input method writes among the elements all the same. Where it takes the end of bold words along, its first letter
  // would end the format, and stay beside the finished word. So what is selected there goes before.
  compositionstart(_, view) {
    const { state } = view;
    const word = state.field(formattedWord, false);
    if (word && !state.readOnly) {
      view.dispatch({ changes: word, selection: { anchor: word.from }, userEvent: "input.type" });
      return;
    }
    const { main, ranges } = state.selection;
    const { anchorNode, focusNode } = view.contentDOM.ownerDocument.getSelection() ?? {};
    const isWithinLine = main.from > state.doc.lineAt(main.from).from;
    if (state.readOnly || main.empty || ranges.length > 1 || !isWithinLine || anchorNode === focusNode) return;
    view.dispatch(state.replaceSelection(""), { userEvent: "input.type" });
    // What may not go stays, and the word comes behind it.
    if (!view.state.selection.main.empty) view.dispatch({ selection: { anchor: view.state.selection.main.to } });
  },
});

export const typeOverSelection: Extension = [formattedWord, typeOver];
