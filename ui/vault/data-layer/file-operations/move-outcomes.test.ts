/*
 * Checks that two sets of moves, composed into one, lead a path from before both to where it ends
 * up.
 */
import { expect, it } from "vitest";
import { pathAfterMoves } from "../../references/repair-plan";
import { composeMoves } from "./move-outcomes";

// In the third row the composed moves must keep a/x.md to itself, or the move of a to b would
// carry it along.
it.each([
  ["a file that moved on", "a.md", "c.md", [{ from: "a.md", to: "b.md" }], [{ from: "b.md", to: "c.md" }]],
  ["a file that left its moved folder", "a/x.md", "x.md", [{ from: "a", to: "b" }], [{ from: "b/x.md", to: "x.md" }]],
  ["a file that went back alone", "a/x.md", "a/x.md", [{ from: "a", to: "b" }], [{ from: "b/x.md", to: "a/x.md" }]],
  ["what stayed in the folder", "a/y.md", "b/y.md", [{ from: "a", to: "b" }], [{ from: "b/x.md", to: "a/x.md" }]],
])("knows where two operations have put %s", (_, from, to, first, then) => {
  expect(pathAfterMoves(from, composeMoves(first, then))).toBe(to);
});
