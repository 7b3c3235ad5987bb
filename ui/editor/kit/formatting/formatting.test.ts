// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { runScopeHandlers } from "@codemirror/view";
import { expect, it, onTestFinished } from "vitest";
import { applyHighlightColor, removeHighlight, setHighlightColor } from "../highlights/highlight-commands";
import { installEditorServices, type SelectionExtraction } from "../services";
import { openMarkedEditor, readMarked } from "../test-editor";
import { typeOverSelection } from "../type-over-selection";
import {
  clearSelectionFormatting,
  formattingKeys,
  toggleInlineMarker,
  wrapSelectionAsWikilink,
} from "./inline-formatting";
import { listMarkerLineChange, makeListItems } from "./list-marker";
import { extractSelection, selectionLinesToTasks } from "./selection-actions";
import { markerAwareDoubleClick, urlRangeAt, widenOverMarkers, wordRangeAt, wordsOnTripleClick } from "./text-ranges";

/**
 * The colour of a highlight stands in a comment right behind its closing signs, so cases that
 * change or remove a coloured highlight have to account for this text as well.
 */
const RED = "<!--quimbel-highlight:#ff0000-->";

// The bars mark the ends of the selection, before and after. Taking bold off "two" in "**one two
// three**" closes and reopens the markers around it, and the blanks end up outside, since a marker
// has to touch its words. Where the selection lies within italic words, as "c" in "**a *b c* d**",
// bold comes off all of "*b c*", for a split inside them would make the two formats cross.
it.each([
  ["wraps words", "bold", "a |word| b", "a **|word|** b"],
  ["unwraps them", "bold", "a **|word|** b", "a |word| b"],
  ["takes selected markers away", "bold", "a |**word**| b", "a |word| b"],
  ["leaves blanks outside", "italic", "a| word |b", "a *|word|* b"],
  ["makes bold words italic too", "italic", "**|word|**", "***|word|***"],
  ["takes italic from bold italic", "italic", "***|word|***", "**|word|**"],
  ["starts behind the signs of the block", "bold", "|> - [ ] do it|", "> - [ ] **|do it|**"],
  ["leaves those signs alone", "bold", "|## |Title", "|## |Title"],
  ["takes the colour of a highlight along", "highlight", `a ==|word|==${RED} b`, "a |word| b"],
  ["also when its signs are selected", "highlight", `a |==word==|${RED} b`, "a |word| b"],
  ["takes it off one word of several", "bold", "a **one |two| three** b", "a **one** |two| **three** b"],
  ["off the first, with its signs", "bold", "a |**one| two** b", "a |one| **two** b"],
  ["off the last, of bold and italic words", "bold", "***one |two|***", "***one** |two|*"],
  ["off a word with the colour of others", "highlight", `==one |two|==${RED}`, `==one==${RED} |two|`],
  ["with the whole of what is formatted otherwise", "bold", "**a *b |c|* d**", "**a** |*b c*| **d**"],
  ["joins words that have it in part", "bold", "**one |two** three|", "**|one two three|**"],
  [
    "keeps links whole that begin within",
    "bold",
    "a |word [the| plan](https://a.org) b",
    "a **|word [the plan](https://a.org)|** b",
  ],
  ["keeps a wikilink whole", "bold", "a [[My |Note|]] b", "a **|[[My Note]]|** b"],
  ["keeps the signs of formulas", "italic", "|at $x^*$ or $y^*$|", "*|at $x^*$ or $y^*$|*"],
  ["keeps the anchor outside", "bold", "|words <!--^=abcdefgh-->|", "**|words|** <!--^=abcdefgh-->"],
] as const)("formats the selection: %s", (_, kind, before, after) => {
  const view = openMarkedEditor(before);
  toggleInlineMarker(view, kind);
  // Compares the selection along with the text: it has to stay on the same words, or a second
  // press would not undo the first.
  expect(readMarked(view)).toBe(after);
});

