// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { inKindOf } from "./pane-properties";

it.each([
  ["a number", 4, "5", 5],
  ["a number that becomes text", 4, "5 or so", "5 or so"],
  ["text that looks like a number", "01", "02", "02"],
  ["items of a list", [1, 2.5], ["3", "2.5"], [3, 2.5]],
  ["items of several kinds", ["a", 2], ["a", "2", "7"], ["a", 2, "7"]],
])("keeps the kind of a value that is edited as text: %s", (_, before, typed, stored) => {
  expect(inKindOf(before, typed)).toEqual(stored);
});
