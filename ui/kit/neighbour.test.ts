// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { type Direction, neighbourOf } from "./neighbour";

/** Draws each letter as a box: as many characters wide and lines high as it covers. */
function draw(picture: string): Map<string, Element> {
  const boxes = new Map<string, Element>();
  const lines = picture.split("/");
  for (const letter of new Set(picture.replace(/[/ ]/g, ""))) {
    const rows = lines.flatMap((line, row) => (line.includes(letter) ? [row] : []));
    // A letter covers the whole rectangle around its places: in "aab/aac/de " the a is two wide
    // and two high.
    const left = Math.min(...rows.map((row) => lines[row]!.indexOf(letter)));
    const right = Math.max(...rows.map((row) => lines[row]!.lastIndexOf(letter))) + 1;
    const [top, bottom] = [rows[0]!, rows.at(-1)! + 1];
    const element = document.createElement("button");
    // Nothing is laid out here, so the box is made up. At 20 pixels a character, the one pixel of
    // tolerance in `isBeside` decides nothing.
    element.getBoundingClientRect = () => new DOMRect(left * 20, top * 20, (right - left) * 20, (bottom - top) * 20);
    boxes.set(letter, element);
  }
  return boxes;
}

// The letter before the colon is the start, then comes where each direction leads. In the board,
// right of f is b and not g in its own row, because b's column begins at 20 and g's at 40.
it.each<[string, string, "rows" | "columns", string]>([
  ["a table", "ab/cd/ef", "rows", "c: right d, up a, down e, left none"],
  ["a wrapped toolbar", "abcd/e", "rows", "d: right none, down e, left c"],
  ["a row that ends before the next one", "ab/cde", "rows", "b: right none, down d"],
  ["entries in a sparse grid", "a  b/   c/d", "rows", "a: down d, right b"],
  ["a board whose second column is short", "abc/d e/f g", "columns", "f: right b, up d, down none, left none"],
  ["the end of a column", "ab/ c", "columns", "a: down none, right b"],
  ["cards of several sizes", "aab/aac/de ", "columns", "a: right b, down d"],
])("finds the neighbours in %s", (_, picture, lines, expected) => {
  const boxes = draw(picture);
  const [from, ways] = expected.split(": ") as [string, string];
  // The start itself is left out, as nothing else in the picture may be missing from the choice.
  const others = [...boxes].filter(([letter]) => letter !== from).map(([, element]) => element);
  const found = ways.split(", ").map((way) => {
    const direction = way.split(" ")[0] as Direction;
    const next = neighbourOf(boxes.get(from)!, others, direction, lines);
    // Null equals no element in the map, so it reads as "none".
    return `${direction} ${[...boxes].find(([, element]) => element === next)?.[0] ?? "none"}`;
  });
  expect(found.join(", ")).toBe(ways);
});
