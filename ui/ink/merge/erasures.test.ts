/*
 * Erases random strokes of one page in two versions, merges them and compares the places of the
 * words with those after a single erasure of all the strokes. Each merge must be clean and the
 * same in both directions.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import { layoutInkSheet } from "../layout/layout-cache";
import { testSheet } from "../layout/test-sheet";
import { planEraseStrokes } from "../planners/stroke-planners";
import { mergeInkSheets } from "./merge-sheets";

const end = { kind: "rowBreak" } as const;
const gap = { kind: "rowBreak", blankRowsAfter: 1, indent: 40 } as const;
const space = { kind: "space", width: 120 } as const;
/** Rows that wrap, a list, an empty row and room between two words. */
const PAGE = testSheet({ a: [400, 400, 400, 300, 300, end, 100, end, 100, 100, end, 100, gap, 200, space, 200, 200] });
const STROKES = Object.keys(PAGE.strokes);

function erase(strokeIds: readonly string[], closeGap: boolean, name: string): InkSheet {
  let ids = 0;
  // The names o, t and w go in front of the counter, so the items made on the two sides (o0, t0)
  // can't share an id by accident.
  const plan = planEraseStrokes(PAGE, strokeIds, { closeGap, allocate: () => `${name}${ids++}` });
  if (plan.status === "rejected") return PAGE;
  return applyInkCommands(PAGE, { expected: PAGE, actions: plan.actions }).sheet;
}

/**
 * Only words are compared: spaces and breaks may get other ids in a merge than in a single
 * erasure. Rounding x hides the small differences of summed fractions.
 */
const wordsOf = (sheet: InkSheet) => {
  const { origins } = layoutInkSheet(sheet);
  const words = inkSheetOrder(sheet).allItems.filter(({ kind }) => kind === "word");
  return words.map(({ id }) => [id, Math.round(origins.get(id)!.x), origins.get(id)!.y]);
};

it("leaves what one device would that erased all, whatever two have erased", () => {
  const strokes = fc.subarray(STROKES);
  const check = fc.property(strokes, strokes, fc.boolean(), fc.boolean(), (mine, theirs, closeGap, isAlike) => {
    const [ours, other] = [erase(mine, closeGap, "o"), erase(theirs, isAlike ? closeGap : !closeGap, "t")];
    const merged = mergeInkSheets(PAGE, ours, other);
    expect(merged).toEqual(mergeInkSheets(PAGE, other, ours));
    expect(merged).toMatchObject({ status: "clean" });
    // If one side closed the gap and the other didn't, no single erasure says where the words
    // belong.
    if (!isAlike) return;
    const whole = erase([...new Set([...mine, ...theirs])], closeGap, "w");
    expect(wordsOf((merged as { sheet: InkSheet }).sheet)).toEqual(wordsOf(whole));
  });
  fc.assert(check, { numRuns: 100 });
});
