/*
 * Checks the pure functions that arrange cards, make room for them and find sort keys, with plain
 * node objects and no editor. Small builders make cards of 200 by 100 and frames of 600 by 400 at
 * the origin, and the expected numbers follow from these sizes plus the gap constants. Changing a
 * builder's default size therefore shifts many expectations.
 */
import { describe, expect, it } from "vitest";
import { FRAME_CONTENT_PADDING } from "../../../ui/records/canvas/constants";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { NoteRecord } from "../../../ui/vault/data-layer/operations/notes";
import { absoluteNodePosition } from "./absolute-position";
import { arrangeCanvasSelection } from "./arrange-selection";
import { ARRANGE_GAP, PUSH_DOWN_GAP, STACK_STEP } from "./limits";
import { growFramesForMoves, pushDownOverlaps } from "./make-room";
import { canvasSortKeyOf, notePropertySortKey, sortNodesByKey } from "./sort-keys";

/**
 * The last spread wins, so a test can override size, type or props; given props replace the empty
 * ones as a whole.
 */
const card = (id: string, x: number, y: number, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type: "item-card",
  ...{ x, y, width: 200, height: 100 },
  props: {},
  ...more,
});
const frame = (id: string, childIds: readonly string[]) =>
  card(id, 0, 0, { type: "frame", width: 600, height: 400, props: { childIds } });
const idsOf = (nodes: readonly CanvasNode[]) => nodes.map(({ id }) => id);
/**
 * Arranges all the nodes and gives each id its final place, or just the reason if the command is
 * blocked. The fixed seed keeps shuffles repeatable unless a test passes its own.
 */
const places = (nodes: readonly CanvasNode[], command: string, options = {}) => {
  const result = arrangeCanvasSelection(nodes, idsOf(nodes), command, { seed: 1, ...options });
  if (result.status !== "ok") return result.reason;
  const moved = new Map(result.moves.map(({ id, x, y }) => [id, [x, y]]));
  // Moves leave out cards that already stand in the right place, so those fall back to where they
  // were.
  return Object.fromEntries(nodes.map(({ id, x, y }) => [id, moved.get(id) ?? [x, y]]));
};

describe("arranging a selection", () => {
  it.each([
    // Cards in one row by hand: the order is left to right, though "b" lies a little higher.
    ["column", [card("a", 10, 8), card("b", 300, 0)], { a: [10, 0], b: [10, 100 + ARRANGE_GAP] }],
    ["row", [card("a", 10, 8), card("b", 300, 0)], { a: [10, 0], b: [210 + ARRANGE_GAP, 0] }],
    // The card drawn last lies on top, so it stands lowest and hides no title.
    ["stack", [card("a", 500, 0), card("b", 0, 0)], { a: [0, 0], b: [0, STACK_STEP] }],
    [
      "grid",
      [card("a", 0, 0), card("b", 1000, 0, { height: 300 }), card("c", 2000, 0)],
      { a: [0, 0], b: [200 + ARRANGE_GAP, 0], c: [0, 300 + ARRANGE_GAP] },
    ],
  ])("lays out: %s", (command, nodes, expected) => {
    expect(places(nodes, command)).toEqual(expected);
  });

  it("lets locked cards, arrows, frames and what lies in a selected frame stay", () => {
    const nodes = [
      frame("f", ["in"]),
      card("in", 10, 10),
      card("a", 0, 900),
      card("b", 900, 900),
      card("fixed", 300, 900, { props: { locked: true } }),
      card("arrow", 0, 0, { type: "arrow" }),
    ];
    // Only "b" is expected to move: "a" already stands at the column's top left corner, and "b"
    // goes below its lower edge at 900 + 100. "in" lies in the selected frame, and "fixed" is
    // counted as locked.
    const result = arrangeCanvasSelection(nodes, idsOf(nodes), "column");
    expect(result).toEqual({
      status: "ok",
      moves: [{ id: "b", x: 0, y: 1000 + ARRANGE_GAP }],
      skippedLocked: 1,
      isAside: false,
    });
    // Two cards are selected, but the locked one doesn't count towards the minimum of two.
    expect(arrangeCanvasSelection(nodes, ["a", "fixed"], "row")).toEqual({
      status: "blocked",
      reason: "too-few",
      skippedLocked: 1,
    });
  });

  it.each([
    ["beside", [500, 0], [], [600 + ARRANGE_GAP, 0]],
    ["below", [10, 350], [], [10, 400 + ARRANGE_GAP]],
    ["below what lies there", [10, 350], [card("other", 0, 450)], [10, 550 + ARRANGE_GAP]],
  ])("moves all cards %s a frame that their row would cover", (_, [x, y], others, place) => {
    // The frame spans 0 to 600 across and 0 to 400 down, so in each case the row's first card
    // covers part of it.
    const nodes = [frame("f", []), ...others, card("a", x!, y!), card("b", 900, y!)];
    const result = arrangeCanvasSelection(nodes, ["a", "b"], "row");
    const [left, top] = place as [number, number];
    const moves = [
      { id: "a", x: left, y: top },
      { id: "b", x: left + 200 + ARRANGE_GAP, y: top },
    ];
    // Both cards shift by the same amount, so the row keeps its inner gap. In the first case the
    // places to the right and above are equally far, 100 plus the gap, and the right one is
    // expected.
    expect(result).toMatchObject({ isAside: true, moves });
  });

  it("reorders each frame's cards among their own places, but lays out only one group", () => {
    const nodes = [
      frame("f", ["b", "a"]),
      card("b", 10, 10, { props: { title: "Week 10" } }),
      card("a", 10, 200, { props: { title: "Week 9" } }),
      card("d", 900, 0, { props: { title: "" } }),
      card("c", 900, 200, { props: { url: "https://a.test" } }),
    ];
    // A layout needs one common group, while sorting the same four cards works, as each group
    // trades its own places.
    expect(arrangeCanvasSelection(nodes, ["a", "b", "c", "d"], "grid")).toMatchObject({ reason: "spans-frames" });
    const cards = nodes.slice(1);
    const keyOf = canvasSortKeyOf("title");
    const sort = (direction: "asc" | "desc") =>
      arrangeCanvasSelection(nodes, idsOf(cards), "sort", { keyOf, direction });
    // "Week 9" comes before "Week 10", so digits are compared as numbers and not character by
    // character. "c" has no title but a url, which still gives it a key ahead of "d".
    expect(sort("asc")).toMatchObject({
      moves: [
        { id: "a", x: 10, y: 10 },
        { id: "b", x: 10, y: 200 },
        { id: "c", x: 900, y: 0 },
        { id: "d", x: 900, y: 200 },
      ],
    });
    // Without a title "d" stays last, whichever way the others are sorted.
    expect(sort("desc")).toMatchObject({
      moves: [
        { id: "c", x: 900, y: 0 },
        { id: "d", x: 900, y: 200 },
      ],
    });
  });

  it("shuffles the same way for the same seed, and only among the places taken", () => {
    const nodes = Array.from({ length: 12 }, (_, index) => card(`n${index}`, index * 300, 0));
    const first = places(nodes, "shuffle", { seed: 7 });
    // The seed is rounded down, so 7.9 shuffles like 7.
    expect(first).toEqual(places(nodes, "shuffle", { seed: 7.9 }));
    expect(first).not.toEqual(places(nodes, "shuffle", { seed: 8 }));
    // Sorted, the new x values equal the old ones: no place is lost or used twice.
    expect(
      Object.values(first)
        .map(([x]) => x as number)
        .sort((a, b) => a - b),
    ).toEqual(nodes.map(({ x }) => x));
    expect(places(nodes, "spiral")).toBe("unknown-command");
  });

  it("sorts by what a note holds under a name, whatever its kind", () => {
    const note = {
      status: "todo",
      priority: null,
      content: "text",
      customProperties: { rating: 4, done: true, steps: ["two", "one"], content: "own", shape: { a: 1 } },
    } as unknown as NoteRecord;
    const keys = ["status", " rating ", "done", "steps", "content", "shape", "priority", "", "toString"];
    // In order: the name is trimmed, true counts as 1, a list gives its first item, the note's own
    // "content" property wins over its text, and an object becomes JSON. A null value, an empty
    // name and an inherited name such as "toString" give null.
    expect(keys.map((name) => notePropertySortKey(note, name))).toEqual([
      "todo",
      4,
      1,
      "two",
      "own",
      '{"a":1}',
      null,
      null,
      null,
    ]);
    const nodes = [card("text", 0, 0), card("none", 0, 0), card("number", 0, 0)];
    const key = (id: string) => ({ text: "a", number: 3 })[id] ?? null;
    // Numbers come before text, and cards without a key last.
    expect(idsOf(sortNodesByKey(nodes, ({ id }) => key(id)))).toEqual(["number", "text", "none"]);
  });
});

