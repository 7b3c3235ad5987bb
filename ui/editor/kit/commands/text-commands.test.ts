// @vitest-environment happy-dom
import { codeFolding } from "@codemirror/language";
import { EditorSelection, EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { afterEach, expect, it } from "vitest";
import { listFoldedRanges } from "../hidden-ranges";
import { openMarkedEditor, readMarked } from "../test-editor";
import {
  continueMarkupOnEnter,
  joinLineBackward,
  joinLineForward,
  leaveEmptyItem,
  leaveHeading,
} from "./continue-markup";
import { copiedLines } from "./copied-text";
import { deleteIntoBlockAbove, deleteIntoBlockBelow } from "./delete-beside-blocks";
import { deleteUnspacedWord } from "./delete-unspaced-word";
import {
  decreaseHeadingLevels,
  increaseHeadingLevels,
  removeHeading,
  shiftHeadingLevels,
  toggleHeadingLevel,
} from "./heading-levels";
import { indentSelection, listAwareIndentation, outdentSelection } from "./indentation";
import { selectedMarkdownWithLinks, toggleInlineMarkup } from "./inline-text";
import { insertTagCommand, insertWikilinkCommand } from "./insertions";
import { pasteItems, pasteLines } from "./item-paste";
import { deleteSelectedLines, toggleSelectedTasks } from "./lines";
import { countOnBelowDeleted } from "./ordered-lists";
import { setSubheadingsFolded } from "./subheading-folds";
import { tableFromTabSeparatedText } from "./table-paste";
import { caretInText } from "./text-start";

/**
 * Shared so that the cleanup can reach the editor of whichever test ran. Tests of plain string
 * functions open none, so it can still be unset there.
 */
let view: EditorView;

afterEach(() => {
  view?.destroy();
  // Empties the page as well, so that no element of one test is left for the next.
  document.body.replaceChildren();
});

/**
 * The names are the first column of CASES and appear in the test titles. The wrapped commands fix
 * an argument: the heading level, or for deleteUnspacedWord whether it deletes behind the caret
 * (true) or before it (false).
 */
const COMMANDS = {
  indent: indentSelection,
  outdent: outdentSelection,
  "level 2": (editor: EditorView) => toggleHeadingLevel(editor, 2),
  "no heading": removeHeading,
  deeper: increaseHeadingLevels,
  higher: decreaseHeadingLevels,
  "delete lines": deleteSelectedLines,
  tasks: toggleSelectedTasks,
  tag: insertTagCommand,
  wikilink: insertWikilinkCommand,
  enter: continueMarkupOnEnter,
  leave: leaveEmptyItem,
  "leave heading": leaveHeading,
  join: joinLineBackward,
  "join next": joinLineForward,
  "into above": deleteIntoBlockAbove,
  "into below": deleteIntoBlockBelow,
  "delete word": (editor: EditorView) => deleteUnspacedWord(editor, false),
  "delete next word": (editor: EditorView) => deleteUnspacedWord(editor, true),
};

/**
 * Command, text before, text after. One bar is a caret, two are the ends of a selection, and equal
 * texts mean that the command must change nothing. Numbers follow only where they were counted:
 * indenting the second of 1, 2, 3 gives a nested 1, and the third becomes 2. In 1990, 2001, 2010
 * nothing is renumbered, as 2001 isn't 1990 + 1. The indented 2001 stands six blanks in, the width
 * of "1990. ", where four would not reach the text of its parent.
 */
const CASES: [keyof typeof COMMANDS, string, string][] = [
  ["indent", "- a\n- b|\n\n    - c\n- d", "- a\n    - b|\n\n        - c\n- d"],
  ["indent", "- a|\n    - b", "- a|\n    - b"],
  ["indent", "- a\n    - b|", "- a\n    - b|"],
  ["indent", "- a\n\ntext\n- b|", "- a\n\ntext\n- b|"],
  ["indent", "- a\n  - b\n  - c|\n    - d", "- a\n  - b\n    - c|\n      - d"],
  ["indent", "- a\n  - b\n- c\n- d|", "- a\n  - b\n- c\n  - d|"],
  ["indent", "- a\n\t- b\n\t- c|", "- a\n\t- b\n\t\t- c|"],
  ["indent", "- a\n- b\n  wrap|ped", "- a\n    - b\n      wrap|ped"],
  ["indent", "- a\n  text\n  |", "- a\n  text\n  - |"],
  ["indent", "> 1. a\n> 2. b|\n> 3. c", "> 1. a\n>     1. b|\n> 2. c"],
  ["indent", "> wor|ds", "> - wor|ds"],
  ["indent", "~~~|\ncode\n~~~", "~~~|\ncode\n~~~"],
  ["indent", "- a\n|", "- a\n    - |"],
  ["indent", "Plain\n- a\n|", "Plain\n- a\n- |"],
  ["indent", "Plain\n1. a\nb|", "Plain\n1. a\n2. b|"],
  ["indent", "|", "- |"],
  ["indent", "- a\n|- b\n|- c", "- a\n    |- b\n|- c"],
  ["indent", "A para|graph", "- A para|graph"],
  ["indent", "$$\n- |x\n$$", "$$\n    - |x\n$$"],
  ["indent", "```\nco|de\n```", "```\n    co|de\n```"],
  ["indent", "1. a\n2. b|\n3. c\n\ntext\n\n7. d", "1. a\n    1. b|\n2. c\n\ntext\n\n7. d"],
  ["indent", "8. a\n    1. b\n9. |\n10. c", "8. a\n    1. b\n    2. |\n9. c"],
  ["indent", "1990. a\n2001. b|\n2010. c", "1990. a\n      2001. b|\n2010. c"],
  ["indent", "1. a\n2. b|\n3. c\n2010. d", "1. a\n    1. b|\n2. c\n2010. d"],
  ["indent", "1. a\n1. b|\n1. c", "1. a\n    1. b|\n1. c"],
  ["indent", "```\n1. a\n2. b|\n```", "```\n1. a\n    2. b|\n```"],
  ["outdent", "1. a\n    1. b|\n    2. c\n2. d", "1. a\n2. b|\n    1. c\n3. d"],
  ["enter", "## |Title", "\n## |Title"],
  ["enter", "> ## |Title", ">\n> ## |Title"],
  ["enter", "- a| b", "- a\n- |b"],
  ["enter", "- [x] a|", "- [x] a\n- [ ] |"],
  ["enter", "- [x] |a", "- [ ] \n- [x] |a"],
  ["enter", "1. [x] a| b", "1. [x] a\n2. [ ] |b"],
  ["enter", "1. [x] |a", "1. [ ] \n2. [x] |a"],
  ["enter", "1. [ ] a\n2. [ ] |", "1. [ ] a\n\n|"],
  ["enter", "- b\n\n- [x] |a", "- b\n\n- [ ] \n\n- [x] |a"],
  ["enter", "text\n- |a", "text\n- \n- |a"],
  ["enter", "1. a\n2. |b\n3. c", "1. a\n2. \n3. |b\n4. c"],
  ["enter", "- a\n    text|", "- a\n    text\n    |"],
  ["enter", "- a\n    - |", "- a\n- |"],
  ["enter", "- a\n- |", "- a\n\n|"],
  ["enter", "1. a\n2. |\n3. b", "1. a\n\n|\n2. b"],
  ["enter", "> a|", "> a\n> |"],
  ["enter", "> a\n> |\n\nb", "> a\n\n|\n\nb"],
  ["enter", "> > a\n> > |", "> > a\n>\n> |"],
  ["enter", "> - a\n>     - b\n> te|xt", "> - a\n>     - b\n> te\n> |xt"],
  ["enter", "> - a\n> - |", "> - a\n>\n> |"],
  ["enter", "> ```\n>   code\n> |\n> ```", "> ```\n>   code\n>\n> |\n> ```"],
  ["leave", "- a\n    - |", "- a\n- |"],
  ["leave", "- a\n- [ ] |\n\nb", "- a\n|\n\nb"],
  ["leave", "> - a\n> - |", "> - a\n> |"],
  ["leave", "- a|", "- a|"],
  ["leave heading", "a\n## |B", "a\n|B"],
  ["leave heading", "a\n## |", "a\n## |"],
  ["join", "1. a\n|2. b", "1. a|b"],
  ["join", "a\n\n|- b", "a\n\n|- b"],
  ["join next", "- a|\n    - [ ] b", "- a|b"],
  ["join next", "> a|\n> b", "> a|b"],
  ["join next", "> a|\n>\n> - b", "> a|\n> - b"],
  ["join next", "> a\n>|\n> - b", "> a\n> - |b"],
  ["join next", "> ```\n> a|\n> - b", "> ```\n> a|- b"],
  ["join next", "a|\n## B", "a|B"],
  ["into above", "$$\nx\n$$\n|a", "$$\nx|\n$$\na"],
  ["into above", "a\n$$x$$\n|b", "a\n$$x|$$\nb"],
  ["into above", "a\n$x$\n|b", "a\n$x$\n|b"],
  ["into above", "```js\nx\n```\n|- a", "```js\nx|\n```\n- a"],
  ["into above", "```js\n|x\n```", "```js\n|x\n```"],
  ["into above", "$$\nx\n$$\n|", "$$\nx\n$$\n|"],
  ["into above", "a\n---\n|b", "a\n|b"],
  ["into above", "```\n---\n|b\n```", "```\n---\n|b\n```"],
  ["into below", "a|\n***\nb", "a|\nb"],
  ["into below", "|\n***\nb", "|\n***\nb"],
  ["into below", "a|\n$$\nx\n$$", "a\n$$\n|x\n$$"],
  ["into below", "a|\n```js\nx\n```", "a\n```js\n|x\n```"],
  ["delete word", "私は日本語|を学ぶ", "私は|を学ぶ"],
  ["delete word", "我们明天 |去", "我们|去"],
  ["delete word", "日本語 word|", "日本語 word|"],
  ["delete next word", "私は|日本語を学ぶ", "私は|を学ぶ"],
  ["delete next word", "私は|\n日本語", "私は|\n日本語"],
  ["join", "$$\na\n|- b\n$$", "$$\na|- b\n$$"],
  ["join", "```\na\n|- b", "```\na\n|- b"],
  ["outdent", "a|\n    b", "a|\n    b"],
  ["outdent", "      a|\n\tb", "  a|\n\tb"],
  ["outdent", "    - a|\n\n        - b", "- a|\n\n    - b"],
  ["outdent", "- a\n  - b|\n    - c", "- a\n- b|\n  - c"],
  ["outdent", "> - a\n>     - b|", "> - a\n> - b|"],
  ["indent", "# A\n# B|\n## C\ntext\n# D", "# A\n## B|\n### C\ntext\n# D"],
  ["indent", "# A\n## B|", "# A\n## B|"],
  ["outdent", "# A|", "# A|"],
  ["level 2", "## Ti|tle", "Title|"],
  ["level 2", "Ti|tle", "## Title|"],
  ["level 2", "# Ti|tle", "## Title|"],
  ["level 2", "- # Ti|tle", "- ## Title|"],
  ["level 2", "- [ ] ca|ll", "- ## call|"],
  ["level 2", "> * ca|ll", "> * ## call|"],
  ["level 2", "1. Ai|ms", "## 1. Aims|"],
  ["level 2", "```sh\n# comm|ent\n```", "```sh\n# comm|ent\n```"],
  ["no heading", "### Ti|tle", "Ti|tle"],
  ["deeper", "|###### Six\n- # Item\n```\n# code\n```|", "|###### Six\n- ## Item\n```\n# code\n```|"],
  ["higher", "|# One\n### Three|", "|# One\n## Three|"],
  ["delete lines", "a\nb|", "a|"],
  ["delete lines", "a|", "|"],
  ["delete lines", "a\n|b\nc|\nd", "a\n|d"],
  ["delete lines", "|a\n|b", "|b"],
  ["tasks", "|- [ ] a\n- [x] b|\n", "|- [x] a\n- [x] b|\n"],
  ["tag", "|  project |", "  #project |"],
  ["tag", "|#project|", "#project |"],
  ["tag", "|word\n|next", "#word\n|next"],
  ["tag", "word|", "word #|"],
  ["tag", "|", "#|"],
  ["wikilink", "a |word| b", "a [[|word|]] b"],
  ["wikilink", "a [[|word|]] b", "a |word| b"],
  ["wikilink", "|One line\n|next", "[[|One line|]]\nnext"],
  ["wikilink", "|- One item\n|next", "- [[|One item|]]\nnext"],
  ["tag", "|- item\n|next", "- #item\n|next"],
  ["wikilink", "a |", "a [[|"],
];

it.each(CASES)("%s: %j", (command, before, after) => {
  view = openMarkedEditor(before, listAwareIndentation.of(true));
  // The result of the command isn't checked. A command that declines and one that takes the key
  // without a change look the same here, so tests about passing a key on need their own assertion.
  COMMANDS[command](view);
  expect(readMarked(view)).toBe(after);
});

// Runs the same rows but ignores the third column. CodeMirror's readOnly facet doesn't block
// dispatched changes by itself, so each command has to respect it. The comparison includes the
// caret: even "into above", which elsewhere only moves it, must leave it where it was.
it.each(CASES)("changes nothing in a read-only editor by %s: %j", (command, before) => {
  view = openMarkedEditor(before, listAwareIndentation.of(true), EditorState.readOnly.of(true));
  COMMANDS[command](view);
  expect(readMarked(view)).toBe(before);
});

// Text before, clipboard text, and the text to insert, not the resulting document. In the first
// row the caret already stands behind a mark, so "- b" loses its own, while the lines after it
// gain the four blanks of that item: c goes from 4 to 8 and d from 0 to 4. A mark is kept where
// its checkbox differs from the one at the caret. Behind an item with words, several items start
// on a new line, but a single one is inserted as it is.
it.each([
  ["- a\n    - |", "- b\n    - c\n- d", "b\n        - c\n    - d"],
  ["- |", "  - [x] b\n  - c", "[x] b\n- c"],
  ["- [ ] |", "- [ ] b", "b"],
  ["- [ ] |", "- [x] b", "- [x] b"],
  ["- [x] |", "- [x] b\n- c", "b\n- c"],
  ["- a|", "- b", "- b"],
  ["- |", "plain\n- b", "plain\n- b"],
  ["    - a|", "- b\n    - c", "\n    - b\n        - c"],
  ["> a|", "b\n\nc", "b\n> \n> c"],
])("pastes lines as parts of what they come into: %j, %j", (before, pasted, expected) => {
  view = openMarkedEditor(before, pasteItems, pasteLines);
  const { state } = view;
  // Passes the text through the registered filters in facet order, each getting the result of the
  // one before, as the editor does on a paste. Nothing is dispatched.
  expect(state.facet(EditorView.clipboardInputFilter).reduce((text, filter) => filter(text, state), pasted)).toBe(
    expected,
  );
});

// The selection is deleted, then the numbers below are compared. In the first row 2 goes, so 3
// becomes 2 and 4 becomes 3. Where the first item of a list goes, the next takes over its number:
// 5 and 6 leave a 5. Numbers that weren't counted, such as 2010 after 2001, stay, and so do those
// in fenced code. The row with plain text deletes no number, so nothing below it changes.
it.each([
  ["1. a\n|2. b\n|3. c\n4. d", "1. a\n|2. c\n3. d"],
  ["1. a\n2. b|\n3. |c\n4. d", "1. a\n2. b|c\n3. d"],
  ["|5. a\n|6. b", "|5. b"],
  ["1. a\n|2. b\n|    1. x\n    2. y\n3. c", "1. a\n|    1. x\n    2. y\n2. c"],
  ["1. a\n    1. x\n|    2. y\n|2. c", "1. a\n    1. x\n|2. c"],
  ["1990. a\n|2001. b\n|2010. c", "1990. a\n|2010. c"],
  ["1. a\n\n|text\n\n|1. b\n2. c", "1. a\n\n|1. b\n2. c"],
  ["```\n1. a\n|2. b\n|3. c\n```", "```\n1. a\n|3. c\n```"],
])("counts on below what was deleted: %j", (before, after) => {
  view = openMarkedEditor(before, countOnBelowDeleted);
  // The user event is essential: countOnBelowDeleted acts only on "delete" and "input.type" events
  // and would pass this transaction through unchanged without it.
  view.dispatch(view.state.replaceSelection(""), { userEvent: "delete.selection" });
  expect(readMarked(view)).toBe(after);
});

it("leaves lines without a heading to the next command of the key", () => {
  view = openMarkedEditor("text|");
  // False is what makes a keymap try the next binding for the same key.
  expect(shiftHeadingLevels(view, 1)).toBe(false);
});

// The caret starts at the end of the first line and comes to the second. It has to land behind
// list marks, checkboxes, heading signs and callout signs, but in front of the language of a
// fence.
it.each([
  ["- one|\n- two", "- one\n- |two"],
  ["- one|\n    - [ ] two", "- one\n    - [ ] |two"],
  ["one|\n## Two", "one\n## |Two"],
  ["one|\n2. two", "one\n2. |two"],
  ["one|\n> [!note] Two", "one\n> [!note] |Two"],
  ["one|\n```js\n- two", "one\n```|js\n- two"],
])("puts the caret behind the signs of a line that it comes to: %j", (before, after) => {
  view = openMarkedEditor(before, caretInText);
  const { head } = view.state.selection.main;
  // Imitates the Down key: head + 1 is the start of the second line, and the last argument is the
  // goal column that vertical motion carries along.
  const below = EditorSelection.create([EditorSelection.cursor(head + 1, 0, undefined, 7)]);
  view.dispatch({ selection: below, userEvent: "select" });
  expect(readMarked(view)).toBe(after);
  expect(view.state.selection.main.goalColumn, "Down goes on in its column").toBe(7);
  const line = view.state.doc.line(2);
  // Two moves within the line, first one to the left and then to its start. The caret is pushed
  // behind the signs only when it comes from another line, or their beginning could not be
  // reached.
  view.dispatch({ selection: { anchor: view.state.selection.main.head - 1 }, userEvent: "select" });
  view.dispatch({ selection: { anchor: line.from }, userEvent: "select" });
  expect(view.state.selection.main.head, "It can go before them from there").toBe(line.from);
});

// Where both texts are equal, the handlers must leave the letter to the editor. As the test
// doesn't insert it itself, no T appears there.
it.each([
  ["> [!note]|", "> [!note] T|"],
  ["> [!tip]-|\n> text", "> [!tip]- T|\n> text"],
  ["> [!note] |", "> [!note] |"],
  ["[!note]|", "[!note]|"],
  ["```\n> [!note]|", "```\n> [!note]|"],
])("keeps the signs of a callout apart from a title typed behind them: %j", (before, after) => {
  view = openMarkedEditor(before, caretInText);
  const { main } = view.state.selection;
  const insert = () => view.state.update(view.state.replaceSelection("T"));
  // Calls the handlers directly, with the arguments that the editor passes for typed text. The
  // last one builds the default insertion, for handlers that want to start from it.
  for (const type of view.state.facet(EditorView.inputHandler)) type(view, main.from, main.to, "T", insert);
  expect(readMarked(view)).toBe(after);
});

// The third backtick completes a closing fence, which moves to the indentation of the opening one:
// from four blanks to none, or from six to two inside the item. Nothing is taken over where the
// code already has its closing fence, where the opening one has four backticks and three can't
// close it, or where no code is open. Those rows stay without the typed backtick.
it.each([
  ["```js\n{\n    a\n    ``|", "```js\n{\n    a\n```|"],
  ["- item\n  ```\n      a\n      ``|", "- item\n  ```\n      a\n  ```|"],
  ["```js\n    a\n    ``|\n\n```py\nb\n```", "```js\n    a\n```|\n\n```py\nb\n```"],
  ["```py\ndef a():\n    ``|\n    b\n```\nEnd", "```py\ndef a():\n    ``|\n    b\n```\nEnd"],
  ["````md\n    ``|", "````md\n    ``|"],
  ["text\n  ``|", "text\n  ``|"],
])("ends code with the fence that is typed below it, however far that is set in: %j", (before, after) => {
  view = openMarkedEditor(before, caretInText);
  const { head } = view.state.selection.main;
  const insert = () => view.state.update(view.state.replaceSelection("`"));
  // Stops at the first handler that returns true, as the editor does.
  view.state.facet(EditorView.inputHandler).some((type) => type(view, head, head, "`", insert));
  expect(readMarked(view)).toBe(after);
});

it("leaves a letter that is typed at several carets to the editor, also behind a callout", () => {
  // Without allowMultipleSelections, the state would reduce the selection to its main range, and
  // the test would check a single caret.
  view = openMarkedEditor("> [!note]|\ntext", caretInText, EditorState.allowMultipleSelections.of(true));
  const { head } = view.state.selection.main;
  const carets = [EditorSelection.cursor(head), EditorSelection.cursor(view.state.doc.length)];
  view.dispatch({ selection: EditorSelection.create(carets) });
  const insert = () => view.state.update(view.state.replaceSelection("T"));
  const isTaken = view.state.facet(EditorView.inputHandler).some((type) => type(view, head, head, "T", insert));
  // The second value makes sure that there really were two carets when the handlers declined.
  expect([isTaken, view.state.selection.ranges.length]).toEqual([false, 2]);
});

it("folds what stands below a heading, and leaves its own text open", () => {
  // The codeFolding extension holds the folds; without it the effects would have nothing to act
  // on. D lies outside the section of A, so it must not fold. C is folded as well as B, although B
  // already hides it, and would still be closed after B alone is opened.
  view = openMarkedEditor("# A|\ntext\n## B\nb\n### C\nc\n# D\nd", codeFolding());
  // A function, because each dispatch replaces view.state and the folds have to be read from the
  // new one.
  const folded = () => listFoldedRanges(view.state).map(({ from }) => view.state.doc.lineAt(from).text);
  setSubheadingsFolded(view, true);
  expect(folded()).toEqual(["## B", "### C"]);
  setSubheadingsFolded(view, false);
  expect(folded()).toEqual([]);
});

// The bars enclose what is selected. Signs that all selected lines share are left out, as are the
// four blanks before nested items. If the selection leaves a quote, the second part keeps its
// sign, since it no longer shares one with the rest. Several items keep their marks and
// checkboxes, even if the selection begins behind the first mark, while a single item gives only
// its content. Starting in front of a quote sign keeps the signs.
it.each([
  ["> one |two\n> three| four", "two\nthree"],
  ["    - |one\n        - two\n    - three|", "- one\n    - two\n- three"],
  ["- one |two\n  three|", "two\nthree"],
  ["- [x] |one\n- [ ] two|", "- [x] one\n- [ ] two"],
  ["- |run\n```\na:\n  b\n```|", "run\n```\na:\n  b\n```"],
  ["    - |one\n- two\n    - three|", "- one\n- two\n    - three"],
  ["> |one\n\n> two|", "one\n\n> two"],
  ["## |Title\ntext|", "## Title\ntext"],
  ["|> one\n> two|", "> one\n> two"],
  ["- |one| two", "one"],
])("copies lines without what stands around them: %j", (marked, expected) => {
  view = openMarkedEditor(marked);
  expect(copiedLines(view.state, view.state.selection.main)).toBe(expected);
});

it("copies a link whole when its label is selected", () => {
  const link = "[site](https://example.org)";
  view = openMarkedEditor(`a ${link} ![x](https://example.org/x.png)|`);
  const { state } = view;
  // Positions 3 to 7 are exactly the label "site", which stands for the whole link. One letter
  // less is ordinary text, and the label of an image is, too.
  expect(selectedMarkdownWithLinks(state, 3, 7)).toBe(link);
  expect(selectedMarkdownWithLinks(state, 3, 6)).toBe("sit");
  const image = state.doc.toString().indexOf("x]");
  expect(selectedMarkdownWithLinks(state, image, image + 1)).toBe("x");
});

// Works on strings, without an editor. Blanks at the ends stay outside the signs, and three
// asterisks count as bold plus italic, so taking italic away leaves two. Pairs within the text are
// merged into one around it all, but asterisks in inline code are left alone. An unknown kind
// returns the text unchanged.
it.each([
  ["italic", " **bold** ", " ***bold*** "],
  ["italic", "*a*", "a"],
  ["italic", "***a***", "**a**"],
  ["bold", "**", "******"],
  ["bold", "**a** b **c**", "**a b c**"],
  ["bold", "a **b** *c* `**`", "**a b *c* `**`**"],
  ["italic", "*a* **b** ***c***", "*a **b** **c***"],
  ["highlight", "a", "==a=="],
  ["unknown", "a", "a"],
])("toggles %s around %j", (kind, before, after) => {
  expect(toggleInlineMarkup(before, kind)).toBe(after);
});

// At least two neighbouring rows with equally many cells make a table. A single row, indented
// lines, list marks before the tab and fenced code return the text untouched, with its "\r\n"
// breaks. In a quoted cell the line break becomes <br> and doubled quotes become single ones,
// while "e" keeps its quotes, having neither. A bar within a cell is escaped unless it already is
// or gives a wikilink its alias.
it.each([
  ["a\tb\nc\td", "| a | b |\n| --- | --- |\n| c | d |"],
  ["x|y\t[[Note|alias]]\r\na\\|b\td", "| x\\|y | [[Note|alias]] |\n| --- | --- |\n| a\\|b | d |"],
  ["- a\n\t- b\n\t- c", "- a\n\t- b\n\t- c"],
  ["\tb\nc\td", "|  | b |\n| --- | --- |\n| c | d |"],
  ["·\tfirst\r\no\tdeeper", "·\tfirst\r\no\tdeeper"],
  ["1.\tfirst\nii)\tdeeper", "1.\tfirst\nii)\tdeeper"],
  ["a\tb\r\nc", "a\tb\r\nc"],
  ["```\na\tb\nc\td\n```", "```\na\tb\nc\td\n```"],
  ['a\t"b\r\nc ""d"""\r\n"e"\tf\r\n', '| a | b<br>c "d" |\n| --- | --- |\n| "e" | f |\n'],
  ['a\tb\n"\tc\n"\td\n\n"e\nf"', '| a | b |\n| --- | --- |\n| " | c |\n| " | d |\n\n"e\nf"'],
  ['\t"a\n\tb"\nc', '\t"a\n\tb"\nc'],
])("makes a table of rows from a spreadsheet: %j", (before, after) => {
  expect(tableFromTabSeparatedText(before)).toBe(after);
});
