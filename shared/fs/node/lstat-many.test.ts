/*
 * Compares what `lstatMany` tells of a long list, once a worker thread answers, with the system's
 * own answer for each path.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, it } from "vitest";
import { lstatMany } from "./lstat-many";

it("says the same of many entries in a thread as the system does of each", async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "quimbel-lstat-"));
  try {
    const at = (name: string) => path.join(folder, name);
    fs.writeFileSync(at("file"), "four");
    fs.mkdirSync(at("folder"));
    fs.symlinkSync(at("file"), at("link"));
    // The first three exist. The others are absent, lie below a plain file or have 400 characters,
    // which all must give `null`.
    const names = ["file", "folder", "link", "missing", "file/below", "long".repeat(100)];
    const paths = Array.from({ length: 1_200 }, (_, index) => at(names[index % names.length]!));
    // Only the way without a thread gives real `fs.Stats`. The first 1,200 looks already exceed
    // the 1,000 that start one.
    let found = await lstatMany(paths);
    // A thread starts beside the first looks.
    while (found[0] instanceof fs.Stats) found = await lstatMany(paths);
    expect(found).toHaveLength(paths.length);
    for (const [index, seen] of found.entries()) {
      const stats = index % names.length < 3 ? fs.lstatSync(paths[index]!) : null;
      const read = (of: typeof seen) =>
        of && !(of instanceof Error)
          ? [of.mode, of.size, of.mtimeMs, of.ctimeMs, of.ino, of.isFile(), of.isDirectory(), of.isSymbolicLink()]
          : of;
      expect(read(seen!)).toEqual(read(stats));
    }
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});
