import { messageOf } from "../../../../shared/error-message";
import { fileNameOf } from "../../../../shared/fs/paths";
import { showToast } from "../../../kit/toast";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { pathOfFileKey } from "../../../vault/index/path-rules";
import type { Favourites } from "../../workspace-renderer/ports";
import { addAssetFavouriteWithDialog, addFavouriteWithDialog } from "./favourite-dialog";
import { favouritesStore } from "./favourites-store";

/** What menus do with favourites, and what an item is called there. */
export interface ItemFavourites extends Favourites {
  nameOf(id: string): string;
}

/**
 * An item is a Markdown file by its key, or any other file by its path. One without an id is kept by its path, too, until
 * it has one. `vault` gives the open one.
 */
export function createItemFavourites(vault: () => VaultDataLayer | null): ItemFavourites {
  const hasId = (id: string) => pathOfFileKey(id) === null && Boolean(vault()?.getFile(id));
  const isOffered = () => vault()?.workspacePolicy.kind !== "shared-workspace";
  return {
    get isOffered() {
      return isOffered();
    },
    isFavourite: (id) => favouritesStore.isFavourite(id) || favouritesStore.isAssetFavourite(pathOfItem(id)),
    async addFavouriteWithDialog(id, alias) {
      if (!isOffered()) return void showToast({ message: "Favourites are kept in your own vault." });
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
    nameOf: (id) => vault()?.getFile(id)?.title || (hasId(id) ? "Untitled" : fileNameOf(pathOfItem(id))),
  };
}

function pathOfItem(id: string): string {
  return pathOfFileKey(id) ?? id;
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
