// @vitest-environment happy-dom
import { deleteCharBackward, deleteCharForward, insertNewlineAndIndent } from "@codemirror/commands";
import { foldEffect } from "@codemirror/language";
import type { EditorView } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { continueMarkupOnEnter } from "../commands/continue-markup";
import { indentSelection } from "../commands/indentation";
import { deleteSelectedLines } from "../commands/lines";
import type { ContentFilterCriterion, ContentFilterSnapshot } from "../contracts/view-modes";
import { foldedText, listFoldedRanges, listHiddenRanges, revealPosition } from "../hidden-ranges";
import { headingFoldRange } from "../structure/heading-fold-range";
import { listItemFoldRange } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { openMarkedEditor, readMarked } from "../test-editor";
import { focusLine, leaveFocus, setFilterCriterion, setStructureBounds, setStructureLevel } from "../view-effects";
import { createContentFilterExtension, getContentFilterSnapshot } from "./content-filter";
import { normalizeFilterCriterion } from "./content-filter-snapshot";
import { focusMode, getFocusSnapshot } from "./focus-mode";
import { buildFocusTree } from "./focus-tree";
import { foldToggles, toggleSection } from "./folding";
import { getStructureToggleState, structureMode } from "./structure-mode";

/**
 * Set by open and read by the helpers below, so a test has to call open before it uses them.
 */
let view: EditorView;

/**
 * The | in the text marks the caret. All the modes are loaded together, so a test of one also runs
 * with the others present; a test can pass its own filter to listen to its callbacks.
 */
function open(marked: string, filter = createContentFilterExtension()): void {
  view = openMarkedEditor(marked, foldedText, filter, focusMode, structureMode, foldToggles);
}

/** What shows, line by line. */
function visibleText(): string[] {
  const hidden = listHiddenRanges(view.state);
  return Array.from({ length: view.state.doc.lines }, (_, index) => view.state.doc.line(index + 1)).flatMap((line) => {
    const isHidden = hidden.some(({ from, to, reason }) => {
      // A fold starts at the end of the line that stays visible, so only lines that begin after
      // that point are hidden.
      if (reason === "fold") return line.from > from && line.to <= to;
      // A focus range that starts at 0 is the text above the focus; any other is the text below
      // it, and begins at the end of the last line that shows.
      if (reason === "focus") return from === 0 ? line.to < to : line.from > from;
      return line.from >= from && line.to <= to;
    });
    // Empty lines are left out whether they show or not, so this list cannot prove anything about
    // a blank line.
    return isHidden || line.text === "" ? [] : [line.text];
  });
}

/**
 * Finds the first match, also inside longer text: "# B" would be found within "## B". Text that is
 * missing gives -1.
 */
const positionOf = (text: string) => view.state.doc.toString().indexOf(text);

afterEach(() => {
  view.destroy();
  document.body.replaceChildren();
});

const NOTE = "Before\n\n# A\nbody a\n\n## B\nbody b\n\n### C\nbody c\n\n## D\nbody d|";

it("shows the headings of a structure level, then what is opened below them", () => {
  open(NOTE);
  view.dispatch({ effects: setStructureLevel.of(2) });
  expect(visibleText()).toEqual(["# A", "## B", "## D"]);
  // The text below "# A" is hidden but its level 2 headings show, hence partial. Below "## B" both
  // the text and the level 3 heading are hidden, hence collapsed.
  expect(getStructureToggleState(view.state, positionOf("# A"))?.state).toBe("partial");
  expect(getStructureToggleState(view.state, positionOf("## B"))?.state).toBe("collapsed");

  const at = positionOf("## B");
  toggleSection(view, at);
  // Only what lies directly below the heading opens, so "### C" appears without its own text.
  expect(visibleText()).toEqual(["# A", "## B", "body b", "### C", "## D"]);
  toggleSection(view, at);
  expect(visibleText()).toEqual(["# A", "## B", "## D"]);
  // Closing an opened section leaves a fold. The next toggle removes that fold, and the section is
  // back to being hidden by its level.
  expect(listFoldedRanges(view.state)).toHaveLength(1);
  toggleSection(view, at);
  expect(listFoldedRanges(view.state)).toHaveLength(0);
  expect(getStructureToggleState(view.state, at)?.state).toBe("collapsed");

  // The 13 characters cover "### C", "body c" and their line breaks. At level 1 a level 3 heading
  // would be hidden, but as the root of the bounds it stays.
  const root = positionOf("### C");
  view.dispatch({
    effects: [setStructureLevel.of(1), setStructureBounds.of({ from: root, to: root + 13, rootFrom: root })],
  });
  expect(visibleText()).toContain("### C");
  expect(visibleText()).not.toContain("body c");
});

