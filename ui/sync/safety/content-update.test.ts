/*
 * Checks that an update turns the old content back into the new one, stays small when lines are
 * repeated or aren't valid text, and is refused when it is malformed or doesn't fit.
 */
import { expect, it } from "vitest";
import { applyUpdate, encodeUpdate } from "./content-update";

const bytesOf = (text: string) => new TextEncoder().encode(text);
/**
 * One letter makes 58 bytes with the line end, well above the 24 from which a stretch is copied by
 * reference.
 */
const paragraph = (name: string) => `${name} has a line that is long enough to be worth a reference.\n`;
const [a, b, c] = ["A", "B", "C"].map(paragraph) as [string, string, string];

it.each([
  ["nothing", a + b, a + b],
  ["a line in the middle", a + b + c, `${a}new\n${b}${c}`],
  ["something at both ends", `1\n${a}${b}1`, `2\n${a}${b}2`],
  ["the order", a + b + c, c + a + b],
  ["empty lines among others", `${a}\n${b}\n${c}`, `${a}\n\nnew\n\n${b}\n${c}\n`],
  ["the last end of line", a + b, (a + b).trimEnd()],
  ["everything", a, ""],
  ["a file that was empty", "", a],
])("makes a content of the one before it when %s has changed", (_, before, after) => {
  const update = encodeUpdate(bytesOf(before), bytesOf(after));
  expect(new TextDecoder().decode(applyUpdate(bytesOf(before), update))).toBe(after);
});

it("holds only new lines, whatever their bytes mean", () => {
  const long = bytesOf(a.repeat(1000));
  const before = Uint8Array.of(...long, 0xff, 0x80, 10, 13);
  const after = Uint8Array.of(0x81, 10, ...before, 0xc3);
  // Equal lines have to continue the running copy. If each named the first equal line, there would
  // be 1000 parts; so there is one, [0,58003], between two new stretches of 2 bytes.
  const update = encodeUpdate(before, after);
  expect(update.length).toBeLessThan(100);
  expect(applyUpdate(before, update)).toEqual(after);
});

// The first two have no line end, so their head is cut short and isn't JSON. The next two ask for
// 9 bytes where there are 3. The others parse, but hold no valid parts.
it.each(["", "[1]", "[[0,9]]\n", "[9]\nabc", "[[3,1]]\n", "[-1]\n", '["0"]\n', "{}\n"])(
  "refuses what is no update of a content: %j",
  (update) => {
    expect(() => applyUpdate(bytesOf("abc"), bytesOf(update))).toThrow();
  },
);
