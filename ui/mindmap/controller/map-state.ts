import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapControllerState } from "../contracts/internals";
import type { MindmapViewState } from "../contracts/view-state";

/** A map as it opens: folded as it was left, and with its centre selected. */
export function initialState({ collapsed, stacked, focus }: MindmapViewState): MindmapControllerState {
  return Object.freeze({
    selectedId: focus ?? MINDMAP_ROOT_ID,
    selectionIds: [],
    focusId: focus ?? null,
    collapsedIds: new Set(collapsed),
    stackedIds: new Set(stacked),
    expandedTextIds: new Set<string>(),
    measuredSizes: new Map(),
    previewPositions: new Map(),
    labelEdit: null,
    blockEdit: null,
    pending: null,
    error: null,
    viewport: null,
  });
}

/** A copy of a set with a member added or taken away. */
export function withMember<Item>(set: ReadonlySet<Item>, item: Item, isIn: boolean): ReadonlySet<Item> {
  const next = new Set(set);
  if (isIn) next.add(item);
  else next.delete(item);
  return next;
}
