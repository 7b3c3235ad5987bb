import { expect, it } from "vitest";
import { singleReplacementChange } from "./single-replacement";

// Longer than what is compared at once, which ends within the first and the last run of letters.
const LONG = "a".repeat(10_000);

it.each([
  ["a word in a long text", `${LONG}b${LONG}`, `${LONG}new b${LONG}`, { from: 10_000, to: 10_000, insert: "new " }],
  ["a long text all but its ends", `b${LONG}b`, `b${LONG}c${LONG}b`, { from: 10_001, to: 10_001, insert: `c${LONG}` }],
  ["one of many equal letters", LONG, LONG.slice(1), { from: 9_999, to: 10_000, insert: "" }],
  ["more equal letters", LONG, `${LONG}a`, { from: 10_000, to: 10_000, insert: "a" }],
  ["everything", LONG, "", { from: 0, to: 10_000, insert: "" }],
  ["nothing", LONG, `${LONG}`, null],
])("finds what changed: %s", (_, before, after, change) => {
  expect(singleReplacementChange(before, after)).toEqual(change);
});
