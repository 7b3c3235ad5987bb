/*
 * Carries out the commands that alter gaps, spaces, row breaks and indents, or write words into
 * empty room. Handlers check their arguments, then write through the command context. Questions
 * about rows and visible widths go to the layout from before the command, while neighbours come
 * from the context's item order. New records arrive with ids and order keys already allocated by
 * the caller. A request that does not fit the sheet throws an InkCommandError.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import { compareInkSiblings } from "../../records/ink/order-keys";
import type { InkItem, InkRowBreak, InkWord } from "../../records/ink/types";
import type { InkCommandOf } from "../contracts/command";
import { checkLength, checkList, type InkCommandContext, type InkCommandHandlers } from "./context";

type Kinds =
  | "insertSpace"
  | "deleteSpace"
  | "insertLine"
  | "removeLine"
  | "insertBreak"
  | "removeBreak"
  | "setIndent"
  | "setHang"
  | "inferBreak"
  | "setGap"
  | "writeBlankRow"
  | "writeInSpace";

/** The commands that change the room between words and rows, and write into it. */
export const rowCommands: InkCommandHandlers<Kinds> = {
  // Prefers to widen what is there: an item in the middle of a row gets a larger gap, and a space
  // at the start of a row gets more width. A new space record is made only before a word that
  // starts a row, before a row break, or at the paragraph end.
  insertSpace(context, { paragraphId, beforeId, amount, allocation, leadingBreak }) {
    checkLength(amount);
    if (amount === 0) return;
    context.getParagraph(paragraphId);
    // Null means the end of the paragraph, while undefined means that the id was given but not
    // found there.
    const target = beforeId ? context.order.items(paragraphId).find(({ id }) => id === beforeId) : null;
    if (target === undefined) throw new InkCommandError("Space target is outside the paragraph");
    let gapBefore = 0;
    if (target && target.kind !== "rowBreak") {
      if (!isFirstOnRow(context, target.id)) {
        context.put({ ...target, gapBefore: target.gapBefore + amount });
        return;
      }
      if (target.kind === "space") {
        context.put({ ...target, width: target.width + amount });
        return;
      }
      context.pinRowStart(target.id, leadingBreak);
      // The word's gap moves to the new space, so it is not counted twice. A gap of 5 and an
      // amount of 30 give a space with gap 5 and width 30, followed by a word with gap 0.
      gapBefore = target.gapBefore;
      if (gapBefore !== 0) context.put({ ...target, gapBefore: 0 });
    }
    if (!allocation) throw new InkCommandError("A preallocated space identity and order key are required");
    const { id, orderKey } = allocation;
    context.insert(paragraphId, beforeId, { id, orderKey, kind: "space", gapBefore, width: amount });
  },

  // Removes up to the given amount from the listed items. When they hold less room than that, the
  // remainder is simply dropped.
  deleteSpace(context, { itemIds, amount }) {
    checkLength(amount);
    if (amount === 0) return;
    // Repeated ids would be drained twice, so they are collapsed first. Sorting makes the amount
    // come off in reading order.
    const items = [...new Set(itemIds)].map((id) => context.getItem(id)).sort(compareInkSiblings);
    if (items.some(({ paragraphId }) => paragraphId !== items[0]!.paragraphId)) {
      throw new InkCommandError("A spacing range must stay in one paragraph");
    }
    let rest = amount;
    // Draws on the shared remainder and returns what is left of the given length. With 50 still to
    // take, a width of 30 becomes 0 and the remainder 20.
    const take = (available: number) => {
      const taken = Math.min(rest, available);
      rest -= taken;
      return available - taken;
    };
    // All space widths are used up before any gap is touched. Taking 50 from a space of width 30
    // without a gap and a word with gap 25 leaves the word a gap of 5.
    const widths = items.map((item) => (item.kind === "space" ? take(item.width) : 0));
    items.forEach((item, at) => {
      if (item.kind === "rowBreak") return;
      const gapBefore = take(item.gapBefore);
      if (item.kind === "word") context.put({ ...item, gapBefore });
      else if (widths[at]! > 0) context.put({ ...item, gapBefore, width: widths[at]! });
      else if (gapBefore > 0 && !isFirstOnRow(context, item.id)) {
        // A space without width is not kept. If some of its gap is left in the middle of a row,
        // that gap becomes its width; at the start of a row the space is removed instead.
        context.put({ ...item, gapBefore: 0, width: gapBefore });
      } else context.remove(item);
    });
  },

  // Adds a blank row in one of three places: at a named break, in front of a row that wrapped by
  // itself, or at the paragraph end.
  insertLine(context, { breakId, paragraphId, beforeId, allocation }) {
    if (breakId !== undefined) {
      addBlankRow(context, context.getBreak(breakId));
      return;
    }
    context.getParagraph(paragraphId!);
    if (beforeId) {
      const placed = context.beforeLayout.items.get(beforeId);
      const row = placed?.paragraphId === paragraphId ? context.beforeLayout.rows[placed!.row] : undefined;
      // The item must open a softly wrapped row of this very paragraph. If no row was found, the
      // first comparison already fails, so the second can read the row's opening.
      if (row?.itemIds[0] !== beforeId || row.opening.kind !== "soft") {
        throw new InkCommandError("Insert line needs a soft row boundary, an existing break, or paragraph end");
      }
      const indent = context.indentOf(row.left, paragraphId!);
      // The row already began here by wrapping, so a break alone would add no row; the blank row
      // does. The indent is taken from where the row stood.
      context.insertRowBreak(paragraphId!, beforeId, allocation, { blankRowsAfter: 1, indent });
      return;
    }
    const last = context.order.items(paragraphId!).at(-1);
    if (last?.kind === "rowBreak") addBlankRow(context, last);
    else context.insertRowBreak(paragraphId!, null, allocation);
  },

  // Takes out the row's spaces and then the boundary that made the row. A row number outside the
  // layout ends in the same error as a row with content.
  removeLine(context, { row: number }) {
    const row = rowAt(context, number);
    const items = row?.itemIds.map((id) => context.getItem(id));
    // A row without items passes as well, since every holds for an empty list.
    if (!row || !items!.every(({ kind }) => kind === "space")) {
      throw new InkCommandError("Only an empty ruled row can be removed");
    }
    for (const item of items!) context.remove(item);
    const { opening, ending } = row;
    // The break that opened the row is preferred over the one that ends it. It gives up one blank
    // row, say from 2 to 1, and is removed once it has none to give.
    const boundary =
      opening.kind === "blank" || opening.kind === "break" ? opening : ending.kind === "break" ? ending : null;
    if (boundary) {
      const item = context.getBreak(boundary.id);
      if (item.blankRowsAfter === 0) context.remove(item);
      else context.put({ ...item, blankRowsAfter: item.blankRowsAfter - 1 });
    } else if (opening.kind === "paragraph" && ending.kind === "paragraph") {
      // This row is the whole paragraph, so the paragraph goes with it, except when it is the last
      // one on the sheet.
      if (context.order.paragraphs.length > 1) context.draft.put("paragraphs", row.paragraphId, null);
    } else throw new InkCommandError("Row has no removable empty boundary");
  },

  insertBreak(context, { paragraphId, beforeId, allocation, inferred, ...options }) {
    context.insertRowBreak(paragraphId, beforeId, allocation, { ...options, inferred: inferred === true });
  },

  removeBreak(context, { id }) {
    context.remove(context.getBreak(id));
  },

  // Sets the main target first and then any further rows, each with its own indent. Those further
  // rows are named by the id of their row break.
  setIndent(context, { target, indent, rows = [] }) {
    const indentRow = (id: string, length: number) => {
      checkLength(length);
      context.put({ ...context.getBreak(id), indent: length });
    };
    if (target.kind === "paragraph") {
      checkLength(indent);
      context.draft.put("paragraphs", target.id, { ...context.getParagraph(target.id), indent });
    } else if (target.kind === "rowBreak") indentRow(target.id, indent);
    else throw new InkCommandError("Invalid indent target");
    for (const row of checkList(rows, INK_LIMITS.items)) indentRow(row.id, row.indent);
  },

  setHang(context, { target, hang }) {
    checkLength(hang);
    if (target.kind === "paragraph") {
      // The old hang is taken off first, so that a hang of 0 is stored as no field at all.
      const { hang: _, ...paragraph } = context.getParagraph(target.id);
      context.draft.put("paragraphs", target.id, { ...paragraph, ...(hang !== 0 && { hang }) });
    } else if (target.kind === "rowBreak") {
      const { hang: _, ...item } = context.getBreak(target.id);
      context.put({ ...item, ...(hang !== 0 && { hang }) });
    } else throw new InkCommandError("Invalid hang target");
  },

  inferBreak(context, { id, inferred }) {
    // Old marks are stripped in both cases, so switching inference on starts from fresh marks and
    // switching it off leaves none.
    const item = withoutInference(context.getBreak(id));
    context.put(inferred ? { ...item, ...context.inferenceMarks() } : item);
  },

  setGap(context, { id, gapBefore }) {
    checkLength(gapBefore);
    const item = context.getItem(id);
    if (item.kind === "rowBreak") throw new InkCommandError("A row break has no gap");
    context.put({ ...item, gapBefore });
  },

  // Writes words on an empty row. If the row is one of a break's blank rows, that break is split
  // in two around the words.
  writeBlankRow(context, { row: number, words, trailingBreak }) {
    const row = rowAt(context, number);
    if (row?.itemIds.length !== 0) throw new InkCommandError("Writing target must be an empty row");
    const { opening, ending, paragraphId } = row;
    // The row is not one of a break's blank rows, so the words just go before the break that ends
    // it, or at the paragraph end.
    if (opening.kind !== "blank") {
      insertWords(context, paragraphId, ending.kind === "break" ? ending.id : null, words);
      return;
    }
    const item = context.getBreak(opening.id);
    // Counts the blank rows above the target, taking the break's layout row as the one after its
    // blanks. For a break at row 7 with 3 blank rows, writing on row 5 gives 5 - 7 + 3 = 1 above,
    // and later 3 - 1 - 1 = 1 below.
    const above = number - context.beforeLayout.items.get(item.id)!.row + item.blankRowsAfter;
    const follower = followerOf(context, item);
    context.put({ ...item, blankRowsAfter: above });
    insertWords(context, paragraphId, follower, words);
    const blankRowsAfter = item.blankRowsAfter - above - 1;
    // The new break repeats the old indent, so the row after the blanks starts where it did.
    context.insertRowBreak(paragraphId, follower, trailingBreak, { blankRowsAfter, indent: item.indent });
  },

  // Replaces a space with up to three parts: a shorter space before the words, the words, and a
  // new space for the room behind them.
  writeInSpace(context, { spaceId, offset, words, leadingBreak, trailingSpace }) {
    const space = context.getItem(spaceId);
    if (space.kind !== "space") throw new InkCommandError("Writing target must be a space");
    checkLength(offset);
    if (!Array.isArray(words) || words.length === 0 || words.length > INK_LIMITS.items) {
      throw new InkCommandError("Writing needs bounded word records");
    }
    let width = 0;
    words.forEach((word: InkWord, at) => {
      // The first word's own gap is not counted because it is replaced on insertion. Boxes of 40
      // and 30 with a gap of 10 between them take 80.
      width += word.box.end - word.box.start + (at > 0 ? word.gapBefore : 0);
    });
    // The limit is the width shown in the layout, not the one in the record. Negating the
    // comparison also turns down a width that is not a number.
    if (!(offset + width <= context.beforeLayout.items.get(spaceId)!.width)) {
      throw new InkCommandError("Writing exceeds the visible vacancy");
    }
    context.pinRowStart(spaceId, leadingBreak);
    const follower = followerOf(context, space);
    if (offset > 0) context.put({ ...space, width: offset });
    else context.remove(space);
    // If a space stays in front, it keeps its gap and the first word gets 0; otherwise the word
    // takes over the gap of the space.
    insertWords(context, space.paragraphId, follower, words, offset > 0 ? 0 : space.gapBefore);
    // A space of 200 with an offset of 50 and words of 80 leaves 70 for the trailing space.
    const rest = space.width - offset - width;
    if (rest <= 0) return;
    if (!trailingSpace) throw new InkCommandError("Remaining vacancy needs a preallocated space");
    const { id, orderKey } = trailingSpace;
    context.insert(space.paragraphId, follower, { id, orderKey, kind: "space", gapBefore: 0, width: rest });
  },
};

