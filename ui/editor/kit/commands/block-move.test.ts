// @vitest-environment happy-dom
import { foldEffect } from "@codemirror/language";
import { expect, it } from "vitest";
import { foldedText, listFoldedRanges } from "../hidden-ranges";
import { headingFoldRange } from "../structure/heading-fold-range";
import { openMarkedEditor, readMarked } from "../test-editor";
import {
  applySameDocumentMove,
  type BlockMoveIntent,
  insertMovedBlock,
  planBlockMove,
  removeMovedBlock,
} from "./block-move";
import { blockRangeAtLine } from "./block-ranges";
import { moveBlockDown, moveBlockUp } from "./move-at-caret";

const open = (marked: string) => openMarkedEditor(marked, foldedText);

// Each row holds a text, the start of a line in it, and the block expected there. A heading takes
// its whole section along, with the empty line at its end; an item takes the items nested in it; a
// line inside a fence stands for the whole fence.
it.each([
  ["# A\ntext\n\n## B\n\n# C", "# A", "# A\ntext\n\n## B\n"],
  ["- a\n    - b\n- c", "- a", "- a\n    - b"],
  ["- a\n    - b\n        - c", "    - b", "    - b\n        - c"],
  ["a\nb\n\nc", "b", "a\nb"],
  ["a\n![[b.png]]\nc", "![[b", "![[b.png]]"],
  ["x\n```\n# a\n\n- b", "# a", "```\n# a\n\n- b"],
  ["> a\n> b\n\nc", "> b", "> a\n> b"],
])("finds the block of a line in %j at %j", (text, line, block) => {
  const { state } = open(`${text}|`);
  const { from, to } = blockRangeAtLine(state, text.indexOf(line));
  expect(state.sliceDoc(from, to)).toBe(block);
});

// Each row holds the text, the start of the block's line, the intent, the start of the target line
// and the text expected afterwards. In the row that puts "end" after "- a", an empty line is added
// on both sides: right below an item, words would become part of it, and right above one they
// would look like the head of its list.
it.each<[string, string, BlockMoveIntent, string, string]>([
  ["1. a\n2. b\n3. c", "3. c", "before", "1. a", "1. c\n2. a\n3. b"],
  ["1) a\n2) b\n\nend", "1) a", "after", "end", "1) b\n\nend\n1) a"],
  ["- a\n    - b\n- c\n- d", "- a", "child", "- c", "- c\n    - a\n        - b\n- d"],
  ["- a\n  - b\n- c", "- c", "child", "- a", "- a\n  - c\n  - b"],
  ["- a\n  - b\n- c", "- c", "child", "  - b", "- a\n  - b\n    - c"],
  ["- a\n    - b\n- c", "    - b", "after", "- c", "- a\n- c\n- b"],
  ["- a\n- b\n- c\n\nend", "- a", "after", "- c", "- b\n- c\n- a\n\nend"],
  ["top\n\n- a\n- b\n- c", "- c", "before", "- a", "top\n\n- c\n- a\n- b"],
  ["- a\n\n- b\n\n- c\n\nend", "- a", "after", "- c", "- b\n\n- c\n\n- a\n\nend"],
  ["- a\n- b\n\n1. c\n2. d", "- a", "before", "1. c", "- b\n\n- a\n1. c\n2. d"],
  ["- a\n- b\n\n* c\n* d", "* d", "after", "- b", "- a\n- b\n* d\n\n* c"],
  ["- a\n  - b\n\n- c\n\n- d", "- d", "before", "- c", "- a\n  - b\n\n- d\n\n- c"],
  ["# A\nx\n\n# B\ny", "# B", "before", "# A", "# B\ny\n\n# A\nx"],
  ["a\n\nb", "b", "before", "a", "b\n\na"],
  ["- a\n- b\n\nend", "- b", "before", "- a", "- b\n- a\n\nend"],
  ["a\nb\n\nc\n\nd\n", "a", "after", "c", "c\n\na\nb\n\nd\n"],
  ["# A\na\n# B\nb", "a", "before", "b", "# A\n# B\na\n\nb"],
  ["Steps:\n1. a\n2. b", "2. b", "before", "1. a", "Steps:\n1. b\n2. a"],
  ["- a\n- b\n\nend", "end", "after", "- a", "- a\n\nend\n\n- b"],
  ["1. a\n2. b\n\nend", "end", "before", "1. a", "end\n\n1. a\n2. b"],
  ["end\n\n- a", "end", "after", "- a", "- a\n\nend"],
  ["- a\n    - b\n    - c\n\nend", "end", "after", "    - b", "- a\n    - b\n\n    end\n\n    - c"],
  ["- a\n- b\n\n> end", "> end", "before", "- b", "- a\n\n> end\n\n- b"],
  ["> a\n\nend", "end", "after", "> a", "> a\n\nend"],
  ["a\n\n> end", "> end", "before", "a", "> end\n\na"],
  ["end\n\n<p>a</p>\n\nc", "end", "after", "<p>", "<p>a</p>\n\nend\n\nc"],
  ["a\n\n---\nend", "end", "before", "---", "a\n\nend\n\n---"],
])("moves in %j the block %j %s %j", (text, source, intent, target, after) => {
  const { state } = open(`${text}|`);
  const plan = planBlockMove({
    sourceState: state,
    sourceRange: blockRangeAtLine(state, text.indexOf(source)),
    targetLineFrom: text.indexOf(target),
    intent,
  });
  const { changes, changed, movedTextStart } = applySameDocumentMove(state, plan);
  expect(changes?.apply(state.doc).toString()).toBe(after);
  expect(plan.changed).toBe(after !== text);
  // The plan gets its flag from a trial of the same move, so the two have to agree.
  expect(changed).toBe(plan.changed);
  // The reported start has to lead to the moved block. It may have gained indentation on the way,
  // which the comparison leaves out.
  const moved = after.slice(movedTextStart ?? -1).trimStart();
  // Numbers are dropped on both sides, because "3. c" arrives as "1. c". The rest goes into a
  // pattern, where an unescaped bracket, as in "1) a", would be a syntax error.
  expect(moved.replace(/^\d+/, "")).toMatch(
    new RegExp(`^${source.trim().replace(/^\d+/, "").replace(/[)*.]/g, "\\$&")}`),
  );
});

