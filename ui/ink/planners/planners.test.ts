/*
 * Checks the planners by what their plans do to small sheets. Nearly all tests go through edit,
 * which plans from a sheet and its layout, applies the commands and lays the result out again; the
 * expectations then read rows, records or the reason for a rejection. The key test works on a
 * batch directly. In these sheets a row is 100 high, a word of 100 begins at 50, and the next one
 * follows after a gap of 20, at 170.
 */
import { describe, expect, it } from "vitest";
import type { InkBookmark, InkFigure, InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkLayout } from "../contracts/layout";
import { layoutInkSheet } from "../layout/layout-cache";
import { type TestItem, testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { planAddBookmark, planMoveBookmark } from "./bookmark-planners";
import { createKeyAllocationBatch } from "./key-allocation";
import { planInsertLinesWithFigures, planRemoveLines } from "./line-planners";
import { planMoveWords } from "./move-planners";
import { planContinueLine, planJoinRow, planSplitParagraph, planStartRow } from "./paragraph-planners";
import type { InkEditPlan } from "./plan";
import { planInsertSpace, planRemoveSpace } from "./space-planners";
import { planEraseStrokes, planMakeDrawing, planMakeWriting, planMoveDrawings } from "./stroke-planners";
import { planJoinWords, planSplitWord } from "./word-planners";

/**
 * Each call starts a count of its own, so the first record that a plan makes is n0 in the
 * expectations.
 */
const ids = () => {
  let next = 0;
  return { allocate: () => `n${next++}` };
};
/**
 * Fields given by a test come last and so replace the defaults.
 */
const rowBreak = (fields: object = {}): TestItem => ({ kind: "rowBreak", blankRowsAfter: 0, indent: 0, ...fields });

/** Plans an edit and carries it out: a plan that the sheet refuses is as wrong as one that does something else. */
function edit(sheet: InkSheet, plan: (sheet: InkSheet, layout: InkLayout) => InkEditPlan) {
  const made = plan(sheet, layoutInkSheet(sheet));
  // A rejected plan gives only a reason and a planned one has none, so a test that expects rows
  // also fails when the plan is rejected.
  if (made.status === "rejected") return { reason: made.reason };
  const result = applyInkCommands(sheet, { expected: sheet, actions: made.actions });
  const layout = layoutInkSheet(result.sheet);
  // Only words are listed, but an empty row still has its entry, so the expectations count blank
  // rows too.
  return {
    sheet: result.sheet,
    kinds: made.actions.map(({ kind }) => kind),
    /** The words of each row with their left edges. */
    rows: layout.rows.map((row) =>
      row.itemIds
        .filter((id) => result.sheet.items[id]?.kind === "word")
        .map((id) => `${id}@${Math.round(layout.items.get(id)!.bounds.minX)}`)
        .join(" "),
    ),
  };
}

/** A word "a0" of two strokes beside each other, and one after it. */
function twoStrokes(): InkSheet {
  const sheet = testSheet({ a: [100, 100] });
  const second = testStroke("second", 40);
  // The stroke belongs to a0 like the first one, so the sheet gets another stroke but no further
  // item.
  const place = { ...testPlacement("second", "a0"), orderKey: "W", translation: { x: 60, y: -20 } };
  const first = testStroke("s-a0", 40);
  return {
    ...sheet,
    strokes: { ...sheet.strokes, "s-a0": first, second },
    placements: { ...sheet.placements, second: place },
  };
}

describe("words", () => {
  it("are split where the selected ink begins, and nothing moves", () => {
    const result = edit(twoStrokes(), (sheet, layout) => planSplitWord(sheet, layout, ["second"], ids()));
    expect(result.rows).toEqual(["a0@50 n0@100 a1@170"]);
    expect(result.sheet!.placements["second"]!.owner.id).toBe("n0");
  });

  it("are joined only beside each other", () => {
    const sheet = testSheet({ a: [100, 100, 100] });
    // The joined word keeps the identity of the first one. Below, a1 lies between the two chosen
    // words without being chosen, so the join is rejected.
    expect(edit(sheet, (s, l) => planJoinWords(s, l, ["s-a0", "s-a1", "s-a2"])).rows).toEqual(["a0@50"]);
    expect(edit(sheet, (s, l) => planJoinWords(s, l, ["s-a0", "s-a2"])).reason).toBe(
      "Join needs adjacent words on one row",
    );
  });

  it.each([
    ["keep their place", false, ["a1@170 a2@290"]],
    ["close up", true, ["a1@50 a2@170"]],
  ])("around erased ones %s", (_, closeGap, rows) => {
    const sheet = testSheet({ a: [100, 100, 100] });
    // When the gap closes, a1 moves from 170 to 50, where a0 was, and a2 follows by the same 120.
    expect(edit(sheet, (s) => planEraseStrokes(s, ["s-a0"], { closeGap, ...ids() })).rows).toEqual(rows);
  });

  it("become a drawing and writing again, at the same place", () => {
    const sheet = testSheet({ a: [100, 100] });
    const drawn = edit(sheet, (s, l) => planMakeDrawing(s, l, ["s-a0"], ids())).sheet!;
    expect(layoutInkSheet(drawn).ownerBounds.get("n0")).toEqual(layoutInkSheet(sheet).ownerBounds.get("a0"));
    // The drawing can't leave the page at the top: -500 is cut to the distance between its upper
    // edge and 0.
    const moved = edit(drawn, (s, l) => planMoveDrawings(s, l, ["s-a0"], { dx: 100, dy: -500 })).sheet!;
    expect(layoutInkSheet(moved).ownerBounds.get("n0")).toMatchObject({ minY: 0 });
    // The sheet already has a figure n0, so the word needs another identity. A constant will do
    // because planMakeWriting allocates only once.
    const written = edit(drawn, (s, l) => planMakeWriting(s, l, ["s-a0"], { allocate: () => "word" }));
    expect(written.sheet!.figures).toEqual({});
    expect(written.rows?.[0]).toContain("word@");
  });

  it.each([
    ["between others", { x: 200, y: 150 }, ["a1@50", "b0@50 a0@170 b1@290"]],
    ["after the last of a row", { x: 900, y: 50 }, ["a1@50 a0@170", "b0@50 b1@170"]],
    ["below everything", { x: 100, y: 350 }, ["a1@50", "b0@50 b1@170", "", "a0@50"]],
  ])("are moved %s", (_, to, rows) => {
    const sheet = testSheet({ a: [100, 100], b: [100, 100] });
    // The height picks the row: 150 is row 1, and 350 is row 3, two below the last one, so row 2
    // stays empty between them.
    expect(edit(sheet, (s, l) => planMoveWords(s, l, ["a0"], to, ids())).rows).toEqual(rows);
  });

  it("are moved between others that leave no room for another key", () => {
    const sheet = testSheet({ a: [100, 100, 100] });
    const [first, second] = [sheet.items["a0"]!, sheet.items["a1"]!];
    // No key fits between that of a0 and the same key with a 0 behind it, so the move to 160, in
    // the gap between the two words, needs new keys for existing items.
    const full = { ...sheet, items: { ...sheet.items, a1: { ...second, orderKey: `${first.orderKey}0` } } };
    expect(edit(full, (s, l) => planMoveWords(s, l, ["a2"], { x: 160, y: 50 }, ids())).rows).toEqual([
      "a0@50 a2@170 a1@290",
    ]);
  });

  it("are moved into an empty row, which others keep around them", () => {
    // Rows 1 to 3 are blank and a height of 250 is row 2. The moved word uses up that row and
    // leaves a blank one on either side, so a3 is still in row 4.
    const sheet = testSheet({ a: [100, 100, rowBreak({ blankRowsAfter: 3 }), 100] });
    const moved = edit(sheet, (s, l) => planMoveWords(s, l, ["a0"], { x: 60, y: 250 }, ids()));
    expect(moved.rows).toEqual(["a1@50", "", "a0@50", "", "a3@50"]);
  });
});

describe("rows", () => {
  // The break is an item too and takes the identity a2, so the word after it is a3.
  const text = () => testSheet({ a: [100, 100, rowBreak(), 100], b: [100] });

  it.each([
    ["a word starts one", planStartRow, "s-a1", ["a0@50", "a1@50", "a3@50", "b0@50"]],
    ["a paragraph joins the one above, and keeps its row", planStartRow, "s-b0", ["a0@50 a1@170", "a3@50", "b0@50"]],
    ["a break is removed", planJoinRow, "s-a3", ["a0@50 a1@170 a3@290", "b0@50"]],
    ["a paragraph starts", planSplitParagraph, "s-a3", ["a0@50 a1@170", "a3@50", "b0@50"]],
  ])("%s", (_, plan, strokeId, rows) => {
    expect(edit(text(), (sheet, layout) => plan(sheet, layout, [strokeId], ids())).rows).toEqual(rows);
  });

  it("go on from the one above where the page is broader", () => {
    const { sheet } = edit(text(), (present, layout) => planContinueLine(present, layout, ["s-a3"], ids()));
    // The same sheet is laid out at two widths. The word starts a row at the usual one but fits
    // behind a1 at 1500, which a row begun by the person wouldn't do.
    expect(layoutInkSheet(sheet!).items.get("a3")!.row).toBe(1);
    expect(layoutInkSheet(sheet!, 1500).items.get("a3")!.row).toBe(0);
  });

  const figure: InkFigure = {
    id: "f",
    orderKey: "V",
    anchor: { kind: "flow", target: { kind: "item", id: "a0" }, dx: 0, dy: 200 },
  };
  function withDrawing(): InkSheet {
    const sheet = testSheet({ a: [100, rowBreak({ blankRowsAfter: 1 }), 100] }, { figures: [figure] });
    const placement = { ...testPlacement("drawn", "f"), owner: { kind: "figure", id: "f" } as const };
    return {
      ...sheet,
      strokes: { ...sheet.strokes, drawn: testStroke("drawn", 50) },
      placements: { ...sheet.placements, drawn: placement },
    };
  }
  const topOfDrawing = (sheet: InkSheet) => layoutInkSheet(sheet).ownerBounds.get("f")!.minY;

  it("come and go in the middle, and drawings below move along", () => {
    const before = withDrawing();
    // The drawing hangs on a0, which stays in row 0 when rows come in below it. Its top moves by 2
    // rows of 100 only because the plan moves the drawing as well.
    const more = edit(before, (sheet, layout) => planInsertLinesWithFigures(sheet, layout, 1, 2, ids()));
    expect(more.rows).toEqual(["a0@50", "", "", "", "a2@50"]);
    expect(topOfDrawing(more.sheet!)).toBe(topOfDrawing(before) + 200);
    const fewer = edit(more.sheet!, (sheet, layout) => planRemoveLines(layout, [1, 2], sheet));
    expect(fewer.rows).toEqual(["a0@50", "", "a2@50"]);
    expect(topOfDrawing(fewer.sheet!)).toBe(topOfDrawing(before));
  });

  it.each([
    ["with writing", [0], "Only empty rows can be removed"],
    ["that aren't there", [7], "No ruled row here"],
  ])("%s aren't removed", (_, rows, reason) => {
    // Row 0 holds a0, and the sheet has only rows 0 to 2, so 7 lies beyond its end.
    expect(edit(withDrawing(), (sheet, layout) => planRemoveLines(layout, rows, sheet)).reason).toBe(reason);
  });

  it("above the first one push everything down", () => {
    const result = edit(text(), (sheet, layout) => planInsertLinesWithFigures(sheet, layout, 0, 3, ids()));
    expect(result.rows).toEqual(["", "", "", "a0@50 a1@170", "a3@50", "b0@50"]);
  });
});

describe("space", () => {
  it("opens a word that a drag begins in", () => {
    // The drag begins at 105, inside a0, which reaches from 50 to 150. What lies right of the cut
    // moves by 80: n0 from 105 to 185 and a1 from 170 to 250.
    const result = edit(twoStrokes(), (s, l) => planInsertSpace(s, l, { x: 105, y: 50 }, 80, ids()));
    expect(result.kinds).toEqual(["splitWord", "insertSpace"]);
    expect(result.rows).toEqual(["a0@50 n0@185 a1@250"]);
  });

  it("is taken from the indent of the first row without moving the others", () => {
    const sheet = testSheet({ a: { indent: 100, items: [100, rowBreak(), 100] } });
    // The stretch from 90 to 150 lies wholly in the indent, which shrinks from 100 to 40.
    const result = edit(sheet, (s, l) => planRemoveSpace(s, l, { x: 150, y: 50 }, { x: 90, y: 50 }));
    expect(result.rows).toEqual(["a0@90", "a2@150"]);
  });
});

it("a new record without room gets the siblings out of its way, and the first one of the plan too", () => {
  const batch = createKeyAllocationBatch();
  const siblings = [
    { id: "a", orderKey: "A" },
    { id: "b", orderKey: "A0" },
  ];
  const keyFor = batch.allocator({ kind: "items", paragraphId: "p" }, siblings);
  const first = keyFor("x", "a");
  // This request can't be met with the present keys, since nothing fits between A and A0.
  const second = keyFor("y", "b");
  const [rekey, ...rest] = batch.finish([]);
  expect(rest).toEqual([]);
  expect(rekey).toMatchObject({ kind: "rekey", keys: [{ id: "a" }, { id: "b" }] });
  const [a, b] = (rekey as { keys: readonly { orderKey: string }[] }).keys.map(({ orderKey }) => orderKey);
  // Keys are compared after finish, when the new ones of the siblings are known: x must sort
  // before a, and y between a and b.
  expect([first.orderKey, a, second.orderKey, b]).toEqual([first.orderKey, a, second.orderKey, b].sort());
});

describe("bookmarks", () => {
  const marks = (...keys: string[]): Record<string, InkBookmark> =>
    Object.fromEntries(
      keys.map((orderKey, at) => [`m${at}`, { id: `m${at}`, name: `${at}`, orderKey, strokeIds: ["s-a0"] }]),
    );
  const orderOf = (sheet: InkSheet) =>
    Object.values(sheet.bookmarks!)
      .sort((a, b) => (a.orderKey < b.orderKey ? -1 : 1))
      .map(({ id }) => id);

  it("are moved also where no key is free between two", () => {
    const sheet = { ...testSheet({ a: [100] }), bookmarks: marks("A", "A0", "B") };
    // The bookmark has to get between A and A0, so the key of a neighbour must change as well.
    expect(orderOf(edit(sheet, (s) => planMoveBookmark(s, "m2", -1)).sheet!)).toEqual(["m0", "m2", "m1"]);
    // Moving the first one further up is no error but a plan without actions.
    expect(planMoveBookmark(sheet, "m0", -1)).toEqual({ status: "planned", actions: [] });
  });

  it("are added at the end, with a name", () => {
    const sheet = { ...testSheet({ a: [100] }), bookmarks: marks("A", "z".repeat(128)) };
    expect(orderOf(edit(sheet, (s) => planAddBookmark(s, ["s-a0"], " New ", ids())).sheet!)).toEqual([
      "m0",
      "m1",
      "n0",
    ]);
    expect(edit(sheet, (s) => planAddBookmark(s, ["s-a0"], "  ", ids())).reason).toBe("Give the bookmark a name");
  });
});
