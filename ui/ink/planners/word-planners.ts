/*
 * Plans word splits and joins as commands and leaves the sheet itself untouched. Both split
 * planners take one path: strokes come from the render index, fall into a left and a right half,
 * the cut is turned into the word's own coordinates and fitted into its box, and a command is
 * built with an id and a place for the new word. The selection planner answers with a plan or a
 * refusal, the gesture planner with a bare command or null. Sheet and layout must belong together,
 * because ids of one are looked up unchecked in the other.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet, InkWord } from "../../records/ink/types";
import type { InkCommandOf } from "../contracts/command";
import type { InkBounds, InkRenderEntry } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { uniteBounds } from "../geometry/bounds";
import { resolveInkBrush } from "../geometry/brushes";
import { middleOf } from "../selection/hit-tests";
import { entriesById, summarizeInkSelection } from "../selection/selection-summary";
import { createKeyAllocationBatch, type KeyAllocationBatch } from "./key-allocation";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";

/** Neither half of a split word is narrower. */
const MIN_HALF = 0.1;

/** Makes two words of one: the selected strokes and the others. */
export function planSplitWord(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  ids: InkPlanIds,
): InkEditPlan {
  const selection = summarizeInkSelection(sheet, layout, strokeIds);
  const word = sheet.items[selection.wordIds[0] ?? ""];
  if (selection.wordIds.length !== 1 || selection.figureIds.length > 0 || word?.kind !== "word") {
    return rejected("Select part of one word to split it");
  }
  const selected = new Set(selection.strokeIds);
  const strokes = strokesOf(sheet, layout, word.id);
  const others = strokes.filter(({ id }) => !selected.has(id));
  if (others.length === 0) return rejected("Select only part of the word");
  const chosen = { ids: selection.strokeIds, bounds: selection.bounds! };
  const rest = { ids: others.map(({ id }) => id), bounds: boundsOf(others) };
  // Sides are told by the middles of the bounds, so halves that overlap a little still get an
  // order; equal middles put the selection on the right.
  const isRight = middleOf(chosen.bounds).x >= middleOf(rest.bounds).x;
  const [left, right] = isRight ? [rest, chosen] : [chosen, rest];
  // Halfway between the halves, less the word's origin: a left half ending at 5 and a right one
  // beginning at 5.4, in a word at 2, give 3.2.
  const cut = cutWithin(word, (left.bounds.maxX + right.bounds.minX) / 2 - layout.origins.get(word.id)!.x);
  if (cut === null) return rejected("This word is too narrow to split");
  const batch = createKeyAllocationBatch();
  return planned(batch.finish([splitCommand(sheet, word, right.ids, cut, batch, ids)]));
}

/** Splits a word where a gesture went through it, if there is ink on both sides that can be edited. */
export function planWordSplitAt(
  sheet: InkSheet,
  layout: InkLayout,
  word: InkWord,
  x: number,
  batch: KeyAllocationBatch,
  ids: InkPlanIds,
): InkCommandOf<"splitWord"> | null {
  const strokes = strokesOf(sheet, layout, word.id);
  const right = strokes.filter(({ bounds }) => middleOf(bounds).x >= x);
  // Null when one side would be empty, which also covers a word without strokes.
  if (right.length === 0 || right.length === strokes.length) return null;
  if (!strokes.every(({ style }) => resolveInkBrush(style.brush).editable)) return null;
  const cut = cutWithin(word, x - layout.origins.get(word.id)!.x);
  if (cut === null) return null;
  return splitCommand(
    sheet,
    word,
    right.map(({ id }) => id),
    cut,
    batch,
    ids,
  );
}

export function planJoinWords(sheet: InkSheet, layout: InkLayout, strokeIds: readonly string[]): InkEditPlan {
  const { wordIds } = summarizeInkSelection(sheet, layout, strokeIds);
  const [leftId, ...rightIds] = wordIds;
  if (leftId === undefined || rightIds.length === 0) return rejected("Select two or more adjacent words");
  const items = inkSheetOrder(sheet).items(sheet.items[leftId]!.paragraphId);
  const start = items.findIndex(({ id }) => id === leftId);
  const row = layout.items.get(leftId)?.row;
  // The ids must match a run of the paragraph's items without a gap: from start 3, three words
  // have to be items 3, 4 and 5. A space between them, or a word of another paragraph, breaks the
  // run.
  const isAdjacent = wordIds.every((id, at) => items[start + at]?.id === id && layout.items.get(id)?.row === row);
  if (!isAdjacent) return rejected("Join needs adjacent words on one row");
  // Words A, B and C become the pairs A-B and A-C, so the order of the commands matters and A has
  // to outlive the first join.
  return planned(rightIds.map((rightId) => ({ kind: "joinWords", leftId, rightId })));
}

function strokesOf(sheet: InkSheet, layout: InkLayout, wordId: string): readonly InkRenderEntry[] {
  const entries = entriesById(layout.renderIndex);
  return inkSheetOrder(sheet)
    .placements(wordId)
    .map(({ id }) => entries.get(id)!);
}

/**
 * Needs at least one entry, because the first one's bounds are the seed. The split planner refuses
 * an empty rest before it calls this.
 */
function boundsOf(entries: readonly InkRenderEntry[]): InkBounds {
  return entries.reduce((bounds, entry) => uniteBounds(bounds, entry.bounds), entries[0]!.bounds);
}

/** The cut, moved as far as both halves need, or null when the word has no room for two. */
function cutWithin({ box }: InkWord, wanted: number): number | null {
  // A box from -0.2 to 1 allows cuts from 0.1 to 0.9, so a wanted 0.95 becomes 0.9. A box from 0
  // to 0.15 has no room and gives null.
  const least = Math.max(0, box.start) + MIN_HALF;
  const most = box.end - MIN_HALF;
  return least < most ? Math.min(Math.max(wanted, least), most) : null;
}

function splitCommand(
  sheet: InkSheet,
  word: InkWord,
  rightStrokeIds: readonly string[],
  cut: number,
  batch: KeyAllocationBatch,
  { allocate }: InkPlanIds,
): InkCommandOf<"splitWord"> {
  const { paragraphId } = word;
  const items = inkSheetOrder(sheet).items(paragraphId);
  // The search goes by identity, so the word must be the very object that the sheet holds. After
  // the last word there is no next item, and the allocator gets undefined.
  const next = items[items.indexOf(word) + 1];
  const allocation = batch.allocator({ kind: "items", paragraphId }, items)(allocate(), next?.id);
  return { kind: "splitWord", wordId: word.id, rightStrokeIds, cut, allocation };
}
