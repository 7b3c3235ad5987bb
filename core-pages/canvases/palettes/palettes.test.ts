/*
 * Checks the geometry behind the palettes with plain numbers: where a popover stands, how text is
 * resized and measured, and which nodes a lasso or a stroke takes.
 */
import { expect, it } from "vitest";
import { type AnnotationControl, measureAnnotationHeight, resizeAnnotation } from "./annotation-size";
import { nodesInLasso, nodesUnderStroke } from "./lasso-shapes";
import { palettePopoverPlace } from "./popover-place";

// First row: x is 400 + 15 - 100 = 315 and y is 100 + 30 + 8 = 138. In the third, 688 + 300 goes
// past 692, so it stands above at 650 - 300 - 8 = 342.
it.each([
  ["below its button", { left: 400, top: 100 }, { width: 200, height: 300 }, { x: 315, y: 138 }],
  ["within the right edge", { left: 960, top: 100 }, { width: 300, height: 100 }, { x: 692, y: 138 }],
  ["above where there is no room below", { left: 400, top: 650 }, { width: 200, height: 300 }, { x: 315, y: 342 }],
  ["never above the window", { left: 400, top: 200 }, { width: 200, height: 600 }, { x: 315, y: 8 }],
])("places a popover %s", (_, button, popover, place) => {
  expect(palettePopoverPlace({ ...button, width: 30, height: 30 }, popover, { width: 1000, height: 700 })).toEqual(
    place,
  );
});

const TEXT = { x: 100, y: 50, width: 200, height: 40, fontSize: 16 };

// Left handles keep the right edge at 300, so a width of 260 gives x 40. Corners scale the font
// too: 300 / 200 makes 16 into 24, and the last row stops at 96.
it.each<[AnnotationControl, number, object]>([
  ["left", 260, { x: 40, width: 260, fontSize: 16, heightAnchor: null }],
  ["right", 10, { x: 100, width: 40, fontSize: 16 }],
  ["bottom-right", 300, { x: 100, width: 300, fontSize: 24, heightAnchor: null }],
  ["top-left", 100, { x: 200, width: 100, fontSize: 8, heightAnchor: 90 }],
  ["bottom-left", 4000, { x: -3700, fontSize: 96 }],
])("resizes text by its %s handle", (control, width, expected) => {
  expect(resizeAnnotation(TEXT, control, { width })).toMatchObject({ y: 50, ...expected });
});

it("gives text the height it takes, or would take where nothing can be measured", () => {
  expect(measureAnnotationHeight({ scrollHeight: 71.2, offsetHeight: 10 }, "a", 20)).toBe(72);
  expect(measureAnnotationHeight(null, "a\nb\nc", 20)).toBe(86);
});

it("takes what a lasso goes around, and what a stroke crosses, however fast it was drawn", () => {
  const at = (id: string, x: number, y: number) => ({ id, x, y, width: 100, height: 100 });
  const nodes = [at("a", 0, 0), at("b", 200, 0), at("c", 0, 400)];
  const corner = (x: number, y: number) => ({ x, y });
  const shape = [corner(-20, -20), corner(400, -20), corner(400, 120), corner(-20, 120)];
  expect(nodesInLasso(nodes, shape)).toEqual(["a", "b"]);
  // Neither end of the stroke lies in a node, so the line between the two points has to be tested.
  expect(nodesUnderStroke(nodes, [corner(250, -50), corner(20, 700)])).toEqual(["b", "c"]);
});
