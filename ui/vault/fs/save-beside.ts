import { isErrorNamed } from "../../../shared/fs/errors";
import { folderOf, joinPath } from "../../../shared/fs/paths";
import type { RawFileOperations } from "../data-layer/operations/raw-files";

export type SavingVault = Pick<RawFileOperations, "statFile" | "writeFileNew">;

const MAX_NAMES = 999;

/** Saves what was made of a file beside it, under a name that no other file has. Gives its path. */
export async function saveBeside(
  vault: SavingVault,
  neighbour: string,
  filename: string,
  content: Uint8Array,
): Promise<string> {
  const folder = folderOf(neighbour);
  let tried = 0;
  for (const name of numberedNames(filename)) {
    if (tried++ >= MAX_NAMES) break;
    const path = joinPath(folder, name);
    // A failure to look says nothing about the name, and ends this. So does any other failure to write.
    if (await vault.statFile(path)) continue;
    try {
      await vault.writeFileNew(path, content, neighbour);
      return path;
    } catch (error) {
      // Somebody else took the name in the meantime.
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    }
  }
  throw new Error("No free file name is available.");
}

/** "plan.txt", "plan (2).txt", "plan (3).txt" and so on, without an end. */
export function* numberedNames(filename: string): Generator<string> {
  yield filename;
  const dot = filename.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [filename.slice(0, dot), filename.slice(dot)] : [filename, ""];
  for (let number = 2; ; number++) yield `${stem} (${number})${extension}`;
}