it("shows the new line above a heading, and nothing else of the hidden text there", () => {
  open("# A\nbody\n\n|# B");
  view.dispatch({ effects: setStructureLevel.of(1) });
  const { head } = view.state.selection.main;
  view.dispatch({ changes: { from: head, insert: "\n" }, selection: { anchor: head + 1 }, userEvent: "input" });
  expect(visibleText()).toEqual(["# A", "# B"]);
  // The new line is empty and so missing from visibleText. Writing on it shows that it was open:
  // had it been hidden, the caret would have revealed "body" along with it.
  view.dispatch({ selection: { anchor: head } });
  view.dispatch({ changes: { from: head, insert: "new" }, selection: { anchor: head + 3 }, userEvent: "input" });
  expect(visibleText()).toEqual(["# A", "new", "# B"]);
});

it("shows the hidden text that Delete at the end of a heading reaches", () => {
  open("# A|\n\nbody\n# B\nother");
  view.dispatch({ effects: setStructureLevel.of(1) });
  // Delete removes the line break at 3, which touches the hidden lines from 4 to 9. They are
  // mapped to 3 to 8 and revealed, while "other" is out of reach and stays hidden.
  deleteCharForward(view);
  expect(visibleText()).toEqual(["# A", "body", "# B"]);
});

it("keeps to the focused section, whatever is selected, typed and undone", async () => {
  open(NOTE);
  const at = positionOf("## B");
  view.dispatch({ effects: foldEffect.of(headingFoldRange(view.state, at)!) });
  view.dispatch({ effects: focusLine.of({ lineNumber: view.state.doc.lineAt(at).number - 1 }) });
  // Lets queued microtasks run before the caret and the breadcrumb are read.
  await Promise.resolve();
  expect(visibleText()).toEqual(["## B", "body b", "### C", "body c"]);
  expect(readMarked(view)).toContain("## B|");
  expect(getFocusSnapshot(view.state)?.breadcrumb.map(({ title }) => title)).toEqual(["A", "B"]);
  expect(view.dom.querySelector(".cm-focus-breadcrumb")?.textContent).toBe("›A›B");

  // Selecting everything is cut down to the focused section, from its heading to the blank line at
  // its end.
  view.dispatch({ selection: { anchor: 0, head: view.state.doc.length }, userEvent: "select" });
  expect(readMarked(view)).toContain("|## B\nbody b\n\n### C\nbody c\n|");

  const start = positionOf("Before");
  // A change above the section that is no user input leaves the focus on. It also moves the text
  // by four characters, which the fold checked at the end must have followed.
  view.dispatch({ changes: { from: start, insert: "New\n" } });
  expect(visibleText()).toEqual(["## B", "body b", "### C", "body c"]);
  view.dispatch({ effects: leaveFocus.of(null) });
  await Promise.resolve();
  // The fold made before focusing was open during the focus and is back afterwards, over the same
  // text.
  const [fold] = listFoldedRanges(view.state);
  expect(view.state.sliceDoc(fold?.from, fold?.to)).toBe("\nbody b\n\n### C\nbody c\n");
});

it("shows a focused item with what belongs to it, and not the text below the list", () => {
  open("# A\n\n- one\n- two\n    - three\n\n    of two\n\nbelow\n\n- four|");
  view.dispatch({ effects: focusLine.of({ lineNumber: 3 }) });
  expect(visibleText()).toEqual(["- two", "    - three", "    of two"]);
  view.dispatch({ effects: focusLine.of({ lineNumber: 4 }) });
  expect(visibleText()).toEqual(["    - three"]);
  const [heading] = buildFocusTree(getStructureIndex(view.state));
  expect(heading?.children.map(({ text, lineEnd }) => [text, lineEnd])).toEqual([
    ["one", 2],
    ["two", 7],
    ["four", 10],
  ]);
  expect(heading?.children[1]?.children[0]?.lineEnd).toBe(5);
});

