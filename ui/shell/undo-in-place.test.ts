// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { keepUndoInPlace } from "./undo-in-place";

it("undoes only in what has the focus", () => {
  document.body.innerHTML = `<button></button><div tabindex="0" class="note"><input></div>`;
  const [list, note, cell] = [...document.querySelectorAll<HTMLElement>("button, .note, input")] as [
    HTMLElement,
    HTMLElement,
    HTMLElement,
  ];
  // Returns false when the undo was cancelled, and true when it may go ahead.
  const undo = (target: Element) =>
    target.dispatchEvent(new InputEvent("beforeinput", { inputType: "historyUndo", bubbles: true, cancelable: true }));
  const stop = keepUndoInPlace();
  expect(undo(note)).toBe(true);
  list.focus();
  // The focus is on a button outside the note, so an undo there is stopped.
  expect(undo(note)).toBe(false);
  note.focus();
  expect(undo(note)).toBe(true);
  cell.focus();
  // A field inside the note doesn't stop the note's undo until it is marked with `otherNotes`;
  // then only the field's own goes through.
  expect(undo(note)).toBe(true);
  cell.dataset["otherNotes"] = "";
  expect([undo(note), undo(cell)]).toEqual([false, true]);

  // With the focus nowhere, the note in view is meant, and none behind its map.
  cell.blur();
  expect(undo(note)).toBe(true);
  // Replaced on this element to play a hidden note.
  note.checkVisibility = () => false;
  expect(undo(note)).toBe(false);
  stop();
});
