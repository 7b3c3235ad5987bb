import { orderKeysBetween, spreadOrderKeys } from "../records/order-keys";
import { inkSheetOrder } from "../records/sheet-order";
import type { InkItem, InkSheet, InkTable } from "../records/types";

/**
 * Two people wrote at one place of a page. Their words got the same order keys, and would stand mixed word by word:
 * this puts the text of one after that of the other, in the same order on every device.
 */
export function separateInsertions(
  base: InkSheet,
  ours: InkSheet,
  theirs: InkSheet,
  merged: InkTable<InkItem>,
): InkTable<InkItem> {
  const items: Record<string, InkItem> = { ...merged };
  let hasChanged = false;
  for (const paragraphId of Object.keys(base.paragraphs)) {
    const [mine, other] = [ours, theirs].map((sheet) => insertionsOf(base, sheet, paragraphId, merged));
    for (const [after, run] of mine!) {
      const otherRun = other!.get(after);
      if (!otherRun) continue;
      const [first, second] = run[0]! < otherRun[0]! ? [run, otherRun] : [otherRun, run];
      const ids = [...first, ...second];
      const siblings = Object.values(items)
        .filter((item) => item.paragraphId === paragraphId && !ids.includes(item.id))
        .sort((a, b) => (a.orderKey < b.orderKey || (a.orderKey === b.orderKey && a.id < b.id) ? -1 : 1));
      const at = siblings.findIndex(({ id }) => id === after) + 1;
      const keys = orderKeysBetween(siblings[at - 1]?.orderKey, siblings[at]?.orderKey, ids.length);
      const order = [...siblings.slice(0, at).map(({ id }) => id), ...ids, ...siblings.slice(at).map(({ id }) => id)];
      const spread = keys ? null : spreadOrderKeys(order.length);
      const rekeyed = keys ? ids : order;
      rekeyed.forEach((id, index) => {
        items[id] = { ...items[id]!, orderKey: (keys ?? spread!)[index]! };
      });
      hasChanged = true;
    }
  }
  return hasChanged ? items : merged;
}

/** The ids of new items of a paragraph, by the older item after which they stand ("" at the start). */
function insertionsOf(
  base: InkSheet,
  sheet: InkSheet,
  paragraphId: string,
  merged: InkTable<InkItem>,
): ReadonlyMap<string, readonly string[]> {
  const runs = new Map<string, string[]>();
  let after = "";
  for (const { id } of inkSheetOrder(sheet).items(paragraphId)) {
    if (!Object.hasOwn(merged, id)) continue;
    if (Object.hasOwn(base.items, id)) after = id;
    else runs.set(after, [...(runs.get(after) ?? []), id]);
  }
  return runs;
}
