import { messageOf } from "../../../shared/error-message";
import { TOAST_FAILURE_MS, TOAST_REORDER_FAILURE_MS } from "../constants";
import type { SearchView } from "../contract/view";
import { manualOrderKey } from "../group-values";
import { acceptsRows, moveRowsToGroup, patchRows, writeRows } from "./group-moves";
import { CLEAR_SEARCH_FIRST, canOrder, moveWithin, updateManualOrder } from "./manual-order";
import { orderIn, type RowDrop, type RowPlace } from "./row-drag";

/** Does what a drop of table rows means: another place in their group, or another group with its value. */
export async function commitRowDrop(view: SearchView, { ids, from, to, before }: RowDrop): Promise<void> {
  const isSorted = view.active.sort.length > 0;
  if (from.groupBy === to.groupBy && from.groupKey === to.groupKey) {
    if (isSorted) {
      view.showToast("Manual ordering is disabled while a sort is active.", TOAST_FAILURE_MS);
      return;
    }
    if (!canOrder(view, keyOf(to))) {
      view.showToast(CLEAR_SEARCH_FIRST, TOAST_FAILURE_MS);
      return;
    }
    const moved = await orderWith(view, ids, to, before);
    if (!moved) return;
    updateManualOrder(view, (order) => {
      order[keyOf(to)] = moved;
    });
    return;
  }
  const { groupBy, groupKey } = to;
  if (!groupBy) return;
  // Whoever drops rows there wants to see them.
  if (view.isCollapsed(groupBy, groupKey)) view.setCollapsed(groupBy, groupKey, false);
  if (isSorted || groupBy === "folder" || !canOrder(view, keyOf(to))) {
    await moveRowsToGroup(view, ids, groupBy, groupKey, from.groupKey);
    return;
  }
  if (!view.can.editValues || !acceptsRows(view, groupBy, groupKey)) return;
  const next = await orderWith(view, ids, to, before);
  if (!next) return;
  const edits = patchRows(view, ids, groupBy, groupKey, from.groupKey);
  updateManualOrder(view, (order) => {
    for (const [key, listed] of Object.entries(order)) {
      if (key.startsWith(`${groupBy}:`)) order[key] = listed.filter((id) => !ids.includes(id));
    }
    order[keyOf(to)] = next;
  });
  view.updateRows();
  await writeRows(view, edits, groupBy);
}

function keyOf({ groupBy, groupKey }: RowPlace): string {
  return manualOrderKey(groupBy, groupKey);
}

/** An order made by hand is one of all rows: those of other pages are fetched first. Null when that fails. */
async function orderWith(
  view: SearchView,
  ids: readonly string[],
  place: RowPlace,
  before: string | null,
): Promise<string[] | null> {
  const last = orderIn(view, place).at(-1) ?? "";
  if ((view.result?.total ?? 0) > view.rows.length) {
    const { id } = view.active;
    try {
      await view.loadAllRows();
      // The order would be one of another view, or of a single page.
      if (view.active.id !== id || view.result?.pagination) throw new Error("The view has changed meanwhile.");
    } catch (error) {
      view.showToast(`Could not reorder: ${messageOf(error)}`, TOAST_REORDER_FAILURE_MS);
      return null;
    }
  }
  const order = orderIn(view, place);
  return moveWithin(order, ids, before === null ? order.indexOf(last) + 1 : order.indexOf(before));
}
