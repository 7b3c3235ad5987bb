// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { openMarkedEditor } from "../kit/test-editor";
import { deleteTouchedLines, toggleTaskLines } from "./line-commands";

// A mixed selection becomes tasks throughout and keeps the boxes it has. Plain lines come back,
// indent included, when all are tasks; code in a fence stays as it is.
it.each([
  ["|call\n- [ ] write|", "- [ ] call\n- [ ] write"],
  ["|- [ ] call\n  - [x] write|", "call\n  write"],
  ["|- call\n|write", "- [ ] call\nwrite"],
  ["> ca|ll", "> - [ ] call"],
  ["```\nco|de\n```", "```\ncode\n```"],
  ["|", "- [ ] "],
])("makes tasks of the lines in %j, or plain lines of tasks alone", (marked, expected) => {
  const view = openMarkedEditor(marked);
  toggleTaskLines(view);
  expect(view.state.doc.toString()).toBe(expected);
});

// The number is the caret's place afterwards. Deleting the last line also takes the break before
// it, so the caret ends at 3, behind "one".
it.each([
  ["one\nt|wo\nthree", "one\nthree", 4],
  ["one\n|two\n|three", "one\nthree", 4],
  ["one\ntw|o", "one", 3],
  ["|one\ntwo|", "", 0],
  ["|", "", 0],
])("deletes the lines touched in %j", (marked, expected, caret) => {
  const view = openMarkedEditor(marked);
  deleteTouchedLines(view);
  expect([view.state.doc.toString(), view.state.selection.main.head]).toEqual([expected, caret]);
});
