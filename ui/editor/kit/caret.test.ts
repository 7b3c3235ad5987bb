// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { caretPosition, caretTracking } from "./caret";
import { openMarkedEditor } from "./test-editor";

it("draws a note that was only opened as if nobody wrote in it", () => {
  const view = openMarkedEditor("|![[Plan]]", caretTracking);
  const focusing = view.state.facet(EditorView.focusChangeEffect).flatMap((effect) => effect(view.state, true) ?? []);
  view.dispatch({ effects: focusing });
  view.dispatch({ changes: { from: 0, insert: "from elsewhere " } });
  expect(caretPosition(view.state)).toBe(-1);
  view.dispatch({ selection: { anchor: 3 } });
  expect(caretPosition(view.state)).toBe(3);
});
