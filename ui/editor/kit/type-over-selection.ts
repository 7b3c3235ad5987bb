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
});