it("formats each selected line by itself, without code and the borders of tables", () => {
  // Bars stand for the ends of the selection here, so those of the row are swapped for a control
  // character. The line then doesn't begin with a bar, counts as plain words, and is made bold as
  // a whole.
  const view = openMarkedEditor("|# One\n\n```\ncode\n```\n|a|b|\n- two|".replace("|a|b|", "\u0001a\u0001b\u0001"));
  toggleInlineMarker(view, "bold");
  expect(view.state.doc.toString()).toBe("# **One**\n\n```\ncode\n```\n**\u0001a\u0001b\u0001**\n- **two**");
  const table = openMarkedEditor("");
  // A real table can't go through the marked text, whose bars would be read as selection ends, so
  // it is inserted afterwards. The selection follows in a dispatch of its own because it needs the
  // length of the new text.
  table.dispatch({ changes: { from: 0, insert: "| a | b |\n|---|---|\nend" } });
  table.dispatch({ selection: { anchor: 0, head: table.state.doc.length } });
  toggleInlineMarker(table, "bold");
  expect(table.state.doc.toString()).toBe("| a | b |\n|---|---|\n**end**");
});

it("leaves formulas, and code in items, to themselves", () => {
  // The "- b" looks like an item but belongs to the formula, and the fence is indented into the
  // item "- c". The replacement below changes the first "c" alone, which is the word of that item.
  const verbatim = "$$\na\n- b\n$$\n\n- c\n    ```\n    d\n    ```";
  const view = openMarkedEditor(`|${verbatim}|`);
  toggleInlineMarker(view, "bold");
  expect(view.state.doc.toString()).toBe(verbatim.replace("c", "**c**"));
});

it("makes several lines bold, and takes it back", () => {
  const view = openMarkedEditor("one |two\n- **three**\n- fo|ur");
  // Two of the three lines lack bold, so the toggle adds it to those and leaves "three" with a
  // single pair of markers.
  toggleInlineMarker(view, "bold");
  expect(view.state.doc.toString()).toBe("one **two**\n- **three**\n- **fo**ur");
  toggleInlineMarker(view, "italic");
  // Now the selected words are bold on all three lines, so the same command takes bold away, and
  // the italic markers inside have to survive.
  toggleInlineMarker(view, "bold");
  expect(view.state.doc.toString()).toBe("one *two*\n- *three*\n- *fo*ur");
  toggleInlineMarker(view, "italic");
  expect(view.state.doc.toString()).toBe("one two\n- three\n- four");
});

it("writes words that are bold and italic, and goes on without", () => {
  const view = openMarkedEditor("a |", formattingKeys);
  const press = (key: string) => runScopeHandlers(view, new KeyboardEvent("keydown", { key, ctrlKey: true }), "editor");
  // Reads the state anew at each call, so the text lands where the previous key left the caret.
  const type = (text: string) => view.dispatch(view.state.replaceSelection(text));
  press("b");
  press("i");
  type("b");
  // The caret stands at "***b|***". Ending italic steps over one star, which gives "***b*|**", so
  // "c" is bold without being italic. The next "b" key steps over the last two stars in the same
  // way.
  press("i");
  type("c");
  press("b");
  type(" d");
  expect(readMarked(view)).toBe("a ***b*c** d|");
});

// With a bare caret the key acts on the word or link around it. With no word there it writes an
// empty pair of markers, and a second press removes the pair. At the end of bold text it steps
// out, and a blank before the closing marker moves outside: "**b |**" becomes "**b** |".
it.each([
  ["formats the word around the caret", "a wo|rd", "a **wo|rd**"],
  ["formats the link around it", "a [[My wo|rd]]", "a **[[My wo|rd]]**"],
  ["and back", "a **wo|rd**", "a wo|rd"],
  ["takes it off one word of several", "a **one tw|o three**", "a **one** tw|o **three**"],
  ["begins bold text", "a |", "a **|**"],
  ["thinks better of it", "a **|**", "a |"],
  ["ends bold text", "a **b|**", "a **b**|"],
  ["ends it before a blank", "a **b |**", "a **b** |"],
])("without a selection the key %s", (_, before, after) => {
  const view = openMarkedEditor(before, formattingKeys);
  runScopeHandlers(view, new KeyboardEvent("keydown", { key: "b", ctrlKey: true }), "editor");
  expect(readMarked(view)).toBe(after);
});

