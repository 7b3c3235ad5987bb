import { messageOf } from "../../../../shared/error-message";
import { fileNameOf } from "../../../../shared/fs/paths";
import { showToast } from "../../kit/toast";
import type { Favourites } from "../../workspace-renderer/ports";
import { openVaultData } from "../../workspace-vault";
import { addAssetFavouriteWithDialog, addFavouriteWithDialog } from "./favourite-dialog";
import { favouritesStore } from "./favourites-store";

/** What menus do with favourites: an item is a note by its id, or any other file by its path. */
export const itemFavourites: Favourites = {
  isFavourite: (id) => favouritesStore.isFavourite(id) || favouritesStore.isAssetFavourite(id),
  addFavouriteWithDialog: (id, alias) =>
    tellIfRefused(isNote(id) ? addFavouriteWithDialog(id, alias) : addAssetFavouriteWithDialog(id, alias)),
  remove: (id) =>
    tellIfRefused(
      favouritesStore.isFavourite(id) ? favouritesStore.removeFavourite(id) : favouritesStore.removeAssetFavourite(id),
    ),
};

export function nameOfItem(id: string): string {
  return openVaultData()?.getDerivedReadableMetaById(id)?.title || (isNote(id) ? "Untitled" : fileNameOf(id));
}

function isNote(id: string): boolean {
  return Boolean(openVaultData()?.getDerivedReadableMetaById(id));
}

/** Says when an edit of the favourites was refused. */
export async function tellIfRefused(work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    console.warn("[favourites]", error);
    showToast({ message: `The favourites could not be changed. ${messageOf(error)}` });
  }
}
