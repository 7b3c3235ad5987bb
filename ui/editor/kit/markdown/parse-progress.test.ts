// @vitest-environment happy-dom
import { syntaxTree } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { editorKeyBindings } from "../key-bindings";
import { structureIndexField } from "../structure/structure-index";
import { openMarkedEditor } from "../test-editor";
import { noteMarkdown } from "./language";

// A faked clock must not last into the next test, since the parser's time limits are read from it.
afterEach(() => vi.restoreAllMocks());

/**
 * Goes through the DOM like a real key: event observers such as `parseBeforeCommands` would miss a
 * command that is called directly.
 */
function pressEnter(view: EditorView): void {
  view.contentDOM.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
}

it.each([
  ["a short note", "# Clothes\n- two shirts\n- socks|"],
  ["a long note", `${"Above\n\n".repeat(300)}- socks|\n\n${"Below\n\n".repeat(300)}`],
])("knows all of %s after a key for which the machine stood still", (_, text) => {
  const view = openMarkedEditor(text);
  // Each look at the clock finds another second gone, so a limit in milliseconds is over by the
  // second look. The parser has to get through between two looks.
  let now = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => (now += 1000));
  view.dispatch(view.state.replaceSelection("!"));
  expect(syntaxTree(view.state).length).toBe(view.state.doc.length);
});

it("goes on with a list that the parser has not reached yet", () => {
  // With the clock at a standstill, the speed of the machine has no say in how far the first parse
  // gets.
  vi.spyOn(Date, "now").mockReturnValue(Date.now());
  const doc = `${"Above\n\n".repeat(1000)}- socks`;
  const extensions = [noteMarkdown, structureIndexField, editorKeyBindings];
  const view = new EditorView({ state: EditorState.create({ doc, selection: { anchor: doc.length }, extensions }) });
  onTestFinished(() => view.destroy());
  expect(syntaxTree(view.state).length).toBeLessThan(doc.length);
  pressEnter(view);
  expect(view.state.sliceDoc(doc.length)).toBe("\n- ");
});
