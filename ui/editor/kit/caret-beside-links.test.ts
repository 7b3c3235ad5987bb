// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { caretBesideLinks, dropBesideLinks } from "./caret-beside-links";
import { openMarkedEditor, readMarked } from "./test-editor";

// The bar at the start or end is where the caret stands at first, `^` is where it is sent, and the
// bar outside the link's own text in the result is where it must arrive.
it.each([
  ["|a [[Plan^]]", "a [[Plan]]|"],
  ["|a [[Plan|x^]] b", "a [[Plan|x]]| b"],
  ["|a [[^Plan]]", "a |[[Plan]]"],
  ["|a [[Pl^an]]", "a [[Pl|an]]"],
  ["|a [to^](https://a.org)", "a [to](https://a.org)|"],
  ["|a ==x==^<!--quimbel-highlight:#ff0000-->", "a ==x==<!--quimbel-highlight:#ff0000-->|"],
  // From beside a link, the caret goes into its brackets.
  ["a [[Plan^]]|", "a [[Plan|]]"],
])("brings the caret from %s", (text, expected) => {
  // The marks are taken off by hand, as the bar in `[[Plan|x]]` belongs to the link and has to
  // stay in the text.
  const plain = text.replace("^", "");
  const start = text.startsWith("|") ? 0 : plain.length - 1;
  const doc = text.startsWith("|") ? plain.slice(1) : plain.slice(0, -1);
  const view = openMarkedEditor("", caretBesideLinks);
  view.dispatch({ changes: { from: 0, insert: doc }, selection: { anchor: start } });
  // Only a leading bar goes, so the index fits `doc`: in the second row `^` gives 10, and the
  // filter moves the caret past the brackets to 12.
  const anchor = text.replace(/^\|/, "").indexOf("^");
  view.dispatch({ selection: { anchor }, userEvent: "select" });
  expect(readMarked(view)).toBe(expected);
});

it.each([
  ["|word| a [[Plan^]]", " a [[Plan]]|word|"],
  ["|word| a [to^](https://a.org) b", " a [to](https://a.org)|word| b"],
  ["|word| a [[^Plan]] b", " a |word|[[Plan]] b"],
  ["|word| a [^to](https://a.org) b", " a |word|[to](https://a.org) b"],
  ["|word| a [[Pl^an]]", " a [[Pl|word|an]]"],
  ["|word| a^ b", " a|word| b"],
])("drops a word from %s", (text, expected) => {
  const view = openMarkedEditor(text.replace("^", ""), dropBesideLinks);
  const at = text.replaceAll("|", "").indexOf("^");
  // Both changes count in the text before the drop, as the word leaves its old place and arrives
  // in one transaction.
  const changes = view.state.changes([
    { from: 0, to: 4 },
    { from: at, insert: "word" },
  ]);
  // The two sides of the mapping enclose the inserted word: 6 in the last row becomes 2 and 6.
  const selection = { anchor: changes.mapPos(at, -1), head: changes.mapPos(at, 1) };
  view.dispatch({ changes, selection, userEvent: "move.drop" });
  expect(readMarked(view)).toBe(expected);
});