it("changes nothing in a read-only editor", () => {
  // A read-only state doesn't stop transactions that code dispatches, so each command has to check
  // for it. The range 2 to 10 below covers "==word==" with its signs.
  const view = openMarkedEditor("a |==word==| b", EditorState.readOnly.of(true), formattingKeys);
  toggleInlineMarker(view, "bold");
  clearSelectionFormatting(view);
  applyHighlightColor(view, "#ff0000");
  removeHighlight(view, 2, 10);
  expect(readMarked(view)).toBe("a |==word==| b");
});

// Stars inside code and underscores in an address or within a word are no markers and stay. Those
// in "2*3*4" do count as emphasis, which leaves "234".
it.each([
  ["a |**b *c* `d*e*`** [f](g_h_i)|", "a |b c d*e* [f](g_h_i)|"],
  [`a ==|red|==${RED} b`, "a |red| b"],
  [`|a ==red==|${RED} b`, "|a red| b"],
  ["|snake_case_name 2*3*4|", "|snake_case_name 234|"],
])("clears formatting: %s", (before, after) => {
  const view = openMarkedEditor(before);
  clearSelectionFormatting(view);
  // The bars of the expected text are dropped, so this compares the text and says nothing about
  // the selection.
  expect(view.state.doc.toString()).toBe(after.replaceAll("|", ""));
});

it("highlights in a colour, changes it, and takes it away", () => {
  const view = openMarkedEditor("- |one\n- two|");
  // The short form "#F00" is written out as "#ff0000", so that one colour has one spelling in the
  // text.
  expect(applyHighlightColor(view, "#F00")).toBe(true);
  const colored = `- ==one==${RED}\n- ==two==${RED}`;
  expect(view.state.doc.toString()).toBe(colored);
  // Selects "one" without its signs: in "- ==one==" the word runs from 4 to 7. Setting the colour
  // it already has reports false, and null removes the colour but keeps the highlight.
  view.dispatch({ selection: { anchor: 4, head: 7 } });
  expect(applyHighlightColor(view, "#ff0000")).toBe(false);
  expect(applyHighlightColor(view, null)).toBe(true);
  expect(view.state.doc.line(1).text).toBe("- ==one==");
  // The last argument is the text the caller expects in the range. If something else stands there
  // by now, nothing is changed and the answer is false.
  expect(setHighlightColor(view, 2, 9, "#ff0000", "==two==")).toBe(false);
  expect(setHighlightColor(view, 2, 9, "#ff0000", "==one==")).toBe(true);
  // The range has to reach past the closing signs at 9 to the end of the colour comment, or the
  // comment would be left behind.
  expect(removeHighlight(view, 2, 9 + RED.length)).toBe(true);
  expect(view.state.doc.line(1).text).toBe("- one");
});

// A highlight that is partly selected is split, and the rest keeps what it had: no colour in the
// second case, its own in the last. A link that is cut by the selection is taken in whole.
it.each([
  ["|a ==b== c|", `==a b c==${RED}`],
  ["==a |b== c|", `==a== ==b c==${RED}`],
  ["|a [[b| c]]", `==a [[b c]]==${RED}`],
  [`|a ==b| c==${RED}`, `==a b==${RED} ==c==${RED}`],
])("highlights all of the selected words: %j", (before, after) => {
  const view = openMarkedEditor(before);
  applyHighlightColor(view, "#ff0000");
  expect(view.state.doc.toString()).toBe(after);
});

it.each([
  ["[a](https://a.example/x_(b_(c)))", "https://a.example/x_(b_(c))"],
  ["[a](<https://a.example/x (1)>)", "https://a.example/x (1)"],
  ['[a](https://a.example/x "So called")', "https://a.example/x"],
])("finds the whole of the link %s", (text, url) => {
  // Position 1 is inside the label, yet the range has to cover the whole link and stop before "
  // end". Angle brackets and a title lie in the range but are no part of the address.
  const { state } = openMarkedEditor(`${text} end`);
  expect(urlRangeAt(state, 1)).toEqual({ from: 0, to: text.length, url, alias: "a" });
});

