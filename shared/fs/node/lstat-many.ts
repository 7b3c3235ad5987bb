import fs from "node:fs";

/**
 * Examines many entries at once, without following links: `null` where nothing is, and the error where that can't be
 * told. One promise for all takes a third of the time of one for each.
 */
export function lstatMany(paths: readonly string[]): Promise<(fs.Stats | null | NodeJS.ErrnoException)[]> {
  return new Promise((resolve) => {
    const found = new Array<fs.Stats | null | NodeJS.ErrnoException>(paths.length);
    let left = paths.length;
    if (left === 0) resolve(found);
    paths.forEach((path, index) => {
      fs.lstat(path, (error, stats) => {
        found[index] = error ? (isMissing(error) ? null : error) : stats;
        if (--left === 0) resolve(found);
      });
    });
  });
}

/** Whether an error says that nothing is there, as where the disk can hold no entry with so long a name. */
export function isMissing(error: unknown): boolean {
  const code = codeOf(error);
  return code === "ENOENT" || code === "ENOTDIR" || code === "ENAMETOOLONG";
}

export function codeOf(error: unknown): unknown {
  return (error as { code?: unknown } | null)?.code;
}
