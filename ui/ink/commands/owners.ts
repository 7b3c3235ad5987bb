import { InkCommandError } from "../../records/ink/errors";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkPlacement, InkSheet } from "../../records/ink/types";
import type { InkGapOptions } from "../contracts/command";
import { inkSampleBounds } from "../geometry/stroke-geometry";
import type { InkCommandContext } from "./context";

/** Ink that shrinks by less leaves its word as it is. */
const SHRINK_TOLERANCE = 0.5;
/** However narrow a word was, the space in its place has some width. */
export const MIN_SPACE_WIDTH = 0.1;

/**
 * Settles what becomes of words and drawings that lost strokes. A word without ink goes, or leaves a space of its width
 * in its place; one that kept some shrinks to it.
 */
export function removeEmptyOwners(
  context: InkCommandContext,
  owners: ReadonlySet<string>,
  options: InkGapOptions,
): void {
  const { draft, order } = context;
  const keepsPlace = options.closeGap === false;
  /** The words whose places are taken by spaces, by the id of the space. */
  const replaced = new Map<string, string>();
  for (const id of owners) {
    if (order.placements(id).length > 0) continue;
    if (inkRecord(draft.sheet.figures, id)) {
      draft.put("figures", id, null);
      continue;
    }
    const word = context.getWord(id);
    context.remove(word);
    if (!keepsPlace) continue;
    const spaceId = inkRecord(options.spaceIds, id)!;
    context.fresh(spaceId);
    const { paragraphId, orderKey, gapBefore, box } = word;
    const width = Math.max(MIN_SPACE_WIDTH, box.end - box.start);
    context.put({ id: spaceId, kind: "space", paragraphId, orderKey, gapBefore, width });
    replaced.set(spaceId, id);
  }
  for (const id of owners) {
    if (inkRecord(draft.sheet.items, id)?.kind === "word") shrinkWordToInk(context, id, keepsPlace);
  }
  if (keepsPlace) for (const id of [...context.affected]) keepRows(context, id, replaced, options);
}

/** Keeps neighbouring spaces of two rows apart, or the lower row would move up. */
function keepRows(
  context: InkCommandContext,
  paragraphId: string,
  replaced: ReadonlyMap<string, string>,
  options: InkGapOptions,
): void {
  const standIn = (id: string) => replaced.get(id) ?? id;
  const before = new Map(
    inkSheetOrder(context.sheet)
      .items(paragraphId)
      .map(({ id }, at) => [id, at]),
  );
  const items = context.order.items(paragraphId);
  let last = -1;
  for (const { id } of items) {
    const position = before.get(standIn(id));
    if (position === undefined) continue;
    if (position <= last) {
      throw new InkCommandError("Replacement identity would change tied item order; rekey first", "rekey-required");
    }
    last = position;
  }
  const { rows, items: placed } = context.beforeLayout;
  items.forEach((item, at) => {
    const next = items[at + 1];
    if (item.kind !== "space" || next?.kind !== "space") return;
    const [upper, lower] = [placed.get(standIn(item.id))?.row, placed.get(standIn(next.id))?.row];
    if (upper === undefined || lower === undefined || upper === lower) return;
    const allocation = inkRecord(options.rowBreaks, standIn(next.id)) ?? undefined;
    const indent = context.indentOf(rows[lower]!.left, paragraphId);
    context.insertRowBreak(paragraphId, next.id, allocation, { indent });
  });
}

function shrinkWordToInk(context: InkCommandContext, wordId: string, keepsPlace: boolean): void {
  const before = rightOfInk(context.sheet, inkSheetOrder(context.sheet).placements(wordId));
  const after = rightOfInk(context.draft.sheet, context.order.placements(wordId));
  if (before === null || after === null || before - after <= SHRINK_TOLERANCE) return;
  const word = context.getWord(wordId);
  const { start, end } = word.box;
  // Ink beyond the box, as of a loop around several words, has taken no room.
  const amount = Math.min(Math.min(before, end) - after, end - Math.max(start, MIN_SPACE_WIDTH));
  if (amount <= SHRINK_TOLERANCE) return;
  context.put({ ...word, box: { start, end: end - amount } });
  if (!keepsPlace) return;
  const items = context.order.items(word.paragraphId);
  const next = items[items.findIndex(({ id }) => id === wordId) + 1];
  if (next && next.kind !== "rowBreak") context.put({ ...next, gapBefore: next.gapBefore + amount });
}

function rightOfInk({ strokes }: InkSheet, placements: readonly InkPlacement[]): number | null {
  let right: number | null = null;
  for (const { id, translation } of placements) {
    const end = translation.x + inkSampleBounds(strokes[id]!).maxX;
    right = right === null ? end : Math.max(right, end);
  }
  return right;
}
