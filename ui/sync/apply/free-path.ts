import { joinPath, splitPath } from "../../../shared/fs/paths";
import type { ManifestStore } from "../records/manifest";
import { foldCase } from "../records/path-kinds";

/** Files beside a note end in two parts, by which they belong to it. */
const ENDING = /^(.+?)((?:\.(?:canvas|blocks|ink|links|outline)\.json|\.sync-conflict\.md|\.[^.]+)?)$/is;

/** The first path beside this one that no file has, here or on the server, and that nothing is about to take. */
export function freePathBeside(
  manifest: ManifestStore,
  path: string,
  isPromised: (path: string) => boolean = () => false,
): string {
  const { subdir, filename } = splitPath(path);
  const [, stem = filename, ending = ""] = ENDING.exec(filename) ?? [];
  const taken = [...manifest.entries()].flatMap((entry) => (entry.path === null ? [] : [foldCase(entry.path)]));
  for (let number = 2; ; number += 1) {
    const free = joinPath(subdir, `${stem}-${number}${ending}`);
    const folded = foldCase(free);
    const isTaken =
      manifest.at(free) !== undefined ||
      manifest.head(free)?.file != null ||
      // Another folder may be spelled like this one but for letter case: only whole paths tell.
      taken.some((other) => other === folded || other.startsWith(`${folded}/`));
    if (!isTaken && !isPromised(free)) return free;
  }
}
