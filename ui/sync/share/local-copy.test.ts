/*
 * Tests copying a shared folder elsewhere and removing it from the device, on file systems in
 * memory. Most build on `SHARED`, wrap single operations to make them fail or do something in
 * between, and then compare all the texts that are left.
 */
import { expect, it } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { copyLocalCopyTo, removeLocalCopyFiles } from "./local-copy";
import { MountedVault } from "./mounted-vault";

function folderWith(files: Readonly<Record<string, string>>): MemoryVaultFs {
  const fs = new MemoryVaultFs();
  for (const [path, text] of Object.entries(files)) fs.put(path, text);
  return fs;
}

const SHARED = {
  ".quimbel/sync-binding.json": "{}",
  "Plans/a.md": "one",
  "Plans/Old/b.md": "two",
  "Team/c.md": "three",
};

it("copies a shared folder to another place, and overwrites nothing there", async () => {
  // One file is there already, and a file stands where the folder "Team" has to go, which keeps
  // "Team/c.md" out as well. That leaves "Plans/Old/b.md" as the one copy.
  const there = folderWith({ "Plans/a.md": "mine", Team: "a file" });
  expect(await copyLocalCopyTo(folderWith(SHARED), there)).toEqual({
    filesCopied: 1,
    collisions: [
      { path: "Plans/a.md", reason: "Destination entry already exists" },
      { path: "Team", reason: "A file already exists where a folder is required" },
    ],
    failures: [{ path: "Team/c.md", reason: "Parent folder could not be exported" }],
  });
  expect(there.texts()).toEqual({ "Plans/a.md": "mine", "Plans/Old/b.md": "two", Team: "a file" });
});

it("copies no shared folder into itself, where the copy would be shared, too", async () => {
  const here = folderWith(SHARED);
  // The destination is a view of "Plans/Old" in the same storage, so the mark written there shows
  // up in the source. The last check proves that it was deleted again.
  const { fs: inside } = new MountedVault(new PlainVault(here), () => "Plans/Old");
  const there = Object.assign(inside, { mkdir: async () => {} });
  await expect(copyLocalCopyTo(here, there)).rejects.toThrow("outside this folder");
  expect(here.texts()).toEqual(SHARED);
});

it("removes a shared folder as a whole, and keeps what it is known by while a file stays", async () => {
  const fs = folderWith(SHARED);
  // "Team/c.md" can't be deleted, so its folder isn't empty and fails after it. As something is
  // left, the binding file has to stay until a second run succeeds.
  const stubborn = {
    list: fs.list.bind(fs),
    deleteDir: fs.deleteDir.bind(fs),
    delete: async (path: string) => {
      if (path === "Team/c.md") throw new Error("In use");
      await fs.delete(path);
    },
  };
  const nothing = new Set<string>();
  expect((await removeLocalCopyFiles(stubborn, nothing)).map(({ path }) => path)).toEqual(["Team/c.md", "Team"]);
  expect(Object.keys(fs.texts()).sort()).toEqual([".quimbel/sync-binding.json", "Team/c.md"]);
  expect(await removeLocalCopyFiles(fs, nothing)).toEqual([]);
  expect(fs.texts()).toEqual({});
});

it("removes also what the window puts there meanwhile", async () => {
  const fs = folderWith({ ...SHARED, ".quimbel/versions/a": "old" });
  // Holds one entry, so only the first attempt on the folder fails and leaves a new file. The next
  // pass has to list again to find it.
  const late = ["late"];
  const busy = {
    list: fs.list.bind(fs),
    delete: fs.delete.bind(fs),
    async deleteDir(path: string) {
      const text = path === ".quimbel/versions" ? late.pop() : undefined;
      if (text !== undefined) {
        fs.put(`${path}/b`, text);
        throw new Error("directory not empty");
      }
      await fs.deleteDir(path);
    },
  };
  expect(await removeLocalCopyFiles(busy, new Set())).toEqual([]);
  expect(fs.texts()).toEqual({});
});

it("leaves what nobody else has, with the files that belong to it", async () => {
  // "b.ink.json" isn't among the unsent paths below: it stays because it belongs to the note
  // beside it.
  const own = { "My list.md": "mine", "Plans/Old/b.md": "two, and mine", "Plans/Old/b.ink.json": "{}" };
  const fs = folderWith({ ...SHARED, ...own, ".DS_Store": "" });
  expect(await removeLocalCopyFiles(fs, new Set(["My list.md", "Plans/Old/b.md"]))).toEqual([]);
  expect(fs.texts()).toEqual(own);
  expect(await fs.stat("Team")).toBeNull();
});
