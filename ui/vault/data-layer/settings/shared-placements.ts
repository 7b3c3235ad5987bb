/*
 * Narrows ranked placements to new, filtered lists and leaves the given ones as they are.
 * Reachable Collections are found from the readable folders downwards, links are then chosen by
 * parent and target, and those links decide which Collections stay.
 */
import type { PlacementParent, PlacementTarget } from "../../../records/navigation/placements";
import { classifyVaultPath } from "../../fs/classification";
import type { DataLayerInternals } from "../internals";
import type { RankedPlacements } from "../operations/views";

/** What of the placements a shared workspace may see: what leads to its own files, and the Collections with that. */
export function visiblePlacements(data: DataLayerInternals, placements: RankedPlacements): RankedPlacements {
  const isReadable = (path: string) => {
    try {
      // The policy refuses by throwing, which becomes false here. The empty path counts as
      // unreadable without asking it.
      if (path !== "") data.workspace.policy.assertCanRead(path, "metadata");
      return path !== "";
    } catch {
      return false;
    }
  };
  const reachable = new Set<string>();
  const isVisibleParent = (parent: PlacementParent) =>
    parent.kind === "folder" ? isReadable(parent.path) : reachable.has(parent.id);
  // Repeats until a pass adds nothing, because a Collection may be listed before its parent. With
  // B in A listed ahead of A in a readable folder, the first pass adds A, the second B, and the
  // third ends it.
  for (let size = -1; size !== reachable.size; ) {
    size = reachable.size;
    for (const { id, parent } of placements.collections) if (isVisibleParent(parent)) reachable.add(id);
  }
  const isVisibleTarget = (target: PlacementTarget) =>
    target.kind === "note"
      ? data.getDerivedReadableMetaById(target.id) !== null
      : classifyVaultPath(target.path).category === "ordinary-asset" && isReadable(target.path);
  const links = placements.links.filter(({ parent, target }) => isVisibleParent(parent) && isVisibleTarget(target));

  const parents = new Map(placements.collections.map(({ id, parent }) => [id, parent]));
  const filled = new Set<string>();
  for (const { parent } of links) {
    // Marks every Collection above a link. Stopping at one already marked saves repeated climbs
    // and also ends a loop of parents.
    for (let at: PlacementParent | undefined = parent; at?.kind === "collection" && !filled.has(at.id); ) {
      filled.add(at.id);
      at = parents.get(at.id);
    }
  }
  return {
    collections: placements.collections.filter(({ id }) => reachable.has(id) && filled.has(id)),
    links,
    tops: placements.tops.filter(({ target }) => isVisibleTarget(target)),
    ranks: placements.ranks.filter(({ target }) => isVisibleTarget(target)),
  };
}
