import { existsSync, mkdirSync } from "node:fs";
import path from "node:path";

/**
 * Makes a folder with missing parents, and gives the first that it made. Of a disk that can only be read, Node says then that
 * the folder isn't there; the error of this tells the truth.
 */
export function makeFolder(folder: string, mode?: number, mkdir = mkdirSync): string | undefined {
  try {
    return mkdir(folder, { recursive: true, mode });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    let missing = path.resolve(folder);
    const { root } = path.parse(missing);
    while (missing !== root && !existsSync(path.dirname(missing))) missing = path.dirname(missing);
    // Asked for this one alone, the system says what is the matter.
    mkdir(missing, { mode });
    throw error;
  }
}
