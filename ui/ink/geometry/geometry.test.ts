/*
 * Checks how ink is hit, kept, coloured and ordered, from a single stroke up to the index of a
 * laid out sheet. The shared sheet has one paragraph of three words, whose ink the later cases
 * find as s-a0, s-a1 and s-a2. Edits go through commands that give a sheet of their own, so
 * several cases can start from the same one and compare its index with that of the edited sheet.
 */
import { describe, expect, it } from "vitest";
import type { InkStyle } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import { layoutInkSheet } from "../layout/layout-cache";
import { plainLayout, testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { createInkGeometryCache } from "./geometry-cache";
import { resolveInkPaint } from "./paint";
import { inkPaintList, inkRenderDirtyBounds, queryInkRenderIndex } from "./render-index";
import { buildStrokeGeometry, strokeGeometryHits } from "./stroke-geometry";

const sheet = testSheet({ a: [100, 100, 100] });
const pen = sheet.styles["pen"]!;

describe("the shape of a stroke", () => {
  const geometry = buildStrokeGeometry(testStroke("s", 100), { ...pen, width: 10 });

  // The ink reaches 5 to either side of its line, half the width. An eraser of radius 8 therefore
  // touches at a distance of 12, which is within 5 + 8 = 13, and misses at 14. The sweep from -90
  // to 90 has both ends far from the ink, so only the crossing itself can give it away.
  it.each([
    ["on the line between two samples", [50, 0], [50, 0], 0, true],
    ["just beside the ink", [50, 5.1], [50, 5.1], 0, false],
    ["crossed by a sweep", [50, -90], [50, 90], 0, true],
    ["passed within the eraser's reach", [20, 12], [80, 12], 8, true],
    ["passed further away", [20, 14], [80, 14], 8, false],
    ["behind its end", [106, 0], [200, 0], 0, false],
  ] as const)("is hit where there is ink: %s", (_, [ax, ay], [bx, by], radius, expected) => {
    expect(strokeGeometryHits(geometry, { x: ax, y: ay }, { x: bx, y: by }, radius)).toBe(expected);
  });

  it("is kept for strokes of a page, as long as there is room", () => {
    const strokes = Object.values(sheet.strokes);
    const size = buildStrokeGeometry(strokes[0]!, pen).reservedBytes;
    // Room for two strokes of this size. Asking for the first again before the third comes makes
    // the second the one that was used longest ago, so that is the one to go.
    const cache = createInkGeometryCache({ maxBytes: 2 * size });
    const first = cache.get(strokes[0]!, pen);
    cache.get(strokes[1]!, pen);
    expect(cache.get(strokes[0]!, pen)).toBe(first);
    cache.get(strokes[2]!, pen);
    expect(cache.stats()).toMatchObject({ entries: 2, reservedBytes: 2 * size });
    expect(cache.get(strokes[0]!, pen)).toBe(first);
    // Nobody promised that this one never changes.
    cache.clear();
    cache.get(testStroke("loose", 10), pen);
    expect(cache.stats()).toMatchObject({ entries: 0, reservedBytes: 0 });
  });
});

describe("ink on paper of any colour", () => {
  const light = { background: "#ffffff", ink: "rgb(20, 20, 20)", palette: { ink: "#141414", pale: "#ffffcc" } };
  const dark = { background: "#202020", ink: "#eeeeee", palette: light.palette };
  const style = (color: InkStyle["color"], opacity = 1): InkStyle => ({ ...pen, color, opacity });

  it("is drawn as it is where it can be seen", () => {
    expect(resolveInkPaint(style({ kind: "custom", value: "#000" }), light, "pen")).toMatchObject({
      color: "#000000",
      contrast: 21,
      adjusted: false,
      attempts: 1,
    });
  });

  // The dark highlight is the case that has to move towards the paper: it stands out enough
  // already, but the text over it can't be read. The colour that can't be parsed takes the theme's
  // ink, which counts as adjusted too.
  it.each([
    ["a pale pen on white", style({ kind: "palette", key: "pale" }), light, "pen"],
    ["a black pen on dark paper", style({ kind: "palette", key: "ink" }), dark, "pen"],
    ["a dark highlight under text", style({ kind: "custom", value: "#333333" }, 0.9), light, "highlighter"],
    ["a colour that nobody can read", style({ kind: "custom", value: "oklch(1 2 3)" }), dark, "pen"],
  ] as const)("is changed where it couldn't: %s", (_, given, theme, tool) => {
    const paint = resolveInkPaint(given, theme, tool);
    expect(paint).toMatchObject({ adjusted: true, meetsTarget: true });
    expect(tool === "pen" ? paint.contrast : paint.contentContrast).toBeGreaterThanOrEqual(3);
  });
});

describe("the order of drawing", () => {
  const highlighter: InkStyle = {
    ...pen,
    id: "marker",
    brush: { id: "highlighter", version: 1, base: "highlighter" },
    width: 20,
  };
  const stroke = (id: string, gestureId: string, wordId: string, fields = {}): InkCommand => ({
    kind: "addInk",
    strokes: [testStroke(id, 20, gestureId)],
    placements: [testPlacement(id, wordId, { orderKey: `W${id}`, ...fields })],
  });
  const add = (from: typeof sheet, ...actions: readonly InkCommand[]) =>
    applyInkCommands(from, { expected: from, actions }).sheet;
  // x1 and x2 share gesture g1 and should get one mask, x3 another. m belongs to the last word, so
  // its place at the front can only come from its tool.
  const marked = add(
    sheet,
    { kind: "addInk", styles: [highlighter], strokes: [], placements: [] },
    stroke("x1", "g1", "a0"),
    stroke("x2", "g1", "a0"),
    stroke("x3", "g2", "a0"),
    stroke("m", "g3", "a2", { styleId: "marker", tool: "highlighter" }),
  );
  const { renderIndex } = layoutInkSheet(marked);

  it("has highlights under all writing, and strokes of one gesture as one shape", () => {
    expect(
      plainLayout(layoutInkSheet(marked)).renderIndex.entries.map(({ id, maskGroup }) => `${id} ${maskGroup}`),
    ).toEqual(["m 0", "s-a0 1", "x1 2", "x2 2", "x3 3", "s-a1 4", "s-a2 5"]);
    const viewport = { minX: 160, minY: 0, maxX: 180, maxY: 100 };
    expect(queryInkRenderIndex(renderIndex, viewport).map(({ id }) => id)).toEqual(["s-a1"]);
    const theme = { background: "#fff", ink: "#000", palette: { ink: "#000" } };
    expect(inkPaintList(renderIndex, { viewport, theme })).toMatchObject([
      { id: "s-a1", editable: true, maskGroup: 4 },
    ]);
  });

  it("draws again what an edit moved, and nothing that only makes room in the order", () => {
    const dirty = (to: typeof sheet) => inkRenderDirtyBounds(renderIndex, layoutInkSheet(to).renderIndex);
    const [added] = dirty(add(marked, stroke("x4", "g4", "a0")));
    expect(dirty(add(marked, stroke("x4", "g4", "a0")))).toHaveLength(1);
    // 24 wide: 20 of samples, and half the pen's width at both ends.
    expect(added).toMatchObject({ minX: 48, maxX: 72 });
    // The old and the new place of the last word's ink and highlight.
    expect(dirty(add(marked, { kind: "setGap", id: "a2", gapBefore: 90 }))).toHaveLength(4);
  });
});
