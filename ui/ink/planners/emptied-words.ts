/*
 * Prepares ids and order keys for the records that stand in for words about to lose every stroke.
 * It only allocates: the caller puts the results into its own command and finishes the batch,
 * which may still change the keys until then.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkAllocation, InkGapOptions } from "../contracts/command";
import type { KeyAllocationBatch } from "./key-allocation";
import type { InkPlanIds } from "./plan";

/** What keeps the place of words that lose all their ink, and keeps what follows them on its row. */
export function preallocateEmptiedWords(
  sheet: InkSheet,
  strokeIds: readonly string[],
  batch: KeyAllocationBatch,
  { allocate }: InkPlanIds,
): Required<Pick<InkGapOptions, "spaceIds" | "rowBreaks">> {
  const spaceIds: Record<string, string> = {};
  const rowBreaks: Record<string, InkAllocation> = {};
  const order = inkSheetOrder(sheet);
  const lost = new Set(strokeIds);
  const owners = new Set(strokeIds.map((id) => sheet.placements[id]?.owner.id ?? ""));
  for (const wordId of owners) {
    const word = sheet.items[wordId];
    if (word?.kind !== "word" || !order.placements(wordId).every(({ id }) => lost.has(id))) continue;
    const siblings = order.items(word.paragraphId);
    // Asking again for the same paragraph gives the same allocator, so keys for several emptied
    // words in it take each other into account.
    const keyFor = batch.allocator({ kind: "items", paragraphId: word.paragraphId }, siblings);
    spaceIds[wordId] = allocate();
    rowBreaks[wordId] = keyFor(allocate(), wordId);
    const next = siblings[siblings.indexOf(word) + 1];
    // A space right after the word gets a break of its own, with a key directly before that space.
    if (next?.kind === "space" && !rowBreaks[next.id]) rowBreaks[next.id] = keyFor(allocate(), next.id);
  }
  return { spaceIds, rowBreaks };
}
