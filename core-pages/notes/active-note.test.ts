// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import type { EditorPane } from "../../ui/editor/pane/contracts";
import { getActiveNoteTarget } from "../../ui/shell/active-note-target";
import { publishActiveNote } from "./active-note";

/**
 * The test decides through isShown whether the note is in sight, without any layout. An empty
 * object will do as the editor, since isAlive only asks that it is not null.
 */
function openNote(noteId: string, isShown: () => boolean = () => true) {
  const root = Object.assign(document.createElement("div"), { checkVisibility: isShown });
  const pane = { getPaneEl: () => root, getEditor: () => ({}) } as unknown as EditorPane;
  return { root, close: publishActiveNote(noteId, { pane }) };
}

// Focusing first and then third leaves the order second, first, third, so closing third returns to
// first although second was opened later. At the end first is alive but hidden, so closing second
// leaves no target.
it("goes back to the note in sight that was worked in before when the active one closes", () => {
  let isShown = true;
  const first = openNote("first", () => isShown);
  const second = openNote("second");
  const third = openNote("third");
  first.root.dispatchEvent(new Event("focusin"));
  expect(getActiveNoteTarget()?.noteId).toBe("first");
  third.root.dispatchEvent(new Event("focusin"));
  third.close();
  expect(getActiveNoteTarget()?.noteId).toBe("first");
  second.root.dispatchEvent(new Event("focusin"));
  isShown = false;
  second.close();
  expect(getActiveNoteTarget()).toBeNull();
  first.close();
});

// A null caret means no mousedown, so the caret is moved from 0 to the end of "Plan" before the
// gap is measured. At 5 the line before holds text and one break is enough; at 6 it is blank and
// none is needed.
it.each([
  ["below the text of a note that nobody has entered", "Plan", null, "\n\n"],
  ["on the line after a text", "Plan\n", 5, "\n"],
  ["after a blank line", "Plan\n\nmore", 6, ""],
  ["in the middle of a line", "Plan", 2, "\n\n"],
])("tells what parts a paragraph from the text before it %s", (_, doc, caret, gap) => {
  const view = new EditorView({ doc });
  const root = Object.assign(document.createElement("div"), { checkVisibility: () => true });
  root.append(view.dom);
  const pane = { getPaneEl: () => root, getEditor: () => ({ getView: () => view }) } as unknown as EditorPane;
  const close = publishActiveNote("note", { pane });
  if (caret !== null) {
    view.contentDOM.dispatchEvent(new Event("mousedown", { bubbles: true }));
    view.dispatch({ selection: { anchor: caret } });
  }
  expect(getActiveNoteTarget()?.gapBeforeParagraph?.()).toBe(gap);
  close();
  view.destroy();
});

// The editor's own answer has to come through. The view is a real one because insert reads its
// state first.
it("tells whether the note took what was to be inserted", () => {
  let isReadOnly = true;
  const view = new EditorView();
  const editor = { getView: () => view, insertAtCursor: () => !isReadOnly };
  const pane = { getPaneEl: () => document.createElement("div"), getEditor: () => editor } as unknown as EditorPane;
  const close = publishActiveNote("note", { pane });
  expect(getActiveNoteTarget()?.insert?.("> A quote")).toBe(false);
  isReadOnly = false;
  expect(getActiveNoteTarget()?.insert?.("> A quote")).toBe(true);
  close();
  view.destroy();
});
