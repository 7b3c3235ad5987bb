/*
 * Checks connectors from the geometry of two boxes up to whole routed paths: which sides they
 * join, how a free path is written, when a segment crosses a rectangle, and how a blocked path
 * goes around. The detour cases name obstacles by id, turn them into routes with routesFrom, and
 * read the drawn paths back as points with pointsOf. Boxes measure 100 by 40 unless a case says
 * otherwise, so one at the origin has its right end at 100 20 and its bottom end at 50 40.
 */
import { describe, expect, it } from "vitest";
import { connectorEnds, type Obstacle, segmentCrossesRect } from "./geometry";
import { searchGridRoute } from "./grid-search";
import { connectorPath } from "./plain-path";
import { type ConnectorRoute, routeConnectors } from "./route-connectors";

const box = (x: number, y: number, side?: number) => ({ x, y, width: 100, height: 40, ...(side && { side }) });

describe("connector ends", () => {
  // A given side decides alone, even for a child 900 further down. Without one the larger distance
  // decides, and a tie goes to the horizontal: 200 across and 200 down leaves at the right, 199
  // across at the bottom.
  it.each([
    ["a child on the right, though further down", box(0, 0), box(140, 900, 1), "right", "left"],
    ["a child on the left", box(0, 0), box(-300, 10, -1), "left", "right"],
    ["no side, as far down as across", box(0, 0), box(200, 200), "right", "left"],
    ["no side, further down", box(0, 0), box(199, 200), "bottom", "top"],
    ["no side, above", box(0, 0), box(0, -200), "top", "bottom"],
  ])("lie on facing sides: %s", (_, parent, child, source, target) => {
    const ends = connectorEnds(parent, child);
    expect([ends.source.side, ends.target.side]).toEqual([source, target]);
  });
});

describe("a connector with nothing in its way", () => {
  const down = connectorEnds(box(0, 0), box(200, 100, 1));
  const level = connectorEnds(box(0, 0), box(200, 0, 1));
  const near = connectorEnds(box(0, 0), box(200, 6, 1));
  // The near case shows the radius giving way: the ends differ by 6 in height, so each of the two
  // corners gets 3, from 147 20 to 150 23 and on to 153 26. At equal heights nothing is left to
  // round. A style that isn't known is drawn as a curve.
  it.each([
    ["straight", down, "M 100 20 L 200 120"],
    ["elbow", down, "M 100 20 L 150 20 L 150 120 L 200 120"],
    ["elbow", level, "M 100 20 L 150 20 L 150 20 L 200 20"],
    ["rounded", level, "M 100 20 L 150 20 L 150 20 L 200 20"],
    ["rounded", near, "M 100 20 L 147 20 Q 150 20, 150 23 L 150 23 Q 150 26, 153 26 L 200 26"],
    ["curved", down, "M 100 20 C 150 20, 150 120, 200 120"],
    ["of a later version", down, "M 100 20 C 150 20, 150 120, 200 120"],
  ])("is drawn plainly: %s", (style, ends, path) => {
    expect(connectorPath(ends, style)).toBe(path);
  });
});

// Only the inside counts, so a path may run along an edge or touch a corner. A segment without
// length still counts when it lies inside.
it.each([
  ["through the inside", { x: -5, y: 5 }, { x: 15, y: 5 }, true],
  ["along an edge", { x: -5, y: 10 }, { x: 15, y: 10 }, false],
  ["touching a corner", { x: -5, y: 5 }, { x: 5, y: -5 }, false],
  ["ending at an edge", { x: -5, y: 5 }, { x: 0, y: 5 }, false],
  ["standing still inside", { x: 5, y: 5 }, { x: 5, y: 5 }, true],
])("a segment crosses a rectangle: %s", (_, p, q, expected) => {
  expect(segmentCrossesRect(p, q, { left: 0, top: 0, right: 10, bottom: 10 })).toBe(expected);
});

function obstacle(id: string, left: number, top: number, right = left + 100, bottom = top + 40): Obstacle {
  return { id, left, top, right, bottom };
}

