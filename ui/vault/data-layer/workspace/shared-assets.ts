import { folderOf, isInFolder, joinPath } from "../../../../shared/fs/paths";
import { placesInShare } from "../../fs/places-in-share";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { foldersWithOthers } from "./audience";
import { activeFolders } from "./workspace-policies";

/** The file of a shared folder that somebody else of it names by its path in their own vault. */
export function sharedAssetAt({ index, workspace }: DataLayerInternals, path: string): string | null {
  const places = placesInShare(activeFolders(workspace.policy), path);
  return places.find((place) => index.getAssetMeta(place) !== null) ?? null;
}

/** Where else the file may lie that a canvas or drawing names, which others may have put there. */
export async function otherPlaces(data: DataLayerInternals, board: FileKey, path: string): Promise<readonly string[]> {
  const note = data.getFile(board);
  if (!note) return [];
  return placesSeenFrom(notePath(note), path, await foldersWithOthers(data)).filter((place) => place !== path);
}

/** The same for the path of the note, where these folders are shared. */
export function placesSeenFrom(note: string, path: string, shared: readonly string[]): readonly string[] {
  const folders = shared.filter((folder) => isInFolder(note, folder));
  return [...placesAround(note, path), ...(folders.length > 0 ? placesInShare(folders, path) : [])];
}

/** Where a path leads that begins with a folder around the note, also once nobody shares that any more. */
function placesAround(note: string, path: string): readonly string[] {
  const [top] = path.split("/");
  const names = folderOf(note).split("/");
  return names.flatMap((name, at) => (name === top && at > 0 ? joinPath(names.slice(0, at).join("/"), path) : []));
}

/**
 * What a canvas or drawing says of a file, so that those who share its folder find it, and don't hear what the folders around
 * that are called.
 */
export function pathOnBoard({ index }: DataLayerInternals, note: string, path: string, shared: readonly string[]) {
  const [folder] = shared.filter((each) => isInFolder(note, each)).toSorted((a, b) => b.length - a.length);
  if (folder === undefined || !isInFolder(path, folder)) return path;
  const written = path.slice(folder.lastIndexOf("/") + 1);
  // There, the owner has another file.
  return written === path || !index.getAssetMeta(written) ? written : path;
}
