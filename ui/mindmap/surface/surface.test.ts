/*
 * Checks the helpers behind the surface with small inputs and renders no component. The cases that
 * need a map run note text through the real parser and layout, so they also rely on the ids and
 * the order of nodes that come out of those. The geometric cases use boxes made by hand, whose
 * expected numbers can be worked out on paper. FirstFit is the one subject that remembers
 * something between calls, so the order of calls in its tests is part of what they check.
 */
import { describe, expect, it } from "vitest";
import { layoutMindmap } from "../layout/layout-mindmap";
import { parseMindmapSource } from "../source/parse-source";
import { branchRegions, convexHull } from "./branch-regions";
import { drawEdges, groundOf } from "./edges";
import { FIRST_FIT_MIN_ZOOM, FirstFit } from "./first-fit";
import { findDropPlace } from "./hierarchy-drag";
import { parseImagePreviewSource } from "./image-preview";
import { joinHeadingLine, splitHeadingLine } from "./label-text";
import { polylineHitElements } from "./lasso-hits";
import { placePalette, selectionOutlineStyle } from "./place-palette";
import { edgesOf } from "./use-drawn-map";

/**
 * Sea lies inside Aims and both have a colour, while Ways has none. The tests below count on this
 * order: title, Aims, Sea, Ways.
 */
const PLAN = "# Aims <!--mm:aims bg=#0000ff-->\n## Sea <!--mm:sea bg=#ff0000-->\n# Ways\ntext\n";
const map = (text = PLAN) => layoutMindmap(parseMindmapSource(text, 0), {}, { title: "Plan" });

