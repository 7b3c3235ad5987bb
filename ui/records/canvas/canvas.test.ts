/*
 * Checks that a canvas keeps its content on the way from stored text to a normalised document, on
 * to the nodes of the canvas component and back again. Most cases feed small literal inputs to
 * those functions and compare the results with literal expectations; one feeds random nodes and
 * asks that a second pass changes nothing. The frame geometry and the aggregate cards are tested
 * on their own, without a file. The cases share a few constants and helpers but change none of
 * them, so they need no order.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { aggregateDiagnostic, aggregateMetricValues, normalizeAggregateWidget } from "./aggregate-widget";
import { encodeCanvasFile, readCanvasFile } from "./canvas-file";
import { DEFAULT_ITEM_CARD_SIZE, DEFAULT_VIEWPORT } from "./constants";
import { canvasToFlow, flowToCanvas } from "./flow";
import { expandFrameBoundsToInclude, findContainingFrame, fitFrameBoundsToChildren } from "./frames";
import { collapsedPileMemberIds } from "./memberships";
import {
  makeAggregateWidgetNode,
  makeAnnotationNode,
  makeArrowNode,
  makeBlockCardNode,
  makeFrameNode,
  makeItemCardNode,
  makeLinkCardNode,
  makeSearchWidgetNode,
} from "./node-factories";
import { emptyCanvas, normalizeCanvas, normalizeNode } from "./normalize";
import type { CanvasDocument, CanvasNode } from "./types";

/** A file of the first version. If a change no longer reads it to the last byte, people's canvases change. */
const STORED_FILE = `{
  "version": 1,
  "nodes": [
    {
      "id": "item-1",
      "type": "item-card",
      "x": 80,
      "y": 80,
      "width": 320,
      "height": 220,
      "props": {
        "target": {
          "kind": "meta",
          "id": "n1"
        },
        "displayMode": "preview",
        "cardProperties": [
          "status"
        ],
        "showFieldLabels": true,
        "previewParagraphs": 3,
        "backgroundColor": "#ffeeaa"
      },
      "layoutStamp": {
        "counter": 4,
        "actor": "desk"
      }
    },
    {
      "id": "pile-1",
      "type": "pile",
      "x": 0,
      "y": 0,
      "width": 260,
      "height": 180,
      "props": {
        "title": "",
        "memberIds": [
          "item-1"
        ],
        "collapsed": true,
        "homes": {}
      }
    }
  ],
  "edges": [],
  "viewport": {
    "x": 0,
    "y": 0,
    "zoom": 1
  }
}`;

/**
 * A square of 300 units at the origin, so a case names only the members that matter to it. Its
 * area of 90,000 counts where frames are compared by size.
 */
const at = (id: string, type: string, props: object = {}): CanvasNode => ({
  id,
  type,
  x: 0,
  y: 0,
  width: 300,
  height: 300,
  props: { ...props },
});

/**
 * Comparing text rather than objects makes the order of members, the indentation and the end of
 * the file count as well.
 */
const textOf = (canvas: CanvasDocument) => new TextDecoder().decode(encodeCanvasFile(canvas));

/**
 * The node comes without place or size. If it is refused, the spread of undefined gives an empty
 * object, and the comparison fails instead of the helper throwing.
 */
function propsOf(type: string, props: object): Record<string, unknown> {
  return { ...normalizeNode({ id: "a", type, props })?.props };
}