it("adds to a focused item below it", () => {
  open("- one\n- two|\n    - three\n- four");
  view.dispatch({ effects: focusLine.of({ lineNumber: 1 }) });
  // A new item beside "- two" would land outside the focus, so Enter makes a nested one, ahead of
  // the existing child.
  continueMarkupOnEnter(view);
  expect(readMarked(view)).toBe("- one\n- two\n    - |\n    - three\n- four");
  expect(visibleText()).toEqual(["- two", "    - ", "    - three"]);
});

it("leaves the focus when its heading becomes plain text, or when somebody writes elsewhere", async () => {
  open(NOTE);
  const focus = () => view.dispatch({ effects: focusLine.of({ lineNumber: 5 }) });
  focus();
  await Promise.resolve();
  // Removes the three characters "## ", after which the focused line is no heading any more. The
  // focus is gone at once, without waiting for a microtask.
  view.dispatch({ changes: { from: positionOf("## B"), to: positionOf("## B") + 3 }, userEvent: "delete" });
  expect(getFocusSnapshot(view.state)).toBeNull();
  view.dispatch({ changes: { from: positionOf("B\nbody b"), insert: "## " } });
  focus();
  await Promise.resolve();
  const end = positionOf("\n### C");
  // The blank line before "### C" becomes a level 1 heading. That ends the section of "## B", and
  // the caret now stands in another one.
  view.dispatch({ changes: { from: end, insert: "# E" }, selection: { anchor: end + 3 }, userEvent: "input" });
  await Promise.resolve();
  expect(getFocusSnapshot(view.state)).toBeNull();
});

it("nests list items below their headings", () => {
  open("# A\n- one\n    - two\n - three\n-\tno item\n## B|");
  const [root, ...others] = buildFocusTree(getStructureIndex(view.state));
  expect(others).toEqual([]);
  // Items have levels above 6, the deepest Markdown heading, so they nest below headings. One
  // space of indent still gives a sibling at 7, four spaces give a child at 9.
  expect(root?.children.map(({ text, level }) => [text, level])).toEqual([
    ["one", 7],
    ["three", 7],
    ["B", 2],
  ]);
  expect(root?.children[0]?.children.map(({ text, level }) => [text, level])).toEqual([["two", 9]]);
  // The dash followed by a tab is not read as an item, so its line counts as part of "three".
  expect(root?.children[1]?.lineEnd).toBe(4);
});

/**
 * Holds the near misses too: "#x" inside code, the longer tag "#x/y" and the capital "#X". None of
 * them may count as "#x".
 */
const TAGGED =
  "Intro\n\n# A\n\n## B\n\n- one #x\n- two\n    - three ==mark==\n- `#x`\n\nPara @me\n\n> [!warning] Hot\n> #x/y text\n\n## C\n\nlast #X|";

// A match appears with the headings above it, but an item appears without its parent item. The
// criteria come in loose form: a leading # and the capital and trailing space in "Warning " make
// no difference.
it.each<[ContentFilterCriterion, string[]]>([
  [{ kind: "tag", tag: "#x" }, ["# A", "## B", "- one #x"]],
  [{ kind: "mention", mention: "me" }, ["# A", "## B", "Para @me"]],
  [{ kind: "highlight" }, ["# A", "## B", "    - three ==mark=="]],
  [{ kind: "callout", type: "Warning " }, ["# A", "## B", "> [!warning] Hot", "> #x/y text"]],
])("filters a note by %j", (criterion, shown) => {
  open(TAGGED);
  view.dispatch({ effects: setFilterCriterion.of(criterion) });
  expect(visibleText()).toEqual(shown);
  const snapshot = getContentFilterSnapshot(view.state);
  expect(snapshot.matchCount).toBe(1);
  // The totals cover the whole note and are the same whichever criterion is active.
  expect(snapshot.tags).toEqual([
    { tag: "x", count: 1 },
    { tag: "me", kind: "mention", count: 1 },
    { tag: "x/y", count: 1 },
    { tag: "X", count: 1 },
  ]);
  expect(snapshot.callouts).toEqual([{ type: "warning", label: "Warning", count: 1 }]);
});

