import fc from "fast-check";
import { expect, it } from "vitest";
import * as Y from "yjs";
import { diffTextToEdits } from "../../note/text/diff-text";
import { applyTextEdits } from "./text-edits";

it("turns any text into any other with edits that a shared text survives", () => {
  const text = fc.array(fc.constantFrom("a", "word", " ", "\n", "😀", "😁", "é", "\r\n", "#"), { maxLength: 12 });
  fc.assert(
    fc.property(text, text, (before, after) => {
      const doc = new Y.Doc();
      const body = doc.getText();
      body.insert(0, before.join(""));
      const edits = diffTextToEdits(before.join(""), after.join(""));
      doc.transact(() => applyTextEdits(body, edits));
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