describe("canvas files", () => {
  it("reads and writes a stored canvas to the last byte", () => {
    const file = readCanvasFile(STORED_FILE);
    expect(file.problem).toBeNull();
    expect(textOf(file.canvas!)).toBe(STORED_FILE);
    // Text of nothing but white space is a new canvas and no problem, unlike the broken texts
    // below.
    expect(readCanvasFile(" \n")).toEqual({ canvas: emptyCanvas(), problem: null });
  });

  // The third member of a row is the problem's code. The brackets nest far beyond the maxDepth of
  // 100 and must give an ordinary result, not an overflow of the stack. JSON.parse makes
  // "__proto__" a member like any other, but a later plain assignment of that name would set a
  // prototype, so the name is refused.
  it.each([
    ["no JSON", "{", "not-json"],
    ["100,000 nested brackets", `{"nodes":${"[".repeat(100_000)}${"]".repeat(100_000)}}`, "too-deep"],
    ["a prototype in disguise", '{"nodes":[{"id":"a","type":"frame","props":{"__proto__":{}}}]}', "forbidden-name"],
    ["a later version", '{"version":2}', "unsupported-version"],
    ["cards of another form", '{"nodes":{"a":1}}', "nodes-not-array"],
    ["one id twice", '{"nodes":[{"id":"a","type":"frame"},{"id":"a","type":"frame"}]}', "duplicate-node-id"],
    ["a list at the top", "[]", "not-object"],
  ])("marks a file with %s as one not to write over", (_, text, problem) => {
    expect(readCanvasFile(text)).toMatchObject({ problem, message: expect.stringMatching(/\w/) });
  });

  it("puts nothing where no browser could draw it", () => {
    // Both huge values are finite, so a test for finite numbers alone would let them through;
    // FARTHEST_PLACE is 10,000,000.
    const stored = { id: "a", type: "item-card", x: 1e200, y: 5, width: 1e300 };
    const { nodes, viewport } = normalizeCanvas({ nodes: [stored], viewport: { x: 1e200, y: 0, zoom: 1 } });
    // The members are judged one by one: x falls back to 0 and the width to the default of 320,
    // while the good y of 5 stays.
    expect(nodes[0]).toMatchObject({ x: 0, y: 5, width: DEFAULT_ITEM_CARD_SIZE.width });
    expect(viewport).toEqual(DEFAULT_VIEWPORT);
  });

  it("reads back whatever it wrote", () => {
    const type = fc.constantFrom(
      ...["item-card", "note-card", "link-card", "block-card", "frame", "pile", "arrow", "annotation", "mindmap"],
      ...["search-widget", "aggregate-widget", "later-kind"],
    );
    // The names belong to different node types and are mixed freely, so a node often carries props
    // of another type or of the wrong shape.
    const member = fc.constantFrom(
      ...["target", "noteId", "url", "memberIds", "childIds", "homes", "points", "bindings", "layout", "overrides"],
      ...["aggregate", "faceSize", "region", "fontSize", "title", "mindmapState", "metrics", "previewParagraphs"],
    );
    // The lists use the same letters as the ids below, so memberIds and childIds can name nodes
    // that exist, the node itself, or one node twice.
    const value = fc.oneof(fc.jsonValue({ maxDepth: 3 }), fc.array(fc.constantFrom("a", "b", "c")));
    // With so few ids, duplicates are common, and one id is blank. The numbers may also be NaN or
    // infinite.
    const node = fc.record({
      id: fc.constantFrom("a", "b", "c", " "),
      type,
      x: fc.oneof(fc.double(), fc.string()),
      width: fc.double(),
      props: fc.dictionary(member, value),
      layoutStamp: fc.oneof(fc.constant({ counter: 1, actor: "x" }), fc.jsonValue({ maxDepth: 1 })),
    });
    fc.assert(
      fc.property(fc.array(node), fc.jsonValue({ maxDepth: 2 }), (nodes, viewport) => {
        const canvas = normalizeCanvas({ nodes, viewport, edges: [viewport] });
        const text = textOf(canvas);
        // JSON.parse passes by the checks of readCanvasFile, so this tests normalising and
        // encoding alone: what was normalised once must come out unchanged the second time.
        expect(textOf(normalizeCanvas(JSON.parse(text)))).toBe(text);
      }),
      { numRuns: 300 },
    );
  });
});

