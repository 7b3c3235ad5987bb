/** What is selected in a list: `primary` has the keyboard, from `anchor` Shift selects. */
export interface ListSelectionState {
  readonly ids: ReadonlySet<string>;
  readonly primary: string | null;
  readonly anchor: string | null;
}

export const NOTHING_SELECTED: ListSelectionState = { ids: new Set(), primary: null, anchor: null };

export function only(id: string | null): ListSelectionState {
  return { ids: new Set(id === null ? [] : [id]), primary: id, anchor: id };
}

/** Adds an item to the selection, or takes it out. */
export function toggled(state: ListSelectionState, id: string, order: readonly string[]): ListSelectionState {
  const chosen = new Set(state.ids);
  if (!chosen.delete(id)) chosen.add(id);
  const ids = inOrder(chosen, order);
  return { ids, primary: ids.has(id) ? id : ([...ids].at(-1) ?? null), anchor: id };
}

/** Selects everything from the anchor to an item. */
export function extendedTo(state: ListSelectionState, id: string, order: readonly string[]): ListSelectionState {
  const anchor = state.anchor ?? state.primary ?? id;
  const ends = [order.indexOf(anchor), order.indexOf(id)].sort((a, b) => a - b) as [number, number];
  const range = ends[0] < 0 ? [id] : order.slice(ends[0], ends[1] + 1);
  return { ids: new Set(range), primary: id, anchor };
}

export function inOrder(ids: ReadonlySet<string>, order: readonly string[]): ReadonlySet<string> {
  return new Set(order.filter((id) => ids.has(id)));
}

export function sameIds(a: ListSelectionState, b: ListSelectionState): boolean {
  return [...a.ids].join("\n") === [...b.ids].join("\n");
}
