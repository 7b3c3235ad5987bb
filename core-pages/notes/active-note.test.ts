// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { EditorPane } from "../../ui/editor/pane/contracts";
import { getActiveNoteTarget } from "../../ui/shell/active-note-target";
import { publishActiveNote } from "./active-note";

function openNote(noteId: string, isShown: () => boolean = () => true) {
  const root = Object.assign(document.createElement("div"), { checkVisibility: isShown });
  const pane = { getPaneEl: () => root, getEditor: () => ({}) } as unknown as EditorPane;
  return { root, close: publishActiveNote(noteId, pane) };
}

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