describe("nodes", () => {
  it("turns note cards of early canvases into item cards", () => {
    // The numeric noteId becomes the text "42", and the member locked is gone. The display mode is
    // "card" here, while an item card with empty props reads as "preview".
    expect(normalizeNode({ id: "a", type: "note-card", props: { noteId: 42, locked: true } })).toEqual({
      id: "a",
      type: "item-card",
      x: 0,
      y: 0,
      width: 320,
      height: 220,
      props: {
        target: { kind: "meta", id: "42" },
        displayMode: "card",
        cardProperties: [],
        showFieldLabels: true,
        previewParagraphs: 3,
        backgroundColor: "",
      },
    });
  });

  it.each<[string, object, object]>([
    ["item-card", {}, { displayMode: "preview", target: null }],
    ["item-card", { displayMode: "grid", mindmapState: 4 }, { displayMode: "card" }],
    ["item-card", { mindmapState: { more: 1 } }, { mindmapState: { more: 1, layout: { direction: "balanced" } } }],
    ["link-card", { url: " https://youtu.be/x " }, { url: "https://youtu.be/x", provider: "youtube", title: "" }],
    ["link-card", { target: { kind: "url", url: "https://a.b" } }, { url: "https://a.b", provider: "web" }],
    ["block-card", { target: { kind: "meta", id: "n" }, mode: "page" }, { target: null, mode: "paragraph" }],
    ["frame", { title: "  ", borderColor: "", backgroundColor: "#123456" }, { title: "Frame", borderColor: "#123456" }],
    [
      "mindmap",
      { layout: { connector: "wavy", rootX: "1" } },
      { layout: { rootX: 0, rootY: 0, direction: "balanced" } },
    ],
    ["annotation", { fontSize: 500, fontFamily: "serif" }, { fontSize: 96, fontFamily: "handwriting", text: "" }],
    ["aggregate-widget", { query: "type:task" }, { aggregate: { query: "type:task", metrics: [{ fn: "count" }] } }],
    ["later-kind", { locked: true, a: [1] }, { locked: true, a: [1] }],
  ])("reads the props of a %s %j", (type, props, expected) => {
    // Only the members listed in a row are compared, so a row doesn't show which others were
    // dropped or filled in.
    expect(propsOf(type, props)).toMatchObject(expected);
  });

  // If a reader altered what a factory makes, a new node would change merely by being stored and
  // read again.
  it("makes nodes that a reader leaves as they are", () => {
    const made = [
      makeItemCardNode({ kind: "asset", path: "a.png" }),
      makeLinkCardNode(" https://www.example.org/a%20b/ "),
      makeBlockCardNode({ kind: "block", id: "n", blockId: "b" }, undefined, { mode: "section" }),
      makeFrameNode([], { width: 10 }),
      makeAnnotationNode(),
      makeArrowNode([
        { x: 5, y: 5 },
        { x: 1, y: 9 },
      ]),
      makeAggregateWidgetNode(),
      makeSearchWidgetNode("tag:x"),
    ];
    expect(normalizeCanvas({ nodes: made }).nodes).toEqual(made);
    expect(made[1]?.props["title"]).toBe("example.org/a b");
    // The width of 10 is raised to the frame's minimum of 200, while the height, which nobody
    // gave, is the default of 400.
    expect(made[3]).toMatchObject({ x: 40, y: 40, width: 200, height: 400 });
    // The box spans the points: the least x is 1 and the least y is 5, and both reach 4 units
    // further.
    expect(made[5]).toMatchObject({ x: 1, y: 5, width: 4, height: 4 });
  });
});

describe("memberships", () => {
  it("gives each card to the last pile that lists it, and drops piles without cards before frames count them", () => {
    // Both piles claim "c" and the later one wins, which leaves "empty" with nothing, so it is
    // dropped. A frame can't join a pile, and "c" counts once though it is listed twice. Of the
    // frame's children only "pile" remains: the others are the frame itself, the dropped pile, an
    // unknown id and another frame.
    const { nodes } = normalizeCanvas({
      nodes: [
        at("c", "item-card"),
        at("empty", "pile", { memberIds: ["c", "gone"] }),
        at("pile", "pile", {
          memberIds: ["c", "frame", "c"],
          homes: { c: { x: "10", y: 0, width: -5, height: 2 }, other: { x: 0, y: 0, width: 1, height: 1 } },
        }),
        at("frame", "frame", { childIds: ["frame", "empty", "pile", "gone", "later"] }),
        at("later", "frame", { childIds: ["c"] }),
      ],
    });
    expect(nodes.map((node) => node.id)).toEqual(["c", "pile", "frame", "later"]);
    expect(nodes[1]?.props).toMatchObject({ memberIds: ["c"], homes: { c: { x: 10, y: 0, width: 0, height: 2 } } });
    // toMatchObject would overlook a surplus home, so the keys are compared on their own.
    expect(Object.keys(nodes[1]?.props["homes"] as object)).toEqual(["c"]);
    expect(nodes[2]?.props["childIds"]).toEqual(["pile"]);
    // The pile says nothing of being collapsed and still counts as such.
    expect(collapsedPileMemberIds(canvasToFlow({ nodes }))).toEqual(new Set(["c"]));
  });
});