/**
 * Fractions and NaN throw here, but an integer outside the layout returns undefined, which callers
 * have to handle.
 */
function rowAt({ beforeLayout }: InkCommandContext, row: InkCommandOf<"removeLine">["row"]) {
  if (!Number.isInteger(row)) throw new InkCommandError("Invalid ruled row");
  return beforeLayout.rows[row];
}

function isFirstOnRow({ beforeLayout }: InkCommandContext, itemId: string): boolean {
  const placed = beforeLayout.items.get(itemId);
  return placed !== undefined && beforeLayout.rows[placed.row]!.itemIds[0] === itemId;
}

/**
 * Undefined stands for the paragraph end. The item must still be in the order: an index of -1
 * would yield the first item of the paragraph.
 */
function followerOf({ order }: InkCommandContext, { id, paragraphId }: InkItem): string | undefined {
  const items = order.items(paragraphId);
  return items[items.findIndex((item) => item.id === id) + 1]?.id;
}

export function withoutInference({ inferred: _, wrap: __, ...item }: InkRowBreak): InkRowBreak {
  return item;
}

function addBlankRow(context: InkCommandContext, item: InkRowBreak): void {
  context.put({ ...withoutInference(item), blankRowsAfter: item.blankRowsAfter + 1 });
}

/**
 * Without a first gap the words keep their own. As 0 is a real gap, the test is against undefined.
 */
function insertWords(
  context: InkCommandContext,
  paragraphId: string,
  beforeId: string | null | undefined,
  words: readonly InkWord[],
  firstGap?: number,
): void {
  if (!Array.isArray(words) || words.length === 0 || words.length > INK_LIMITS.items) {
    throw new InkCommandError("Writing needs bounded preallocated word records");
  }
  words.forEach((word: InkWord, at) => {
    if (word.kind !== "word") throw new InkCommandError("Expected a word record");
    context.insert(paragraphId, beforeId, at === 0 && firstGap !== undefined ? { ...word, gapBefore: firstGap } : word);
  });
}
