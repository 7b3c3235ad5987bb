/*
 * Weighs the kinds of the dragged items against the destination and the copy flag; the checks run
 * in order, and the first that matches decides.
 */
import type { PlacementParent } from "../../records/navigation/placements";
import type { VaultDragItem } from "../../records/navigation/vault-drag";

/** What a drop does. "link" makes shortcuts; `copy` is held for it. */
export function decideDropKind(
  items: readonly VaultDragItem[],
  destination: PlacementParent,
  copy: boolean,
): "none" | "move" | "link" {
  const has = (...kinds: readonly VaultDragItem["kind"][]) => items.some(({ kind }) => kinds.includes(kind));
  const intoCollection = destination.kind === "collection";
  if (items.length === 0) return copy || intoCollection ? "link" : "move";
  // One saved view among other kinds blocks the whole drop: saved view plus note gives "none".
  if (has("saved-view")) return items.every(({ kind }) => kind === "saved-view") ? "move" : "none";
  if (intoCollection) {
    if (has("folder")) return "none";
    return copy || has("note", "file") ? "link" : "move";
  }
  return copy && has("note", "file", "link") ? "link" : "move";
}