describe("frames", () => {
  const frame = { ...at("f", "frame"), width: 100, height: 100 };

  it("grows only where a node crosses its edge, and fits around its children", () => {
    const crossing = { ...at("a", "item-card"), x: 90, y: 90, width: 20, height: 20 };
    // The node ends at 110, beyond the edge at 100, so right and bottom move to 110 + 10 = 120.
    // Left and top aren't crossed and get no padding.
    expect(expandFrameBoundsToInclude(frame, crossing, 10)).toEqual({ x: 0, y: 0, width: 120, height: 120 });
    const inside = { ...crossing, x: 10, y: 10 };
    expect(expandFrameBoundsToInclude(frame, inside)).toEqual({ x: 0, y: 0, width: 100, height: 100 });
    // The child reaches from 10 to 30, with padding from 5 to 35. That is 30 by 30, which the
    // minimum raises to 200 by 140. The null and the frame among the children are skipped.
    expect(fitFrameBoundsToChildren(frame, [inside, null, frame], 5)).toEqual({ x: 5, y: 5, width: 200, height: 140 });
    expect(fitFrameBoundsToChildren(frame, [])).toBeNull();
  });

  it("finds the innermost frame of a node, the later of two equal ones", () => {
    const outer = at("outer", "frame");
    const node = { ...at("n", "item-card"), width: 40, height: 40 };
    // The node's centre at 20, 20 lies in both frames. The smaller wins, 10,000 against 90,000,
    // although the other comes later.
    expect(findContainingFrame(node, [frame, outer])?.id).toBe("f");
    expect(findContainingFrame(node, [frame, { ...frame, id: "g" }])?.id).toBe("g");
  });
});

describe("canvas component", () => {
  it("takes sizes as measured and keeps stamps and edges", () => {
    const base = normalizeCanvas({
      nodes: [{ ...at("a", "item-card"), layoutStamp: { counter: 3, actor: "me" } }],
      edges: [{ id: "e" }],
    });
    // Without props or a source, this node is built anew from the base, which supplies its type,
    // props and stamp.
    const moved = { id: "a", position: { x: 10.4, y: 19.6 }, measured: { width: 300.5, height: 150.4 }, data: {} };
    expect(flowToCanvas([moved], base)).toMatchObject({
      nodes: [{ id: "a", type: "item-card", x: 10, y: 20, width: 301, height: 150, layoutStamp: { counter: 3 } }],
      edges: [{ id: "e" }],
    });
    expect(flowToCanvas(canvasToFlow(base), base)).toEqual(base);
  });

  it("changes nothing of a later version's board but the card that moved", () => {
    const card = { ...at("a", "item-card", { target: { kind: "person", id: "p" }, displayMode: "grid" }), tilt: 4 };
    // The x of 1.5 must survive. A place counts as moved only if it differs from the rounded old
    // one, and both round to 2.
    const later = { id: "b", type: "hologram", x: 1.5, y: 2, width: 8, height: 4, props: { depth: 3 }, layers: [1] };
    const stored = {
      version: 1,
      nodes: [card, later, { id: "n", type: "note-card", x: 0, y: 0, props: { noteId: "7", locked: true } }],
      edges: [{ id: "e", from: "a" }],
      viewport: { x: 0, y: 0, zoom: 1 },
      theme: "night",
    };
    const [first, ...others] = canvasToFlow(stored);
    // The data is the same object as before, so the props count as unchanged and x alone is
    // written into the stored card.
    const moved = { ...first!, position: { x: 50, y: 0 } };
    const base = stored as unknown as CanvasDocument;
    expect(flowToCanvas([moved, ...others], base)).toEqual({
      ...stored,
      nodes: [{ ...card, x: 50 }, ...stored.nodes.slice(1)],
    });
    // Also for a writer that normalises first.
    expect(normalizeCanvas(stored)).toMatchObject({
      nodes: [{ tilt: 4, props: { target: { kind: "person", id: "p" } } }, later, { type: "item-card" }],
      edges: stored.edges,
      theme: "night",
    });
  });

  it("writes a frame's border although it reads the same, once the background has changed", () => {
    const stored = {
      nodes: [at("f", "frame", { title: "F", backgroundColor: "#112233", borderColor: "", childIds: [] })],
    };
    const [frame] = canvasToFlow(stored);
    // The empty border was read as the background, "#112233". The same value now has to be
    // written: if "" stayed in the file, the border would follow the new background and read as
    // "#445566".
    const props = { ...frame!.data.props, backgroundColor: "#445566", borderColor: "#112233" };
    const next = flowToCanvas([{ ...frame!, data: { ...frame!.data, props } }], stored as unknown as CanvasDocument);
    expect(next.nodes[0]?.props).toMatchObject({ backgroundColor: "#445566", borderColor: "#112233" });
  });
});

