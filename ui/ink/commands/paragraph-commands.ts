/*
 * Moves words between places and paragraphs, splits and joins paragraphs, and hands out new order
 * keys. Keys and ids for new places come with the command: the code checks that each key fits
 * between its neighbours and throws `rekey-required` if it doesn't, so that the caller can send a
 * `rekey` first. All steps write to the working copy, and `context.order` reflects those writes at
 * once, so each insertion is checked against the ones before it. That makes the order of steps
 * inside a handler matter.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import { compareInkSiblings, type OrderedRecord } from "../../records/ink/order-keys";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkItem, InkParagraph } from "../../records/ink/types";
import type { InkNewParagraph } from "../contracts/command";
import { checkList, fitsBetween, type InkCommandContext, type InkCommandHandlers, type NewInkItem } from "./context";

type Kinds = "moveWords" | "splitParagraph" | "joinParagraphs" | "newParagraph" | "rekey";

/** The commands that move words and change paragraphs. */
export const paragraphCommands: InkCommandHandlers<Kinds> = {
  // Takes the items out, then builds the drop point from left to right. Everything goes in before
  // the same `beforeId`, so what is inserted later stands further right: the leading break, the
  // items, the `after` break, the trailing break.
  moveWords(context, command) {
    const { paragraphId, beforeId, orderKeys, leave, gap, rowBreak, after } = command;
    const wordIds = checkList(command.wordIds, INK_LIMITS.items);
    const carriedIds = checkList(command.carriedIds ?? [], INK_LIMITS.items);
    const movedIds = new Set([...wordIds, ...carriedIds]);
    // The sizes match only if no id occurs twice, within either list or across both.
    if (wordIds.length === 0 || movedIds.size !== wordIds.length + carriedIds.length) {
      throw new InkCommandError("Move needs distinct words");
    }
    const words = wordIds.map((id) => context.getWord(id));
    const carried = carriedIds.map((id) => context.getItem(id));
    if (carried.some(({ kind }) => kind === "word")) throw new InkCommandError("Carry only breaks and spaces");
    const source = words[0]!.paragraphId;
    // Words moved alone may come from several paragraphs. This check applies only once breaks or
    // spaces are carried along.
    if (carried.length > 0 && [...words, ...carried].some((item) => item.paragraphId !== source)) {
      throw new InkCommandError("Carried items must share the words' paragraph");
    }
    // Sorting puts carried breaks and spaces back between the words as they stood. Without them
    // the command's own order of words counts, and their new keys must rise in that order.
    const moving: readonly InkItem[] = carried.length > 0 ? [...words, ...carried].sort(compareInkSiblings) : words;
    if (beforeId && movedIds.has(beforeId)) {
      throw new InkCommandError("Move neighbor must remain outside the selection");
    }
    context.getParagraph(paragraphId);
    // Everything leaves before anything is inserted, because `insert` refuses an id that is still
    // in the sheet.
    for (const item of moving) context.remove(item);
    for (const id of checkList(command.removeIds ?? [], INK_LIMITS.items)) {
      const item = context.getItem(id);
      // The break at `beforeId` has to stay, since the insertions below look for it.
      if (item.kind !== "rowBreak" || id === beforeId) {
        throw new InkCommandError("Only a row break outside the drop point can be dropped");
      }
      context.remove(item);
    }
    if (leave) context.insertRowBreak(paragraphId, leave.beforeId, leave, { blankRowsAfter: leave.blankRowsAfter });
    // Keeps the break as it was before shortening, because its indent and hang are needed for the
    // trailing break at the end.
    const gapBreak = gap ? splitGap(context, paragraphId, beforeId, gap) : null;
    if (rowBreak) {
      const { blankRows: blankRowsAfter = 0, indent = 0 } = command;
      context.insertRowBreak(paragraphId, beforeId, rowBreak, { blankRowsAfter, indent });
    }
    for (const item of moving) {
      // A missing key isn't caught here. It fails `fitsBetween` inside `insert`, which asks for a
      // rekey.
      const orderKey = inkRecord(orderKeys, item.id)!;
      const moved: NewInkItem =
        item.kind === "word" ? { ...item, orderKey, grouping: "locked" } : { ...item, orderKey };
      context.insert(paragraphId, beforeId, moved);
      if (item.kind !== "word") continue;
      // The strokes move with their word because they refer to it by id. Only their classification
      // changes, to record that a person placed them.
      for (const placement of context.order.placements(item.id)) {
        context.draft.put("placements", placement.id, { ...placement, classification: "manual" });
      }
    }
    if (after) context.insertRowBreak(paragraphId, beforeId, after, { indent: after.indent ?? 0 });
    // The row below the drop used to be opened by the shortened break. The trailing break opens it
    // now, with the same indent and hang, so that row starts where it did. If a break with three
    // blank rows keeps one above and the trailing one has none, the words stand on the second of
    // the three rows.
    if (gapBreak && gap?.trailing) {
      const { blankRowsAfter } = gap.trailing;
      if (!isCount(blankRowsAfter)) throw new InkCommandError("Invalid blank row count");
      const { indent, hang = 0 } = gapBreak;
      context.insertRowBreak(paragraphId, beforeId, gap.trailing, { blankRowsAfter, indent, hang });
    }
  },

  // Everything from `beforeId` on goes to the new paragraph. Without `beforeId` the split is at
  // the end and the new paragraph starts out empty.
  splitParagraph(context, { paragraphId, beforeId, paragraph }) {
    const old = context.getParagraph(paragraphId);
    const items = context.order.items(paragraphId);
    const split = beforeId ? items.findIndex(({ id }) => id === beforeId) : items.length;
    if (split < 0) throw new InkCommandError("Split target is outside the paragraph");
    // A break that is the paragraph's first item doesn't count as the boundary and stays in the
    // old paragraph unchanged.
    const last = split >= 2 ? items[split - 1] : undefined;
    const boundary = last?.kind === "rowBreak" ? last : null;
    const hang = paragraph.hang ?? boundary?.hang;
    const { hang: _, ...fields } = paragraph;
    // The first row keeps its left edge: a paragraph indent of 40 and a break indent of 25 give
    // the new paragraph 65.
    const indent = paragraph.indent ?? old.indent + (boundary?.indent ?? 0);
    placeNewParagraph(context, { ...fields, indent, ...(hang && { hang }) }, paragraphId);
    if (boundary && boundary.blankRowsAfter > 0) {
      // The end of the paragraph takes the place of one row.
      const { inferred: _inferred, wrap: _wrap, ...rest } = boundary;
      // Three blank rows become two here, and the page still shows three. Without the marks the
      // break no longer passes for one that merely followed from the page width.
      context.put({ ...rest, blankRowsAfter: boundary.blankRowsAfter - 1 });
    } else if (boundary) context.remove(boundary);
    // The list was read before the boundary changed, and slicing from `split` leaves the boundary
    // behind. Order keys stay as they are, since the new paragraph has no other items.
    for (const item of items.slice(split)) context.put({ ...item, paragraphId: paragraph.id });
  },

  joinParagraphs(context, { firstId, secondId, orderKeys }) {
    context.getParagraph(firstId);
    context.getParagraph(secondId);
    const { paragraphs } = context.order;
    // Both paragraphs exist by now, so the lookup finds the first one, and the second must come
    // right after it.
    if (paragraphs[paragraphs.findIndex(({ id }) => id === firstId) + 1]?.id !== secondId) {
      throw new InkCommandError("Join requires adjacent paragraphs");
    }
    for (const item of context.order.items(secondId)) {
      // Removal frees the id, which `insert` would otherwise refuse. Each item then goes to the
      // end, so the new keys must rise from the last key of the first paragraph.
      context.remove(item);
      context.insert(firstId, null, { ...item, orderKey: inkRecord(orderKeys, item.id)! });
    }
    context.draft.put("paragraphs", secondId, null);
  },

  newParagraph(context, { paragraph, afterId }) {
    placeNewParagraph(context, paragraph, afterId);
  },

  rekey(context, { scope, keys }) {
    const [table, group] = siblingsOf(context, scope);
    const given = new Map(checkList(keys, INK_LIMITS.strokes).map(({ id, orderKey }) => [id, orderKey]));
    // No id given twice, the same number as the group and no member missing: together these mean
    // exactly one key for each sibling.
    if (given.size !== keys.length || keys.length !== group.length || group.some(({ id }) => !given.has(id))) {
      throw new InkCommandError("Rekey must cover the exact sibling group");
    }
    // Starting from the empty string also refuses an empty key. For siblings `a0` and `a1`, the
    // keys `V` and `B` fail at the second.
    let last = "";
    for (const { id } of group) {
      const orderKey = given.get(id);
      if (typeof orderKey !== "string" || orderKey <= last) {
        throw new InkCommandError("Rekey must preserve order with strictly increasing keys");
      }
      last = orderKey;
    }
    for (const record of group) context.draft.put(table, record.id, { ...record, orderKey: given.get(record.id) });
  },
};

