/*
 * Carries out the commands that add, restyle, erase and regroup strokes. A stroke has a record of
 * its own and a placement, which names its style and its owner, a word or a figure. Commands that
 * regroup strokes follow one order: they remember the placements, change the words or figures, and
 * then assign each placement to its owner. Those that can leave an owner without strokes finish by
 * clearing up empty owners. Styles with a brush that cannot be edited are refused throughout.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkPlacement, InkSheet, InkStyle } from "../../records/ink/types";
import { resolveInkBrush } from "../geometry/brushes";
import { checkList, type InkCommandContext, type InkCommandHandlers } from "./context";
import { removeEmptyOwners } from "./owners";

type Kinds = "addInk" | "restyle" | "eraseStrokes" | "splitWord" | "joinWords" | "makeDrawing" | "makeWriting";

/** The commands that write, erase and regroup strokes. */
export const strokeCommands: InkCommandHandlers<Kinds> = {
  // Styles, words and figures go into the draft before the strokes, because each stroke looks up
  // its style there, and that may be one added by this same command.
  addInk(context, { styles = [], words = [], figures = [], wordBoxes = [], strokes, placements }) {
    const { draft } = context;
    for (const style of checkList(styles, INK_LIMITS.styles)) addStyle(context, style);
    for (const { word, beforeId } of checkList(words, INK_LIMITS.items)) {
      context.insert(word.paragraphId, beforeId, word);
    }
    for (const figure of checkList(figures, INK_LIMITS.figures)) {
      context.fresh(figure.id);
      draft.put("figures", figure.id, figure);
    }
    for (const { id, box } of checkList(wordBoxes, INK_LIMITS.items)) context.put({ ...context.getWord(id), box });
    const placed = new Map(checkList(placements, INK_LIMITS.strokes).map((placement) => [placement.id, placement]));
    if (checkList(strokes, INK_LIMITS.strokes).length !== placements.length) {
      throw new InkCommandError("Each new stroke needs one placement");
    }
    // Equal counts alone are not enough: strokes a and b with two placements for a would pass the
    // check above, but the map then holds 1 entry instead of 2.
    if (placed.size !== placements.length) throw new InkCommandError("Duplicate new placement");
    for (const stroke of strokes) {
      context.fresh(stroke.id);
      const placement = placed.get(stroke.id);
      // A missing placement leaves the style lookup without an id, so both cases end in the one
      // error below.
      const style = inkRecord(draft.sheet.styles, placement?.styleId);
      if (!placement || !style) throw new InkCommandError("Missing new stroke placement/style");
      checkEditable(style);
      draft.put("strokes", stroke.id, stroke);
      draft.put("placements", stroke.id, placement);
    }
  },

  restyle(context, { strokeIds, style, styleId }) {
    const placements = selectStrokes(context, strokeIds);
    if (style) addStyle(context, style);
    const target = inkRecord(context.draft.sheet.styles, style?.id ?? styleId);
    if (!target || !resolveInkBrush(target.brush).editable) {
      throw new InkCommandError("Unknown target style", "unsupported-brush");
    }
    for (const placement of placements) {
      // The tool is copied from the brush, so it has to change together with the style id.
      const restyled = { ...placement, styleId: target.id, tool: target.brush.base };
      context.draft.put("placements", placement.id, restyled);
    }
  },

  eraseStrokes(context, command) {
    const { sheet, draft } = context;
    const owners = new Set<string>();
    // As a set, so an id listed twice is erased once.
    const erased = new Set(checkList(command.strokeIds, INK_LIMITS.strokes));
    for (const id of erased) {
      const placement = inkRecord(sheet.placements, id);
      if (!placement) throw new InkCommandError("Selected stroke no longer exists");
      checkEditable(sheet.styles[placement.styleId]!);
      // Noted before the placement is deleted, since nothing else here tells which owner lost a
      // stroke.
      owners.add(placement.owner.id);
      draft.put("placements", id, null);
      draft.put("strokes", id, null);
    }
    // Links and bookmarks list strokes by id and would otherwise go on naming erased ones.
    for (const table of ["links", "bookmarks"] as const) dropStrokes(context, table, erased);
    removeEmptyOwners(context, owners, command);
  },

  // Cuts a word in two at a given x within its box. The left part keeps the id, and the right part
  // is a new word directly behind it. Both are locked in their grouping.
  splitWord(context, { wordId, rightStrokeIds, cut, allocation }) {
    const word = context.getWord(wordId);
    const placements = context.order.placements(wordId);
    const right = new Set(checkList(rightStrokeIds, INK_LIMITS.strokes));
    const moved = placements.filter(({ id }) => right.has(id));
    // The ids must be distinct, belong to this word, and leave at least one stroke on the left.
    // For a word with strokes a, b and c, the list c passes, but c twice, a foreign d, or all
    // three fail.
    const isPartition =
      right.size === rightStrokeIds.length &&
      moved.length === right.size &&
      right.size > 0 &&
      right.size < placements.length;
    if (!isPartition) throw new InkCommandError("Split needs a nonempty partition of the word strokes");
    if (!(cut > 0 && cut > word.box.start && cut < word.box.end)) {
      throw new InkCommandError("Split must lie within the positive word box");
    }
    const items = context.order.items(word.paragraphId);
    const follower = items[items.findIndex(({ id }) => id === wordId) + 1];
    for (const placement of placements) context.remember(placement);
    context.put({ ...word, box: { start: word.box.start, end: cut }, grouping: "locked" });
    // The right box starts at 0 again and there is no gap, so the total width stays the same. A
    // box from 0 to 100 cut at 60 gives 0 to 60 and 0 to 40.
    context.insert(word.paragraphId, follower?.id, {
      id: allocation.id,
      orderKey: allocation.orderKey,
      kind: "word",
      gapBefore: 0,
      box: { start: 0, end: word.box.end - cut },
      baselineOffset: word.baselineOffset,
      grouping: "locked",
    });
    // The strokes that stay on the left are assigned as well, as all of them were remembered.
    for (const placement of placements) {
      context.assign(placement, { kind: "word", id: right.has(placement.id) ? allocation.id : wordId });
    }
  },

  // Merges the right word into the left one, which keeps its id and its place in the paragraph.
  joinWords(context, { leftId, rightId }) {
    const left = context.getWord(leftId);
    const right = context.getWord(rightId);
    const items = context.order.items(left.paragraphId);
    const { items: placed } = context.beforeLayout;
    const isAdjacent = items[items.findIndex(({ id }) => id === leftId) + 1]?.id === rightId;
    if (!isAdjacent || placed.get(leftId)?.row !== placed.get(rightId)?.row) {
      throw new InkCommandError("Join words requires adjacent words on one row");
    }
    // Collected while both words still exist, because the right one is removed below.
    const placements = [...context.order.placements(leftId), ...context.order.placements(rightId)];
    for (const placement of placements) context.remember(placement);
    // The gap between the words becomes part of the box. A left box ending at 60, a gap of 10 and
    // a right box from 5 to 45 end at 60 + 10 + 45 - 5 = 110.
    const end = left.box.end + right.gapBefore + right.box.end - right.box.start;
    context.put({ ...left, box: { start: left.box.start, end }, grouping: "locked" });
    context.remove(right);
    for (const placement of placements) context.assign(placement, { kind: "word", id: leftId });
  },

  makeDrawing(context, command) {
    const { figure } = command;
    const placements = selectStrokes(context, command.strokeIds);
    context.fresh(figure.id);
    const { anchor } = figure;
    // An anchor on the sheet is measured from the page origin; one in the flow is measured from
    // where its target stood before the command.
    const target = anchor.kind === "flow" ? context.beforeLayout.origins.get(anchor.target.id) : { x: 0, y: 0 };
    if (!target) throw new InkCommandError("Missing drawing anchor");
    const offset = anchor.kind === "flow" ? { x: anchor.dx, y: anchor.dy } : anchor;
    for (const placement of placements) context.remember(placement);
    // The figure is new, so the earlier layout has no origin for it and it is entered by hand
    // before strokes are assigned. A target at (100, 40) with offsets 20 and 10 gives (120, 50).
    context.figureOrigins.set(figure.id, { x: target.x + offset.x, y: target.y + offset.y });
    context.draft.put("figures", figure.id, figure);
    for (const placement of placements) context.assign(placement, { kind: "figure", id: figure.id });
    // The placements were read before the regrouping, so they still name the former owners.
    const owners = new Set(placements.map(({ owner }) => owner.id));
    // The room left by emptied words stays open unless the command asks to close it, whereas
    // making writing asks for closing each time.
    removeEmptyOwners(context, owners, { ...command, closeGap: command.closeGap ?? false });
  },

  // The reverse of making a drawing. Strokes that already belong to a word are refused, so
  // existing writing cannot be pulled into the new word this way.
  makeWriting(context, { strokeIds, word, beforeId }) {
    const placements = selectStrokes(context, strokeIds);
    if (placements.some(({ owner }) => owner.kind !== "figure")) {
      throw new InkCommandError("Make writing expects drawing strokes");
    }
    for (const placement of placements) context.remember(placement);
    context.insert(word.paragraphId, beforeId, { ...word, grouping: "locked" });
    for (const placement of placements) context.assign(placement, { kind: "word", id: word.id });
    removeEmptyOwners(context, new Set(placements.map(({ owner }) => owner.id)), { closeGap: true });
  },
};

