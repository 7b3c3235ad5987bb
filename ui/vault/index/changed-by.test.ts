/*
 * Checks how an origin text becomes a kind and an id, and which kinds count as done here.
 */
import { expect, it } from "vitest";
import { changedBy, isFromHere } from "./changed-by";

// "aisle-list" lacks a hyphen right after "ai", so it falls to "person".
it.each([
  [undefined, "program", null, false],
  ["sync", "device", null, false],
  ["plugin:clock/tick", "plugin", "clock/tick", false],
  ["ai", "assistant", null, true],
  ["ai-7f", "assistant", "7f", true],
  ["tabular-import", "import", null, true],
  ["delete", "person", "delete", true],
  ["aisle-list", "person", "aisle-list", true],
])("reads who stands behind %j", (origin, kind, id, isHere) => {
  expect(changedBy(origin)).toEqual({ kind, id });
  expect(isFromHere(origin)).toBe(isHere);
});