describe("aggregate cards", () => {
  it("reads early forms and brings numbers within their bounds", () => {
    // The unknown "median" becomes a sum, 9 decimals become 6, and the blank source and the 3 are
    // dropped. The width of 50 rises to 80, the gap of 100 sinks to 48, and a height that is no
    // number becomes null.
    const config = normalizeAggregateWidget({
      metrics: [{ property: " Count ", fn: "sum" }, { source: "pages", fn: "median", decimals: 9 }, { source: " " }, 3],
      layout: { valuePosition: "left", width: 50, height: "tall", gap: 100 },
    });
    expect(config.metrics).toEqual([
      { id: "count", source: { kind: "count" }, label: "Count", fn: "count", decimals: 0 },
      { id: "count", source: { kind: "property", key: "pages" }, label: "Count", fn: "sum", decimals: 6 },
    ]);
    expect(config.layout).toMatchObject({
      labelPosition: "right",
      valuePosition: "left",
      width: 80,
      height: null,
      gap: 48,
    });
  });

  it("computes its metrics over numbers only", () => {
    const metrics = [{ source: "Count" }, { source: "n", fn: "avg", decimals: 1 }, { source: "gone", fn: "avg" }];
    const values = aggregateMetricValues(
      [{ n: "2" }, { n: 3 }, { n: "" }, { n: "x" }],
      { metrics },
      {
        readValue: (row, key) => (row as Record<string, unknown>)[key],
        // This callback takes the mean whatever function is asked for, so the count of 4 rows has
        // to come from elsewhere. "2" and 3 give 2.5; if "" were read as 0, the mean would be
        // lower.
        aggregateValues: (_, numbers) => ({
          value: numbers.length === 0 ? null : numbers.reduce((sum, number) => sum + number, 0) / numbers.length,
        }),
      },
    );
    expect(values.map(({ value, display, empty }) => [value, display, empty])).toEqual([
      [4, "4", false],
      [2.5, "2.5", false],
      [null, "–", true],
    ]);
  });

  it("shows the error of a query before its warnings", () => {
    // The warning stands first, so taking the first entry of the list would fail here.
    const diagnostics = [
      { severity: "warning", message: "w" },
      { severity: "error", message: "e" },
    ];
    expect(aggregateDiagnostic({ diagnostics })).toMatchObject({ severity: "error", message: "e" });
    expect(aggregateDiagnostic({ error: { message: "no" } })).toMatchObject({ severity: "error", message: "no" });
    expect(aggregateDiagnostic({ diagnostics: [] })).toBeNull();
  });
});
