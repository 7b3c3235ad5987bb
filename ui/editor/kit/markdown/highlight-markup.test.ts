import { expect, it } from "vitest";
import { buildHighlightColorMarker, findHighlightAtSelection, parseHighlightMarkup } from "./highlight-markup";

const blue = "<!--quimbel-highlight:#3366ff-->";

it.each([
  ["no text between the signs", "====", null],
  ["a single sign inside", "==a=b==", { text: "a=b", color: null }],
  ["a colour", `==a==${blue}`, { text: "a", color: "#3366ff" }],
  ["a colour after a blank is another comment", `==a== ${blue}`, null],
  ["text after it", "==a== b", null],
  ["two of them", "==a====b==", null],
])("reads a text that is one highlight: %s", (_, source, expected) => {
  const found = parseHighlightMarkup(source);
  expect(found && { text: found.text, color: found.color }).toEqual(expected);
});

it("finds the highlight around a selection, its colour included", () => {
  const line = `==one== and ==two==${buildHighlightColorMarker("#36F")}`;
  const start = 100;
  const two = start + line.indexOf("two");
  expect(findHighlightAtSelection(line, start, two, two + 3)).toMatchObject({
    from: two - 2,
    contentTo: two + 3,
    markupTo: two + 5,
    to: start + line.length,
    marker: blue,
  });
  expect(findHighlightAtSelection(line, start, two, two), "an empty selection").toBeNull();
  expect(findHighlightAtSelection(line, start, two - 1, two + 3), "a sign selected with it").toBeNull();
});
