import { joinPath, splitPath } from "../../../shared/fs/paths";

/** Files beside a note end in two parts, by which they belong to it. */
const ENDING = /^(.+?)((?:\.(?:canvas|blocks|ink|links|outline)\.json|\.sync-conflict\.md|\.[^.]+)?)$/is;

/** The first path beside this one that isn't taken. */
export function freePathBeside(path: string, isTaken: (path: string) => boolean): string {
  const { subdir, filename } = splitPath(path);
  const [, stem = filename, ending = ""] = ENDING.exec(filename) ?? [];
  for (let number = 2; ; number += 1) {
    const free = joinPath(subdir, `${stem}-${number}${ending}`);
    if (!isTaken(free)) return free;
  }
}
