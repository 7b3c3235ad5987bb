/*
 * Checks that a text taken from one note into another brings along the link and footnote
 * definitions it uses, under names that don't clash there.
 */
import { expect, it } from "vitest";
import { withDefinitions } from "./carried-definitions";

it.each<[string, string, string, string, string]>([
  ["nothing to define", "[a](b) [[c]]", "[a](b) [[c]]\n\n[x]: y", "[x]: z", "[a](b) [[c]]"],
  ["a definition elsewhere in its note", "see [it][1]", "see [it][1]\n\n[1]: a.md", "Text", "see [it][1]\n\n[1]: a.md"],
  [
    "names that mean something else there",
    "[it][1] ![p][1] [1] [1][] [^1] `[1]` [x](1) [[1]] - [x] done\n\n[1]: a.md\n[^1]: Mine",
    "",
    "[1]: b.md\n[^1]: Theirs\n[1-2]: c.md",
    "[it][1-3] ![p][1-3] [1][1-3] [1][1-3] [^1-2] `[1]` [x](1) [[1]] - [x] done\n\n[1-3]: a.md\n[^1-2]: Mine",
  ],
  ["the same on both sides", "[it][A b]\n\n[a B]: a.md", "", "[A  B]: a.md", "[it][A b]\n\n[a B]: a.md"],
  ["a footnote with more lines", "x[^n]", "x[^n]\n\n[^n]: One\n    two\nText", "", "x[^n]\n\n[^n]: One\n    two"],
  ["code", "```\n[1]: a\n```\n[1]", "", "[1]: b", "```\n[1]: a\n```\n[1]"],
])("lets a text bring its definitions along: %s", (_, text, home, target, expected) => {
  // An empty home means that the text is its own whole note. In the third row [1] clashes with the
  // target's, and 1-2 is taken there too, so it becomes 1-3, while [^1] gets the free 1-2.
  expect(withDefinitions(text, home || text, target)).toBe(expected);
});