it("finds words, addresses and the markers around them", () => {
  const text = "see [docs](https://a.example/x) or https://b.example/y, **==naïve==** end";
  const { state } = openMarkedEditor(text);
  const at = (part: string) => text.indexOf(part);
  expect(urlRangeAt(state, at("ocs"))).toEqual({ from: 4, to: 31, url: "https://a.example/x", alias: "docs" });
  // A bare address has no label, so its alias is empty, and the comma behind it is left out.
  expect(urlRangeAt(state, at("b.example"))).toMatchObject({ from: 35, url: "https://b.example/y", alias: "" });
  expect(urlRangeAt(state, 0)).toBeNull();
  const word = { from: at("naïve"), to: at("naïve") + 5 };
  expect(wordRangeAt(state, at("ïve"))).toEqual(word);
  // At the end of the text nothing follows, so the word before it counts. At position 3 a blank
  // follows, and there is no word although "see" ends there.
  expect(wordRangeAt(state, text.length)).toEqual({ from: text.length - 3, to: text.length });
  expect(wordRangeAt(state, 3)).toBeNull();
  // Two pairs of signs, "**" and "==", make four characters on either side; without signs around
  // the word the answer is null.
  expect(widenOverMarkers(state, word.from, word.to)).toEqual({ from: word.from - 4, to: word.to + 4 });
  expect(widenOverMarkers(state, 0, 3)).toBeNull();
});

it.each([
  ["I |don|'t know", "I |don't| know"],
  ["l’|eau|", "|l’eau|"],
  ["'|word|' he said", "'|word|' he said"],
  ["**|can|'t**", "|**can't**|"],
])("selects the whole word of %j by a double click", (marked, expected) => {
  // The marked text stands for what the browser has selected by itself. An apostrophe between
  // letters joins the word, while quotes around it stay outside.
  const view = openMarkedEditor(marked);
  markerAwareDoubleClick(new MouseEvent("dblclick", { detail: 2 }), view);
  expect(readMarked(view)).toBe(expected);
});

it("types over a double-clicked word within its format", () => {
  const view = openMarkedEditor("a **|word|** b", typeOverSelection);
  // The double click may take the markers into the selection, so typing has to put them back
  // around the new letter.
  markerAwareDoubleClick(new MouseEvent("dblclick", { detail: 2 }), view);
  const key = { inputType: "insertText", data: "n", bubbles: true, cancelable: true };
  view.contentDOM.dispatchEvent(new InputEvent("beforeinput", key));
  expect(readMarked(view)).toBe("a **n|** b");
});

it.each([
  ["ここは|私は日本語を学ぶ|", 6, 1, "ここは私は|日本語|を学ぶ"],
  ["|私は日本語|", 5, -1, "私は|日本語|"],
  ["|我们明天去，你呢|", 3, 1, "|我们明天去，你呢|"],
])("selects one word of the clause in %j by a double click", (marked, pos, assoc, expected) => {
  const view = openMarkedEditor(marked);
  // The test DOM has no layout to find a click in, so the place is given: a position and the side
  // of it that was hit. At 5 with side -1, the end of the text, the character before counts, which
  // selects "日本語".
  Object.assign(view, { posAndSideAtCoords: () => ({ pos, assoc }) });
  markerAwareDoubleClick(new MouseEvent("dblclick", { detail: 2 }), view);
  expect(readMarked(view)).toBe(expected);
});

// A browser's triple click takes the line break along. The signs of a block are left out too,
// except in code, where they are part of the text; a selection over several lines stays as it is.
it.each([
  ["|- [ ] one two\n|three", "- [ ] |one two|\nthree"],
  ["|## Title|", "## |Title|"],
  ["```\n|- code\n|```", "```\n|- code|\n```"],
  ["|one\ntwo\n|three", "|one\ntwo\n|three"],
])("selects the words of the line in %j by a triple click", (marked, expected) => {
  const view = openMarkedEditor(marked);
  wordsOnTripleClick(new MouseEvent("click", { detail: 3 }), view);
  expect(readMarked(view)).toBe(expected);
});