// The first row passes a word that isn't an intent, hence the cast below. In the second, the
// target is nested in the item that moves. In the third, the target is a paragraph, which takes no
// children.
it.each([
  ["above", "- c", "unknown-intent"],
  ["after", "    - b", "target-inside-source"],
  ["child", "text", "target-cannot-have-child"],
])("refuses to move a block %s %j", (intent, target, reason) => {
  const text = "- a\n    - b\n- c\n\ntext";
  const { state } = open(`${text}|`);
  const sourceRange = blockRangeAtLine(state, 0);
  const targetLineFrom = text.indexOf(target);
  const plan = planBlockMove({ sourceState: state, sourceRange, targetLineFrom, intent: intent as BlockMoveIntent });
  expect(plan).toMatchObject({ changed: false, invalidReason: reason });
  // A refused plan can still be handed on: it yields no changes instead of throwing.
  expect(applySameDocumentMove(state, plan).changes).toBeNull();
});

it("moves a block from one note into another", () => {
  const source = open("5. a\n6. b\n7. c|").state;
  const target = open("1. x\n2. y|").state;
  const sourceRange = blockRangeAtLine(source, 0);
  // Two different states count as two documents, so the plan is changed without a trial, and the
  // whole move takes two calls below, each with the state of its own note.
  const plan = planBlockMove({
    sourceState: source,
    targetState: target,
    sourceRange,
    targetLineFrom: 0,
    intent: "after",
  });
  expect(insertMovedBlock(target, plan).changes?.apply(target.doc).toString()).toBe("1. x\n2. a\n3. y");
  // The list left behind counts from 1, though it began at 5.
  expect(removeMovedBlock(source, sourceRange).changes?.apply(source.doc).toString()).toBe("1. b\n2. c");
});

it("moves the section or item at the caret, with its folds and the caret", () => {
  const view = open("# A\n\n## One\nx\n\n## Tw|o\ny\n\n# B");
  const fold = headingFoldRange(view.state, view.state.doc.toString().indexOf("## One"))!;
  view.dispatch({ effects: foldEffect.of(fold) });
  moveBlockUp(view);
  expect(readMarked(view)).toBe("# A\n\n## Tw|o\ny\n\n## One\nx\n\n# B");
  // The fold was set on the section "One", which ends up below "Two". It must still cover the "x"
  // there, and not the text that now stands at its old position.
  const [folded] = listFoldedRanges(view.state);
  expect(view.state.sliceDoc(folded?.from, folded?.to).trim()).toBe("x");
  // "Two" is now the first section under "A", so another move up changes neither the text nor the
  // caret.
  moveBlockUp(view);
  expect(readMarked(view)).toBe("# A\n\n## Tw|o\ny\n\n## One\nx\n\n# B");

  // The nested item goes along with its parent, and both numbers are set anew: "1. a" arrives as
  // "2. a".
  const list = open("1. a|\n    - b\n2. c\n\nend");
  moveBlockDown(list);
  expect(readMarked(list)).toBe("1. c\n2. a|\n    - b\n\nend");
});

// One bar is a caret, two enclose a selection. A selected line first changes places within its
// paragraph, as "c" does with "b"; from the paragraph's last line, "b" goes past the next block
// and gets an empty line of its own.
it.each([
  ["up", "- a\n    - b\npa|ra", "pa|ra\n\n- a\n    - b"],
  ["down", "pa|ra\n- a\n\n    - b\n- c", "- a\n\n    - b\n- c\n\npa|ra"],
  ["up", "- a\n    - b\n|x\n\ny|", "|x\n\ny|\n\n- a\n    - b"],
  ["up", "a\n\nb\nwrap|ped\n\nc", "b\nwrap|ped\n\na\n\nc"],
  ["up", "a\nb\n|c|\nd", "a\n|c|\nb\nd"],
  ["down", "a\n|b|\n\nc", "a\n\nc\n\n|b|"],
  ["down", "# A\na|\n\n# B\nb", "# A\n\n# B\na|\n\nb"],
  ["down", "> a\n> - b|\n> - c", "> a\n> - c\n> - b|"],
  ["up", "- a\n    mo|re\n    - b", "- a\n    mo|re\n    - b"],
  ["down", "|- a\n|- b\n    - c", "- b\n    - c\n|- a|"],
] as const)("moves other blocks %s without joining them to their neighbours: %j", (direction, before, after) => {
  const view = open(before);
  // True also comes back where nothing moves, as for the words inside the item "- a", so it
  // doesn't tell whether the text has changed.
  expect((direction === "up" ? moveBlockUp : moveBlockDown)(view)).toBe(true);
  expect(readMarked(view)).toBe(after);
});
