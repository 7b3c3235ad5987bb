/*
 * Plans how rows and paragraphs begin: splitting a paragraph, starting a row, letting a row
 * continue the one above, and removing a break. Each planner takes the first selected word and,
 * except when joining a row, asks how that word's row starts to pick the command or the reason to
 * refuse. At the start of a paragraph, starting and continuing a row share one path, which joins
 * the paragraph to the one above and puts a break where the boundary was. That path refuses when
 * there is no room for keys, whereas the others that need a key use a batch that can rekey.
 */
import { orderKeyBetween, orderKeysBetween } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkItem, InkSheet } from "../../records/ink/types";
import type { InkCommand, InkCommandOf } from "../contracts/command";
import type { InkLayout } from "../contracts/layout";
import { summarizeInkSelection } from "../selection/selection-summary";
import { createKeyAllocationBatch } from "./key-allocation";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";
import { previousInked, rowStartKind } from "./rows";

const NEEDS_REKEY = "Paragraph order needs rekeying first";

export function planSplitParagraph(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  { allocate }: InkPlanIds,
): InkEditPlan {
  const word = firstWord(sheet, layout, strokeIds);
  if (!word) return rejected("Select the first word of the new paragraph");
  const start = rowStartKind(sheet, layout, word.id);
  if (start === "paragraph" || start === "sheet") return rejected("The selection already starts a paragraph");
  const { paragraphs } = inkSheetOrder(sheet);
  // Undefined when this is the last paragraph, and then the new one goes to the end.
  const next = paragraphs[paragraphs.findIndex(({ id }) => id === word.paragraphId) + 1];
  const batch = createKeyAllocationBatch();
  const paragraph = batch.allocator({ kind: "paragraphs" }, paragraphs)(allocate(), next?.id);
  return planned(
    batch.finish([{ kind: "splitParagraph", paragraphId: word.paragraphId, beforeId: word.id, paragraph }]),
  );
}

/** Makes the selected word the first of a row. */
export function planStartRow(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  ids: InkPlanIds,
): InkEditPlan {
  const word = firstWord(sheet, layout, strokeIds);
  if (!word) return rejected("Select the word that should start the row");
  const start = rowStartKind(sheet, layout, word.id);
  switch (start) {
    case "sheet":
      return rejected("The selection already starts the sheet");
    case "row":
      return rejected("The selection already starts a row");
    case "continuation":
      // The row already has a break before it, only an inferred one, so clearing the flag is
      // enough and no record is added.
      return planned([{ kind: "inferBreak", id: previousInked(sheet, word)!.id, inferred: false }]);
    case "paragraph":
      return planBreakAtParagraphStart(sheet, word, false, ids);
  }
  const { paragraphId } = word;
  const { left } = layout.rows[layout.items.get(word.id)!.row]!;
  const inset = sheet.page.marginLeft + sheet.paragraphs[paragraphId]!.indent;
  // A wrapped row keeps its place when it gets a break: with a left edge of 50, a margin of 20 and
  // a paragraph indent of 10, the break takes an indent of 20. In the remaining case the new row
  // starts without an extra indent.
  const indent = start === "wrapped" ? Math.max(0, left - inset) : 0;
  const batch = createKeyAllocationBatch();
  const items = inkSheetOrder(sheet).items(paragraphId);
  const allocation = batch.allocator({ kind: "items", paragraphId }, items)(ids.allocate(), word.id);
  return planned(batch.finish([{ kind: "insertBreak", paragraphId, beforeId: word.id, allocation, indent }]));
}

/** Makes the row of the selected word go on from the row above, so that both flow as one line. */
export function planContinueLine(
  sheet: InkSheet,
  layout: InkLayout,
  strokeIds: readonly string[],
  ids: InkPlanIds,
): InkEditPlan {
  const word = firstWord(sheet, layout, strokeIds);
  // A missing word is treated like a word without a row start, so both get the same answer.
  switch (word ? rowStartKind(sheet, layout, word.id) : "none") {
    case "none":
      return rejected("Select the first word of the line");
    case "sheet":
      return rejected("The first line has no line above to continue");
    case "continuation":
    case "wrapped":
      return rejected("The line already continues the one above");
    case "paragraph":
      return planBreakAtParagraphStart(sheet, word!, true, ids);
    case "row": {
      const rowBreak = previousInked(sheet, word!);
      // Blank rows hang on this very break, so the line can't flow on from the one above while
      // they are there.
      if (rowBreak?.kind === "rowBreak" && rowBreak.blankRowsAfter > 0) {
        return rejected("Remove the blank lines above first");
      }
      return planned([{ kind: "inferBreak", id: rowBreak!.id, inferred: true }]);
    }
  }
}

