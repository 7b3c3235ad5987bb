import { EditorView } from "@codemirror/view";

/**
 * Writes what is typed in the place of the selection. The browser would do so among the elements on the screen, where
 * hidden text and drawn blocks make it leave line breaks behind or write beside them.
 */
export const typeOverSelection = EditorView.domEventHandlers({
  beforeinput({ inputType, data, isComposing }, view) {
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
    const { main, ranges } = state.selection;
    const { anchorNode, focusNode } = view.contentDOM.ownerDocument.getSelection() ?? {};
    const isWithinLine = main.from > state.doc.lineAt(main.from).from;
    if (state.readOnly || main.empty || ranges.length > 1 || !isWithinLine || anchorNode === focusNode) return;
    view.dispatch(state.replaceSelection(""), { userEvent: "input.type" });
    // What may not go stays, and the word comes behind it.
    if (!view.state.selection.main.empty) view.dispatch({ selection: { anchor: view.state.selection.main.to } });
  },
});
