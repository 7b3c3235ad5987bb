/*
 * Checks that a stored view is read only when sound and not the default, and that zooming settles
 * at the limit.
 */
import { expect, it } from "vitest";
import { clampInkCardPresentation, normalizeInkCardPresentation } from "./ink-presentation";

it.each([
  ["the whole width from the top", { firstRow: 0, zoom: 1 }, null],
  ["a row", { firstRow: 3 }, { firstRow: 3 }],
  ["what another version wrote", { zoom: 2, column: 1 }, null],
  ["a size that no card has", { firstRow: 3, zoom: 5 }, null],
])("reads %s", (_, stored, view) => expect(normalizeInkCardPresentation(stored)).toEqual(view));

it("zooms in steps up to the largest size", () => {
  const sizes: (number | undefined)[] = [];
  for (let zoom = 1; sizes.length < 7; zoom = sizes.at(-1)!) {
    // Each step starts from the rounded size before: 1.25 leads to 1.5625, kept as 1.56, and 3.81
    // to 4.7625, held at 4.
    sizes.push(clampInkCardPresentation({ firstRow: 0, zoom: zoom * 1.25 })?.zoom);
  }
  expect(sizes).toEqual([1.25, 1.56, 1.95, 2.44, 3.05, 3.81, 4]);
});
