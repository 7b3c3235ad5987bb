import { joinPath } from "../../../shared/fs/paths";

/**
 * Where a file may lie in shared folders that somebody else names by its path in their own vault. What lies over the
 * folder there, and what it is called by now, nobody here knows: the first of these places that has a file is meant.
 */
export function placesInShare(folders: readonly string[], path: string): readonly string[] {
  const names = path.split("/");
  return names.slice(1).flatMap((_, at) => {
    const rest = names.slice(at + 1).join("/");
    return folders.map((folder) => joinPath(folder, rest));
  });
}
