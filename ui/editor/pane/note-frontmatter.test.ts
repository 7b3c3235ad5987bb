/*
 * Runs records of several types through buildNoteFrontmatter and compares the properties that come
 * out, as pairs in their order. The cases cover listed keys without a value, fallbacks, a quantity
 * of zero, keys borrowed from other types, and custom properties that replace a value.
 */
import { expect, it } from "vitest";
import { buildNoteFrontmatter } from "./note-frontmatter";

it.each<[string, object, [string, unknown][]]>([
  ["a plain note", { title: "A" }, [["title", "A"]]],
  [
    "keys that the file lists",
    { title: "A", frontmatterKeys: ["type", "tags"] },
    [
      ["title", "A"],
      ["type", "note"],
      ["tags", []],
    ],
  ],
  [
    "a task, its empty priority listed",
    { title: "A", type: "task", status: "todo", due: "2026-01-01", frontmatterKeys: ["priority"] },
    [
      ["title", "A"],
      ["type", "task"],
      ["status", "todo"],
      ["priority", ""],
      ["due", "2026-01-01"],
    ],
  ],
  [
    "zero, and a default",
    { title: "A", type: "habit", habitQuantity: 0, frontmatterKeys: ["habitMode"] },
    [
      ["title", "A"],
      ["type", "habit"],
      ["habitQuantity", 0],
      ["habitMode", "atLeast"],
    ],
  ],
  [
    "properties of other types, and custom ones in place",
    { title: "A", type: "event", allDay: false, due: "x", customProperties: { allDay: true, mood: "good" } },
    [
      ["title", "A"],
      ["type", "event"],
      ["allDay", true],
      ["due", "x"],
      ["mood", "good"],
    ],
  ],
])("holds %s in the order of the file", (_, note, expected) => {
  // Compared as pairs, since toEqual on two objects would pass whatever the order of their keys.
  expect(Object.entries(buildNoteFrontmatter(note))).toEqual(expected);
});