it.each([
  ["> ## Title", "bullet", "> - ## Title"],
  ["  3. Third", "task", "  - [ ] Third"],
  ["- [x] done", "numbered", "4. done"],
  ["words", "bullet", "- words"],
] as const)("makes a list item of %j", (text, kind, expected) => {
  const change = listMarkerLineChange({ from: 10, to: 10 + text.length, text }, kind, 4);
  expect(change.insert).toBe(expected);
  // A caret has to keep its place in the words although the signs before them change length: in "-
  // [x] done", turned into "4. done", position 18 maps to 15.
  expect(change.mapPos(10 + text.length - 2)).toBe(10 + expected.length - 2);
});

it("makes a list of the selected lines that have words", () => {
  const view = openMarkedEditor("o|ne\n\n## two\n    - below\n```\ncode\n```\nth|ree");
  makeListItems(view, "numbered");
  // The indented item counts from 1 by itself, and neither the empty line nor the code interrupts
  // the outer count, so "three" gets 3.
  expect(readMarked(view)).toBe("1. o|ne\n\n2. two\n    1. below\n```\ncode\n```\n3. th|ree");
});

it("makes tasks of the selected lines alone, and leaves done ones done", () => {
  // The selection ends at the very start of the third line, which therefore doesn't count as
  // selected.
  const view = openMarkedEditor("|- [x] one\n- two\n|three");
  makeListItems(view, "task");
  expect(view.state.doc.toString()).toBe("- [x] one\n- [ ] two\nthree");
});

it("begins a list on an empty line", () => {
  // A line without words is passed over among others, but alone it gets the signs, with the caret
  // behind them.
  const view = openMarkedEditor("one\n|");
  makeListItems(view, "task");
  expect(readMarked(view)).toBe("one\n- [ ] |");
});

it.each([
  ["with the box of the first item", "- [x] |one\n- two|", "- [x] one\n- two"],
  ["but not with words that aren't selected", "- one |two|", "two"],
])("makes tasks of lines %s", async (_, marked, expected) => {
  const view = openMarkedEditor(marked);
  let converted = "";
  const extraction = {
    convertLinesToTasks: async ({ range }) => (converted = view.state.sliceDoc(range.from, range.to)),
  } as Partial<SelectionExtraction> as SelectionExtraction;
  // The services outlive a single test, so the function that removes them is run at its end, even
  // if an expectation fails.
  onTestFinished(installEditorServices({ extraction: async () => extraction }));
  await selectionLinesToTasks(view, view.state.selection.main);
  expect(converted).toBe(expected);
});

it("takes out the selected words where they stand once their destination is chosen", async () => {
  const view = openMarkedEditor("milk, |milk|");
  let range: object | undefined;
  const extraction = {
    async chooseExtractionDestination() {
      // The text changes while the destination is being chosen. Five characters in front move the
      // selected word from 6 to 11, and the first "milk" now stands at 5, so looking for the word
      // again would find the wrong one.
      view.dispatch({ changes: { from: 0, insert: "Buy: " } });
      return {};
    },
    performSelectionExtraction: async (request) => (range = request.range),
  } as Partial<SelectionExtraction> as SelectionExtraction;
  onTestFinished(installEditorServices({ extraction: async () => extraction }));
  await extractSelection(view, 6, 10, "milk", "existing");
  expect(range).toEqual({ from: 11, to: 15 });
});

// Link brackets can't hold a line break or the signs of a heading, so these stay outside, and the
// selection remains on the words.
it.each([
  ["a |word| b", "a [[|word|]] b"],
  ["|One line\n|another", "[[|One line|]]\nanother"],
  ["|## One heading|", "## [[|One heading|]]"],
])("makes a link of the selected words alone: %j", (marked, expected) => {
  const view = openMarkedEditor(marked);
  wrapSelectionAsWikilink(view);
  expect(readMarked(view)).toBe(expected);
});
