// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { InkSheet } from "../../records/ink/types";
import { layoutInkSheet } from "../layout/layout-cache";
import { testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { createInkRenderer } from "./ink-renderer";
import { reservePreviewBytes } from "./pixel-memory";
import { createInkWetRenderer } from "./wet-renderer";

const theme = { background: "#ffffff", ink: "#111111", palette: { ink: "#111111" } };
/**
 * Without a `dpr` the scale is 1, so the view is 600 by 600 device pixels, and a sheet 1800 units
 * wide takes 1800 * 0.32 = 576 of them.
 */
const view = { transform: { scale: 0.32, x: 0, y: 0 }, width: 600, height: 600, theme };

/** What was asked of all drawing surfaces, without their positions. */
const drawn: string[] = [];

beforeEach(() => {
  document.body.replaceChildren();
  drawn.length = 0;
  // One context stands in for those of all canvases. A property that was set reads back as set;
  // any other name reads as a function that notes its own call, so `fillStyle` leaves no trace in
  // `drawn` but `stroke()` does.
  const context = new Proxy({} as Record<string, unknown>, {
    get: (own, name: string) => own[name] ?? ((..._: unknown[]) => void drawn.push(name)),
    set: (own, name: string, value) => {
      own[name] = value;
      return true;
    },
  });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(context as never);
  // A frame that lasts too long leaves the rest of the page to the next one.
  vi.spyOn(performance, "now").mockReturnValue(0);
});

afterEach(() => void vi.restoreAllMocks());

const countOf = (name: string) => drawn.filter((each) => each === name).length;

describe("drawn ink", () => {
  // `more` comes before `sheet` and `layout`, so it can change the view but not what is shown in
  // it.
  const show = (renderer: ReturnType<typeof createInkRenderer>, sheet: InkSheet, more = {}) =>
    renderer.render({ ...view, ...more, sheet, layout: layoutInkSheet(sheet, 1800) });

  it("is drawn again only where something changed", () => {
    const renderer = createInkRenderer(document.body);
    const sheet = testSheet({
      a: [300, 300],
      b: [200],
      c: [200],
      d: [200],
      e: [200],
      f: [200],
      g: [200],
      h: [200],
      i: [9],
    });
    expect(show(renderer, sheet)).toEqual({ status: "ready" });
    // The page hasn't moved, so its tiles end with the view: rows of 256, 256 and 88 pixels,
    // together exactly 600 by 600 at four bytes a pixel.
    expect(renderer.stats()).toEqual({ tiles: 3, painted: 3, bytes: 600 * 600 * 4 });
    show(renderer, sheet);
    expect(renderer.stats().painted).toBe(0);

    const stroke = testStroke("new", 40);
    const placement = { ...testPlacement("new", "a1"), orderKey: "W" };
    const written = {
      ...sheet,
      strokes: { ...sheet.strokes, new: stroke },
      placements: { ...sheet.placements, new: placement },
    };
    // From here the list covers one frame. The ruling of a repainted box is a single `stroke`
    // call, which the count below takes off.
    drawn.length = 0;
    show(renderer, written);
    expect(renderer.stats().painted).toBe(1);
    // The new stroke and the word under it; the other word of the row isn't touched.
    expect(countOf("stroke") - 1).toBe(2);

    // Pages are compared by identity, so a new page object makes all three tiles stale even though
    // no ink changed.
    show(renderer, { ...written, page: { ...written.page, ruling: "grid" } });
    expect(renderer.stats().painted).toBe(3);
    renderer.destroy();
  });

  it("moves along with the page, and only what comes into view is drawn", () => {
    const renderer = createInkRenderer(document.body);
    const sheet = testSheet({ a: [300] });
    show(renderer, sheet);
    // Once the page has moved, tiles are full size with a spare row on either side: rows start at
    // -256, 0, 256, 512 and 768. Those at 0 and 256 are kept; the last one was only 88 high and is
    // replaced.
    show(renderer, sheet, { transform: { ...view.transform, y: -20 } });
    const { painted } = renderer.stats();
    expect(painted).toBeGreaterThan(0);
    // Ten pixels further the same five rows are wanted, so the board just shifts.
    show(renderer, sheet, { transform: { ...view.transform, y: -30 } });
    expect(renderer.stats().painted).toBe(0);
    renderer.destroy();
  });

  it.each([
    ["no width", { width: 0 }],
    ["too broad a view", { width: 4097 }],
    ["a negative scale", { transform: { scale: -1, x: 0, y: 0 } }],
  ])("is refused with %s, and gives its memory back", (_, more) => {
    const renderer = createInkRenderer(document.body);
    const sheet = testSheet({ a: [300] });
    show(renderer, sheet);
    expect(show(renderer, sheet, more)).toEqual({ status: "capacity" });
    expect(renderer.stats()).toMatchObject({ tiles: 0, bytes: 0 });
    // This is the whole budget, so a single byte still held by a renderer would make it fail. The
    // budget belongs to the module, which is why each test must destroy its renderer.
    const all = reservePreviewBytes(32 * 1024 * 1024);
    expect(all).not.toBeNull();
    expect(show(renderer, sheet)).toEqual({ status: "capacity" });
    all!();
    expect(show(renderer, sheet)).toEqual({ status: "ready" });
    renderer.destroy();
    expect(() => show(renderer, sheet)).toThrow("Ink renderer destroyed");
  });
});

describe("the stroke under the pen", () => {
  const style = testSheet({ a: [9] }).styles["pen"]!;
  const samples = Array.from({ length: 6 }, (_, at) => ({ x: at * 10, y: 0, timeMs: at, pressure: 0.5 }));

  it("costs each frame only what is new, and what is expected is never kept", () => {
    const wet = createInkWetRenderer(document.body);
    const render = (count: number, predictions: typeof samples = []) => {
      drawn.length = 0;
      // The argument of its first call tells from which sample the renderer went on.
      const since = vi.fn((from: number) => samples.slice(from, count));
      wet.render({ ...view, samples, count, since, predictions, gestureId: "g", style });
      return { from: since.mock.calls[0]![0], discs: countOf("arc") };
    };
    expect(render(4)).toEqual({ from: 0, discs: 4 });
    // It starts at 3, the last sample already drawn, so that the new piece joins the old one.
    expect(render(6)).toEqual({ from: 3, discs: 3 });
    // Beside a plain guess there is one with a pressure above 1, one without a usable place, and
    // one timed before the last real sample, which is at 5.
    const guesses = [
      { x: 70, y: 0, timeMs: 9, pressure: 0.5 },
      { x: 80, y: 0, timeMs: 9, pressure: 1.5 },
      { x: Number.NaN, y: 0, timeMs: 9, pressure: 0.5 },
      { x: 80, y: 0, timeMs: 1, pressure: 0.5 },
    ];
    expect(render(6, guesses).discs).toBe(2);
    expect(wet.stats().samples).toBe(6);
    // Fewer samples than were already drawn can't be continued, so the stroke starts again from 0.
    expect(render(2)).toEqual({ from: 0, discs: 2 });
    wet.destroy();
  });
});