type Gap = NonNullable<Parameters<(typeof paragraphCommands)["moveWords"]>[1]["gap"]>;

/** Leaves so many blank rows above the words that are dropped among them, and gives the break as it was. */
function splitGap(context: InkCommandContext, paragraphId: string, beforeId: string | null | undefined, gap: Gap) {
  const item = inkRecord(context.draft.sheet.items, gap.breakId);
  // There must be a blank row left for the words to stand on: a break with three accepts 0, 1 or 2
  // above them, but not 3. It also can't be the drop neighbour itself, as the words go in after
  // it.
  const isSplit =
    item?.kind === "rowBreak" &&
    item.paragraphId === paragraphId &&
    item.id !== beforeId &&
    isCount(gap.blankRowsAfter) &&
    gap.blankRowsAfter < item.blankRowsAfter;
  if (!isSplit) throw new InkCommandError("Blank-row drop needs a break with blank rows below the drop");
  context.put({ ...item, blankRowsAfter: gap.blankRowsAfter });
  return item;
}

function isCount(value: number): boolean {
  return Number.isInteger(value) && value >= 0;
}

function placeNewParagraph(
  context: InkCommandContext,
  paragraph: InkParagraph | (InkNewParagraph & { readonly indent: number }),
  afterId: string | null | undefined,
): void {
  context.fresh(paragraph.id);
  const { paragraphs } = context.order;
  // An unknown `afterId` gives -1 + 1 = 0, which the next line refuses. Without an `afterId` the
  // paragraph goes to the end.
  const position = afterId ? paragraphs.findIndex(({ id }) => id === afterId) + 1 : paragraphs.length;
  if (afterId && position === 0) throw new InkCommandError("Missing paragraph neighbor");
  if (!fitsBetween(paragraph, paragraphs[position - 1], paragraphs[position])) {
    throw new InkCommandError("Paragraph key needs rekeying", "rekey-required");
  }
  context.draft.put("paragraphs", paragraph.id, paragraph);
  // `put` on the draft doesn't mark paragraphs as affected, so it is done by hand.
  context.affected.add(paragraph.id);
}

function siblingsOf(
  context: InkCommandContext,
  scope: Parameters<(typeof paragraphCommands)["rekey"]>[1]["scope"],
): readonly ["paragraphs" | "figures" | "items" | "placements", readonly OrderedRecord[]] {
  switch (scope.kind) {
    case "paragraphs":
    case "figures":
      return [scope.kind, context.order[scope.kind]];
    case "items":
      // Called for its effects: it throws if the paragraph is gone and marks it as affected.
      context.getParagraph(scope.paragraphId);
      return ["items", context.order.items(scope.paragraphId)];
    case "placements":
      return ["placements", context.order.placements(scope.ownerId)];
    default:
      throw new InkCommandError("Invalid rekey scope");
  }
}
