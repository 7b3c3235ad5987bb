/*
 * Compares renaming a folder through the data layer with renaming it through the file system and
 * then reading each file in it. Both sides work on one vault and swap the folder between two
 * names, so that each run has something to rename and the notes needn't be written anew.
 */
import type { Bench } from "./bench";
import { withBenchVault } from "./vault/bench-vault";

const FILES = 10_000;

/** Renaming a folder of many notes, against renaming it on the disk and reading what it holds. */
export default async function measure(bench: Bench): Promise<void> {
  const paths = Array.from({ length: FILES }, (_, number) => `Folder/${number % 100}/Note ${number}.md`);
  const notes = paths.map((path, number) => ({ path, body: `See [[Note ${(number * 7) % FILES}]].\n` }));
  await withBenchVault(bench, notes, async ({ data, fs, medianOfChanges }) => {
    let name = "Folder";
    const reference = await bench.median(async () => {
      const next = name === "Folder" ? "Moved" : "Folder";
      await fs.renameDir(name, next);
      name = next;
      for await (const { kind, path } of fs.walk(name)) if (kind === "file") await fs.read(path);
    }, 3);
    // An odd number of runs leaves the folder as "Moved"; the data layer's turn has to begin with
    // the name the vault was made with.
    if (name !== "Folder") await fs.renameDir(name, "Folder");
    name = "Folder";
    const ours = await medianOfChanges(async () => {
      const next = name === "Folder" ? "Moved" : "Folder";
      await data.renameFolder(name, next);
      name = next;
    });
    bench.row(`rename a folder of ${FILES.toLocaleString("en")} notes`, ours, reference);
  });
}
