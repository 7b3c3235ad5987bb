import { folderOf, isInFolder } from "../../../../shared/fs/paths";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/file-operations";

/**
 * Tells which folder another program has renamed or moved, from the files that changed: all that was in one folder is now
 * in another one. Null when nothing of the kind happened.
 */
export function findMovedFolder({ index }: DataLayerInternals, paths: readonly string[]): FileMove | null {
  const folders = new Set(index.listFolders());
  const gone: string[] = [];
  const come = new Set<string>();
  for (const path of paths) {
    if (index.getFileKey(path) !== null || index.getAssetMeta(path)) come.add(path);
    else if (folderOf(path) !== "" && !folders.has(folderOf(path))) gone.push(path);
  }
  const [first] = gone;
  if (first === undefined || come.size === 0) return null;
  let from = folderOf(first);
  for (let parent = folderOf(from); parent !== "" && !folders.has(parent); parent = folderOf(parent)) from = parent;
  const names = gone.filter((path) => isInFolder(path, from)).map((path) => path.slice(from.length));
  const candidates = [...come]
    .filter((path) => path.endsWith(names[0]!))
    .map((path) => path.slice(0, -names[0]!.length));
  const to = candidates.find((folder) => folder !== "" && names.every((name) => come.has(folder + name)));
  return to === undefined ? null : { from, to };
}
