/*
 * Checks which word stands at a position and which sentence surrounds a range, on small documents
 * whose marks `read` turns into positions. The expected sentences are free of markup and hidden
 * comments.
 */
import { EditorState } from "@codemirror/state";
import { expect, it } from "vitest";
import { sentenceAround, wordAt } from "./words";

/** "|" marks the place, or two of them the range. */
function read(marked: string) {
  // In “One. Two |three| four! Five” the range is 9 to 14. With a single mark `after` is
  // undefined, and the range is empty.
  const [before = "", inside = "", after] = marked.split("|");
  const state = EditorState.create({ doc: marked.replaceAll("|", "") });
  return { state, from: before.length, to: before.length + (after === undefined ? 0 : inside.length) };
}

// The end of a word counts only at the end of its line, hence “dom|” against “mój| dom”.
it.each([
  ["To m|ój dom", "mój"],
  ["dom|", "dom"],
  ["mój| dom", null],
  ["l'e|au", "l'eau"],
  ["'d|om'", "dom"],
  ["**d|om**", "dom"],
  ["私は日|本語を学ぶ", "日本語"],
  ["|", null],
])("finds the word in %s", (marked, word) => {
  const { state, from } = read(marked);
  const range = wordAt(state, from);
  expect(range && state.sliceDoc(range.from, range.to)).toBe(word);
});

it.each([
  ["One. Two |three| four! Five", "Two three four!"],
  ["One |two. Three| four. Five", "One two. Three four."],
  ["- [ ] **Kup** |mleko| w [[Sklep]]", "Kup mleko w Sklep"],
  ["Kot |śpi| <!--^=abc123-->", "Kot śpi"],
  ["First\n|Second| line\nThird", "Second line"],
  ["晴れです。明日は|雨|です。また", "明日は雨です。"],
])("finds the sentence in %s", (marked, sentence) => {
  const { state, from, to } = read(marked);
  expect(sentenceAround(state, { from, to })).toBe(sentence);
});