describe("a heading's line", () => {
  // Closing hashes count as such only after a space: "# Closed ##" gives "Closed", but "# C# and
  // F#" keeps its last sign. Comments and a block id after the label are not part of it.
  it.each([
    ["## Title", "Title"],
    ["#   Wide  ", "Wide"],
    ["# Closed ##", "Closed"],
    ["# C# and F#", "C# and F#"],
    ["### [[A|b]] <!--^=abcdefgh--> ^id", "[[A|b]]"],
    ["# <!--^=abcdefgh-->", ""],
    ["#", ""],
  ])("keeps all around its label: %s", (line, label) => {
    const parts = splitHeadingLine(line);
    expect(parts.label).toBe(label);
    // Spaces at the end may differ after a round trip, so both sides are trimmed there.
    expect(joinHeadingLine(parts, label).trimEnd()).toBe(line.trimEnd());
    expect(splitHeadingLine(joinHeadingLine(parts, "Other")).label).toBe("Other");
    // This matters for a bare "#": without a space put in, the new label would give "#Other",
    // which is no heading in Markdown.
    expect(joinHeadingLine(parts, "Other")).toMatch(/^#+ +Other/);
  });
});

describe("coloured branches", () => {
  it("mix their colours from the outermost inwards", () => {
    // Sea's fill has its own red outside and Aims's blue nested within the mix. The size of 2
    // shows that the title and Ways get no fill.
    const { regions, fills } = branchRegions(map().nodes);
    expect(regions.map(({ color }) => color)).toEqual(["#0000ff", "#ff0000"]);
    expect(fills.get("anchor:sea")).toMatch(/^color-mix\(in srgb, #ff0000 \d+%, color-mix\(in srgb, #0000ff/);
    expect(fills.size).toBe(2);
    // A heading with nothing below it has four corners.
    expect(regions[1]!.paths).toEqual([expect.stringMatching(/^M-?\d+ -?\d+(L-?\d+ -?\d+){3}Z$/)]);
  });

  it("show a colour that is tried out", () => {
    // The colour that is tried out replaces the one in the note, #0000ff, for this id.
    const { regions } = branchRegions(map().nodes, { id: "anchor:aims", color: "#00ff00" });
    expect(regions[0]).toMatchObject({ id: "anchor:aims", color: "#00ff00" });
  });

  it("have no area around points in a line", () => {
    // The points (0,0), (1,1) and (2,2) lie on one diagonal, so the middle one is dropped and two
    // ends remain, too few for an area.
    const line = [0, 1, 2].map((x) => ({ x, y: x }));
    expect(convexHull(line)).toHaveLength(2);
  });
});

it("draws a connector for each heading, from beyond its parent's toggle", () => {
  const { nodes, edges } = map();
  const drawn = drawEdges(groundOf(nodes), edges, "straight");
  expect(drawn.map(({ className }) => className)).toEqual(["level-1", "level-2", "level-1"]);
  const aims = nodes.find(({ id }) => id === "anchor:aims")!;
  const start = Number(/^M (-?[\d.]+)/.exec(drawn[1]!.path)![1]);
  // The second connector runs from Aims to Sea. Its start is measured from the centre of Aims, and
  // the absolute value lets the test hold on whichever side of the title the branch was laid out.
  expect(Math.abs(start - aims.x - aims.width / 2)).toBeGreaterThan(aims.width / 2);
  // With the title and Aims alone as ground, the connectors to Sea and Ways lack an end and are
  // left out.
  expect(drawEdges(groundOf(nodes.slice(0, 2)), edges, "straight")).toHaveLength(1);
});

it("draws few of the connectors that lead out of sight on a map of thousands", () => {
  const { nodes, edges } = map(Array.from({ length: 3000 }, (_, i) => `# ${i}`).join("\n"));
  // The title is node 0, so nodes 500 to 519 are the targets of edges 499 to 518.
  const inView = [nodes[0]!, ...nodes.slice(500, 520)];
  const drawn = edgesOf(inView, edges);
  // Of 3000 edges 20 lead into view and 2980 don't. Every 249th of those is kept, which makes 12,
  // so 32 are drawn.
  expect(drawn.length).toBeLessThan(50);
  expect(drawn).toEqual(expect.arrayContaining(edges.slice(499, 519)));
  // A list of 200 is short enough to come back whole, with the 180 edges whose targets are out of
  // view.
  expect(edgesOf(inView, edges.slice(400, 600))).toHaveLength(200);
});

it.each([
  ["no point", [], []],
  ["a point on an edge", [[10, 5]], ["a"]],
  [
    "a stroke that ends on a corner",
    [
      [-5, -5],
      [0, 0],
    ],
    ["a"],
  ],
  [
    "a stroke past everything",
    [
      [-5, 20],
      [40, 20],
    ],
    [],
  ],
  [
    "a stroke through both",
    [
      [-5, 5],
      [40, 5],
    ],
    ["a", "b"],
  ],
])("a lasso selects what it touches: %s", (_, points, expected) => {
  // The arrow's box spans both others, yet no case expects it, not even the stroke at y 20 that
  // crosses it. The stroke through both has its two points outside a and b, so the segments
  // between points must be tested too.
  const elements = [
    { id: "a", x: 0, y: 0, width: 10, height: 10 },
    { id: "b", x: 20, y: 0, width: 10, height: 10 },
    { id: "arrow", type: "arrow", x: 0, y: 0, width: 40, height: 40 },
  ];
  const stroke = points.map(([x = 0, y = 0]) => ({ x, y }));
  expect(polylineHitElements(elements, stroke)).toEqual(expected);
});

describe("a palette", () => {
  // The gap to the node is 10. Above: 100 - 10 - 30 gives top 60, and the centre at 130 less half
  // of 100 gives left 80. Near the right edge left would be 370 and is held at 400 - 100 = 300.
  const pane = { left: 0, top: 0, width: 400, height: 300 };
  const palette = { width: 100, height: 30 };
  it.each([
    ["above its node", { x: 100, y: 100, width: 60, height: 20 }, palette, { left: 80, top: 60, placement: "above" }],
    ["below, at the top", { x: 100, y: -5, width: 60, height: 20 }, palette, { top: 25, placement: "below" }],
    ["within the pane", { x: 390, y: 100, width: 60, height: 20 }, palette, { left: 300 }],
    ["over a node that fills the pane", { x: 0, y: -9, width: 60, height: 400 }, palette, { top: 270 }],
    ["from the left when it is too wide", { x: 9, y: 90, width: 6, height: 2 }, { width: 999, height: 9 }, { left: 0 }],
  ])("stands %s", (_, anchor, size, expected) => {
    expect(placePalette({ anchor, pane, palette: size })).toMatchObject(expected);
  });

  it("covers no neighbour while there is room elsewhere", () => {
    const anchor = { x: 100, y: 100, width: 60, height: 20 };
    const at = (left: number, top: number) => ({
      left,
      top,
      width: 60,
      height: 20,
      right: left + 60,
      bottom: top + 20,
    });
    const place = (...neighbours: ReturnType<typeof at>[]) =>
      placePalette({ anchor, pane, palette, neighbours })?.placement;
    // A palette above takes y 60 to 90 and meets the neighbour at 70; one below takes 130 to 160
    // and meets the one at 130.
    expect([place(), place(at(100, 70)), place(at(100, 70), at(100, 130))]).toEqual(["above", "below", "beside"]);
    expect(place(at(100, 70), at(100, 130), at(200, 100), at(0, 100))).not.toBe("beside");
  });

  it("goes with a node that is out of sight", () => {
    // The node ends at x -20, left of the pane, so there is no place at all rather than one pushed
    // to the edge.
    const anchor = { x: -80, y: 0, width: 60, height: 20 };
    expect(placePalette({ anchor, pane, palette })).toBeNull();
  });

  it("measures in the container's own pixels", () => {
    const rect = { left: 20, top: 20, width: 40, height: 20, right: 60, bottom: 40 };
    const outline = { left: "7px", top: "7px", width: "26px", height: "16px" };
    // The outline stands 3 pixels outside the node after division by the scale: 20 / 2 - 3 = 7,
    // and 40 / 2 + 6 = 26. A scale of 0 counts as 1, hence 17 below.
    expect(selectionOutlineStyle(rect, null, 2)).toEqual(outline);
    expect(selectionOutlineStyle(rect, null, 0).left).toBe("17px");
  });
});

describe("the first fit", () => {
  const { nodes } = map();
  const frame = { width: 900, height: 600 };
  const start = { x: 0, y: 0, zoom: 1 };

  it("goes on until the person moves the map", () => {
    const fit = new FirstFit();
    // A frame without size gives nothing and doesn't use up the first fit.
    expect(fit.attempt(nodes, { width: 0, height: 0 }, start)).toBeNull();
    const first = fit.attempt(nodes, frame, start)!;
    const again = fit.attempt(nodes, { width: 500, height: 600 }, first)!;
    expect(again.x).toBeLessThan(first.x);
    // A viewport other than the one last returned means that somebody moved the map. That ends the
    // fitting for good: the next line hands back the untouched viewport and still gets null.
    expect(fit.attempt(nodes, frame, { ...again, x: 5 })).toBeNull();
    expect(fit.attempt(nodes, frame, again)).toBeNull();
  });

  it("follows new sizes of its nodes for a moment only, and never under somebody's hand", () => {
    const fit = new FirstFit();
    expect(fit.isSettling()).toBe(true);
    // The last argument is the time of the attempt, so the test needs no real clock. Before an
    // attempt has succeeded, the fit counts as settling.
    fit.attempt(nodes, frame, start, 24, 1000);
    expect([fit.isSettling(1000), fit.isSettling(5000)]).toEqual([true, false]);
    fit.settle();
    expect(fit.isSettling(1000)).toBe(false);
  });

  it("keeps a large map readable, with its title in the middle", () => {
    const many = map(Array.from({ length: 300 }, (_, i) => `# ${i}`).join("\n")).nodes;
    const { x, y, zoom } = new FirstFit().attempt(many, frame, start)!;
    const [root] = many;
    expect(zoom).toBe(FIRST_FIT_MIN_ZOOM);
    // A point on screen is the viewport's offset plus the map's point times the zoom. The title's
    // centre must land in the middle of 900 by 600.
    expect([x + (root!.x + root!.width / 2) * zoom, y + (root!.y + root!.height / 2) * zoom]).toEqual([450, 300]);
  });
});

// A width after the bar is no part of the name, an empty alt text falls back to the name, and the
// slash in a query doesn't cut the name short.
it.each([
  ["![[My Photo.png|200]]", { filename: "My Photo.png", url: null }],
  ["![](<My Photo.png>)", { filename: "My Photo.png", url: null, alt: "My Photo.png" }],
  ["![sea](a%20b.png 'title')", { filename: "a b.png", url: null, alt: "sea" }],
  ["![](https://x.test/a/b.png?c=d/e)", { filename: "b.png", url: "https://x.test/a/b.png?c=d/e" }],
  ["![]()", null],
  ["no picture", null],
])("finds the picture of a block: %s", (source, expected) => {
  const found = parseImagePreviewSource(source);
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeNull();
});

describe("something dragged", () => {
  const { nodes } = map();
  const [root, aims, , ways] = nodes;
  const box = { left: 0, top: 0, width: 100, height: 30, right: 100, bottom: 30 };
  // Stands in for the lookup of elements. One id has a box and the others have none, so a drop can
  // land on that node alone.
  const only = (id: string) => (asked: string) =>
    (asked === id ? { getBoundingClientRect: () => box } : undefined) as HTMLElement | undefined;
  const drop = (id: string, x: number, y: number, group: readonly string[] | null = null) =>
    findDropPlace(nodes, { source: ways!, group }, { x, y }, only(id))?.placement;

  it.each([
    [5, "before"],
    [15, "child-last"],
    [25, "after"],
    [35, undefined],
  ])("goes before, into or after a heading: %i pixels down", (y, placement) => {
    expect(drop(aims!.id, 50, y)).toBe(placement);
  });

  it("goes to the top only by the middle of the title, and never onto itself", () => {
    expect([drop(root!.id, 50, 15), drop(root!.id, 10, 15), drop(ways!.id, 50, 15)]).toEqual([
      "root",
      undefined,
      undefined,
    ]);
    // Aims is itself among the nodes dragged, so it can't take them, though the same point takes
    // Ways when that is dragged alone.
    expect(drop(aims!.id, 50, 15, [ways!.id, aims!.id])).toBeUndefined();
  });
});
