/*
 * Runs readLineStart over a table of lines and compares what it returns with six values: quote,
 * indentation, marker, sign of the box, heading level, and the whole start that was cut off.
 */
import { expect, it } from "vitest";
import { readLineStart } from "./line-start";

it.each([
  ["Words", ["", "", "", null, 0, ""]],
  ["  - [x] done", ["", "  ", "-", "x", 0, "  - [x] "]],
  ["> > 12. [/] # Aims", ["> > ", "", "12.", "/", 1, "> > 12. [/] # "]],
  [">\t- ", [">\t", "", "-", null, 0, ">\t- "]],
  ["- [x](address)", ["", "", "-", null, 0, "- "]],
  ["- [ ]", ["", "", "-", " ", 0, "- [ ]"]],
  ["## Aims", ["", "", "", null, 2, "## "]],
  ["#tag", ["", "", "", null, 0, ""]],
  ["-5 degrees", ["", "", "", null, 0, ""]],
  ["2024. was a year", ["", "", "2024.", null, 0, "2024. "]],
])("takes %j apart", (line, expected) => {
  const { quote, indent, marker, box, level, textFrom } = readLineStart(line);
  expect([quote, indent, marker, box?.sign ?? null, level, line.slice(0, textFrom)]).toEqual(expected);
  // The sign alone wouldn't show a wrong position, so the three characters from `at` on have to be
  // the box itself.
  if (box) expect(line.slice(box.at, box.at + 3)).toBe(`[${box.sign}]`);
});
