import { EditorView, ViewPlugin } from "@codemirror/view";

/** Lets an editor know what is selected while nobody may write in it: its text is then a page's like any other. */
export const readOnlySelection = ViewPlugin.define((view) => {
  const page = view.dom.ownerDocument;
  const follow = () => {
    if (view.state.facet(EditorView.editable)) return;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = page.getSelection() ?? {};
    if (!anchorNode || !focusNode || !isOwn(view, anchorNode) || !isOwn(view, focusNode)) return;
    try {
      const anchor = view.posAtDOM(anchorNode, anchorOffset);
      const head = view.posAtDOM(focusNode, focusOffset);
      const { main } = view.state.selection;
      if (anchor !== main.anchor || head !== main.head) {
        view.dispatch({ selection: { anchor, head }, userEvent: "select" });
      }
    } catch {
      // What is selected stands beside the text.
    }
  };
  page.addEventListener("selectionchange", follow);
  return { destroy: () => page.removeEventListener("selectionchange", follow) };
});

/** Not in an editor within this one. */
function isOwn(view: EditorView, node: Node): boolean {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest(".cm-content") === view.contentDOM;
}
