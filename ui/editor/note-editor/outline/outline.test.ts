// @vitest-environment happy-dom
import { codeFolding } from "@codemirror/language";
import { expect, it } from "vitest";
import { listFoldedRanges } from "../../kit/hidden-ranges";
import { openMarkedEditor } from "../../kit/test-editor";
import { toggleHeadingChildren } from "./outline-actions";
import { buildOutlineRowsInRange, outlineRowAtCursor } from "./outline-rows";

/**
 * `### B` directly below `# A` skips a level, and `# no` stands inside a code fence. The list
 * after `Of these:` has no blank line before it, unlike the one at `- x`.
 */
const NOTE =
  "Top\n\n# A\n### B\nOne\ntwo\n\n- x\n    - y\n```\n# no\n\n```\n## C\n- z\n  more\n\nOf these:\n- one\n    - in\n- two\n|";

// Depth follows the nesting of headings, not their number of signs: `### B` and `## C` both get 1
// below `# A`, and their text gets 2.
it("gives each line the depth of its heading, and items within items one more", () => {
  const { state } = openMarkedEditor(NOTE);
  const rows = buildOutlineRowsInRange(state, 0, state.doc.lines);
  // Line numbers count from 0 here. " in" marks a row that isn't at the top level of its list.
  const read = rows.map(
    ({ kind, depth, lineStart, topLevel }) => `${lineStart} ${kind} ${depth}${topLevel ? "" : " in"}`,
  );
  expect(read).toEqual([
    "0 paragraph 0",
    "1 blank 0",
    "2 heading 0",
    "3 heading 1",
    "4 paragraph 2",
    "5 paragraph 2",
    "6 blank 2",
    "7 list-item 2",
    "8 list-item 3 in",
    "9 code 2",
    "13 heading 1",
    "14 list-item 2",
    "17 paragraph 2",
    // A list right below a paragraph belongs to it.
    "18 list-item 3",
    "19 list-item 4 in",
    "20 list-item 3",
  ]);
  // A part of the note reads as it does within the whole.
  for (let line = 0; line < state.doc.lines; line += 1) {
    const part = buildOutlineRowsInRange(state, line, line + 1).map(({ kind, depth }) => `${kind} ${depth}`);
    const whole = rows.filter(({ lineStart, lineEnd }) => lineStart <= line && line < lineEnd);
    expect(part, `line ${line}`).toEqual(whole.map(({ kind, depth }) => `${kind} ${depth}`));
  }
});

// The caret in a nested item has to give that item, not the one around it. An empty last line
// still counts as below its heading.
it.each([
  ["- a\n    - |b", "list-item", 1],
  ["# A\n\ntext\n|", "blank", 1],
])("knows the row at the caret in %j", (marked, kind, depth) => {
  expect(outlineRowAtCursor(openMarkedEditor(marked).state)).toMatchObject({ kind, depth });
});

it("folds all that stands directly below a heading, then shows it", () => {
  const view = openMarkedEditor("# A\n- a\n    - b\n## B\ntext\n## C\n## D\ntext|", codeFolding());
  const folded = () => listFoldedRanges(view.state).map(({ from }) => view.state.doc.lineAt(from).text);
  expect(toggleHeadingChildren(view, 0)).toBe(true);
  // `## C` is missing because nothing stands below it to fold.
  expect(folded()).toEqual(["- a", "## B", "## D"]);
  expect(toggleHeadingChildren(view, 0)).toBe(true);
  expect(folded()).toEqual([]);
  // Row 2 is the item `- b`, not a heading, so nothing is toggled.
  expect(toggleHeadingChildren(view, 2)).toBe(false);
});
