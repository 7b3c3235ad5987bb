import { compareInkSiblings, orderKeysBetween, spreadOrderKeys } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkItem, InkSheet } from "../../records/ink/types";
import type { InkWorkingCopy } from "../changes/working-copy";

/**
 * Two people wrote at one place of a page. Their words got the same order keys, and would stand mixed word by word:
 * this puts the text of one after that of the other, in the same order on every device.
 */
export function separateInsertions(base: InkSheet, ours: InkSheet, theirs: InkSheet, merged: InkWorkingCopy): void {
  for (const paragraphId of Object.keys(base.paragraphs)) {
    const before = inkSheetOrder(base).items(paragraphId);
    const versions = [ours, theirs].map((sheet) => inkSheetOrder(sheet).items(paragraphId));
    if (versions.includes(before)) continue;
    const [mine, other] = versions.map((items) => insertionsOf(base, items, merged.sheet));
    for (const [after, run] of mine!) {
      const otherRun = other!.get(after);
      if (!otherRun) continue;
      const ids = run[0]! < otherRun[0]! ? [...run, ...otherRun] : [...otherRun, ...run];
      const inserted = new Set(ids);
      const siblings = Object.values(merged.sheet.items)
        .filter((item) => item.paragraphId === paragraphId && !inserted.has(item.id))
        .sort(compareInkSiblings);
      const at = siblings.findIndex(({ id }) => id === after) + 1;
      const keys = orderKeysBetween(siblings[at - 1]?.orderKey, siblings[at]?.orderKey, ids.length);
      const order = siblings.map(({ id }) => id).toSpliced(at, 0, ...ids);
      const spread = keys ?? spreadOrderKeys(order.length);
      (keys ? ids : order).forEach((id, index) => {
        merged.put("items", id, { ...merged.sheet.items[id]!, orderKey: spread[index]! });
      });
    }
  }
}

/** The ids of new items, by the older item after which they stand ("" at the start). */
function insertionsOf(
  base: InkSheet,
  items: readonly InkItem[],
  merged: InkSheet,
): ReadonlyMap<string, readonly string[]> {
  const runs = new Map<string, string[]>();
  let after = "";
  for (const { id } of items) {
    if (!Object.hasOwn(merged.items, id)) continue;
    if (Object.hasOwn(base.items, id)) after = id;
    else {
      const run = runs.get(after) ?? [];
      run.push(id);
      runs.set(after, run);
    }
  }
  return runs;
}
