/*
 * Pins down how `mergeBodies` joins two texts that grew from the same base: one typed here, one
 * written by another program. A table gives exact results for chosen clashes, among them moved
 * paragraphs, trimmed blanks and tables with other column widths. A property test then makes up
 * random notes, types into one line and inserts whole lines elsewhere, and checks that no line is
 * lost, doubled or torn. The table fixes the order of the additions, which the property test
 * leaves open.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { mergeBodies } from "./merge-bodies";

// Each row holds a title, the base, the typed text, the written text and the expected merge. The
// two sides aren't interchangeable: where both add a line at the end, the written one comes first,
// but where both add within a line, "a typed b" and "a other b" give "a typed other b".
it.each([
  ["different lines", "a\nb\nc\n", "a1\nb\nc\n", "a\nb\nc2\n", "a1\nb\nc2\n"],
  [
    "two ends of one line",
    "buy milk today",
    "buy oat milk today",
    "buy milk today please",
    "buy oat milk today please",
  ],
  ["the same words: both stand there", "buy milk\n", "buy oats\n", "buy bread\n", "buy bread oats\n"],
  [
    "a word that is being typed, and more behind it",
    "We meet on Fri",
    "We meet on Friday at noon by the lake",
    "We meet on Fri or Monday, says Ana",
    "We meet on Friday at noon by the lake or Monday, says Ana",
  ],
  [
    "words behind a word in front of which another person is typing",
    "buy oaMilk today",
    "buy oaMilk for us today",
    "buy oats and Milk today",
    "buy oats and Milk for us today",
  ],
  [
    "words that one side deleted and the other changed",
    "buy milk now",
    "buy now",
    "buy oat-milk now",
    "buy oat-milk now",
  ],
  [
    "a line among others that the other program removed: they stay removed",
    "plan\nfirst\nsecond\n",
    "plan\nfirst\ntyped\nsecond\n",
    "plan\n",
    "plan\ntyped\n",
  ],
  [
    "a line in a text in whose place there is another one",
    "first\nsecond\nthird\n",
    "first\ntyped\nsecond\nthird more\n",
    "other\n",
    "other\ntyped\nthird more\n",
  ],
  [
    "a paragraph that the other program moved: it takes the words along",
    "one\n\nwe met them\n\nthree\n",
    "one\n\nwe met all of them\n\nthree\n",
    "# One\n\nthree\n\nwe met them\n",
    "# One\n\nthree\n\nwe met all of them\n",
  ],
  [
    "an item that the other program moved, and what was typed elsewhere",
    "one\n- a b\n- c\n- d\n",
    "one typed\n- a b\n- c typed\n- c2\n- d\n",
    "- c\none\n- a b\n- d\n",
    "- c typed\n- c2\none typed\n- a b\n- d\n",
  ],
  [
    "a blank that was trimmed",
    "We meet \nsoon  \n",
    "We meet today\nsoon  \n",
    "We meet\nsoon\n",
    "We meet today\nsoon\n",
  ],
  [
    "a blank that was trimmed, and a line below it",
    "We meet \n\nsoon\n",
    "We meet on Friday\n\nsoon\n",
    "We meet\necho\n\nsoon\n",
    "We meet on Friday\necho\n\nsoon\n",
  ],
  ["the same at the end of the text", "We meet ", "We meet on Friday", "We meet\necho\n", "We meet on Friday\necho\n"],
  ["both add a line at the end", "a\n", "a\ntyped", "a\nappended\n", "a\nappended\ntyped"],
  ["lines appended to an open last line", "a\nwe go", "a\nwe go on", "a\nwe goecho\n", "a\nwe go on\necho\n"],
  ["a line end and a line appended there", "a", "a!", "a\necho\n", "a!\necho\n"],
  ["both add within a line", "a b", "a typed b", "a other b", "a typed other b"],
  [
    "the line break behind a clash, which the other program took away",
    "a\n<!-- quimbel:clash-end id=abc123 -->\n",
    "typed\n<!-- quimbel:clash-end id=abc123 -->\n",
    "a\n<!-- quimbel:clash-end id=abc123 -->",
    "typed\n<!-- quimbel:clash-end id=abc123 -->\n",
  ],
  ["the same addition", "a\n", "a\nb\n", "a\nb\n", "a\nb\n"],
  ["an addition that was read back while it grew", "a\n", "a\ntyped wor", "a\ntyped", "a\ntyped wor"],
  ["a blank first line", "\na", "typed\na", "\nwritten a", "typed\nwritten a"],
  ["several places on one side", "a\nb\nc\nd\n", "a\nB\nc\nd\n", "A\nb\nc\nD\n", "A\nB\nc\nD\n"],
  ["letters of one word: both words stay whole", "cat", "cats", "bat", "bat cats"],
  ["what both still have, once", "milk", "milk!", "oat milk", "oat milk!"],
  ["an item begun where another was added", "- a\n", "- a\n- \n", "- a\n- b\n", "- a\n- b\n- \n"],
  [
    "two cells whose words made their columns wider",
    "| a | b |\n| --- | --- |\n| x | y |\n| 1 | 2 |\n",
    "| a            | b   |\n| ------------ | --- |\n| x long words | y   |\n| 1            | 2   |\n",
    "| a   | b       |\n| --- | ------- |\n| x   | y       |\n| new | row     |\n| 1   | 2 other |\n",
    "| a | b |\n| --- | --- |\n| x long words | y |\n| new | row |\n| 1 | 2 other |\n",
  ],
  [
    "a cell that grows in a table of which another program has written an older version",
    "| a      | b   |\n| ------ | --- |\n| x long | y   |\n| 1      | 2   |\n",
    "| a            | b   |\n| ------------ | --- |\n| x long words | y   |\n| 1            | 2   |\n",
    "| a | b |\n| --- | --- |\n| x | y |\n| new | row |\n| 1 | 2 |\n",
    "| a      | b   |\n| ------ | --- |\n| x long words | y |\n| new | row |\n| 1      | 2   |\n",
  ],
  ["nothing typed", "a", "a", "b", "b"],
  ["nothing written", "a", "b", "a", "b"],
])("merges %s", (_, base, typed, written, merged) => {
  // Compares the exact string, so trailing blanks, the last line break and the padding of table
  // cells count too.
  expect(mergeBodies(base, typed, written)).toBe(merged);
});

it("keeps the line whole in which somebody types, wherever others come in beside it", () => {
  const known = ["- milk", "- oat milk", "", "We meet on Friday", "| a | b |", "# Plan", "We meet", "1. one"];
  // Several of these begin like a known line, as "- milkshake with ice" does like "- milk". A
  // merge that matched single letters could mix the two.
  const added = ["- milkshake with ice", "- new", "", "We meet again", "| n | m |", "# Plan B", "1. zero", "x"];
  const lines = (from: readonly string[], maxLength: number) =>
    fc.array(fc.constantFrom(...from), { minLength: 1, maxLength });
  const place = fc.record({ line: fc.nat(5), column: fc.nat(20) });
  // Some of these hold a line break and so split the line: "Q\nR" typed at column 3 of "- milk"
  // gives "- mQ" and "Rilk".
  const word = fc.constantFrom("k", "now ", " Q", "mi", "\n", "\n- ", "Q\nR", "- neu\n");
  // Blank lines are left out of the comparison, so the merge may keep more or fewer of them.
  const wordsOf = (text: string) => text.split("\n").filter((line) => line.trim() !== "");
  fc.assert(
    fc.property(lines(known, 6), place, word, lines(added, 3), fc.nat(6), (base, { line, column }, typed, more, at) => {
      const row = line % base.length;
      const own = [...base];
      own[row] = base[row]!.slice(0, column) + typed + base[row]!.slice(column);
      const textOf = (all: readonly string[]) => all.join("\n");
      // `toSpliced` copies, so `base` stays as the common origin for all three texts. An `at`
      // beyond the last line appends the new lines.
      const merged = mergeBodies(textOf(base), textOf(own), textOf(base.toSpliced(at, 0, ...more)));
      // Sorting ignores where lines ended up but keeps duplicates, so a line that is there twice
      // must come out twice. `own` is joined and split again, which makes two lines of a row that
      // a typed break has divided.
      expect(wordsOf(merged).sort()).toEqual(wordsOf(textOf([...own, ...more])).sort());
    }),
    { numRuns: 2000 },
  );
});