/** Nodes by name; the routes lead from the first to each of `children`. */
function routesFrom(parent: string, children: readonly string[], blocks: readonly Obstacle[]): ConnectorRoute[] {
  const find = (id: string) => {
    const found = blocks.find((block) => block.id === id);
    if (!found) throw new Error(`no node ${id}`);
    return found;
  };
  const asBox = ({ left, top, right, bottom }: Obstacle, side?: number) => ({
    x: left,
    y: top,
    width: right - left,
    height: bottom - top,
    ...(side && { side }),
  });
  // Each child gets side 1, so its connector leaves the parent on the right. The routes hand on
  // the same blocks array, not copies, because the index is looked up by that very array.
  return children.map((id) => ({
    points: connectorEnds(asBox(find(parent)), asBox(find(id), 1)),
    blocks,
    ends: [find(parent), find(id)],
  }));
}

/** The corners of a path, and the control points of its curves. */
function pointsOf(path: string): { x: number; y: number }[] {
  // Reads pairs of numbers whatever the command before them, so a Q yields its corner first and
  // then its end.
  return [...path.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) => ({ x: Number(x), y: Number(y) }));
}

describe("a connector with a node in its way", () => {
  // The plain line would run at height 20 from 100 to 500, straight through the wall, which spans
  // heights -10 to 60.
  const blocks = [obstacle("parent", 0, 0), obstacle("child", 500, 0), obstacle("wall", 250, -10, 300, 60)];

  it.each(["curved", "straight", "elbow", "rounded"])("goes around it: %s", (style) => {
    const [path = ""] = routeConnectors(routesFrom("parent", ["child"], blocks), style);
    const points = pointsOf(path);
    expect(points[0]).toEqual({ x: 100, y: 20 });
    expect(points.at(-1)).toEqual({ x: 500, y: 20 });
    expect(path.includes("Q")).toBe(style !== "elbow");
    const wall = { left: 250, top: -10, right: 300, bottom: 60 };
    // The slice shifts the places by one, so points[i] is the point before. Corners of curves are
    // checked as if the path went all the way to them.
    points.slice(1).forEach((point, i) => {
      expect(segmentCrossesRect(points[i] ?? point, point, wall)).toBe(false);
    });
  });

  // The four walls overlap at their corners and enclose the child completely, so the search finds
  // nothing and the blocked line is drawn after all.
  it("keeps its plain path when there is no way at all", () => {
    const cage = [
      obstacle("parent", 0, 0),
      obstacle("child", 500, 0),
      obstacle("top", 400, -60, 700, -40),
      obstacle("bottom", 400, 80, 700, 100),
      obstacle("left", 400, -60, 420, 100),
      obstacle("right", 680, -60, 700, 100),
    ];
    const routes = routesFrom("parent", ["child"], cage);
    expect(routeConnectors(routes, "straight")).toEqual(["M 100 20 L 500 20"]);
  });

  // Only the connector to far is blocked: its plain turn at 300 would meet the wall. Its sibling
  // turns at 200 anyway, and at 200 both get by, so both must turn there.
  it("shares its channel with its siblings", () => {
    const family = [
      obstacle("parent", 0, 0),
      obstacle("near", 300, -100),
      obstacle("far", 500, 100),
      obstacle("wall", 290, 0, 310, 90),
    ];
    const paths = routeConnectors(routesFrom("parent", ["near", "far"], family), "elbow");
    const turns = paths.map((path) => pointsOf(path)[1]?.x);
    expect(turns).toEqual([200, 200]);
  });

  it("goes around it from above to below, too", () => {
    const tower = [obstacle("parent", 0, 0), obstacle("child", 0, 500), obstacle("wall", 20, 250)];
    const [parent, child] = tower;
    if (!parent || !child) throw new Error("two nodes");
    const points = connectorEnds({ x: 0, y: 0, width: 100, height: 40 }, { x: 0, y: 500, width: 100, height: 40 });
    const [path = ""] = routeConnectors([{ points, blocks: tower, ends: [parent, child] }], "elbow");
    expect(path.startsWith("M 50 40 L 50 ")).toBe(true);
    expect(path.endsWith("L 50 500")).toBe(true);
    // The wall spans 20 to 120 across and the line stands at 50, so the left side is nearer: 30
    // away against 70.
    expect(pointsOf(path).some((point) => point.x < 20)).toBe(true);
  });
});

it("finds the cheapest way through a grid, with few turns", () => {
  // Passing above costs 10 up and 10 down, passing below 30 each way. Points in the middle of a
  // straight run, such as 60 -10, stay in the result.
  const way = searchGridRoute({ x: 0, y: 0 }, { x: 100, y: 0 }, 0, [{ left: 40, top: -10, right: 60, bottom: 30 }]);
  expect(way?.map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [40, 0],
    [40, -10],
    [60, -10],
    [100, -10],
    [100, 0],
  ]);
});