describe("making room", () => {
  it("grows a frame around a card that moves past its edge, and for no other", () => {
    const nodes = [frame("f", ["a", "b"]), card("a", 10, 10), card("b", 300, 10)];
    // At 20, 20 the card still ends well inside the frame, so the frame isn't listed.
    expect(growFramesForMoves(nodes, [{ id: "a", x: 20, y: 20 }])).toEqual([]);
    // Each card stretches one side: "a" ends at 500 + 200 = 700 across, "b" at 350 + 100 = 450
    // down. The frame's corner stays.
    expect(
      growFramesForMoves(nodes, [
        { id: "a", x: 500, y: 20 },
        { id: "b", x: 20, y: 350 },
      ]),
    ).toEqual([{ id: "f", x: 0, y: 0, width: 700 + FRAME_CONTENT_PADDING, height: 450 + FRAME_CONTENT_PADDING }]);
  });

  it("pushes covered cards below the dropped one, and those that they cover in turn", () => {
    // At first only "first" and the locked card lie under the dropped one. "second" starts at 160,
    // below its edge at 100, and is hit only once "first" has moved down. "beside" clears the
    // dropped card by 1.
    const nodes = [
      card("dropped", 0, 0),
      card("first", 50, 50),
      card("second", 0, 160),
      card("beside", 201, 0),
      card("fixed", 0, 20, { props: { locked: true } }),
    ];
    const firstY = 100 + PUSH_DOWN_GAP;
    expect(pushDownOverlaps(nodes, "dropped")).toEqual([
      { id: "first", x: 50, y: firstY },
      { id: "second", x: 0, y: firstY + 100 + PUSH_DOWN_GAP },
    ]);
    expect(pushDownOverlaps(nodes, "gone")).toEqual([]);
  });

  it("adds up the places of a node's parents, also in a circle", () => {
    const nodes = [
      { id: "a", position: { x: 1, y: 2 }, parentId: "b" },
      { id: "b", position: { x: 10, y: 20 }, parentId: "a" },
    ];
    const byId = new Map(nodes.map((node) => [node.id, node]));
    // Each node counts once, 1 + 10 and 2 + 20. The start node is a copy, so the circle has to be
    // noticed by id and not by object.
    expect(absoluteNodePosition({ ...nodes[0]! }, byId)).toEqual({ x: 11, y: 22 });
  });
});
