// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import type { ActiveNoteTarget } from "./active-note-target";
import { meantNote } from "./meant-note";

/**
 * The active target is set straight on globalThis, so it outlasts a test unless it is deleted.
 */
const holder = globalThis as { __quimbelActiveNoteTarget?: ActiveNoteTarget };
afterEach(() => {
  delete holder.__quimbelActiveNoteTarget;
  document.body.replaceChildren();
});

// Each row gives the selector of the focused element, whether the target has `holdOpen`, and the
// note expected.
it.each([
  ["a row of the file list", "#row", true, "row"],
  ["the text of a floating pane", "#float", true, "float"],
  ["nothing, after a floating pane", "body", true, "float"],
  ["nothing, after a tab", "body", false, "tab"],
  ["another part of the page", "#page", true, "tab"],
  ["a folder", "#folder", true, null],
])("means the note that belongs to what has the focus: %s", (_, selector, isFloating, expected) => {
  // The folder has a row key but no note id, so the answer is null and doesn't fall back to the
  // tab.
  document.body.innerHTML = `<p id="row" data-note-id="row"></p><p id="float"></p><p id="page"></p><p id="folder" data-row-key="a"></p>`;
  const pane = document.querySelector("#float");
  holder.__quimbelActiveNoteTarget = {
    noteId: "float",
    // Only the pane itself is owned, so the focus on `#page` means the tab even while `holdOpen`
    // is set.
    ownsEventTarget: (node) => node === pane,
    ...(isFloating && { holdOpen: () => undefined }),
  };
  expect(meantNote(document.querySelector(selector), { noteId: "tab" })).toBe(expected);
});

it("means no note of a tab that lies behind another page", () => {
  holder.__quimbelActiveNoteTarget = { noteId: "behind", ownsEventTarget: () => false };
  expect([meantNote(document.body, { pdfPath: "Bill.pdf" }), meantNote(null, {})]).toEqual([null, null]);
});
