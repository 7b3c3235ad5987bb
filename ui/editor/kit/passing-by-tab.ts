import type { Extension, Transaction } from "@codemirror/state";
import { EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { followTabKey } from "../../kit/tab-key";
import { isCaretPlaced, placesCaret } from "./caret";

/**
 * In a text, Tab indents. Who comes there by Tab, or by opening the note, and neither types nor moves the caret is on
 * the way to something else, and leaves by Tab, too. Only an empty text is there to be written.
 */
export const passingByTab: Extension = [
  ViewPlugin.define((view) => {
    const listening = new AbortController();
    const { signal } = listening;
    const isTabbing = followTabKey(signal);
    let hasPressed = false;
    const pass = (isPassing: boolean) => {
      hasPressed = false;
      view.setTabFocusMode(isPassing);
    };
    const hearKey = ({ key }: KeyboardEvent) => {
      hasPressed ||= key !== "Tab" && key !== "Shift";
    };
    const enter = () => pass(isTabbing() || (view.state.doc.length > 0 && !isCaretPlaced(view.state)));
    view.contentDOM.addEventListener("focus", enter, { signal });
    view.contentDOM.addEventListener("keydown", hearKey, { capture: true, signal });
    view.contentDOM.addEventListener("blur", () => pass(false), { signal });
    view.contentDOM.addEventListener("pointerdown", () => pass(false), { signal });
    return {
      update({ transactions }: ViewUpdate) {
        // The browser itself puts a caret into a text that gets the focus, and tells of it later.
        const isWriting = (transaction: Transaction) => hasPressed || transaction.docChanged;
        if (transactions.some((transaction) => placesCaret(transaction) && isWriting(transaction))) pass(false);
      },
      destroy: () => listening.abort(),
    };
  }),
  EditorView.contentAttributes.of(({ state }) =>
    state.readOnly ? null : { "aria-description": "Tab indents. Escape, then Tab leaves the text." },
  ),
];
