/*
 * Runs ink commands against small sheets and checks the rows, stroke positions and error codes
 * that come out. Sheets are built from widths, so the item ids used throughout follow from
 * position: `a0` is the first item of paragraph `a`, and `s-a0` is the stroke of that word. The
 * table cases share one base sheet and also take each edit back and redo it, while the longer
 * tests feed the sheet from one command into the next. The last group expects a throw, and checks
 * that a batch whose edits cancel out hands back the sheet it was given.
 */
import { describe, expect, it } from "vitest";
import { encodeInkDocument, inkEncodedSize } from "../../records/ink/ink-document";
import type { InkSheet } from "../../records/ink/types";
import { applyInkChange } from "../changes/changes";
import type { InkCommand } from "../contracts/command";
import { layoutInkSheet } from "../layout/layout-cache";
import { copySheet, testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { applyInkCommands } from "./apply-commands";

/**
 * Passes the sheet itself as `expected`, so the plan matches the page it is applied to. The test
 * for stale plans has to call `applyInkCommands` directly.
 */
const apply = (sheet: InkSheet, ...actions: readonly InkCommand[]) =>
  applyInkCommands(sheet, { expected: sheet, actions });

/** What stands in each row: words by their ids, spaces by their width. */
function rows(sheet: InkSheet): readonly string[] {
  // A blank row has no items and comes out as an empty string. Row breaks don't show up by id, so
  // a break is visible only through the rows it causes.
  return layoutInkSheet(sheet).rows.map(({ itemIds }) =>
    itemIds
      .map((id) => {
        const item = sheet.items[id]!;
        return item.kind === "space" ? `(${item.width})` : id;
      })
      .join(" "),
  );
}

/**
 * Maps each rendered entry to its origin on the page. Comparing two of these maps shows whether
 * ink stayed put, however its owners changed in between.
 */
const inkPositions = (sheet: InkSheet) =>
  Object.fromEntries(layoutInkSheet(sheet).renderIndex.entries.map(({ id, origin }) => [id, origin]));

const hard = (blankRowsAfter = 0) => ({ kind: "rowBreak", blankRowsAfter }) as const;
const space = (width: number) => ({ kind: "space", width }) as const;

describe("structural edits", () => {
  // Lays out as `a0 a1 a2`, then `a3`, three blank rows, `a5` and `b0`. `a3` has merely wrapped,
  // while `a4` is the hard break that holds the blank rows. Every expectation in the table is a
  // change from this picture.
  const base = testSheet({ a: [300, 400, 100, 300, hard(3), 200], b: [100] });
  const word = (id: string, paragraphId: string, orderKey: string, width = 100) =>
    ({
      id,
      kind: "word",
      paragraphId,
      orderKey,
      gapBefore: 20,
      box: { start: 0, end: width },
      baselineOffset: 0,
    }) as const;
  // Keys are read from the base sheet, so the cases don't depend on how the test sheet hands them
  // out.
  const key = (id: string) => base.items[id]!.orderKey;
  // A longer string sorts after its own prefix, so the new key lands right behind the item. Cases
  // that need a second key in the same gap append `W`, which sorts after `V`.
  const keyAfter = (id: string) => `${key(id)}V`;

  // Each case gives a name, the commands of one batch and the rows expected afterwards. Commands
  // bring their own ids and order keys for whatever they create, which is why even a simple edit
  // may need an allocation such as `x` or `t`.
  it.each<[string, readonly InkCommand[], readonly string[]]>([
    ["erasing closes the gap", [{ kind: "eraseStrokes", strokeIds: ["s-a0"] }], ["a1 a2 a3", "", "", "", "a5", "b0"]],
    [
      "erasing keeps the gap when asked to",
      [{ kind: "eraseStrokes", strokeIds: ["s-a0"], closeGap: false, spaceIds: { a0: "x" } }],
      ["(300) a1 a2", "a3", "", "", "", "a5", "b0"],
    ],
    [
      "emptied neighbours of two rows stay on their rows",
      [
        {
          kind: "eraseStrokes",
          strokeIds: ["s-a2", "s-a3"],
          closeGap: false,
          spaceIds: { a2: "x", a3: "y" },
          rowBreaks: { a3: { id: "z", orderKey: keyAfter("a2") } },
        },
      ],
      ["a0 a1 (100)", "(300)", "", "", "", "a5", "b0"],
    ],
    [
      "words move with their ink",
      [{ kind: "moveWords", wordIds: ["a0"], paragraphId: "b", orderKeys: { a0: "z" } }],
      ["a1 a2 a3", "", "", "", "a5", "b0 a0"],
    ],
    [
      "words dropped among blank rows leave the rows around them",
      [
        {
          kind: "moveWords",
          wordIds: ["b0"],
          paragraphId: "a",
          beforeId: "a5",
          orderKeys: { b0: keyAfter("a4") },
          gap: {
            breakId: "a4",
            blankRowsAfter: 1,
            trailing: { id: "t", orderKey: `${key("a4")}W`, blankRowsAfter: 0 },
          },
        },
      ],
      ["a0 a1 a2", "a3", "", "b0", "a5", ""],
    ],
    [
      "a paragraph splits at a break with blank rows and keeps them",
      [{ kind: "splitParagraph", paragraphId: "a", beforeId: "a5", paragraph: { id: "c", orderKey: "LV" } }],
      ["a0 a1 a2", "a3", "", "", "", "a5", "b0"],
    ],
    [
      "paragraphs join",
      [{ kind: "joinParagraphs", firstId: "a", secondId: "b", orderKeys: { b0: "zz" } }],
      ["a0 a1 a2", "a3", "", "", "", "a5 b0"],
    ],
    [
      "room before the first word of a wrapped row keeps the row",
      [
        {
          kind: "insertSpace",
          paragraphId: "a",
          beforeId: "a3",
          amount: 50,
          leadingBreak: { id: "x", orderKey: keyAfter("a2") },
          allocation: { id: "y", orderKey: `${key("a2")}W` },
        },
      ],
      ["a0 a1 a2", "(50) a3", "", "", "", "a5", "b0"],
    ],
    [
      "a line opens between wrapped rows",
      [{ kind: "insertLine", paragraphId: "a", beforeId: "a3", allocation: { id: "x", orderKey: keyAfter("a2") } }],
      ["a0 a1 a2", "", "a3", "", "", "", "a5", "b0"],
    ],
    ["a blank row goes", [{ kind: "removeLine", row: 3 }], ["a0 a1 a2", "a3", "", "", "a5", "b0"]],
    [
      "writing fills one blank row",
      [
        {
          kind: "writeBlankRow",
          row: 3,
          words: [word("w", "a", keyAfter("a4"))],
          trailingBreak: { id: "t", orderKey: `${key("a4")}W` },
        },
      ],
      ["a0 a1 a2", "a3", "", "w", "", "a5", "b0"],
    ],
  ])("%s", (_, actions, expected) => {
    // `change` is kept along with the new sheet, because undo and redo below work from it alone.
    const { sheet, change } = apply(base, ...actions);
    expect(rows(sheet)).toEqual(expected);
    // The reported size must equal the length of the real encoding after every kind of edit.
    expect(inkEncodedSize(sheet)).toBe(encodeInkDocument(copySheet(sheet)).length);
    // Every edit can be taken back and done again.
    const undone = applyInkChange(sheet, change, "backward");
    expect(undone).toEqual(base);
    expect(applyInkChange(undone, change)).toEqual(sheet);
    // The sheet already contains the change, so applying it forward a second time has to be
    // refused.
    expect(() => applyInkChange(sheet, change)).toThrow(expect.objectContaining({ code: "stale-proof" }));
  });

  it("writes into a space, and leaves the rest of it", () => {
    const sheet = testSheet({ a: [100, space(300), 100] });
    // The new word sorts after the space it is written into, and the trailing space sorts after
    // the word.
    const middle = `${sheet.items["a1"]!.orderKey}V`;
    const write = (width: number): InkCommand => ({
      kind: "writeInSpace",
      spaceId: "a1",
      offset: 50,
      words: [word("w", "a", middle, width)],
      trailingSpace: { id: "t", orderKey: `${middle}V` },
    });
    // The 300 wide space is shared out: 50 before the word, 100 for the word and 150 left over.
    expect(rows(apply(sheet, write(100)).sheet)).toEqual(["a0 (50) w (150) a2"]);
    // An offset of 50 and a width of 260 need 310, which is more than the 300 there are.
    expect(() => apply(sheet, write(260))).toThrow("Writing exceeds the visible vacancy");
  });

  it("takes width from spaces first, then from gaps", () => {
    const sheet = testSheet({ a: [100, space(20), [100, 15], 100] });
    // Of the 30 to remove, the space gives all its 20 and disappears. The remaining 10 come out of
    // the gap of 15 before `a2`, which leaves 5.
    const result = apply(sheet, { kind: "deleteSpace", itemIds: ["a1", "a2"], amount: 30 }).sheet;
    expect(result.items["a1"]).toBeUndefined();
    expect(result.items["a2"]).toMatchObject({ gapBefore: 5 });
  });

  it("leaves ink where it is when it changes hands", () => {
    const strokes = [testStroke("s1", 100), testStroke("s2", 80)];
    const placements = [
      testPlacement("s1", "a1", { orderKey: "W" }),
      testPlacement("s2", "a1", { orderKey: "X", translation: { x: 200, y: -30 } }),
    ];
    const written = apply(base, { kind: "addInk", strokes, placements }).sheet;
    // These positions are the reference for every step that follows: split, join and drawing must
    // all reproduce them.
    const positions = inkPositions(written);
    const split = apply(written, {
      kind: "splitWord",
      wordId: "a1",
      rightStrokeIds: ["s2"],
      cut: 200,
      allocation: { id: "n", orderKey: keyAfter("a1") },
    }).sheet;
    // The new word begins at the cut, 200 further right, so the stroke's own offset drops from 200
    // to 0. The vertical offset of -30 is untouched.
    expect(split.placements["s2"]).toMatchObject({ owner: { id: "n" }, translation: { x: 0, y: -30 } });
    expect(inkPositions(split)).toEqual(positions);
    const joined = apply(split, { kind: "joinWords", leftId: "a1", rightId: "n" }).sheet;
    expect(inkPositions(joined)).toEqual(positions);
    const drawing = {
      id: "f",
      orderKey: "V",
      anchor: { kind: "flow", target: { kind: "item", id: "a1" }, dx: 0, dy: 0 },
    };
    const drawn = apply(joined, { kind: "makeDrawing", strokeIds: ["s2"], figure: drawing as never }).sheet;
    expect(inkPositions(drawn)).toEqual(positions);
    // The word goes, and the drawing stays where it was.
    const erased = apply(drawn, { kind: "eraseStrokes", strokeIds: ["s-a1", "s1"] }).sheet;
    // The drawing was anchored to `a1`, which goes once both of its strokes are erased. The anchor
    // passes to `a0`.
    expect(erased.figures["f"]!.anchor).toMatchObject({ target: { id: "a0" } });
    // Only `s2` is compared, since the erased strokes are no longer there and the words behind
    // them may move up.
    expect(inkPositions(erased)["s2"]).toEqual(positions["s2"]);
  });

  it("keeps links and bookmarks to strokes that are there", () => {
    const target = { kind: "url", url: "example.com" } as const;
    // Both links claim `s-a1`. A stroke belongs to one link at a time, so the later `l2` takes it
    // and `l1` keeps just `s-a0`.
    const linked = apply(
      base,
      { kind: "addLink", id: "l1", strokeIds: ["s-a1", "s-a0"], target },
      { kind: "addLink", id: "l2", strokeIds: ["s-a1"], target },
      { kind: "addBookmark", id: "m", name: " Here ", orderKey: "V", strokeIds: ["s-a0"] },
    ).sheet;
    expect(linked.links).toMatchObject({
      l1: { strokeIds: ["s-a0"] },
      l2: { target: { url: "https://example.com/" } },
    });
    // `s-a0` was the last stroke of both `l1` and the bookmark, so both go with it. With no
    // bookmark left, the sheet drops the whole `bookmarks` property.
    const erased = apply(linked, { kind: "eraseStrokes", strokeIds: ["s-a0"] }).sheet;
    expect(Object.keys(erased.links!)).toEqual(["l2"]);
    expect(erased).not.toHaveProperty("bookmarks");
  });
});

describe("refusals", () => {
  const sheet = testSheet({ a: [300, 400], b: [100] });
  // The third entry is the error code. `zz` sorts behind `a1` instead of before it, `pen` is
  // already the id of a style, and `toString` must not be found through the object's prototype. In
  // the rekey case `V` for `a0` and `B` for `a1` would swap the two words.
  it.each<[string, InkCommand, string]>([
    [
      "a key outside its gap",
      { kind: "insertBreak", paragraphId: "a", beforeId: "a1", allocation: { id: "x", orderKey: "zz" } },
      "rekey-required",
    ],
    [
      "an id in use",
      { kind: "insertBreak", paragraphId: "a", allocation: { id: "pen", orderKey: "zz" } },
      "invalid-command",
    ],
    ["an id that any object answers to", { kind: "removeBreak", id: "toString" }, "invalid-command"],
    ["a row with words as an empty one", { kind: "removeLine", row: 0 }, "invalid-command"],
    [
      "a rekey that changes the order",
      {
        kind: "rekey",
        scope: { kind: "items", paragraphId: "a" },
        keys: [
          { id: "a0", orderKey: "V" },
          { id: "a1", orderKey: "B" },
        ],
      },
      "invalid-command",
    ],
    [
      "a brush of a later version",
      {
        kind: "addInk",
        strokes: [],
        placements: [],
        styles: [{ ...sheet.styles["pen"]!, id: "x", brush: { id: "oil", version: 1, base: "pen" } }],
      },
      "unsupported-brush",
    ],
  ])("%s", (_, action, code) => {
    expect(() => apply(sheet, action)).toThrow(expect.objectContaining({ code }));
  });

  it("a plan for another version of the page, and a batch that can't be done whole", () => {
    const action: InkCommand = { kind: "setGap", id: "a1", gapBefore: 5 };
    // The copy has equal contents but is another object, and that is enough for the plan to count
    // as stale.
    expect(() => applyInkCommands(sheet, { expected: copySheet(sheet), actions: [action] })).toThrow(
      expect.objectContaining({ code: "stale-proof" }),
    );
    // The gap change alone would succeed, but `a0` is a word and not a break, so the whole batch
    // throws and returns no sheet.
    expect(() => apply(sheet, action, { kind: "removeBreak", id: "a0" })).toThrow("Expected a row break");
    const undone: InkCommand = { kind: "setGap", id: "a1", gapBefore: 20 };
    // The gap was 20 to begin with, so the two edits cancel out and there is no change to record.
    expect(apply(sheet, action, undone)).toEqual({ sheet, change: null });
    // `toBe` asks for the very same object, so callers can detect a batch without effect by
    // identity.
    expect(apply(sheet, action, undone).sheet).toBe(sheet);
  });
});
