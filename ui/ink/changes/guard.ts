import { compareInkSiblings, type OrderedRecord } from "../../records/ink/order-keys";
import { type InkSheetOrder, inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkFigure, InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkChangeGuard, InkChangeScope } from "../contracts/change";

/**
 * The part of a sheet that a scope selects. Where that is a whole table, as on most pages, the list is the one that the
 * sheet has anyway, so that the guards of many edits take hardly any memory.
 */
export function inkChangeGuard(sheet: InkSheet, scope: InkChangeScope): InkChangeGuard {
  const order = inkSheetOrder(validateInkSheet(sheet));
  const placements = holdsAllInk(order, scope.ownerIds, new Set(scope.paragraphIds))
    ? order.allPlacements
    : selectGroups(order.allPlacements, scope.ownerIds, (id) => order.placements(id));
  return {
    page: sheet.page,
    paragraphs: scope.paragraphIds.length > 0 || scope.allItems ? order.paragraphs : [],
    items: scope.allItems ? order.allItems : selectGroups(order.allItems, scope.paragraphIds, (id) => order.items(id)),
    placements,
    strokes: placements === order.allPlacements ? order.allStrokes : placements.map(({ id }) => sheet.strokes[id]!),
    styles: scope.styleIds.map((id) => inkRecord(sheet.styles, id)),
    figures: scope.allFigures ? order.figures : selectFigures(order.figures, scope),
  };
}

/** Whether a scope takes in every stroke. On a page of one long text each edit does. */
export function holdsAllInk(
  order: InkSheetOrder,
  ownerIds: readonly string[],
  paragraphIds: ReadonlySet<string>,
): boolean {
  return (
    order.paragraphs.every(({ id }) => paragraphIds.has(id) || order.items(id).length === 0) &&
    order.figures.every(({ id }) => ownerIds.includes(id))
  );
}

function selectFigures(figures: readonly InkFigure[], scope: InkChangeScope): readonly InkFigure[] {
  if (figures.length === 0) return figures;
  const [ownerIds, anchorIds] = [new Set(scope.ownerIds), new Set(scope.anchorIds)];
  return figures.filter(
    ({ id, anchor }) => ownerIds.has(id) || (anchor.kind === "flow" && anchorIds.has(anchor.target.id)),
  );
}

/** The members of some groups in the order of the whole list; the very list when that is all of them. */
function selectGroups<Item extends OrderedRecord>(
  all: readonly Item[],
  groupIds: readonly string[],
  membersOf: (groupId: string) => readonly Item[],
): readonly Item[] {
  let count = 0;
  for (const id of groupIds) count += membersOf(id).length;
  if (count === all.length) return all;
  return groupIds.flatMap((id) => membersOf(id)).sort(compareInkSiblings);
}
