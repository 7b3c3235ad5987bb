/*
 * Runs `compareTexts` on small generated texts and flattens the pieces it returns into strings
 * with brackets around what differs, so that each expectation shows context lines and marked edits
 * at once.
 */
import { expect, it } from "vitest";
import { compareTexts, type TextPiece } from "./compare-texts";

const shown = (pieces: readonly TextPiece[]) =>
  pieces.map(({ text, differs }) => (differs ? `[${text}]` : text)).join("");
const lines = (...changed: readonly (readonly [number, string])[]) => {
  const texts = new Map(changed);
  return Array.from({ length: 30 }, (_, index) => `${texts.get(index + 1) ?? `line ${index + 1}`}\n`).join("");
};

it("tells the places where two texts differ, with the lines around them", () => {
  const { differences, isCut } = compareTexts(lines([3, "old words"], [30, "end"]), lines([3, "new words"]));
  expect(isCut).toBe(false);
  expect(differences.map(({ lines: [line], ours, theirs }) => [line, shown(ours), shown(theirs)])).toEqual([
    [1, "line 1\nline 2\n[old] words\nline 4\nline 5\n", "line 1\nline 2\n[new] words\nline 4\nline 5\n"],
    [28, "line 28\nline 29\n[end]\n", "line 28\nline 29\n[line 30]\n"],
  ]);
});

it.each([
  ["the same", "a\n", "a\n", []],
  ["an empty text", "", "a\n", [["", "[a\n]"]]],
  ["one line more", "a\nb\n", "a\nx\nb\n", [["a\nb\n", "a\n[x\n]b\n"]]],
])("compares %s", (_, ours, theirs, expected) => {
  const { differences } = compareTexts(ours, theirs);
  expect(differences.map((difference) => [shown(difference.ours), shown(difference.theirs)])).toEqual(expected);
});

it("tells no more of large texts than can be looked at", () => {
  // 50,000 lines on each side exceed the limit on line pairs, so everything becomes one
  // difference.
  const page = (word: string) => `${word} words\n`.repeat(50_000);
  const { differences, isCut } = compareTexts(page("old"), page("new"));
  expect(isCut).toBe(true);
  expect(differences).toHaveLength(1);
  // The brackets count here too, so the bound is well above the 20,000 characters kept.
  expect(shown(differences[0]!.ours).length).toBeLessThan(100_000);
});
