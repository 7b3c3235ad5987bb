/*
 * Turns a horizontal drag on one row into commands that widen or narrow the space there. The row
 * comes from the height at which the drag begins. Insertion looks for the item to push and splits
 * a word that the point lies in; removal takes from the indent of the row first and only then from
 * gaps and spaces between items. Sheet and layout are only read, and the changes come back as a
 * plan.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkCommand } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout, InkSheetRow } from "../contracts/layout";
import { planParagraphIndent } from "../settlement/indentation";
import { createKeyAllocationBatch } from "./key-allocation";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";
import { rowAt } from "./rows";
import { planWordSplitAt } from "./word-planners";

/** Pushes what stands to the right of a point along its row, and through a word if the point lies in one. */
export function planInsertSpace(
  sheet: InkSheet,
  layout: InkLayout,
  start: InkPoint,
  amount: number,
  { allocate }: InkPlanIds,
): InkEditPlan {
  if (!(amount > 0 && amount <= INK_LIMITS.coordinate)) return rejected("Drag right to insert space");
  const row = rowAt(sheet, layout, start.y);
  if (!row) return rejected("No ruled row here");
  if (row.itemIds.length === 0) return rejected("Insert space needs writing on this row");

  const { paragraphId } = row;
  const hasNextRow = row.ending.kind === "break" || row.ending.kind === "soft";
  // The first item that ends right of the point is pushed. Beyond the last one it is what the
  // row's ending names, and at the end of a paragraph nothing, so the space goes last.
  let beforeId =
    row.itemIds.find((id) => layout.items.get(id)!.bounds.maxX > start.x) ?? (hasNextRow ? row.ending.id : undefined);
  const batch = createKeyAllocationBatch();
  const target = sheet.items[beforeId ?? ""];
  const isInWord = target?.kind === "word" && layout.items.get(target.id)!.bounds.minX < start.x;
  const split = isInWord ? planWordSplitAt(sheet, layout, target, start.x, batch, { allocate }) : null;
  // The space goes before the right part of the word. Without a split the whole word is pushed.
  if (split) beforeId = split.allocation.id;
  const keyFor = batch.allocator({ kind: "items", paragraphId }, inkSheetOrder(sheet).items(paragraphId));
  const leadingBreak = keyFor(allocate(), beforeId);
  const allocation = keyFor(allocate(), beforeId);
  const before = beforeId === undefined ? {} : { beforeId };
  const insert: InkCommand = { kind: "insertSpace", paragraphId, ...before, amount, allocation, leadingBreak };
  // The split comes first because the insertion names the word that it makes.
  return planned(batch.finish(split ? [split, insert] : [insert]));
}

/** Pulls what stands to the right of a dragged stretch to the left, as far as there is space in it. */
export function planRemoveSpace(sheet: InkSheet, layout: InkLayout, from: InkPoint, to: InkPoint): InkEditPlan {
  const row = rowAt(sheet, layout, from.y);
  if (!row) return rejected("No ruled row here");
  const [start, end] = [Math.min(from.x, to.x), Math.max(from.x, to.x)];
  if (!(start < end)) return rejected("Drag left to remove space");
  const indent = planIndentRemoval(sheet, row, start, end);
  const itemIds = row.itemIds.filter((id, at) => {
    const item = sheet.items[id]!;
    const { minX, maxX } = layout.items.get(id)!.bounds;
    if (item.kind === "space") return minX < end && maxX > start;
    // The distance before the first item is indent, which is dealt with above. For a later word at
    // 170 with a gap of 20, a stretch from 155 to 165 meets the gap, as 170 > 155 and 150 < 165.
    const gap = at === 0 || item.kind !== "word" ? 0 : item.gapBefore;
    return minX > start && minX - gap < end;
  });
  if (indent.actions.length === 0 && itemIds.length === 0) return rejected("No space to remove there");
  // What the indent gave must not be taken from the items a second time.
  const amount = end - start - indent.taken;
  const rest: readonly InkCommand[] =
    itemIds.length > 0 && amount > 0 ? [{ kind: "deleteSpace", itemIds, amount }] : [];
  return planned([...indent.actions, ...rest]);
}

interface IndentRemoval {
  readonly actions: readonly InkCommand[];
  readonly taken: number;
}

/** The part of a stretch that lies in the indent of its row. Other rows of a paragraph stay where they are. */
export function planIndentRemoval(sheet: InkSheet, row: InkSheetRow, start: number, end: number): IndentRemoval {
  const paragraph = sheet.paragraphs[row.paragraphId]!;
  const { kind, id } = row.opening;
  const owner = kind === "paragraph" ? paragraph : kind === "break" ? sheet.items[id] : undefined;
  if (!owner || !("indent" in owner)) return { actions: [], taken: 0 };
  // The indent of a break is added to that of its paragraph, so it begins further right.
  const origin = sheet.page.marginLeft + (kind === "paragraph" ? 0 : paragraph.indent);
  // Only the overlap of stretch and indent counts; without one the result is 0 or less. With a
  // margin of 50, an indent of 100 and a stretch from 90 to 200, it is 150 - 90 = 60.
  const taken = Math.min(owner.indent, Math.min(end, row.left) - Math.max(start, origin));
  if (!(taken > 0)) return { actions: [], taken: 0 };
  const indent = owner.indent - taken;
  const actions: readonly InkCommand[] =
    kind === "break"
      ? [{ kind: "setIndent", target: { kind: "rowBreak", id }, indent }]
      : planParagraphIndent(sheet, paragraph.id, indent);
  return { actions, taken };
}
