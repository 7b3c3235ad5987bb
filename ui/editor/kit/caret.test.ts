// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { caretPosition, caretTracking } from "./caret";
import { openMarkedEditor } from "./test-editor";

it("draws a note that was only opened as if nobody wrote in it", () => {
  const view = openMarkedEditor("|![[Plan]]", caretTracking);
  // Runs the registered focus effects by hand, as if the editor had gained focus; those that
  // return null are dropped.
  const focusing = view.state.facet(EditorView.focusChangeEffect).flatMap((effect) => effect(view.state, true) ?? []);
  view.dispatch({ effects: focusing });
  // This change carries neither a selection nor a user event, so the caret must still count as
  // absent, which is -1. The explicit selection below makes it count.
  view.dispatch({ changes: { from: 0, insert: "from elsewhere " } });
  expect(caretPosition(view.state)).toBe(-1);
  view.dispatch({ selection: { anchor: 3 } });
  expect(caretPosition(view.state)).toBe(3);
});

it("has its caret back as soon as a dialog returns the focus", () => {
  const view = openMarkedEditor("one\ntwo|", caretTracking);
  // What the browser does.
  getSelection()!.collapse(view.contentDOM, 0);
  // Focusing has to replace the DOM selection at the start with the editor's own caret, at 7
  // behind "two".
  view.contentDOM.focus();
  const { focusNode, focusOffset } = getSelection()!;
  expect(view.posAtDOM(focusNode!, focusOffset)).toBe(7);
});

it("shows the source at the caret to a key that follows the focus at once", () => {
  const view = openMarkedEditor("**Te|nt**", caretTracking);
  view.focus();
  view.contentDOM.dispatchEvent(new KeyboardEvent("keydown", { key: "End" }));
  // Read without waiting after the key: 4 is the caret between "Te" and "nt".
  expect(caretPosition(view.state)).toBe(4);
});
