/*
 * Checks the width arithmetic of columns with plain numbers and no DOM: sharing the space, saving
 * widths set by hand, and moving a border. The gap is 16 wherever one is passed.
 */
import { expect, it } from "vitest";
import { computeColumnsLayout, manualLayoutFor, resizePair, resizeRange } from "./columns-layout";

const region = (minimumColumnWidth: number, weights: number[], rest = {}) => ({
  layoutMode: "equal" as const,
  manualFill: 1,
  maximumAutoWidth: 400,
  minimumColumnWidth,
  columns: weights.map((width) => ({ width })),
  ...rest,
});
const manual = { layoutMode: "manual" as const };
const auto = { layoutMode: "auto" as const };

// Gaps come off first: 632 less two gaps is 600, and weights 1, 4, 1 would give 100, 400, 100.
// Both outer columns are raised to 150, which leaves 300. In the last case each text wants 300
// above its minimum, and the 384 pixels left over grant 0.64 of that: 100 + 192 = 292.
it.each([
  ["too narrow", region(200, [1, 1, 1]), 600, [], [600, 600, 600]],
  ["equal", region(160, [1, 3]), 600, [], [292, 292]],
  ["no column below the minimum", region(150, [1, 4, 1], manual), 632, [], [150, 300, 150]],
  ["half filled, but not below the minimum", region(160, [1, 1], { ...manual, manualFill: 0.5 }), 600, [], [160, 160]],
  ["half filled by weight", region(100, [1, 3], { ...manual, manualFill: 0.5 }), 600, [], [100, 192]],
  ["as wide as the text", region(100, [1, 1], auto), 600, [150, 200], [150, 200]],
  ["text that doesn't fit", region(100, [1, 1], auto), 600, [400, 400], [292, 292]],
])("shares the width: %s", (_, columns, available, wanted, widths) => {
  expect(computeColumnsLayout(columns, available, 16, wanted)).toEqual({ stacked: widths[0] === available, widths });
});

it("gives the widths again that were set by hand", () => {
  for (const widths of [
    [292, 292],
    [183.7, 400.3],
    [150, 200],
    [120, 130.5, 301.25],
  ]) {
    // For 150 and 200 the fill is 350 / 584, stored as 0.5993, so rounding costs a fraction of a
    // pixel.
    const layout = manualLayoutFor(widths, 600, 16);
    const columns = region(120, [...layout.widths], { ...manual, manualFill: layout.manualFill });
    computeColumnsLayout(columns, 600, 16).widths.forEach((width, index) => {
      expect(Math.abs(width - widths[index]!)).toBeLessThan(0.1);
    });
  }
});

it("keeps both neighbours of a border at their least width", () => {
  expect(resizePair([300, 300], -500, 240)).toEqual([240, 360]);
  expect(resizePair([300, 300], 500, 240)).toEqual([360, 240]);
  // 240 of 600 is 40 percent; a width of 0 gets the fixed range instead.
  expect([resizeRange(600, 240), resizeRange(0, 240)]).toEqual([
    { min: 40, max: 60 },
    { min: 10, max: 90 },
  ]);
});