function addStyle(context: InkCommandContext, style: InkStyle): void {
  context.fresh(style.id);
  if (!resolveInkBrush(style.brush).editable) {
    throw new InkCommandError("Cannot author an unknown brush", "unsupported-brush");
  }
  context.draft.put("styles", style.id, style);
}

function checkEditable(style: InkStyle): void {
  if (!resolveInkBrush(style.brush).editable) {
    throw new InkCommandError("Unknown brush content is read-only", "unsupported-brush");
  }
}

/**
 * Returns the placements in the order of the given ids. An empty list, a repeated id, an unknown
 * stroke or a read-only style throws, so callers can use the result without further checks.
 */
function selectStrokes({ draft }: InkCommandContext, strokeIds: readonly string[]): readonly InkPlacement[] {
  checkList(strokeIds, INK_LIMITS.strokes);
  if (strokeIds.length === 0 || new Set(strokeIds).size !== strokeIds.length) {
    throw new InkCommandError("Expected distinct selected strokes");
  }
  return strokeIds.map((id) => {
    const placement = inkRecord(draft.sheet.placements, id);
    if (!placement) throw new InkCommandError("Missing selected stroke");
    checkEditable(draft.sheet.styles[placement.styleId]!);
    return placement;
  });
}

/** Takes strokes out of links or bookmarks. One that has none left goes. */
export function dropStrokes(
  { draft }: InkCommandContext,
  table: "links" | "bookmarks",
  strokeIds: ReadonlySet<string>,
): void {
  // The table may be absent from the sheet. The records are listed before the loop starts, so
  // deleting one does not disturb it.
  for (const record of Object.values<NonNullable<InkSheet["links" | "bookmarks"]>[string]>(draft.sheet[table] ?? {})) {
    const kept = record.strokeIds.filter((id) => !strokeIds.has(id));
    // Records that mention none of the strokes are not written, which keeps them out of the
    // change.
    if (kept.length === record.strokeIds.length) continue;
    // A link to strokes a and b keeps b when a is erased, and is deleted when both are.
    draft.put(table, record.id, kept.length > 0 ? { ...record, strokeIds: kept } : null);
  }
}
