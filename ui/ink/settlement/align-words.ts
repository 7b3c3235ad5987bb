/*
 * Compares the origins a layout gives to words with those they were written at, and edits gaps,
 * spaces and indents to close horizontal differences. Each round lays out the present sheet, picks
 * the first misplaced word in reading order, plans commands for it alone and keeps them only if a
 * new layout confirms the result. Working from the top left matters because a correction can also
 * move what follows, which the next round then measures afresh.
 */
import { InkCommandError, InkFormatError } from "../../records/ink/errors";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { layoutInkSheet } from "../layout/layout-cache";
import { allocateInkItem, type InkIdAllocator, planIndentLowering, planParagraphIndent } from "./indentation";

/** In sheet units. Nobody sees a shift by less. */
const TOLERANCE = 1;

export interface AlignOptions {
  readonly wrapWidth: number;
  readonly allocateId: InkIdAllocator;
  /** Words that may stand elsewhere. */
  readonly allow?: (wordId: string, shift: number, expected: InkPoint) => boolean;
}

/** Puts words back to where they were written, as far as gaps and indents can do that. */
export function alignWordsToWriting(
  sheet: InkSheet,
  expected: ReadonlyMap<string, InkPoint>,
  options: AlignOptions,
): { readonly sheet: InkSheet; readonly actions: readonly InkCommand[] } {
  const { wrapWidth, allow = () => false } = options;
  const actions: InkCommand[] = [];
  // A word enters before its attempt and leaves only on success, so a missing plan, a missed
  // target or a rejected command each exclude it from later rounds.
  const tried = new Set<string>();
  let present = sheet;
  // A corrected word may be picked again after another correction moves it. The limit ends the
  // loop even if two words keep displacing each other.
  for (let round = 0; round <= 2 * expected.size; round++) {
    const layout = layoutInkSheet(present, wrapWidth);
    const shift = findShift(present, layout, expected, (id, by, at) => tried.has(id) || allow(id, by, at));
    if (!shift) break;
    tried.add(shift.wordId);
    try {
      const plan = planWordShift(present, layout, shift.wordId, shift.by, options.allocateId);
      if (!plan) continue;
      const shifted = applyInkCommands(present, { expected: present, actions: plan, wrapWidth }).sheet;
      const { x } = layoutInkSheet(shifted, wrapWidth).origins.get(shift.wordId)!;
      // The plan is arithmetic on one row, while the flow may place the word differently. A miss
      // leaves the present sheet and the collected actions untouched.
      if (Math.abs(expected.get(shift.wordId)!.x - x) > TOLERANCE) continue;
      present = shifted;
      actions.push(...plan);
      tried.delete(shift.wordId);
    } catch (error) {
      // The word stays where the flow has it.
      if (!(error instanceof InkCommandError || error instanceof InkFormatError)) throw error;
    }
  }
  return { sheet: present, actions };
}

/** The first word on the page that stands on its row, but not at its place there. */
function findShift(
  { items }: InkSheet,
  layout: InkLayout,
  expected: ReadonlyMap<string, InkPoint>,
  isExcused: (wordId: string, by: number, expected: InkPoint) => boolean,
): { readonly wordId: string; readonly by: number } | null {
  // The map may be the very one this layout holds, and then nothing can have shifted. Shared point
  // objects are skipped below for the same reason.
  if (expected === layout.origins) return null;
  let first: { readonly wordId: string; readonly by: number; readonly row: number; readonly x: number } | null = null;
  for (const [wordId, at] of expected) {
    const origin = layout.origins.get(wordId);
    if (!origin || origin === at || inkRecord(items, wordId)?.kind !== "word") continue;
    const by = at.x - origin.x;
    // A word on another row is left alone, since gaps and indents are only planned along x.
    // Written at 120 but laid out at 112, a word needs a shift of 8.
    if (Math.abs(at.y - origin.y) > TOLERANCE || Math.abs(by) <= TOLERANCE || isExcused(wordId, by, at)) continue;
    const { row } = layout.items.get(wordId)!;
    if (!first || row < first.row || (row === first.row && origin.x < first.x))
      first = { wordId, by, row, x: origin.x };
  }
  return first;
}

function planWordShift(
  sheet: InkSheet,
  layout: InkLayout,
  wordId: string,
  by: number,
  allocateId: InkIdAllocator,
): readonly InkCommand[] | null {
  const word = sheet.items[wordId]!;
  if (word.kind !== "word") return null;
  const { paragraphId } = word;
  const row = layout.rows[layout.items.get(wordId)!.row]!;
  const at = row.itemIds.indexOf(wordId);
  // Within a row the gap absorbs the shift first, then the space before it. With a gap of 5 and a
  // shift of -12, the gap becomes 0 and 7 comes off the space, which must be at least 7 wide.
  if (at > 0) {
    const gapBefore = word.gapBefore + by;
    if (gapBefore >= 0) return [{ kind: "setGap", id: wordId, gapBefore }];
    const space = sheet.items[row.itemIds[at - 1]!]!;
    if (space.kind !== "space" || space.width < -gapBefore) return null;
    const shorten: InkCommand = { kind: "deleteSpace", itemIds: [space.id], amount: -gapBefore };
    return word.gapBefore === 0 ? [shorten] : [{ kind: "setGap", id: wordId, gapBefore: 0 }, shorten];
  }
  const paragraph = sheet.paragraphs[paragraphId]!;
  if (row.opening.kind === "paragraph") {
    if (by < 0) {
      const indent = paragraph.indent + by;
      return indent >= 0 ? planParagraphIndent(sheet, paragraphId, indent) : null;
    }
    // Moving right uses a space instead of a larger paragraph indent, so the paragraph's other
    // rows keep their left edges.
    const { allocation, actions } = allocateInkItem(sheet, paragraphId, wordId, allocateId("margin"));
    return [...actions, { kind: "insertSpace", paragraphId, beforeId: wordId, amount: by, allocation }];
  }
  // A soft row has no break item whose indent could carry the shift.
  if (row.opening.kind === "soft") return null;
  const opening = sheet.items[row.opening.id]!;
  if (opening.kind !== "rowBreak") return null;
  const indent = opening.indent + by;
  const target = { kind: "rowBreak", id: opening.id } as const;
  if (indent >= 0) return [{ kind: "setIndent", target, indent }];
  if (paragraph.indent + indent < 0) return null;
  // A break's indent counts from the paragraph's and can't go below 0, so the paragraph gives way.
  // With a paragraph indent of 30, a break indent of 4 and a shift of -10, the break would need
  // -6: the paragraph goes to 24 and the break to 0. Pinning this break keeps the lowering from
  // compensating its row.
  const lowering = planIndentLowering(sheet, paragraphId, paragraph.indent + indent, allocateId, [opening.id]);
  return [...lowering, { kind: "setIndent", target, indent: 0 }];
}

/** The items of a word's paragraph, and where the word stands among them. */
export function itemsAround(sheet: InkSheet, wordId: string) {
  const { paragraphId } = sheet.items[wordId]!;
  const items = inkSheetOrder(sheet).items(paragraphId);
  return { paragraphId, items, at: items.findIndex(({ id }) => id === wordId) };
}
