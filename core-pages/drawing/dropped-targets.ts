import {
  filterVaultDragTargets,
  resolveVaultDragTargets,
  unavailableDragItems,
} from "../../ui/editor/kit/paste/vault-drag-targets";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import type { ItemTarget } from "../../ui/records/item-card/targets";
import type { VaultDragItem } from "../../ui/records/navigation/vault-drag";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { fileKeyOf, isNotePath } from "../../ui/vault/index/path-rules";

export interface DroppedTargets {
  readonly targets: readonly ItemTarget[];
  /** Why there are fewer of them than were dropped. */
  readonly problem: string | null;
}

/** The notes and files that were dragged into a drawing out of the vault's lists. */
export async function droppedTargets(
  data: Pick<VaultDataLayer, "getFile" | "getFilePlacements" | "statFile" | "ensureId" | "workspacePolicy">,
  items: readonly VaultDragItem[],
): Promise<DroppedTargets> {
  if (!offersNewNotes(data)) return { targets: [], problem: "Nothing can be added to this drawing now." };
  const wanted = filterVaultDragTargets(items);
  const found = await resolveVaultDragTargets(wanted, {
    getMetaById: (id) => data.getFile(id),
    getFilePlacements: () => data.getFilePlacements(),
    statFile: (path) => data.statFile(path),
  });
  const targets: ItemTarget[] = [];
  for (const target of found.targets) {
    const key = target.kind === "meta" ? target.id : isNotePath(target.path) ? fileKeyOf(target.path) : null;
    // A card names a note by its id, so a file of another program gets one.
    targets.push(key === null ? target : { kind: "meta", id: await data.ensureId(key) });
  }
  const isAllWanted = wanted.length === items.length;
  const problem = isAllWanted
    ? unavailableDragItems(found.unavailable)
    : "Only notes and files can be put into a drawing.";
  return { targets, problem };
}