// Each row pairs a raw value with its normalized form, where null means that it cannot be used as
// a criterion.
it.each([
  [
    { kind: "tag", tag: "#Übung" },
    { kind: "tag", tag: "Übung" },
  ],
  [{ kind: "tag", tag: "two words" }, null],
  [{ kind: "callout", type: "unknown" }, null],
  [null, null],
])("reads the criterion %j", (value, criterion) => {
  expect(normalizeFilterCriterion(value)).toEqual(criterion);
});

it("opens what a filter hides on request and where somebody writes, and lets nobody delete it unseen", async () => {
  const onChange = vi.fn<(snapshot: ContentFilterSnapshot) => void>();
  const onBlockedEdit = vi.fn();
  open("one\n\ntwo #x\n\nthree\n\n- four|", createContentFilterExtension({ onChange, onBlockedEdit }));
  await Promise.resolve();
  expect(onChange).toHaveBeenCalledTimes(1);
  view.dispatch({ effects: setFilterCriterion.of({ kind: "tag", tag: "x" }) });
  // There is no wait before this check: the first report needs a microtask, but a changed
  // criterion is reported during the dispatch.
  expect(onChange).toHaveBeenCalledTimes(2);
  const labels = () => Array.from(view.dom.querySelectorAll("button"), ({ textContent }) => textContent);
  expect(labels()).toEqual(["… 1 content section hidden", "… 2 content sections hidden"]);

  const text = view.state.doc.toString();
  // The deletion would take hidden text along, so the whole of it is refused, including the part
  // in sight.
  view.dispatch({ changes: { from: 0, to: text.length }, userEvent: "delete.selection" });
  await Promise.resolve();
  expect(view.state.doc.toString()).toBe(text);
  expect(onBlockedEdit).toHaveBeenCalledTimes(1);
  expect(document.body.textContent).toContain("text that the filter hides");

  view.dom.querySelector("button")?.click();
  expect(visibleText()).toEqual(["one", "two #x"]);
  expect(labels()).toEqual(["Hide context", "… 2 content sections hidden"]);
  view.dom.querySelector("button")?.click();
  expect(visibleText()).toEqual(["two #x"]);
  // True means that something had to be opened. The second call finds the text showing already and
  // returns false.
  expect(revealPosition(view, positionOf("four"))).toBe(true);
  expect(revealPosition(view, positionOf("four"))).toBe(false);
  // One gap opens as a whole, so asking for "four" brings back "three" as well.
  expect(visibleText()).toEqual(["two #x", "three", "- four"]);

  // Setting the same criterion again closes what was opened, so the next step starts with just the
  // match showing.
  view.dispatch({ effects: setFilterCriterion.of({ kind: "tag", tag: "x" }) });
  // Typing inside hidden text opens the gap around the caret and leaves the other one closed.
  view.dispatch({ changes: { from: 3, insert: "!" }, selection: { anchor: 4 }, userEvent: "input" });
  expect(visibleText()).toEqual(["one!", "two #x"]);
});

it("numbers the hidden items of a list that grows in sight", () => {
  open("1. one #x|\n2. two\n3. three");
  view.dispatch({ effects: setFilterCriterion.of({ kind: "tag", tag: "x" }) });
  continueMarkupOnEnter(view);
  // The renumbering writes into hidden lines, so the filter must let it through although it blocks
  // deletions there.
  expect(readMarked(view)).toBe("1. one #x\n2. |\n3. two\n4. three");
});

// Each row gives the text of the focused section before and after. At its end Delete does nothing,
// inside it deletes as usual, and removing its last line keeps the break in front of "# C".
it.each([
  [deleteCharForward, "body|\n", "body|\n"],
  [deleteCharForward, "bo|dy\n", "bo|y\n"],
  [deleteSelectedLines, "bo|dy\n", "|\n"],
])("deletes nothing around a focused section: %o in %j", (remove, end, left) => {
  const around = (text: string) => `# A\nfirst\n# B\n${text}# C\nlast`;
  open(around(end));
  view.dispatch({ effects: focusLine.of({ lineNumber: 2 }) });
  remove(view);
  expect(readMarked(view)).toBe(around(left));
  view.dispatch({ selection: { anchor: positionOf("# B") } });
  // From the start of the section, Backspace would join its heading to the hidden "first".
  deleteCharBackward(view);
  // Takes the old caret mark out before setting the new one, as readMarked shows the caret where
  // it is now.
  expect(readMarked(view)).toBe(around(left.replace("|", "")).replace("# B", "|# B"));
});

