/*
 * Plans what happens to selected strokes: erasing them, turning writing into a drawing and back,
 * and moving drawings. Apart from erasing, which needs only the placements, each planner first has
 * the selection summarized against the layout and rejects it if it isn't editable or is of the
 * wrong kind. New records take their identity from the caller and their order key from a batch,
 * whose finish step must wrap the commands so that changed keys of siblings go along.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet, InkWord } from "../../records/ink/types";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { middleOf } from "../selection/hit-tests";
import { summarizeInkSelection } from "../selection/selection-summary";
import { preallocateEmptiedWords } from "./emptied-words";
import { createKeyAllocationBatch } from "./key-allocation";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";
import { rowAt } from "./rows";

export function planEraseStrokes(
  sheet: InkSheet,
  strokeIds: readonly string[],
  { closeGap = true, allocate }: InkPlanIds & { readonly closeGap?: boolean },
): InkEditPlan {
  // Repeated strokes and those without a placement drop out first, so the limit below counts only
  // what would really be erased.
  const placed = [...new Set(strokeIds)].filter((id) => Object.hasOwn(sheet.placements, id));
  if (placed.length === 0) return rejected("Nothing to erase");
  if (placed.length > INK_LIMITS.strokes) return rejected("Selection is too large");
  if (closeGap) return planned([{ kind: "eraseStrokes", strokeIds: placed, closeGap }]);
  const batch = createKeyAllocationBatch();
  // If the gap stays open, words that lose their strokes may need records in their place. Their
  // keys come from the same batch that finishes the plan.
  const emptied = preallocateEmptiedWords(sheet, placed, batch, { allocate });
  return planned(batch.finish([{ kind: "eraseStrokes", strokeIds: placed, closeGap, ...emptied }]));
}

/** Takes handwriting out of the text. It stays where it is, and moves with the word that it was. */
export function planMakeDrawing(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  { allocate }: InkPlanIds,
): InkEditPlan {
  const selection = summarizeInkSelection(sheet, layout, strokeIds);
  const { bounds, wordIds } = selection;
  if (!selection.editable || !bounds) return rejected("Select editable ink first");
  // A selection can span several words, but the drawing is anchored to the first one only.
  const wordId = wordIds[0];
  if (wordId === undefined) return rejected("The selection is already drawing");
  const batch = createKeyAllocationBatch();
  // Without a follower the key puts the drawing last among the figures. It is allocated before the
  // records for emptied words, so it gets the first identity.
  const figure = batch.allocator({ kind: "figures" }, inkSheetOrder(sheet).figures)(allocate());
  // The anchor stores the distance from the word's origin, so origin plus distance gives the old
  // place: ink at 170 with an origin at 150 gets a dx of 20.
  const origin = originOf(layout, wordId);
  const emptied = preallocateEmptiedWords(sheet, selection.strokeIds, batch, { allocate });
  return planned(
    batch.finish([
      {
        kind: "makeDrawing",
        strokeIds: selection.strokeIds,
        figure: {
          ...figure,
          anchor: {
            kind: "flow",
            target: { kind: "item", id: wordId },
            dx: bounds.minX - origin.x,
            dy: bounds.minY - origin.y,
          },
        },
        closeGap: false,
        ...emptied,
      },
    ]),
  );
}

/** Puts drawn strokes into the text as a word, on the row where they are. */
export function planMakeWriting(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  { allocate }: InkPlanIds,
): InkEditPlan {
  const selection = summarizeInkSelection(sheet, layout, strokeIds);
  const { bounds } = selection;
  if (!selection.editable || !bounds) return rejected("Select editable ink first");
  if (selection.wordIds.length > 0) return rejected("Select drawing strokes only");
  // The middle decides, so ink that reaches into a neighbouring row goes where its centre lies.
  const middle = middleOf(bounds);
  const row = rowAt(sheet, layout, middle.y);
  if (!row) return rejected("No ruled row here");

  const { paragraphId } = row;
  const items = inkSheetOrder(sheet).items(paragraphId);
  // The first item in paragraph order that should come after the ink: anything on a later row, or
  // something on this row, except a break, whose left edge is not before the middle.
  const follower = items.find((item) => {
    const placed = layout.items.get(item.id);
    if (!placed) return false;
    if (placed.row !== row.row) return placed.row > row.row;
    return item.kind !== "rowBreak" && placed.bounds.minX >= middle.x;
  });
  const beforeId = follower?.id ?? (row.ending.kind === "break" ? row.ending.id : undefined);
  const at = beforeId === undefined ? items.length : items.findIndex(({ id }) => id === beforeId);
  const previous = items[at - 1];
  const left = previous && layout.items.get(previous.id);
  // Only a neighbour on the same row can have a gap after it; at the start of a row the word gets
  // 0. If the neighbour ends at 150, ink from 170 gets 20, and ink from 140, which overlaps, gets
  // 0.
  const isBeside = previous && previous.kind !== "rowBreak" && left?.row === row.row;
  const allocation = createKeyAllocationBatch();
  const key = allocation.allocator({ kind: "items", paragraphId }, items)(allocate(), beforeId);
  const word: InkWord = {
    ...key,
    paragraphId,
    kind: "word",
    gapBefore: isBeside ? Math.max(0, bounds.minX - left.bounds.maxX) : 0,
    box: { start: 0, end: Math.max(1, bounds.maxX - bounds.minX) },
    baselineOffset: 0,
    grouping: "locked",
  };
  const before = beforeId === undefined ? {} : { beforeId };
  return planned(allocation.finish([{ kind: "makeWriting", strokeIds: selection.strokeIds, word, ...before }]));
}

export function planMoveDrawings(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  { dx, dy }: { readonly dx: number; readonly dy: number },
): InkEditPlan {
  const selection = summarizeInkSelection(sheet, layout, strokeIds);
  const { bounds, figureIds, wholeFigureIds, wordIds } = selection;
  if (!selection.editable || !bounds) return rejected("Select editable ink first");
  // A figure counts as whole only if all its ink is selected, so equal counts mean that no drawing
  // would be torn apart.
  if (wordIds.length > 0 || figureIds.length === 0 || figureIds.length !== wholeFigureIds.length) {
    return rejected("Select whole drawings to move them");
  }
  // Keeps the drawing between the left edge and the wrap width. With bounds from 50 to 150 and a
  // width of 800, a dx of -80 becomes -50 and 700 becomes 650. One that already reaches beyond the
  // right can't go further that way.
  const x = Math.min(Math.max(dx, -bounds.minX), Math.max(0, layout.wrapWidth - bounds.maxX));
  // There is a limit at the top but none at the bottom.
  const y = Math.max(dy, -bounds.minY);
  // Tested after the limits, so pushing against an edge also counts as no move.
  if (x === 0 && y === 0) return rejected("The drawing is already there");
  const figures = figureIds.map((id) => {
    const origin = originOf(layout, id);
    // Each drawing is shifted by the same limited amount, so they keep their places relative to
    // each other.
    return { id, x: origin.x + x, y: origin.y + y };
  });
  return planned([{ kind: "placeFigures", figures }]);
}

/** Every paragraph, item and drawing of a sheet has an origin in its layout. */
function originOf(layout: InkLayout, id: string): InkPoint {
  return layout.origins.get(id)!;
}
