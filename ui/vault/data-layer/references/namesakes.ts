import { fileNameOf } from "../../../../shared/fs/paths";
import { orderMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/file-operations";

/**
 * The moves, and by themselves those files in moved folders whose names others have, too: links by name may find another
 * one then. `side` tells whether the files are still where they were, or have moved.
 */
export function withNamesakes(
  { index }: Pick<DataLayerInternals, "index">,
  moves: readonly FileMove[],
  side: "from" | "to",
): FileMove[] {
  const known = new Set(index.listFolders());
  const folders = moves.filter((move) => known.has(move[side]));
  if (folders.length === 0) return [...moves];
  const counts = new Map<string, number>();
  const nameKey = (path: string) => fileNameOf(path).toLowerCase();
  const assets = [...index.listAssetMeta()];
  for (const { path } of assets) counts.set(nameKey(path), (counts.get(nameKey(path)) ?? 0) + 1);
  const moved = new Set(moves.map((move) => move[side]));
  const added = assets.flatMap(({ path }) => {
    if (counts.get(nameKey(path)) === 1 || moved.has(path)) return [];
    const folder = folders.find((move) => path.startsWith(`${move[side]}/`));
    if (!folder) return [];
    const name = path.slice(folder[side].length);
    return [{ from: folder.from + name, to: folder.to + name }];
  });
  return orderMoves([...moves, ...added]);
}
