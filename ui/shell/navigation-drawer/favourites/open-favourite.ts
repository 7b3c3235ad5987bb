/*
 * Names a stored favourite and opens it. Sessions are split off first, and assetPathOfFavourite
 * then tells files, which are known by a path, from notes, which are known by an id. The label
 * comes from the favourite itself before the file or the vault is asked. Opening ends in a
 * restored session, in the page for a note's type, in a page built for the file, or in the file
 * panel.
 */
import { fileNameOf } from "../../../../shared/fs/paths";
import { showFileInFilePanel } from "../../../note-actions/file-reveal";
import { shellActions } from "../../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { FavouriteItem } from "../../../vault/favourites/favourites";
import { fileKeyOf, isNotePath } from "../../../vault/index/path-rules";
import { builtAssetPageRoute } from "../../asset-page-route";
import { restoreSessionFavourite } from "./sessions";

const ASSET = "asset:";

/** What a favourite is called, and where its file is if it is no note. */
export function nameOfFavourite(
  data: VaultDataLayer | null,
  item: FavouriteItem,
): {
  readonly name: string;
  readonly path?: string;
  readonly isMissing: boolean;
} {
  if (item.kind === "session") return { name: item.displayName || "Untitled Session", isMissing: false };
  const path = assetPathOfFavourite(item);
  if (path) return { name: item.displayName || fileNameOf(path), path, isMissing: false };
  const meta = data?.getFile(item.id);
  // Only what is looked up by id can be missing. Without a vault each such item is, while a path
  // is taken at its word.
  return { name: item.displayName || meta?.title || "Untitled", isMissing: !meta };
}

/**
 * A stored path wins over the id: "asset:img/a.png" without a path gives "img/a.png". Null sends
 * the caller on to the notes.
 */
function assetPathOfFavourite({ id, kind, path }: FavouriteItem): string | null {
  if (kind !== "asset" && !id.startsWith(ASSET)) return null;
  return path || id.slice(ASSET.length) || null;
}

export async function openFavourite(data: VaultDataLayer | null, item: FavouriteItem): Promise<void> {
  if (item.kind === "session") {
    await restoreSessionFavourite(item);
    return;
  }
  const path = assetPathOfFavourite(item);
  if (!path) {
    openNoteOfVault(data, item.id);
    return;
  }
  // A note that was kept by its path goes by its file key, even if there is a route for it.
  // Without a route or a vault nothing opens.
  const route = builtAssetPageRoute(path);
  if (isNotePath(path)) openNoteOfVault(data, fileKeyOf(path));
  else if (route) shellActions.shellNavigate?.(route.pageId, route.params);
  else if (data) await showFileInFilePanel(data, path);
}

/** On the page that shows its type. */
export function openNoteOfVault(data: VaultDataLayer | null, id: string): void {
  // An id that the vault doesn't know has no type, so it goes to the page of notes.
  const type = data?.getFile(id)?.type;
  if (type === "canvas") shellActions.navigateToCanvas?.(id);
  else if (type === "drawing") shellActions.navigateToDrawing?.(id);
  else shellActions.navigateToNote?.(id);
}
