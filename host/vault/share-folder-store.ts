import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";

/** Remembers the folder under which the folders of shared workspaces are made. */
export interface ShareFolderStore {
  read(): Promise<string | null>;
  write(folder: string): Promise<void>;
  clear(): Promise<void>;
}

export function shareFolderStore(file: string): ShareFolderStore {
  return {
    async read() {
      try {
        const content = JSON.parse(await readFile(file, "utf8"));
        return typeof content?.path === "string" ? content.path : null;
      } catch {
        // Asking once more where shared files go does no harm.
        return null;
      }
    },
    async write(folder) {
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, JSON.stringify({ path: folder }));
    },
    clear: () => rm(file, { force: true }),
  };
}
