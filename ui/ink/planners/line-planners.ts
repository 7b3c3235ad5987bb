/*
 * Plans the insertion and removal of empty rows, and the commands that keep text-bound drawings in
 * place meanwhile. Which command inserts a row depends on what opens the row at the given index,
 * because empty rows belong to a break or to the end of a paragraph. Positions all come from the
 * layout passed in, so it has to be the layout of the same sheet before the edit. The figure
 * commands come last in a plan, after the rows have changed.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkCommand } from "../contracts/command";
import type { InkLayout, InkSheetRow } from "../contracts/layout";
import { createKeyAllocationBatch } from "./key-allocation";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";

/** Puts empty rows above a row, or at the end of the sheet. */
export function planInsertLines(
  sheet: InkSheet,
  layout: InkLayout,
  rowIndex: number,
  count: number,
  { allocate }: InkPlanIds,
): InkEditPlan {
  if (!(Number.isInteger(count) && count >= 1 && count <= INK_LIMITS.blankRows)) return rejected("Invalid line count");
  const batch = createKeyAllocationBatch();
  const keysOf = (paragraphId: string) =>
    batch.allocator({ kind: "items", paragraphId }, inkSheetOrder(sheet).items(paragraphId));
  // The same command object is repeated, one entry for each row.
  const repeat = (command: InkCommand, times: number) => Array.from({ length: times }, () => command);
  const atEndOf = (paragraphId: string): InkEditPlan => {
    // Only the first line brings an allocation. The remaining count - 1 name just the paragraph.
    const allocation = keysOf(paragraphId)(allocate());
    const more = repeat({ kind: "insertLine", paragraphId }, count - 1);
    return planned(batch.finish([{ kind: "insertLine", paragraphId, allocation }, ...more]));
  };

  // A negative index means the first row, and one past the last finds no row and leads to the end
  // of the sheet.
  const row: InkSheetRow | undefined = layout.rows[Math.max(0, rowIndex)];
  if (!row) return atEndOf(inkSheetOrder(sheet).paragraphs.at(-1)!.id);
  const { paragraphId, opening } = row;
  if (opening.kind === "break" || opening.kind === "blank") {
    // The row already hangs on a break, so the new rows are added to that break and no order key
    // is needed.
    return planned(repeat({ kind: "insertLine", breakId: opening.id }, count));
  }
  if (opening.kind === "soft") {
    // A softly wrapped row has no break of its own. The first command creates one before the first
    // item of the row, and the others refer to it by its new id, so they must follow it.
    const beforeId = row.itemIds[0]!;
    const allocation = keysOf(paragraphId)(allocate(), beforeId);
    const first: InkCommand = { kind: "insertLine", paragraphId, beforeId, allocation };
    const more = repeat({ kind: "insertLine", breakId: allocation.id }, count - 1);
    return planned(batch.finish([first, ...more]));
  }
  // The row opens a paragraph, so the empty rows go to the end of the paragraph above it.
  if (row.row > 0) return atEndOf(layout.rows[row.row - 1]!.paragraphId);
  const first = inkSheetOrder(sheet).items(paragraphId)[0];
  if (!first) return atEndOf(paragraphId);
  // On the very first row nothing stands above to extend. A break before the first item makes one
  // empty row itself, and the other count - 1 are its blank rows.
  const allocation = keysOf(paragraphId)(allocate(), first.id);
  return planned(
    batch.finish([{ kind: "insertBreak", paragraphId, beforeId: first.id, allocation, blankRowsAfter: count - 1 }]),
  );
}

/** The same, and drawings below the new rows move down with the writing around them. */
export function planInsertLinesWithFigures(
  sheet: InkSheet,
  layout: InkLayout,
  rowIndex: number,
  count: number,
  ids: InkPlanIds,
): InkEditPlan {
  const plan = planInsertLines(sheet, layout, rowIndex, count, ids);
  if (plan.status !== "planned") return plan;
  const { lineHeight } = sheet.page;
  // The index is held within the layout, so inserting at the end puts the boundary at the bottom
  // of the last row.
  const boundary = Math.min(Math.max(0, rowIndex), layout.rowCount) * lineHeight;
  // A drawing may reach a quarter of a row above the boundary and still move. With a line height
  // of 40 and rowIndex 2 the boundary is 80, so a top of 70 moves, and three new rows shift it by
  // 120.
  const pinning = planFigurePinning(sheet, layout, (top) =>
    top + lineHeight / 4 >= boundary ? count * lineHeight : 0,
  );
  return planned([...plan.actions, ...pinning]);
}

export function planRemoveLines(layout: InkLayout, rowIndices: readonly number[], sheet?: InkSheet): InkEditPlan {
  // Duplicates and rows outside the layout drop out. The rest go from the bottom up, so [2, 5, 2]
  // becomes [5, 2] and removing row 5 leaves the number of row 2 valid.
  const rows = [...new Set(rowIndices)]
    .filter((row) => Number.isInteger(row) && row >= 0 && row < layout.rowCount)
    .sort((a, b) => b - a);
  if (rows.length === 0) return rejected("No ruled row here");
  const owned = new Set(layout.ownerBounds.keys());
  // With a sheet, a row is empty when it holds nothing but spaces. Without one, an item counts as
  // ink if the layout has bounds for it.
  const isEmpty = (row: number) =>
    layout.rows[row]!.itemIds.every((id) => (sheet ? sheet.items[id]?.kind === "space" : !owned.has(id)));
  if (!rows.every(isEmpty)) return rejected("Only empty rows can be removed");
  if (rows.length === layout.rowCount) return rejected("A sheet keeps at least one row");
  const removals = rows.map((row): InkCommand => ({ kind: "removeLine", row }));
  if (!sheet) return planned(removals);
  const { lineHeight } = sheet.page;
  // Each drawing rises by the removed rows that lie above its top, with a quarter row of
  // tolerance. With a line height of 40, rows 1 and 3 removed and a top of 130, only row 1 ends by
  // 140, so the shift is -40.
  const pinning = planFigurePinning(sheet, layout, (top) => {
    const above = rows.filter((row) => (row + 1) * lineHeight <= top + lineHeight / 4);
    return -above.length * lineHeight;
  });
  return planned([...removals, ...pinning]);
}

/** Drawings that are tied to the text keep their place on the page while rows come and go. */
export function planFigurePinning(
  sheet: InkSheet,
  layout: InkLayout,
  shiftOf: (top: number) => number,
): readonly InkCommand[] {
  // Drawings whose shift is 0 are listed as well, since the text they are tied to may move under
  // them. Those with another kind of anchor, or without an origin in the layout, are left out.
  const figures = inkSheetOrder(sheet).figures.flatMap(({ id, anchor }) => {
    const origin = layout.origins.get(id);
    if (anchor.kind !== "flow" || !origin) return [];
    const bounds = layout.ownerBounds.get(id);
    return [{ id, x: origin.x, y: origin.y + (bounds ? shiftOf(bounds.minY) : 0) }];
  });
  return figures.length > 0 ? [{ kind: "placeFigures", figures }] : [];
}
