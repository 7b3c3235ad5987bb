/*
 * Pins how one table line becomes trimmed cells: escaped pipes and those in closed wikilinks stay,
 * while those in code still split.
 */
import { expect, it } from "vitest";
import { splitTableRow } from "./table-row";

it.each([
  ["| a | b \\|", ["a", "b |"]],
  ["a | b", ["a", "b"]],
  ["| [[Note|alias]] | x |", ["[[Note|alias]]", "x"]],
  ["| [[ | [[Note|alias]] |", ["[[", "[[Note|alias]]"]],
  ["| `a|b` |", ["`a", "b`"]],
  ["||", [""]],
  ["| a | |", ["a", ""]],
  ["a \\x", ["a \\x"]],
])("splits the row %s", (line, cells) => {
  expect(splitTableRow(line)).toEqual(cells);
});
