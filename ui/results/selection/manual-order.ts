import { asPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { SearchView } from "../contract/view";
import { rowFinder } from "../view-groups";

export type ManualOrder = Record<string, readonly string[]>;

export const CLEAR_SEARCH_FIRST = "To order these rows by hand, clear the search within the results first.";

/** Nobody knows where the rows belong that a search within the results hides, before they were ever in an order by hand. */
export function canOrder({ quickSearch, active }: SearchView, orderKey: string): boolean {
  return quickSearch === "" || ownValue(asPlainObject(active.manualOrder), orderKey) !== undefined;
}

/** Changes the orders that people have made by hand, and forgets rows that are gone. */
export function updateManualOrder(view: SearchView, change: (order: ManualOrder) => void): void {
  view.editActiveView((definition) => {
    const order: ManualOrder = {};
    for (const [key, ids] of Object.entries(asPlainObject(definition.manualOrder))) {
      if (Array.isArray(ids)) order[key] = ids.filter((id) => typeof id === "string");
    }
    const before = { ...order };
    change(order);
    if (showsAllRows(view)) return { ...definition, manualOrder: pruned(order, view) };
    const find = rowFinder(view.rows);
    for (const [key, ids] of Object.entries(order)) {
      order[key] = withHidden(ids, before[key] ?? [], (id) => find(id) !== undefined);
    }
    return { ...definition, manualOrder: order };
  });
}

/** The new order of the rows in sight, with the others behind those that they followed before. */
export function withHidden(
  order: readonly string[],
  before: readonly string[],
  isShown: (id: string) => boolean,
): readonly string[] {
  const next = [...order];
  let behind = 0;
  for (const id of before) {
    const at = next.indexOf(id);
    if (at >= 0) behind = at + 1;
    else if (!isShown(id)) next.splice(behind++, 0, id);
  }
  return next;
}

/** On one page, or while somebody searches within the results, the others are only out of sight. */
function showsAllRows({ quickSearch, result, rows }: SearchView): boolean {
  return quickSearch === "" && (result?.total ?? rows.length) <= rows.length;
}

function pruned(order: ManualOrder, view: SearchView): ManualOrder {
  const find = rowFinder(view.rows);
  const kept = Object.entries(order).map(([key, ids]) => [key, ids.flatMap((id) => find(id)?.id ?? [])] as const);
  return Object.fromEntries(kept.filter(([, ids]) => ids.length > 0));
}

/** A list with some of its members moved to another place. The index counts the whole list. */
export function moveWithin(order: readonly string[], moving: readonly string[], index: number): string[] {
  const before = order.slice(0, index).filter((id) => !moving.includes(id));
  const after = order.slice(index).filter((id) => !moving.includes(id));
  return [...before, ...moving, ...after];
}
