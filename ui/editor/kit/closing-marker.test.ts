/*
 * Checks where the caret goes from inside a link or highlight: to the end of the line when nothing
 * but blanks follows, else nowhere.
 */
import { EditorState } from "@codemirror/state";
import { expect, it } from "vitest";
import { closingMarkerEscapePosition } from "./closing-marker";
import { noteMarkdown } from "./markdown/language";

it.each([
  ["a finished link", "see [[Plan|]]", true],
  ["with blanks after it", "see [[Plan|]]  ", true],
  ["text after it", "see [[Plan|]] and", false],
  ["nothing typed yet", "[[|]]", false],
  ["a highlight", "==a=b|==", true],
  ["a highlight that isn't finished", "==a=|==", false],
  ["the address of a web link", "[a](https://exa|mple.org)", true],
  ["its label", "[a|b](https://example.org)", false],
  ["a web link with text after it", "[a](https://exa|mple.org) b", false],
  ["a link in code", "`[a](https://exa|mple.org)`", false],
  ["the end of the line", "[[Plan]]|", false],
])("leaves a link or highlight that ends its line: %s", (_, text, leaves) => {
  // The bar stands for the caret. Only the first one is taken out, so its index is also the
  // caret's offset in the remaining text: 10 in "see [[Plan|]]".
  const position = text.indexOf("|");
  const doc = text.replace("|", "");
  const state = EditorState.create({ doc, extensions: noteMarkdown });
  expect(closingMarkerEscapePosition(state, position)).toBe(leaves ? doc.length : null);
});
