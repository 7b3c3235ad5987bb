// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { nestedEditorExtensions } from "../kit/nested-editors";
import { editorAncestorNotes, editorNestingDepth, editorSourceNoteId } from "../kit/state-values";
import "./create-editor";

it("tells an embedded note's editor where it stands, so that no note is shown inside itself", () => {
  const extensions = nestedEditorExtensions({ vault: null, sourceId: "c", depth: 1, ancestors: ["a", "b"] });
  const view = new EditorView({ state: EditorState.create({ doc: "# Inside", extensions }) });
  expect(view.state.facet(editorSourceNoteId)).toBe("c");
  expect(view.state.facet(editorNestingDepth)).toBe(2);
  expect(view.state.facet(editorAncestorNotes)).toEqual(["a", "b", "c"]);
  view.destroy();
});
