import { messageOf } from "../../../../shared/error-message";
import { fileNameOf } from "../../../../shared/fs/paths";
import { showToast } from "../../../kit/toast";
import { pathOfFileKey } from "../../../vault/index/path-rules";
import type { Favourites } from "../../workspace-renderer/ports";
import { openVaultData } from "../../workspace-vault";
import { addAssetFavouriteWithDialog, addFavouriteWithDialog } from "./favourite-dialog";
import { favouritesStore } from "./favourites-store";

/**
 * What menus do with favourites: an item is a Markdown file by its key, or any other file by its path. One without an id
 * is kept by its path, too, until it has one.
 */
export const itemFavourites: Favourites = {
  get isOffered() {
    return openVaultData()?.workspacePolicy.kind !== "shared-workspace";
  },
  isFavourite: (id) => favouritesStore.isFavourite(id) || favouritesStore.isAssetFavourite(pathOfItem(id)),
  async addFavouriteWithDialog(id, alias) {
    if (!itemFavourites.isOffered) return void showToast({ message: "Favourites are kept in your own vault." });
    await tellIfRefused(
      hasId(id) ? addFavouriteWithDialog(id, alias) : addAssetFavouriteWithDialog(pathOfItem(id), alias),
    );
  },
  remove: (id) =>
    tellIfRefused(
      favouritesStore.isFavourite(id)
        ? favouritesStore.removeFavourite(id)
        : favouritesStore.removeAssetFavourite(pathOfItem(id)),
    ),
};

function pathOfItem(id: string): string {
  return pathOfFileKey(id) ?? id;
}

export function nameOfItem(id: string): string {
  return openVaultData()?.getFile(id)?.title || (hasId(id) ? "Untitled" : fileNameOf(pathOfItem(id)));
}

function hasId(id: string): boolean {
  return pathOfFileKey(id) === null && Boolean(openVaultData()?.getFile(id));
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