/** Removes the break before the row of the selected word. */
export function planJoinRow(sheet: InkSheet, layout: InkLayout, strokeIds: readonly string[]): InkEditPlan {
  const word = firstWord(sheet, layout, strokeIds);
  if (!word) return rejected("Select writing on the row to join");
  // The break must directly precede the first selected word as previousInked sees it. A word
  // further along in the row has no break there and is refused.
  const previous = previousInked(sheet, word);
  if (previous?.kind !== "rowBreak") return rejected("This row has no hard break to remove");
  return planned([{ kind: "removeBreak", id: previous.id }]);
}

/** Joins a paragraph to the one above it, and keeps its first row a row of its own that looks as before. */
function planBreakAtParagraphStart(
  sheet: InkSheet,
  word: InkItem,
  inferred: boolean,
  { allocate }: InkPlanIds,
): InkEditPlan {
  // Only a plan so far. The sheet still has two paragraphs, so the keys that the second one's
  // items will have are read from the join and not from the sheet.
  const join = joinWithAbove(sheet, word.paragraphId);
  if ("reason" in join) return join;
  const order = inkSheetOrder(sheet);
  const items = order.items(word.paragraphId);
  // A space may stand before the first word, and the break belongs after it.
  const before = items[items.indexOf(word) - 1];
  // With a space before the word, the lower bound is that space's new key. Otherwise it is the
  // last item of the paragraph above, or open if that is empty.
  const lower = before ? join.orderKeys[before.id] : order.items(join.firstId).at(-1)?.orderKey;
  const orderKey = orderKeyBetween(lower, join.orderKeys[word.id]);
  if (orderKey === null) return rejected(NEEDS_REKEY);
  const { indent, hang } = sheet.paragraphs[word.paragraphId]!;
  const insert: InkCommand = {
    kind: "insertBreak",
    paragraphId: join.firstId,
    beforeId: word.id,
    allocation: { id: allocate(), orderKey },
    indent: Math.max(0, indent - sheet.paragraphs[join.firstId]!.indent),
    ...(hang ? { hang } : {}),
    ...(inferred ? { inferred } : {}),
  };
  // The join must run first, because the break names the upper paragraph as its own and stands
  // before a word that only then belongs to it.
  return planned([join, insert]);
}

/**
 * Gives either the join command or a rejection, told apart by the `reason` field that only the
 * rejection has.
 */
function joinWithAbove(
  sheet: InkSheet,
  secondId: string,
): InkCommandOf<"joinParagraphs"> | Extract<InkEditPlan, { status: "rejected" }> {
  const refuse = (reason: string) => Object.freeze({ status: "rejected" as const, reason });
  const order = inkSheetOrder(sheet);
  const first = order.paragraphs[order.paragraphs.findIndex(({ id }) => id === secondId) - 1];
  if (!first) return refuse("There is no paragraph above to join");
  const moved = order.items(secondId);
  // All items of the lower paragraph get keys after the last one above, in their present sequence,
  // so the two key series can't interleave.
  const keys = orderKeysBetween(order.items(first.id).at(-1)?.orderKey, null, moved.length);
  if (!keys) return refuse(NEEDS_REKEY);
  const orderKeys = Object.fromEntries(moved.map(({ id }, at) => [id, keys[at]!]));
  return { kind: "joinParagraphs", firstId: first.id, secondId, orderKeys };
}

/**
 * Null when the selection yields no word, or when its id has no item on the sheet.
 */
function firstWord(sheet: InkSheet, layout: InkLayout, strokeIds: readonly string[]): InkItem | null {
  const [id] = summarizeInkSelection(sheet, layout, strokeIds).wordIds;
  return (id !== undefined && sheet.items[id]) || null;
}
