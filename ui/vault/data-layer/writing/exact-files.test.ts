import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { fileExistsExactly, readFileExactly } from "./exact-files";

const check = () => {};

it("reads a file whole or not at all", async () => {
  const fs = new MemoryVaultFs({ "a/b.json": "four" });
  expect((await readFileExactly(fs, "a/b.json", 4, check))?.length).toBe(4);
  expect(await readFileExactly(fs, "a/c.json", 4, check)).toBeNull();
  await expect(readFileExactly(fs, "a/b.json", 3, check)).rejects.toMatchObject({ code: "collision" });
});

it("takes a name in another letter case for another file", async () => {
  const fs = new MemoryVaultFs({ "Art/Sketch.md": "x" }, { caseFolding: true });
  const exists = (path: string) => fileExistsExactly(fs, path, check);
  expect(await Promise.all(["Art/Sketch.md", "art/Sketch.md", "Art/sketch.md"].map(exists))).toEqual([
    true,
    false,
    false,
  ]);
});
