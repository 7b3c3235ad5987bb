/*
 * Checks the viewport arithmetic and the minimap's projection with plain numbers, without
 * rendering anything. The first group fits maps into frames and containers and repairs stored
 * viewports; the second projects nodes together with the visible part. Expected values are mostly
 * exact, so a changed default inset or rounding shows up here.
 */
import { describe, expect, it } from "vitest";
import { projectMinimap } from "./projection";
import {
  fitBoundsToFrame,
  fitContainerToBounds,
  keepMiddle,
  MINDMAP_MIN_ZOOM,
  normalizeMindmapViewport,
  visibleWorldRect,
} from "./viewport";

/**
 * The map is 100 by 50. With the default inset of 24, a frame of 248 by 148 leaves 200 by 100,
 * hence zoom 2 and x = 24 - 10 * 2 = 4.
 */
const bounds = { minX: 10, minY: 20, maxX: 110, maxY: 70 };

describe("a map in its frame", () => {
  it.each([
    ["whole and centred", bounds, { width: 248, height: 148 }, {}, { x: 4, y: -16, zoom: 2 }],
    [
      "given by corner and size",
      { x: 10, y: 20, width: 100, height: 50 },
      { width: 248, height: 148 },
      {},
      { zoom: 2 },
    ],
    [
      "with its sides swapped",
      { minX: 110, minY: 70, maxX: 10, maxY: 20 },
      { width: 248, height: 148 },
      {},
      { zoom: 2 },
    ],
    ["no larger than allowed", bounds, { width: 248, height: 148 }, { maxZoom: 1 }, { x: 64, y: 29, zoom: 1 }],
    ["with room on one axis", bounds, { width: 120, height: 50 }, { padding: { x: 10 } }, { x: 0, y: -20, zoom: 1 }],
  ])("is fitted: %s", (_, map, frame, options, expected) => {
    const fit = fitBoundsToFrame(map, frame, options);
    expect(fit).toMatchObject({ valid: true, limited: false });
    expect(fit.viewport).toMatchObject(expected);
  });

  it("stays where it is without room, and tells when it is too large", () => {
    const viewport = { x: 1, y: 2, zoom: 0.5 };
    // Two insets of 24 use up the width of 48, so the given viewport comes back.
    expect(fitBoundsToFrame(bounds, { width: 48, height: 99 }, { viewport })).toMatchObject({ viewport, valid: false });
    const huge = fitBoundsToFrame({ minX: 0, minY: 0, maxX: 1e6, maxY: 10 }, { width: 500, height: 500 });
    expect(huge).toMatchObject({ limited: true, limitedReason: "minimum-zoom", viewport: { zoom: MINDMAP_MIN_ZOOM } });
  });

  it("keeps its middle when the frame gets another size", () => {
    const middle = (viewport: unknown, frame: { width: number; height: number }) => {
      const { minX, maxX, minY, maxY } = visibleWorldRect(viewport, frame)!;
      return [(minX + maxX) / 2, (minY + maxY) / 2];
    };
    const [viewport, wide, narrow] = [
      { x: 30, y: -8, zoom: 2 },
      { width: 900, height: 600 },
      { width: 400, height: 700 },
    ];
    // Both middles are 210, 154: the offset moves by half the change in size, from 30, -8 to -220,
    // 42.
    expect(middle(keepMiddle(viewport, wide, narrow), narrow)).toEqual(middle(viewport, wide));
  });

  it("tells how large a card must be to hold it", () => {
    expect(fitContainerToBounds(bounds, { titleSpace: 30 })).toEqual({
      valid: true,
      width: 148,
      height: 128,
      viewport: { x: 14, y: 4, zoom: 1 },
    });
    // The 152 spare pixels are halved: 24 + 76 - 10 = 90.
    expect(fitContainerToBounds(bounds, { minWidth: 300 })).toMatchObject({ width: 300, viewport: { x: 90 } });
    expect(fitContainerToBounds(null)).toEqual({ valid: false });
  });

  it("is drawn whatever viewport was stored", () => {
    // A zoom that isn't positive falls back to 1 instead of being clamped to the minimum.
    expect(normalizeMindmapViewport({ x: "5", y: Number.NaN, zoom: -1 })).toEqual({ x: 5, y: 0, zoom: 1 });
  });
});

describe("the minimap", () => {
  const nodes = [{ id: "a", kind: "root", x: 0, y: 0, width: 100, height: 40 }];

  it("shows the map and the part in view, which may lie beside it", () => {
    // At x -500 the frame shows 500 to 700, while the node ends at 100.
    const { world, indicator, overflow, rectangles } = projectMinimap(
      nodes,
      { x: -500, y: 0, zoom: 1 },
      { width: 200, height: 100 },
    );
    expect(overflow).toBe(true);
    expect(world.minX).toBeLessThanOrEqual(0);
    expect(world.maxX).toBeGreaterThanOrEqual(700);
    expect(indicator!.x).toBeGreaterThan(rectangles[0]!.x + rectangles[0]!.width);
  });

  it("needs neither nodes nor a frame", () => {
    expect(projectMinimap([], null, { width: 0, height: 0 })).toMatchObject({
      rectangles: [],
      indicator: null,
      overflow: false,
    });
  });
});
