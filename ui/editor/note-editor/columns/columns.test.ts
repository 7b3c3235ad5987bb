// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it, vi } from "vitest";
import { buildColumnsRegionText } from "../../../note/structure/column-edits";
import { columnsExtension } from "./columns-extension";

/**
 * Trimmed, so that the last marker ends the string and "after" stands in the line right below it.
 */
const region = buildColumnsRegionText().trimEnd();
/**
 * "before" and its line break take 7 characters, so the region runs from 7 to 7 + region.length.
 * The offsets in the tests count on this.
 */
const text = `before\n${region}\nafter`;
const lines = region.split("\n");

/**
 * The view has no parent in the document. Each test destroys its own view, since nothing does so
 * after it.
 */
function openNote(doc = text) {
  const controller = {
    insertAtActiveColumnCursor: () => false,
    setContentFilterState: () => {},
    handleParentArrow: () => false,
    mountRegion: vi.fn(),
    unmountRegion: vi.fn(),
  };
  const state = EditorState.create({ doc, extensions: columnsExtension(controller) });
  return { controller, view: new EditorView({ state }) };
}

// The last value tells whether the change goes through. Behind the last marker a line break
// passes, but a letter doesn't, as it would join the marker's line. A change without a user event
// may replace everything.
it.each([
  ["typing on a marker", { from: 10, insert: "x" }, "input.type", false],
  ["typing at the end of the line above", { from: 6, insert: "x" }, "input.type", true],
  ["a line below the last marker", { from: 7 + region.length, insert: "\n" }, "input", true],
  ["a letter behind the last marker", { from: 7 + region.length, insert: "x" }, "input.type", false],
  [
    "deleting from column to column",
    { from: 7 + lines[0]!.length + 1 + lines[1]!.length, to: 7 + region.length },
    "delete",
    false,
  ],
  ["pasting over the whole note", { from: 0, to: text.length, insert: "new" }, "input.paste", false],
  ["text from elsewhere", { from: 0, to: text.length, insert: "new" }, undefined, true],
])("keeps markers whole: %s", (_, change, userEvent, passes) => {
  const { view } = openNote();
  view.dispatch({ changes: change, userEvent });
  // Each of these changes would alter the text, so an equal text means that it was refused.
  expect(view.state.doc.toString() !== text).toBe(passes);
  view.destroy();
});

// Offsets count in the text before the change, and 8 + region.length takes the line break below
// the region along. The last case starts behind the first line and would leave that line alone in
// the note.
it.each([
  [
    "a move within the note",
    [
      { from: 0, insert: `${region}\n\n` },
      { from: 7, to: 8 + region.length },
    ],
    true,
  ],
  ["a move into another note", { from: 7, to: 8 + region.length }, true],
  ["a move of half of them", { from: 7 + lines[0]!.length, to: 8 + region.length }, false],
])("keeps columns whole, too: %s", (_, changes, passes) => {
  const { view } = openNote();
  view.dispatch({ changes, userEvent: "move.drag" });
  expect(view.state.doc.toString() !== text).toBe(passes);
  view.destroy();
});

it("tells why a selection across columns stays", () => {
  const { view } = openNote();
  view.dispatch({ changes: { from: 0, to: text.length }, userEvent: "delete.selection" });
  expect(document.body.textContent).toContain("Columns can't be deleted");
  view.destroy();
});

it("draws a region once, however its text changes, and gives it back at the end", () => {
  const { view, controller } = openNote();
  const element = view.dom.querySelector(".columns-region-widget");
  // The offset is the start of the region's third line. Content differs but the layout doesn't, so
  // updateDOM keeps the element.
  view.dispatch({ changes: { from: 7 + lines[0]!.length + 1 + lines[1]!.length + 1, insert: "typed in a column\n" } });
  expect(view.dom.querySelector(".columns-region-widget")).toBe(element);
  expect(controller.mountRegion).toHaveBeenCalledTimes(1);
  // Without a user event even the whole note may go, and the widget's destroy hands its element
  // back.
  view.dispatch({ changes: { from: 0, to: view.state.doc.length } });
  expect(controller.unmountRegion).toHaveBeenCalledWith(element);
  view.destroy();
});
