/*
 * Checks the edits that turn one text into another, both as a plain diff and once applied to a
 * shared Yjs text. Random pieces show that the result comes out right, and fixed examples that the
 * edits are few and narrow enough to leave a cursor and unchanged lines alone.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import * as Y from "yjs";
import { diffTextToEdits } from "../../note/text/diff-text";
import { applyTextEdits } from "./text-edits";

it("turns any text into any other with edits that a shared text survives", () => {
  const text = fc.array(fc.constantFrom("a", "word", " ", "\n", "😀", "😁", "é", "\r\n", "#"), { maxLength: 12 });
  fc.assert(
    // Longer texts than one compares at once are compared by lines first.
    fc.property(text, text, fc.constantFrom(2, 10, undefined), (before, after, maxPairs) => {
      const doc = new Y.Doc();
      const body = doc.getText();
      body.insert(0, before.join(""));
      const edits = diffTextToEdits(before.join(""), after.join(""), maxPairs);
      doc.transact(() => applyTextEdits(body, edits));
      // A second document built from the encoded update shows a split surrogate pair: 😀 and 😁
      // share their first UTF-16 unit, and a lone half doesn't survive encoding.
      const other = new Y.Doc();
      Y.applyUpdate(other, Y.encodeStateAsUpdate(doc));
      expect(other.getText().toString()).toBe(after.join(""));
    }),
  );
});

it("changes only the words that differ, and bounds the work of a total rewrite", () => {
  expect(diffTextToEdits("hello world", "hello brave world")).toEqual([
    { position: 6, removed: "", inserted: "brave " },
  ]);
  expect(diffTextToEdits("one two three four", "1 two three 4")).toHaveLength(2);
  const words = (letter: string) => Array.from({ length: 5000 }, (_, i) => `${letter}${i}`).join(" ");
  expect(diffTextToEdits(words("a"), words("b"))).toHaveLength(1);
});

it.each([
  ["words above and below that end alike", "a re\nfix the bi|\nz", "a rent\nfix the bi|\nwri\nz"],
  ["a blank behind it", "a re\nwrite |", "a rent\nwrite |\ncall "],
])("leaves a cursor at the end of its line beside %s", (_, before, after) => {
  const [cursor, edits] = [before.indexOf("|"), diffTextToEdits(before.replace("|", ""), after.replace("|", ""))];
  // Edits that end before the cursor shift it by what they add. In the first row it stands at 15,
  // "re" grows to "rent" above it, and 17 is expected.
  const above = edits.filter(({ position, removed }) => position + removed.length < cursor);
  const moved = above.reduce((at, { removed, inserted }) => at + inserted.length - removed.length, cursor);
  expect(moved).toBe(after.indexOf("|"));
  expect(edits.filter(({ position, removed }) => position < cursor && position + removed.length >= cursor)).toEqual([]);
});

it("leaves the lines alone that stand between many others that were rewritten", () => {
  const lines = (word: string) =>
    Array.from({ length: 600 }, (_, i) => (i % 3 === 1 ? `${i} stays` : `${i} ${word} `.repeat(10))).join("\n\n");
  const [before, after] = [lines("old"), lines("new")];
  const cursor = before.indexOf("301 stays");
  const edits = diffTextToEdits(before, after);
  // Touching counts as well: an edit that ends or begins right at the cursor would fail here.
  const around = edits.filter(({ position, removed }) => position <= cursor && position + removed.length >= cursor);
  expect(around).toEqual([]);
});
