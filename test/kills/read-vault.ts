import { readdir, readFile } from "node:fs/promises";
import path from "node:path";

/** The texts of all files by their paths; without those the application keeps for itself if `hidden` is false. */
export async function readVault(root: string, { hidden = true } = {}): Promise<Map<string, string>> {
  const texts = new Map<string, string>();
  const read = async (folder: string): Promise<void> => {
    // What moves meanwhile is found in the next look.
    for (const entry of await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => [])) {
      if (!hidden && entry.name.startsWith(".")) continue;
      const name = path.posix.join(folder, entry.name);
      if (entry.isDirectory()) await read(name);
      else
        await readFile(path.join(root, name), "utf8").then(
          (text) => texts.set(name, text),
          () => {},
        );
    }
  };
  await read("");
  return texts;
}
