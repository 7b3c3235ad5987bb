/*
 * Checks that a text counts as one highlight only if nothing but a colour marker follows it, and
 * that a selection finds the highlight around it, in offsets of the document.
 */
import { expect, it } from "vitest";
import { buildHighlightColorMarker, findHighlightAtSelection, parseHighlightMarkup } from "./highlight-markup";

it.each([
  ["==a=b==", "a=b", null],
  [`==a==${buildHighlightColorMarker("#F80")}`, "a", "#ff8800"],
  ["====", undefined, undefined],
  ["==a== ", undefined, undefined],
  ["==a== ==b==", undefined, undefined],
])("reads %j as one highlight", (source, text, color) => {
  const markup = parseHighlightMarkup(source);
  expect([markup?.text, markup?.color]).toEqual([text, color]);
});

it("finds the highlight that holds the selection, with its colour marker", () => {
  const line = `==one== and ==two==${buildHighlightColorMarker("#112233")}`;
  // The second highlight begins 12 characters into a line that starts at 100, hence 112. A
  // selection may touch the edge of the words.
  const found = findHighlightAtSelection(line, 100, 114, 116);
  expect(found).toMatchObject({ from: 112, contentFrom: 114, contentTo: 117, markupTo: 119, color: "#112233" });
  expect(found?.to).toBe(100 + line.length);
  // With one of the signs selected, the selection is no longer inside.
  expect(findHighlightAtSelection(line, 100, 113, 116)).toBeNull();
  // An empty selection finds nothing, even amid the words.
  expect(findHighlightAtSelection(line, 100, 115, 115)).toBeNull();
});
