import type { IVaultFs } from "../../../shared/fs/types";
import { foldCase } from "../records/path-kinds";

/**
 * Whether nothing is at the path, but something at one that differs in letter case or Unicode form alone. There the
 * absence of a file says nothing, and some storages would write into the other one.
 */
export async function hasCaseAliasPath(fs: Pick<IVaultFs, "list">, path: string): Promise<boolean> {
  let folder = "";
  for (const name of path.split("/")) {
    const wanted = folder === "" ? name : `${folder}/${name}`;
    let isFolder = false;
    let hasAlias = false;
    let isThere = false;
    for await (const entry of fs.list(folder, { includeSymbolicLinks: true })) {
      if (entry.path === wanted) {
        isThere = true;
        isFolder = entry.kind === "dir" && !entry.symbolicLink;
      } else if (!entry.symbolicLink && foldCase(entry.path) === foldCase(wanted)) hasAlias = true;
    }
    if (!isThere) return hasAlias;
    if (!isFolder) return false;
    folder = wanted;
  }
  return false;
}
