/*
 * Checks that the first line of a callout is read into its type, title and offsets, that other
 * lines give null, and that a change of type replaces the type's letters alone.
 */
import { expect, it } from "vitest";
import { calloutTypeChange, parseCalloutLine } from "./callouts";

it.each([
  [
    "> [!WARNING]- Careful",
    { type: "warning", rawType: "WARNING", suffix: "-", title: "Careful", depth: 1, markerEnd: 14 },
  ],
  [">> [!tip]", { type: "tip", title: "", depth: 2, typeFrom: 5, typeTo: 8, markerEnd: 9 }],
  ["   > [!my-word] x", { type: "note", rawType: "my-word", title: "x" }],
  ["    > [!tip]", null],
  ["> [!tip]Careful", null],
  ["> [!1st] x", null],
  ["[!tip] x", null],
])("reads %j", (line, callout) => {
  const parsed = parseCalloutLine(line);
  if (callout) expect(parsed).toMatchObject(callout);
  else expect(parsed).toBeNull();
});

it("changes a callout's type and nothing else", () => {
  expect(calloutTypeChange("> [!tip] x", "TIP")).toBeNull();
  expect(calloutTypeChange("> [!tip] x", "info")).toEqual({ from: 4, to: 7, insert: "info" });
  // An unknown type already reads as "note", but the written word is compared, so its seven
  // letters from 4 to 11 are replaced.
  expect(calloutTypeChange("> [!my-word]", "note")).toEqual({ from: 4, to: 11, insert: "note" });
});
