/*
 * Runs the matcher over paths that a pattern must keep here and paths that it must let go, then
 * over a name built to make backtracking explode.
 */
import { expect, it } from "vitest";
import { ignorePatternMatcher } from "./ignore-rules";

it.each([
  ["Private/", ["Private/a.md", "Work/Private/b/c.md"], ["Privates/a.md", "Private.md"]],
  ["/Private", ["Private/a.md", "Private"], ["Work/Private/a.md"]],
  ["*.mp4", ["a.mp4", "Films/b.mp4"], ["a.mp4.md", "mp4"]],
  ["Work/*/old", ["Work/a/old/x.md"], ["Work/old", "Work/a/b/old"]],
  ["Work/**/old", ["Work/a/b/old"], ["Work/older"]],
  ["a?.md", ["ab.md", "x/a1.md"], ["a/.md", "a.md", "abc.md"]],
  ["a+(b).md", ["a+(b).md"], ["aab.md"]],
  ["/", [], ["a", "a/b"]],
])("keeps what %s names on this device", (pattern, kept, sent) => {
  const matches = ignorePatternMatcher(pattern);
  // Filtering preserves order, so this fails for a missed path as well as for one wrongly kept.
  expect([...kept, ...sent].filter(matches)).toEqual(kept);
});

it("takes a pattern of many stars and a long name in its stride", () => {
  // 81 parts, so at most 82 positions are tracked per character, however many ways the stars could
  // share the name.
  const matches = ignorePatternMatcher(`${"*a".repeat(40)}b`);
  expect(matches("a".repeat(250))).toBe(false);
});
