/*
 * Checks the flow of words into rows, the treatment of hard and inferred breaks, and the reuse of
 * earlier layouts. Most cases build a small sheet and lay it out directly; the last goes through
 * the cache and compares each result with a layout built from nothing.
 */
import { describe, expect, it } from "vitest";
import { validateInkSheet } from "../../records/ink/validate";
import { createInkWorkingCopy } from "../changes/working-copy";
import { layoutInkSheet } from "./layout-cache";
import { buildInkLayout } from "./layout-sheet";
import { copySheet, plainLayout, testSheet } from "./test-sheet";

/**
 * Breaks are left out of `itemIds` but still use up an index, so the ids in a row may skip
 * numbers.
 */
const rowsOf = (layout: ReturnType<typeof buildInkLayout>) => layout.rows.map(({ itemIds }) => itemIds.join(" "));

describe("the flow of handwriting", () => {
  it("puts words on ruled rows and wraps them at the margin", () => {
    const layout = buildInkLayout(testSheet({ a: [[300, 0], 400, 300] }), 1000);
    // The second word starts at 50 + 300 + 20 = 370 and ends at 770. The third would end at 770 +
    // 20 + 300 = 1090, past the right margin at 950, so it wraps and loses its gap.
    expect([0, 1, 2].map((at) => layout.origins.get(`a${at}`))).toEqual([
      { x: 50, y: 80 },
      { x: 370, y: 80 },
      { x: 50, y: 180 },
    ]);
    const edge = { kind: "paragraph", id: "a" };
    expect(layout.rows).toMatchObject([
      { left: 50, top: 0, baseline: 80, width: 900, opening: edge, ending: { kind: "soft", id: "a2" } },
      { left: 50, top: 100, opening: { kind: "soft", id: "a2" }, ending: edge, itemIds: ["a2"] },
    ]);
  });

  it("gives breaks their blank rows, and an empty paragraph its own row", () => {
    const layout = buildInkLayout(testSheet({ a: [100, { kind: "rowBreak", blankRowsAfter: 2 }, 100], b: [] }), 1000);
    expect(layout.rows.map(({ opening, ending }) => `${opening.kind}-${ending.kind}`)).toEqual([
      "paragraph-break",
      "blank-blank",
      "blank-blank",
      "break-paragraph",
      "paragraph-paragraph",
    ]);
  });

  it.each([
    [
      "two spaces side by side",
      [
        { kind: "space", width: 5 },
        { kind: "space", width: 5 },
      ],
      /not canonical/,
    ],
    ["more rows than a page has", [{ kind: "rowBreak", blankRowsAfter: 9_999 }], /ruled-row limit/],
  ] as const)("refuses %s", (_, items, message) => {
    // The sheet is built inside the callback, so an error from its own validation counts as a
    // refusal too.
    expect(() => buildInkLayout(testSheet({ a: items }), 1000)).toThrow(message);
  });
});

describe("breaks that were only the end of the paper", () => {
  const written = { kind: "rowBreak", inferred: true, wrap: 900 } as const;
  const sheet = testSheet({ a: [300, 300, written, 300, 300, written, 300] });

  // Between the margins there is room for 900, 890, 1300 and 400. Two words with a gap take 620
  // and four take 1260, so the widest page joins the first two written rows and the narrowest
  // holds one word per row.
  it.each([
    ["where it was written", 1000, ["a0 a1", "a3 a4", "a6"]],
    ["on a window a little narrower", 990, ["a0 a1", "a3 a4", "a6"]],
    ["on a wide page", 1400, ["a0 a1 a3 a4", "a6"]],
    ["on a narrow page", 500, ["a0", "a1", "a3", "a4", "a6"]],
  ])("let writing flow as typed text does: %s", (_, width, rows) => {
    expect(rowsOf(buildInkLayout(sheet, width))).toEqual(rows);
  });

  it("take in what an insertion pushes over the end of a row, and leave the rows after that alone", () => {
    // The third word no longer fits the first row and moves down to a4 and a5: 300 + 300 + 200
    // with two gaps is 840 of 900.
    const pushed = testSheet({ a: [300, 300, 300, written, 300, 200, written, 300] });
    expect(rowsOf(buildInkLayout(pushed, 1000))).toEqual(["a0 a1", "a2 a4 a5", "a7"]);
  });

  it("keep no row open whose words are gone", () => {
    expect(rowsOf(buildInkLayout(testSheet({ a: [written, 300] }), 1000))).toEqual(["a1"]);
  });
});

it("lays an edited sheet out as if it were new, from what it knows of the one before", () => {
  const hard = { kind: "rowBreak", blankRowsAfter: 1 } as const;
  const items = [300, 400, 300, hard, 200, 500, 300, 100];
  const figure = { id: "f", orderKey: "V", anchor: { kind: "flow", target: { kind: "item", id: "b4" }, dx: 3, dy: 4 } };
  const sheet = testSheet({ a: items, b: items, c: [300] }, { figures: [figure as never] });
  // Each edit builds on the one before. They change a gap, move an item between paragraphs, remove
  // a hard break so that `a` shrinks from five rows to four and those below move up, then alter an
  // indent, an order key and the line height, which rules out reuse of the flow.
  const edits: ((put: ReturnType<typeof createInkWorkingCopy>["put"]) => void)[] = [
    (put) => put("items", "b1", { ...sheet.items["b1"]!, gapBefore: 300 }),
    (put) => put("items", "b5", { ...sheet.items["b5"]!, paragraphId: "c", orderKey: "A" }),
    (put) => put("items", "a3", null),
    (put) => put("paragraphs", "b", { ...sheet.paragraphs["b"]!, indent: 300 }),
    (put) => put("paragraphs", "c", { ...sheet.paragraphs["c"]!, orderKey: "01" }),
    (put) => put("page", "note", { ...sheet.page, lineHeight: 80 }),
  ];
  let present = sheet;
  // Fills the cache, so that the first edit already has an earlier layout to start from.
  layoutInkSheet(present);
  for (const edit of edits) {
    const copy = createInkWorkingCopy(present);
    edit(copy.put.bind(copy));
    present = validateInkSheet(copy.sheet);
    const { stats, ...layout } = layoutInkSheet(present);
    // The copy shares no records and gets no earlier layout, so everything is computed. The stats
    // are set aside because they tell how much was reused and may rightly differ.
    const { stats: __, ...fresh } = buildInkLayout(copySheet(present), 1000);
    expect(plainLayout(layout)).toEqual(plainLayout(fresh));
    expect(stats.recomputedItems).toBeLessThan(fresh.items.size + 1);
  }
  // An unchanged sheet must give the same object, not just an equal one.
  expect(layoutInkSheet(present)).toBe(layoutInkSheet(present));
});
