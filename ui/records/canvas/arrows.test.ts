/*
 * Checks arrows from stored props to drawn shape: repair of bad values, choice of anchors, routing
 * to nodes, and the final paths and heads. The two builders supply minimal nodes, and expected
 * numbers are worked out by hand from their simple boxes. One property test covers what examples
 * can't, namely that refitting an already fitted arrow changes nothing.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { arrowGeometry, arrowheadPoints, polylineMidpoint } from "./arrow-geometry";
import {
  anchorTowardPoint,
  detachArrowEnds,
  moveArrowEndpoint,
  nearestSideAnchor,
  normalizeArrowProps,
  reanchorArrowBindings,
  refitArrowNode,
  routeArrowToBindings,
} from "./arrows";
import type { CanvasNode } from "./types";

/**
 * A square of 100, so its centre is 50 right of and below x and y.
 */
const card = (id: string, x: number, y: number): CanvasNode => ({
  id,
  type: "item-card",
  x,
  y,
  width: 100,
  height: 100,
  props: {},
});
/**
 * Placed at the origin, so its own point coordinates equal canvas coordinates until a test moves
 * it.
 */
const arrow = (props: object): CanvasNode => ({
  id: "a",
  type: "arrow",
  x: 0,
  y: 0,
  width: 1,
  height: 1,
  props: { ...props },
});

describe("arrow props", () => {
  // Width 1 is mapped to 2, but 3 falls back to the default 4. The point with a text coordinate is
  // dropped, and the single one left gets a partner 160 to its right. Ratio 7 is clamped to 1, and
  // a blank node id voids the whole anchor.
  it.each([
    [{ strokeWidth: 1 }, { strokeWidth: 2 }],
    [{ strokeWidth: 3 }, { strokeWidth: 4 }],
    [{}, { labelFontSize: 16 }],
    [{ labelFontSize: 200 }, { labelFontSize: 96 }],
    [{ labelFontSize: "12" }, { labelFontSize: 12 }],
    [{ labelFontSize: "" }, { labelFontSize: 8 }],
    [{ labelFontSize: [[3]] }, { labelFontSize: 16 }],
    [
      { strokeColor: "red", label: 4, mine: 1 },
      { strokeColor: "#4a7ce0", label: "", mine: 1 },
    ],
    [
      {
        points: [
          { x: 5, y: 5 },
          { x: "6", y: 1 },
        ],
      },
      {
        points: [
          { x: 5, y: 5 },
          { x: 165, y: 5 },
        ],
      },
    ],
    [
      {
        bindings: { start: { nodeId: "b", side: "top", ratio: 7 }, end: { nodeId: " ", side: "top", ratio: 0 }, by: 1 },
      },
      { bindings: { start: { nodeId: "b", side: "top", ratio: 1 }, end: null, by: 1 } },
    ],
  ])("repairs %j", (props, expected) => {
    expect(normalizeArrowProps(props)).toMatchObject(expected);
  });

  it("leaves a fitted arrow the same to the last bit, so that loading a canvas changes nothing", () => {
    // A file holds a negative zero as 0.
    const number = fc.double({ min: -1e6, max: 1e6, noNaN: true }).map((value) => value || 0);
    const point = fc.record({ x: number, y: number });
    fc.assert(
      fc.property(fc.array(point, { minLength: 2, maxLength: 5 }), number, (points, x) => {
        // The first fit moves the smallest coordinates to 0, so the second adds 0 to the node's
        // place. Fitting by way of canvas coordinates would add and subtract x, and rounding could
        // alter the last bits.
        const once = refitArrowNode({ ...arrow({ points }), x });
        expect(refitArrowNode(once)).toEqual(once);
      }),
    );
  });
});

