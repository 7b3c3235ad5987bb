import { readdir } from "node:fs/promises";
import path from "node:path";
import { compareText } from "../../../../shared/json/values";

/** All files below a folder, as paths from it with "/" between their steps. */
export async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)).replaceAll(path.sep, "/"))
    .sort(compareText);
}
