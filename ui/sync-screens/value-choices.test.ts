/*
 * Checks the label and the words that describeValue gives for a property with a display name, a
 * property without one, and a setting whose label combines file, place and member.
 */
import { expect, it } from "vitest";
import { describeValue } from "./value-choices";

it.each([
  ["a property", "Plan.md", ["status"], [], "in-progress", "Status", "In progress"],
  ["a property of one's own", "Plan.md", ["mood"], [], "good", "mood", "good"],
  [
    "a setting",
    ".quimbel/note-types.json",
    ["book", "propertiesOpen"],
    ["Book"],
    true,
    "Note type “Book”: Properties open",
    "on",
  ],
])("tells %s in words", (_, path, member, within, value, label, text) => {
  const described = describeValue(path, { member, within });
  expect([described.label, described.words(value)]).toEqual([label, text]);
});
