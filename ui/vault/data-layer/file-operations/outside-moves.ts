import { folderOf } from "../../../../shared/fs/paths";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/file-operations";

/** So many files of a folder are looked for elsewhere: it may have held thousands. */
const MAX_TRIED = 10;

/** Calls `follow` with every folder that has another name or place now, whoever moved it. */
export function followMovedFolders(data: DataLayerInternals, follow: (move: FileMove) => Promise<void>): void {
  data.index.onVaultIndexChange(({ fullReset, folderStructureChanged, paths }) => {
    const move = folderStructureChanged && !fullReset ? findMovedFolder(data, paths) : null;
    if (!move) return;
    follow(move).catch((error) => {
      console.warn("Shortcuts could not follow what another program has moved", error);
    });
  });
}

/**
 * Tells which folder was renamed or moved, from the files that changed: most of what was in one folder is now in another.
 * Null when nothing of the kind happened.
 */
function findMovedFolder({ index }: DataLayerInternals, paths: Iterable<string>): FileMove | null {
  const folders = new Set(index.listFolders());
  const come = new Set<string>();
  /** What is gone with its folder, by the outermost folder that is gone, without that. */
  const gone = new Map<string, string[]>();
  for (const path of paths) {
    if (index.getFileKey(path) !== null || index.getAssetMeta(path)) come.add(path);
    else {
      let from = "";
      for (let parent = folderOf(path); parent !== "" && !folders.has(parent); parent = folderOf(parent)) from = parent;
      if (from === "") continue;
      const names = gone.get(from);
      if (names) names.push(path.slice(from.length));
      else gone.set(from, [path.slice(from.length)]);
    }
  }
  for (const [from, names] of gone) {
    const candidates = names
      .slice(0, MAX_TRIED)
      .flatMap((name) => [...come].filter((path) => path.endsWith(name)).map((path) => path.slice(0, -name.length)));
    const to = [...new Set(candidates)].find(
      (folder) => folder !== "" && isMostOf(names, (name) => come.has(folder + name)),
    );
    if (to !== undefined) return { from, to };
  }
  return null;
}

function isMostOf<T>(items: readonly T[], test: (item: T) => boolean): boolean {
  return items.filter(test).length * 2 > items.length;
}
