/*
 * Answers the calls of the mobile files plug-in out of one folder on the computer's own disk. A
 * call joins its path to that folder and goes to the matching function of `node:fs`. The finished
 * plug-in is then wrapped once more, so that rejections leave with a code of the shell's instead
 * of Node's.
 */
import { copyFile, mkdir, readdir, readFile, rename, rm, rmdir, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import type { MobileFileInfo, MobileFilesPlugin } from "../../platform/mobile/mobile-files";

/** What a phone's shell does, with a folder of Node, for tests. */
export function nodeMobileFiles(folder: string): MobileFilesPlugin {
  const at = (name: string) => path.join(folder, name);
  const infoOf = async (file: string): Promise<MobileFileInfo> => {
    const info = await stat(file);
    return { type: info.isDirectory() ? "directory" : "file", size: info.size, mtime: Math.round(info.mtimeMs) };
  };
  const plugin: MobileFilesPlugin = {
    readdir: async (place) => {
      const names = await readdir(at(place.path));
      // The entries are looked up side by side. One that vanishes between the listing and its
      // `stat` makes the whole listing fail with "not-found".
      const files = names.map(async (name) => ({ name, ...(await infoOf(path.join(at(place.path), name))) }));
      return { files: await Promise.all(files) };
    },
    readFile: async (place) => ({ data: await readFile(at(place.path), "base64") }),
    async writeFile(request) {
      // Node's `writeFile` doesn't make missing folders; without this a first file in a new folder
      // would fail with ENOENT.
      await mkdir(path.dirname(at(request.path)), { recursive: true });
      await writeFile(at(request.path), request.data, "base64");
    },
    deleteFile: (place) => rm(at(place.path)),
    mkdir: (place) => mkdir(at(place.path), { recursive: true }),
    // Without `recursive`, a folder that still holds something is refused, which reaches the
    // caller as "failed".
    rmdir: ({ path: name, recursive }) => (recursive ? rm(at(name), { recursive }) : rmdir(at(name))),
    rename: ({ from, to }) => rename(at(from), at(to)),
    copy: ({ from, to }) => copyFile(at(from), at(to)),
    stat: (place) => infoOf(at(place.path)),
  };
  // The shell has words of its own for these two.
  const codes: Readonly<Record<string, string>> = { ENOENT: "not-found", EEXIST: "already-exists" };
  const told = Object.entries(plugin).map(([name, call]) => [
    name,
    (request: never) =>
      (call as (request: never) => Promise<unknown>)(request).catch((error: NodeJS.ErrnoException) => {
        // ENOENT becomes "not-found"; a code outside the table, such as EACCES, becomes "failed".
        // The message stays Node's.
        throw Object.assign(new Error(error.message), { code: codes[error.code ?? ""] ?? "failed" });
      }),
  ]);
  return Object.fromEntries(told) as MobileFilesPlugin;
}
