/*
 * Runs the paths a pattern should find and those it shouldn't through one filter, so that a missed
 * path and a wrong one fail the same comparison.
 */
import { expect, it } from "vitest";
import { compileVaultGlob } from "./vault-glob";

it.each([
  ["*.tmp", ["a.tmp", "x/a.tmp"], ["a.tmp/b", "atmp"]],
  ["build/", ["build", "build/x", "src/build/x"], ["rebuild/x"]],
  ["/notes/*.md", ["notes/a.md"], ["x/notes/a.md", "notes/a/b.md"]],
  ["a?c", ["abc"], ["a/c", "ac"]],
  ["/**/x", ["a/x", "a/b/x"], ["x"]],
  ["a+(b)", ["a+(b)"], ["aab"]],
])("finds with %s what it means and nothing else", (pattern, found, others) => {
  const glob = compileVaultGlob(pattern);
  expect([...found, ...others].filter((path) => glob.test(path))).toEqual(found);
});