describe("anchors", () => {
  it("picks the side", () => {
    // The corner is at distance 0 from both top and right; the earlier candidate wins a tie.
    expect(nearestSideAnchor(card("b", 0, 0), { x: 100, y: 0 })).toEqual({ nodeId: "b", side: "top", ratio: 1 });
    // From the centre both offsets are 450, so the line meets both edges at once and the vertical
    // side is taken.
    expect(anchorTowardPoint(card("b", 0, 0), { x: 500, y: 500 })).toEqual({ nodeId: "b", side: "right", ratio: 1 });
    expect(anchorTowardPoint(card("b", 0, 0), { x: 50, y: -9 })).toEqual({ nodeId: "b", side: "top", ratio: 0.5 });
  });

  it("keeps bound ends on their nodes, turns them to face each other and lets them go", () => {
    const nodes = [card("b", 0, 0), card("c", 300, 0)];
    const bound = arrow({
      points: [
        { x: 0, y: 0 },
        { x: 7, y: 7 },
        { x: 10, y: 0 },
      ],
      bindings: { start: { nodeId: "b", side: "left", ratio: 0.5 }, end: { nodeId: "gone", side: "top", ratio: 0 } },
    });
    // The left side's middle is (0, 50), while the end bound to a missing node keeps its point.
    const routed = routeArrowToBindings(bound, nodes);
    expect(routed).toMatchObject({ x: 0, y: 0, width: 10, height: 50 });
    expect(routed.props["points"]).toEqual([
      { x: 0, y: 50 },
      { x: 7, y: 7 },
      { x: 10, y: 0 },
    ]);

    const both = arrow({
      bindings: { start: { nodeId: "b", side: "left", ratio: 0 }, end: { nodeId: "c", side: "top", ratio: 0 } },
    });
    // The centres are level at y 50, so the ends land on (100, 50) and (300, 50). The flat box
    // gets height 1. Targets come as a map here and as a list above.
    const facing = reanchorArrowBindings(both, new Map(nodes.map((node) => [node.id, node])));
    expect(facing).toMatchObject({ x: 100, y: 50, width: 200, height: 1 });
    expect(facing.props["bindings"]).toMatchObject({ start: { side: "right" }, end: { side: "left" } });

    const free = detachArrowEnds(facing, nodes, "end");
    expect(free).toMatchObject({ x: 100, width: 200, props: { bindings: { start: { nodeId: "b" }, end: null } } });
    // The untouched end stays at (300, 50), so the new box starts at (90, 50) and both points are
    // measured from there.
    expect(moveArrowEndpoint(facing, "start", { x: 90, y: 60 })).toMatchObject({
      x: 90,
      y: 50,
      props: {
        points: [
          { x: 0, y: 10 },
          { x: 210, y: 0 },
        ],
        bindings: { start: null, end: { nodeId: "c" } },
      },
    });
  });
});

describe("drawing", () => {
  // Names no path style, so the default curve is drawn.
  const line = (length: number) => ({
    points: [
      { x: 0, y: 0 },
      { x: length, y: 0 },
    ],
  });

  it("draws curves with handles of bounded length", () => {
    expect(arrowGeometry(line(100))).toMatchObject({ path: "M 0 0 C 35 0 65 0 100 0", midpoint: { x: 50, y: 0 } });
    expect(arrowGeometry(line(10)).startAdjacent).toEqual({ x: 24, y: 0 });
    expect(arrowGeometry(line(1000)).startAdjacent).toEqual({ x: 160, y: 0 });
    expect(arrowGeometry(line(0)).path).toBe("M 0 0 C 0 0 0 0 0 0");
  });

  it("draws straight lines through every point", () => {
    const points = [
      { x: 0, y: 0 },
      { x: 10, y: 0 },
      { x: 10, y: 10 },
    ];
    // The whole line is 20 long, which puts its halfway point exactly on the corner. That corner
    // is also the neighbour of both ends.
    expect(arrowGeometry({ points, pathStyle: "straight" })).toEqual({
      path: "M 0 0 L 10 0 L 10 10",
      start: points[0],
      end: points[2],
      startAdjacent: points[1],
      endAdjacent: points[1],
      midpoint: { x: 10, y: 0 },
    });
    expect(polylineMidpoint([{ x: 3, y: 4 }])).toEqual({ x: 3, y: 4 });
  });

  it("draws arrowheads as wide as their line asks", () => {
    // Width 8 makes the head 24 long and 10.8 to each side, so its base lies at x 76.
    const [tip, left, right] = arrowheadPoints({ x: 100, y: 0 }, { x: 0, y: 0 }, 8);
    expect([tip, left, right]).toEqual([
      { x: 100, y: 0 },
      { x: 76, y: -10.8 },
      { x: 76, y: 10.8 },
    ]);
  });
});
