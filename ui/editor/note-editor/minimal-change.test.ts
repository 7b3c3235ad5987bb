/*
 * Checks the line-wise changes between two texts, first against exact results for edge cases, then
 * by applying them to random pairs.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { minimalContentChange, type TextChange } from "./minimal-change";

// From "a" to "a\nb", the added line is first found at 2, behind the line feed lent to the old
// text. That place doesn't exist, so the change becomes "\nb" at 1.
it.each<[string, string, string, TextChange[] | null]>([
  ["the same text", "a\nb", "a\nb", null],
  ["a text into nothing", "", "abc", [{ from: 0, to: 0, insert: "abc" }]],
  ["the last line goes with the break before it", "a\nb", "a", [{ from: 1, to: 3, insert: "" }]],
  ["a line after the last", "a", "a\nb", [{ from: 1, to: 1, insert: "\nb" }]],
  ["only one of two alike", "a\na\nb", "a\nb", [{ from: 2, to: 4, insert: "" }]],
  ["one of three lines", "x\ny\nz", "x\nY\nz", [{ from: 2, to: 4, insert: "Y\n" }]],
])("replaces only what differs: %s", (_, before, after, changes) => {
  expect(minimalContentChange(before, after)).toEqual(changes);
});

it("turns any text into any other", () => {
  const text = fc.array(fc.constantFrom("a", "b", "", "c\r"), { maxLength: 12 }).map((lines) => lines.join("\n"));
  fc.assert(
    fc.property(text, text, (before, after) => {
      const changes = minimalContentChange(before, after) ?? [];
      let result = "";
      let at = 0;
      for (const { from, to, insert } of changes) {
        // Changes must come in order without overlapping, or copying the untouched text between
        // them would go wrong.
        expect(from).toBeGreaterThanOrEqual(at);
        result += before.slice(at, from) + insert;
        at = to;
      }
      expect(result + before.slice(at)).toBe(after);
    }),
    { numRuns: 3000 },
  );
});
