/*
 * Checks how titles become file names, are compared by key and are matched to existing names, and
 * how a heading loses its markup. Generated names also go through the shared title check, so the
 * two have to agree on what is allowed.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { noteTitleProblem } from "../../../shared/fs/note-title";
import { noteTitleKey } from "../title-key";
import { headingPlainText } from "./heading-plain-text";
import { isNamedAfterTitle, noteFilenameForTitle } from "./note-filename";

it.each([
  ["Plan 2026", "Plan 2026.md"],
  ["Why? A/B: \ttest. ", "Why- A-B- test.md"],
  [".hidden", "hidden.md"],
  ["", "Untitled.md"],
  [" .. ", "Untitled.md"],
  ["???", "---.md"],
  ["Party \ud83c", "Party.md"],
])("names the file of a note called %j", (title, expected) => {
  expect(noteFilenameForTitle(title)).toBe(expected);
  expect(noteTitleProblem(expected.slice(0, -3))).toBeNull();
});

it("finds a usable name for any title", () => {
  // The fixed seed gives the same titles on each run, so a failure can be repeated.
  fc.assert(
    fc.property(fc.string({ unit: fc.constantFrom(..."a/\\:*?. \t\n\u0000\u007f\u00a0é😀") }), (title) => {
      expect(noteTitleProblem(noteFilenameForTitle(title).slice(0, -3))).toBeNull();
    }),
    { numRuns: 500, seed: 1 },
  );
});

it("keeps file names short enough, and whole characters in them", () => {
  // Each emoji is three code points joined into one visible character, 11 bytes in UTF-8. The 18
  // that stay take 198 bytes, and none is cut in the middle.
  const name = noteFilenameForTitle("👩‍🚀".repeat(40));
  expect(name).toBe(`${"👩‍🚀".repeat(18)}.md`);
});

it("compares titles without regard to case, accents' form and outer blanks", () => {
  expect(noteTitleKey(" CAFE\u0301 ")).toBe(noteTitleKey("café"));
  // A capital sigma has two small forms, and the one at a word's end must give the same key.
  expect(noteTitleKey("ΟΔΟΣ")).toBe(noteTitleKey("οδος"));
  expect(noteTitleKey("a b")).not.toBe(noteTitleKey("ab"));
});

it.each([
  ["**Bold** _and_ `code *x*` ~~old~~ ==new==", "Bold and code *x* old new"],
  ["[link](https://a.b 'T') ![alt](x.png) [[Note|name]] [[Other#H]]", "link alt name Other#H"],
  ["1. 2 \\* 3 <b>x</b> <https://a.b>", "1. 2 * 3 x https://a.b"],
  ["Plan <!--^=abcd1234-->", "Plan"],
])("reads a heading without its markup: %s", (text, expected) => {
  expect(headingPlainText(text)).toBe(expected);
});

it.each([
  ["Plan.md", "Plan", true],
  ["Plan-2.md", "Plan", true],
  ["a-b.markdown", "a/b", true],
  ["Plan of May.md", "Plan", false],
  ["Plan-2.md", "Plan-3", false],
])("tells whether %s is named after “%s”: %s", (filename, title, expected) => {
  expect(isNamedAfterTitle(filename, title)).toBe(expected);
});
