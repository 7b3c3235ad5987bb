import type { IVaultFs } from "./types";

/** Storages that move files alone also take long for each. */
const FILES_AT_ONCE = 8;

/**
 * Moves a folder where the storage can't do that in one step: file by file, each of which is whole in one place or the
 * other at any moment. When a step fails, what was moved goes back.
 */
export async function moveFolderByFiles(fs: IVaultFs, from: string, to: string): Promise<void> {
  if (from.toLowerCase() === to.toLowerCase()) {
    // Both names may lead to one folder.
    const between = `${to}-${Date.now().toString(36)}`;
    await moveFolderByFiles(fs, from, between);
    try {
      return await moveFolderByFiles(fs, between, to);
    } catch (error) {
      await moveFolderByFiles(fs, between, from).catch(() => {});
      throw error;
    }
  }
  const folders = [from];
  const files: string[] = [];
  for await (const { kind, path } of fs.walk(from)) (kind === "dir" ? folders : files).push(path);
  const newPath = (path: string) => to + path.slice(from.length);
  const moved: string[] = [];
  try {
    for (const folder of folders) await fs.mkdir(newPath(folder));
    const moveNext = async () => {
      for (let file = files.shift(); file !== undefined; file = files.shift()) {
        await fs.rename(file, newPath(file), { isNew: true });
        moved.push(file);
      }
    };
    const stop = (error: unknown) => {
      files.length = 0;
      throw error;
    };
    const moves = await Promise.allSettled(Array.from({ length: FILES_AT_ONCE }, () => moveNext().catch(stop)));
    for (const move of moves) if (move.status === "rejected") throw move.reason;
  } catch (error) {
    for (const file of moved) await fs.rename(newPath(file), file, { isNew: true }).catch(() => {});
    await removeIfEmpty(fs, folders.map(newPath));
    throw error;
  }
  await removeIfEmpty(fs, folders);
}

/** What another program has put there meanwhile stays, with its folder. `folders` has each before those in it. */
async function removeIfEmpty(fs: IVaultFs, folders: readonly string[]): Promise<void> {
  for (const folder of folders.toReversed()) await fs.deleteDir(folder).catch(() => {});
}
