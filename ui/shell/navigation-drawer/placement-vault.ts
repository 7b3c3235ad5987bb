/*
 * Describes the vault operations used for links, collections and Saved Views, and narrows a vault
 * object to them when it offers them. The narrowing checks the object at run time and gives back
 * either the same object under a wider type or null. Changes to a Saved View take its id and a
 * revision, while those to existing links and collections go by id alone.
 */
import type {
  FileCollection,
  FilePlacements,
  PlacementParent,
  PlacementTarget,
} from "../../records/navigation/placements";
import type { SavedViewRecord } from "../../records/search/saved-views";
import type { PanelVault } from "./panel-vault";

/** What the panel uses of the vault for things that are filed without being moved. */
export interface PlacementVault {
  getFilePlacements(): Promise<FilePlacements>;
  /**
   * Calling the returned function ends the listening, as `PlacementSource` does on disposal.
   */
  onFilePlacementsChange(listener: () => void): () => void;
  addFileLinks(targets: readonly PlacementTarget[], parent: PlacementParent): Promise<unknown>;
  moveFileLinks(linkIds: readonly string[], parent: PlacementParent): Promise<unknown>;
  removeFileLinks(linkIds: readonly string[]): Promise<unknown>;
  setFilesAtTop(targets: readonly PlacementTarget[], atTop: boolean): Promise<unknown>;
  createFileCollection(name: string, parent: PlacementParent): Promise<FileCollection>;
  renameFileCollection(id: string, name: string): Promise<unknown>;
  moveFileCollection(id: string, parent: PlacementParent): Promise<unknown>;
  deleteFileCollection(id: string): Promise<unknown>;
  listSavedViews(): Promise<readonly SavedViewRecord[]>;
  onSavedViewsChange(listener: () => void): () => void;
  updateSavedView(
    id: string,
    revision: string,
    patch: { readonly name?: string; readonly defaultPresentationId?: string },
  ): Promise<unknown>;
  moveSavedView(id: string, revision: string, parent: PlacementParent): Promise<unknown>;
  duplicateSavedView(id: string, revision: string): Promise<SavedViewRecord>;
  deleteSavedView(id: string, revision: string): Promise<unknown>;
  convertSavedViewToFile(id: string, revision: string): Promise<{ readonly id: string }>;
}

/** The same object with these operations, when it has them. What others share, its owner files. */
export function placementsOf<Vault extends Partial<Pick<PanelVault, "workspacePolicy">>>(
  vault: Vault | null,
): (Vault & PlacementVault) | null {
  // A vault without a policy counts as its own. So does null here, which the next line turns away.
  const isOwn = vault?.workspacePolicy?.kind !== "shared-workspace";
  // Two methods stand for the whole interface, so an object that has them needs the rest as well.
  return vault && isOwn && "getFilePlacements" in vault && "listSavedViews" in vault
    ? (vault as Vault & PlacementVault)
    : null;
}