it("moves the caret over hidden lines", () => {
  open("# A|\nbody\n\n# B\nmore");
  view.dispatch({ effects: setStructureLevel.of(1) });
  // Hidden text runs from 4 to 9. Coming from 3 the caret lands behind it at 10, and coming back
  // from 10 it lands at 3, so the direction of the move decides.
  view.dispatch({ selection: { anchor: 4 }, userEvent: "select" });
  expect(readMarked(view)).toBe("# A\nbody\n\n|# B\nmore");
  view.dispatch({ selection: { anchor: 9 }, userEvent: "select" });
  expect(readMarked(view)).toBe("# A|\nbody\n\n# B\nmore");
  // Whoever selects all means all.
  const { length } = view.state.doc;
  // The last line is hidden as well, yet the end of the selection is not pulled out of it as a
  // caret would be.
  view.dispatch({ selection: { anchor: 0, head: length }, userEvent: "select" });
  expect(view.state.selection.main.to).toBe(length);
});

it("takes the caret out of a section that is folded", () => {
  open("# A\nbo|dy\n\n# B\nmore");
  toggleSection(view, 0);
  expect(readMarked(view)).toBe("# A|\nbody\n\n# B\nmore");
});

/**
 * These are functions because view is not set when the table is built. Enter falls back to a plain
 * line break when there is no markup to continue.
 */
const EDITS = {
  backspace: () => deleteCharBackward(view),
  enter: () => continueMarkupOnEnter(view) || insertNewlineAndIndent(view),
  tab: () => indentSelection(view),
  letter: () => view.dispatch(view.state.replaceSelection("x")),
};

// The last column tells whether the fold survives. Enter in front of "A" moves the heading down
// with its fold, and Enter at the end of a folded item puts the new item below the folded
// children.
it.each<[keyof typeof EDITS, string, string, "open" | "folded"]>([
  ["backspace", "# A\none\n|# B", "# A\none|# B", "open"],
  ["backspace", "- a\n    - b\n|", "- a\n    - b|", "folded"],
  ["letter", "# A\none|\n# B", "# A\nonex|\n# B", "open"],
  ["letter", "# A|\none", "# Ax|\none", "folded"],
  ["tab", "- a\n    - b\n    - c|", "- a\n    - b\n        - c|", "open"],
  ["enter", "# A|\none", "# A\n|\none", "open"],
  ["enter", "# |A\none", "\n# |A\none", "folded"],
  ["enter", "- a|b\n    - c", "- a\n- |b\n    - c", "open"],
  ["enter", "- [x] a|\n    - b", "- [x] a\n    - b\n- [ ] |", "folded"],
  ["enter", "1. a\n    - b|\n2. c", "1. a\n    - b\n2. |\n3. c", "folded"],
])("edits nothing out of sight at a fold: %s in %j", (edit, before, after, fold) => {
  open(before);
  // The text must start with a heading or an item that has something below it, or there would be
  // no range to fold.
  view.dispatch({ effects: foldEffect.of((headingFoldRange(view.state, 0) ?? listItemFoldRange(view.state, 0))!) });
  EDITS[edit]();
  expect([readMarked(view), listFoldedRanges(view.state).length > 0 ? "folded" : "open"]).toEqual([after, fold]);
});

it("names each fold mark after its heading or item, also while that is typed", () => {
  open("# The **sea**\ntext\n\n- Pack\n  - hat\n\n|");
  const names = () =>
    Array.from(view.dom.querySelectorAll("[aria-expanded]"), (mark) => mark.getAttribute("aria-label"));
  // The markup around "sea" is left out of the name. "hat" has nothing below it and so gets no
  // mark.
  expect(names()).toEqual(["Collapse section: The sea", "Collapse section: Pack"]);

  const mark = view.dom.querySelector("[aria-expanded]");
  const end = view.state.doc.line(1).to;
  view.dispatch({ changes: { from: end, insert: " at night" }, selection: { anchor: end + 9 } });
  expect(names()[0]).toBe("Collapse section: The sea at night");
  // Compares the element itself: the label changes in place, and typing does not replace the mark.
  expect(view.dom.querySelector("[aria-expanded]")).toBe(mark);
});
