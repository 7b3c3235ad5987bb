// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { copyWithoutContext } from "../kit/commands/copied-text";
import { nestedEditorExtensions } from "../kit/nested-editors";
import { editorAncestorNotes, editorNestingDepth, editorSourceNoteId } from "../kit/state-values";
import { openMarkedEditor } from "../kit/test-editor";
import { draggedWords } from "./dragged-words";
import "./create-editor";

// The editor being built belongs to note "c" at depth 1 below "a" and "b". Its facets must count
// itself in as well: depth 2, and "c" appended to the ancestors, so that a note embedded further
// in can find "c" in the list.
it("tells an embedded note's editor where it stands, so that no note is shown inside itself", () => {
  const extensions = nestedEditorExtensions({ vault: null, sourceId: "c", depth: 1, ancestors: ["a", "b"] });
  const view = new EditorView({ state: EditorState.create({ doc: "# Inside", extensions }) });
  expect(view.state.facet(editorSourceNoteId)).toBe("c");
  expect(view.state.facet(editorNestingDepth)).toBe(2);
  expect(view.state.facet(editorAncestorNotes)).toEqual(["a", "b", "c"]);
  view.destroy();
});

it("moves items that are dragged out of an editor within the text", () => {
  const view = openMarkedEditor("|", draggedWords);
  const inner = openMarkedEditor("- |one\n- two|", draggedWords, copyWithoutContext);
  // The inner editor's DOM stands within the outer one's, so its bubbling dragstart passes through
  // the outer editor too.
  view.dom.append(inner.dom);
  // The drop position is fixed at 0, since happy-dom lays nothing out.
  Object.assign(view, { posAtCoords: () => 0, focus() {} });
  const dataTransfer = { getData: () => "- one\n- two", setData: () => {} };
  // The dragstart has to come first: the drop must empty the inner editor as well as fill the
  // outer one.
  for (const [type, target] of [["dragstart", inner] as const, ["drop", view] as const]) {
    const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer });
    target.contentDOM.dispatchEvent(event);
  }
  expect([view, inner].map(({ state }) => state.doc.toString())).toEqual(["- one\n- two", "- "]);
});
