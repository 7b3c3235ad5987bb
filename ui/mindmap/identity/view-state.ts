import type { MindmapIdentity } from "../contracts/identity";
import { ANCHOR_PREFIX, MINDMAP_ROOT_ID, TRANSIENT_PREFIX } from "../contracts/ids";
import type { MindmapControllerState } from "../contracts/internals";

/**
 * What of a map's state names nodes, by their present names. Whoever had a heading selected that is gone finds the nearest
 * one above it that is left.
 */
export function reconcileMindmapState(
  state: MindmapControllerState,
  identity: MindmapIdentity,
): Partial<MindmapControllerState> {
  // Only words have changed, as with nearly every key.
  if (identity.previousHierarchy === identity.currentHierarchy) return {};
  const rename = (id: string) => presentName(identity, id);
  const renameAll = (ids: ReadonlySet<string>) => new Set([...ids].flatMap((id) => rename(id) ?? []));
  const renameKeys = <Value>(values: ReadonlyMap<string, Value>) =>
    new Map(
      [...values].flatMap(([id, value]) => {
        const name = rename(id);
        return name === null ? [] : [[name, value] as const];
      }),
    );
  const { selectedId, focusId, labelEdit } = state;
  const focus = focusId === null ? null : survivorOf(identity, focusId);
  return {
    selectedId: selectedId === null ? null : survivorOf(identity, selectedId),
    selectionIds: state.selectionIds.flatMap((id) => rename(id) ?? []),
    focusId: focus === MINDMAP_ROOT_ID ? null : focus,
    collapsedIds: renameAll(state.collapsedIds),
    stackedIds: renameAll(state.stackedIds),
    measuredSizes: renameKeys(state.measuredSizes),
    previewPositions: renameKeys(state.previewPositions),
    labelEdit: labelEdit && { ...labelEdit, id: rename(labelEdit.id) ?? labelEdit.id },
  };
}

/** Null for a heading that is gone. Text and the centre keep their names. */
function presentName({ oldToNew, currentIdToKey, displayIds, source }: MindmapIdentity, id: string): string | null {
  const renamed = oldToNew.get(id);
  if (renamed !== undefined) return renamed;
  if (currentIdToKey.has(id) || !(id.startsWith(ANCHOR_PREFIX) || id.startsWith(TRANSIENT_PREFIX))) return id;
  // It may have been stored under another anchor of its line.
  const anchorId = id.slice(ANCHOR_PREFIX.length);
  const heading = source.headings.find(({ anchor }) => anchor.otherIds.includes(anchorId));
  return (heading && displayIds.get(heading.key)) ?? null;
}

function survivorOf(identity: MindmapIdentity, id: string): string {
  for (let next: string | undefined = id; next; next = identity.previousHierarchy.get(next)) {
    const name = presentName(identity, next);
    if (name !== null) return name;
  }
  return MINDMAP_ROOT_ID;
}
