/*
 * Checks whole chains of random edits instead of single commands. Each run starts from the test
 * page, records every change in a history, and then compares the result with its saved and reread
 * copy, with a freshly built layout, and, after undoing everything, with the starting page.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { encodeInkDocument, inkEncodedSize, parseInkDocument } from "../../records/ink/ink-document";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { createInkHistory } from "../changes/history";
import { layoutInkSheet } from "../layout/layout-cache";
import { buildInkLayout } from "../layout/layout-sheet";
import { plainLayout } from "../layout/test-sheet";
import { anyEdits, makeEdits, TEST_PAGE } from "./test-edits";

it("leaves a page after any edits that can be saved, read again and taken back", () => {
  const edits = fc.property(anyEdits, (list) => {
    const history = createInkHistory({ sheetId: TEST_PAGE.id });
    let sheet = makeEdits(list, "n", (change) => history.record(change, { source: "local" }));
    const bytes = encodeInkDocument(sheet);
    expect(inkEncodedSize(sheet)).toBe(bytes.length);
    const read = parseInkDocument(bytes);
    expect(read).toEqual(sheet);
    // The stats are left out, so the two layouts need to agree only in the rest.
    const { stats: _, ...layout } = layoutInkSheet(sheet);
    const { stats: ___, ...fresh } = buildInkLayout(read, sheet.page.width);
    expect(plainLayout(layout)).toEqual(plainLayout(fresh));
    // Each edit follows the order of the sheet before it.
    const idsOf = (page: typeof sheet) =>
      Object.keys(page.paragraphs).map((id) => [id, inkSheetOrder(page).itemIds(id)]);
    // Object equality ignores key order, but these arrays do not, so paragraph order has to
    // survive the round trip too.
    expect(idsOf(sheet)).toEqual(idsOf(read));
    while (history.state().canUndo) {
      // Each undo has to be given the sheet that the previous one returned.
      const step = history.undo(sheet);
      expect(step).toMatchObject({ status: "applied", skipped: [] });
      sheet = step.sheet;
    }
    expect(sheet).toEqual(TEST_PAGE);
  });
  fc.assert(edits, { numRuns: 100 });
});
