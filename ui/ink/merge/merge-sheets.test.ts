/*
 * Edits one page in two ways and checks what the merge makes of it. Versions made with
 * applyInkCommands descend from the common page, while copySheet stands for one that was read
 * anew. Fixed cases cover clean results and each expected reason, random edits cover what all
 * results must keep, and the last test goes through the bytes of files. Merges are repeated with
 * the sides swapped, because two devices each see their own version as ours.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { encodeInkDocument, parseInkDocument } from "../../records/ink/ink-document";
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { applyInkCommands } from "../commands/apply-commands";
import { anyEdits, makeEdits, TEST_PAGE } from "../commands/test-edits";
import type { InkCommand } from "../contracts/command";
import { layoutInkSheet } from "../layout/layout-cache";
import { copySheet, testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { TestPen } from "../settlement/test-pen";
import { handwritingMerger } from "./merge-ink-file";
import { mergeInkSheets } from "./merge-sheets";

/**
 * The drawing is anchored to the word a1, so an edit that shifts a1 also shifts the drawing. The
 * coordinate-frame case below rests on this.
 */
const figure = {
  id: "f",
  orderKey: "V",
  anchor: { kind: "flow", target: { kind: "item", id: "a1" }, dx: 5, dy: 5 },
} as const;
const base = testSheet({ a: [300, 300, 200], b: [100] }, { figures: [figure] });

const edit = (...actions: readonly InkCommand[]) => applyInkCommands(base, { expected: base, actions }).sheet;
const add = (id: string, wordId: string): InkCommand => ({
  kind: "addInk",
  strokes: [testStroke(id, 30)],
  placements: [testPlacement(id, wordId, { orderKey: "X" })],
});
/**
 * Takes the stroke and placement from add and brings the word that they belong to in the same
 * command, so write("m1", "zA") gives the word m1 with the stroke s-m1.
 */
const write = (id: string, orderKey: string): InkCommand => ({
  ...(add(`s-${id}`, id) as Extract<InkCommand, { kind: "addInk" }>),
  words: [
    {
      word: {
        id,
        kind: "word",
        paragraphId: "b",
        orderKey,
        gapBefore: 20,
        box: { start: 0, end: 30 },
        baselineOffset: 0,
      },
    },
  ],
});
/**
 * The items keep their reading order and get other keys, so a conflict comes from the keys alone.
 */
const rekey: InkCommand = {
  kind: "rekey",
  scope: { kind: "items", paragraphId: "a" },
  keys: [
    { id: "a0", orderKey: "1" },
    { id: "a1", orderKey: "2" },
    { id: "a2", orderKey: "3" },
  ],
};
/**
 * The stroke extra isn't on base, so this command fits only sheets made from withExtra. A key with
 * V appended sorts right behind the key it was made from.
 */
const split: InkCommand = {
  kind: "splitWord",
  wordId: "a1",
  rightStrokeIds: ["extra"],
  cut: 100,
  allocation: { id: "n", orderKey: `${base.items["a1"]!.orderKey}V` },
};

describe("merging two versions of a page", () => {
  it("keeps what both wrote, each text together, and gives every device the same page", () => {
    // Both sides use the keys zA and zB, so sorting by key alone would mix the two texts. The run
    // whose first id is smaller goes first: m1 before t1.
    const ours = edit(write("m1", "zA"), write("m2", "zB"));
    const theirs = edit(write("t1", "zA"), write("t2", "zB"), { kind: "eraseStrokes", strokeIds: ["s-a0"] });
    const merged = mergeInkSheets(base, ours, theirs);
    expect(merged).toEqual(mergeInkSheets(base, theirs, ours));
    const { sheet } = merged as { sheet: InkSheet };
    expect(layoutInkSheet(sheet).rows.map(({ itemIds }) => itemIds.join(" "))).toEqual(["a1 a2", "b0 m1 m2 t1 t2"]);
  });

  it("takes the version that changed when the other didn't, also if it was read anew", () => {
    const ours = edit(add("x", "a0"));
    expect(mergeInkSheets(base, ours, copySheet(base))).toEqual({ status: "clean", sheet: ours });
    expect(mergeInkSheets(base, copySheet(base), ours)).toEqual({ status: "clean", sheet: ours });
    // Without a base, equal content is enough for a clean result. One added stroke in the next
    // line already makes it undecidable.
    expect(mergeInkSheets(null, base, copySheet(base))).toMatchObject({ status: "clean" });
    expect(mergeInkSheets(null, base, ours)).toMatchObject({ reasons: [{ code: "missing-base" }] });
  });

  const withExtra = edit(add("extra", "a1"));
  const from = (...actions: readonly InkCommand[]) =>
    applyInkCommands(withExtra, { expected: withExtra, actions }).sheet;
  // The stroke was made with 30 and is swapped here for one made with 99. The sheet is valid by
  // itself, so only the comparison with the base can show the change. In its case below the other
  // version is the base itself, and still the merge must not simply take the changed side.
  const restroked = validateInkSheet({
    ...copySheet(withExtra),
    strokes: { ...withExtra.strokes, extra: testStroke("extra", 99) },
  });
  it.each<[string, InkSheet, InkSheet, string, string]>([
    [
      "a word deleted under new ink",
      from({ kind: "eraseStrokes", strokeIds: ["s-a0"] }),
      from(add("x", "a0")),
      "delete-dependency",
      "a0",
    ],
    ["a word split under new ink", from(split), from(add("x", "a1")), "ownership-race", "a1"],
    [
      "new keys under a new word",
      from(rekey),
      from({ kind: "insertBreak", paragraphId: "a", allocation: { id: "r", orderKey: "zz" } }),
      "rekey-race",
      "a",
    ],
    [
      "a drawing moved while its text moved",
      from({ kind: "placeFigures", figures: [{ id: "f", x: 9, y: 9 }] }),
      from({ kind: "setGap", id: "a1", gapBefore: 90 }),
      "coordinate-frame-race",
      "f",
    ],
    [
      "one word changed by both",
      from({ kind: "setGap", id: "a1", gapBefore: 90 }),
      from({ kind: "setGap", id: "a1", gapBefore: 70 }),
      "record-conflict",
      "a1",
    ],
    ["captured ink that changed", withExtra, restroked, "immutable-id", "extra"],
  ])("doesn't guess: %s", (_, ours, theirs, code, id) => {
    // The list must match in length, so a problem that shows up from both directions has to be
    // reported once.
    const reasons = [expect.objectContaining({ code, id })];
    expect(mergeInkSheets(withExtra, ours, theirs)).toMatchObject({ status: "conflict", truncated: false, reasons });
    expect(mergeInkSheets(withExtra, theirs, ours)).toMatchObject({ status: "conflict", reasons });
  });

  it("lists no more reasons than anybody reads", () => {
    const wide = testSheet({ a: Array(80).fill(20) });
    // One side sets every gap to 1 and the other to 2, which gives more conflicts than the 64 that
    // are kept. They share code and table, so the id decides the order and a0 comes first.
    const change = (gapBefore: number) =>
      applyInkCommands(wide, {
        expected: wide,
        actions: Object.keys(wide.items).map((id) => ({ kind: "setGap", id, gapBefore })),
      }).sheet;
    const result = mergeInkSheets(wide, change(1), change(2));
    expect(result).toMatchObject({ truncated: true, reasons: { length: 64, 0: { id: "a0" } } });
  });

  it("keeps what two people wrote below one text, line after line", () => {
    const pens = ["a", "b"].map((name) => new TestPen(undefined, 1000, name));
    const first = [0, 1].flatMap((row) => [pens[0]!.word(row, 55), pens[0]!.word(row, 230)]);
    pens[0]!.settle();
    const before = pens[0]!.sheet;
    // The second pen has to start from the settled sheet of the first, or the two versions would
    // have no common base.
    pens[1]!.sheet = before;
    const [mine, theirs] = pens.map((pen) => {
      const words = [pen.word(2, 60), pen.word(2, 240), pen.word(3, 52)];
      pen.settle();
      return words;
    });
    // Both pens wrote on rows 2 and 3. The merged page must show six rows: two of the first text,
    // two of the one pen and two of the other, each with its words in order.
    const merged = mergeInkSheets(before, pens[0]!.sheet, pens[1]!.sheet) as { sheet: InkSheet };
    expect(layoutInkSheet(merged.sheet).rows.map(({ itemIds }) => itemIds.join(" "))).toEqual(
      [first, mine!, theirs!].flatMap((words) => [words.slice(0, 2).join(" "), words.slice(2).join(" ")]),
    );
  });

  it("gives a page that can be opened, the same on every device, whatever both did", () => {
    const merges = fc.property(anyEdits, anyEdits, (first, second) => {
      const [ours, theirs] = [makeEdits(first.slice(0, 4), "o"), makeEdits(second.slice(0, 4), "t")];
      const merged = mergeInkSheets(TEST_PAGE, ours, theirs);
      // Swapping the sides and copying them at once checks two things: the order of the versions
      // doesn't matter, and neither does whether a version still descends from the base.
      expect(mergeInkSheets(TEST_PAGE, copySheet(theirs), copySheet(ours))).toEqual(merged);
      // A conflict is a valid outcome for random edits. Only clean pages must survive encoding and
      // parsing unchanged and be laid out without an error.
      if (merged.status === "conflict") return;
      expect(parseInkDocument(encodeInkDocument(merged.sheet))).toEqual(merged.sheet);
      layoutInkSheet(merged.sheet);
    });
    fc.assert(merges, { numRuns: 100 });
  });
});

it("merges the files of a page, and names every version that the merge leaves behind", () => {
  const [start, ours, theirs] = [base, edit(add("x", "a0")), edit(add("y", "b0"))].map(encodeInkDocument) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  const merge = (...[before, left, right]: readonly [Uint8Array, Uint8Array, Uint8Array]) =>
    handwritingMerger.merge({ path: "a.ink.json", base: before, ours: left, theirs: right });
  const merged = merge(start, ours, theirs);
  // The three files differ, so all of them are named: ours as the main backup, then theirs, then
  // the base.
  expect(merged).toMatchObject({
    kind: "clean",
    localBackup: { bytes: ours, required: true, additional: [{ bytes: theirs }, { bytes: start }] },
  });
  // The encoded bytes must be equal too, not only the content, so that two devices end up with the
  // same file.
  expect(merged).toMatchObject({ bytes: (merge(start, theirs, ours) as { bytes: Uint8Array }).bytes });
  expect(merge(start, start, theirs)).toEqual({ kind: "clean", bytes: theirs });
  expect(merge(new Uint8Array(), ours, theirs)).toMatchObject({ reason: "ink: missing-base" });
  // The code after the prefix comes from the parser, so only the prefix is checked.
  expect(merge(start, ours, new Uint8Array([1]))).toMatchObject({ reason: expect.stringMatching(/^ink: /) });
  expect(handwritingMerger.check(ours, null, theirs)).toBeNull();
  expect(handwritingMerger.check(ours, new Uint8Array([1]))).toMatch(/^ink: /);
});
