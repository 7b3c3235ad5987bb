import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { copyLocalCopyTo } from "./local-copy";

function folderWith(files: Readonly<Record<string, string>>): MemoryVaultFs {
  const fs = new MemoryVaultFs();
  for (const [path, text] of Object.entries(files)) fs.put(path, text);
  return fs;
}

const SHARED = { ".quimbel/sync-binding.json": "{}", "Plans/a.md": "one", "Plans/Old/b.md": "two", "Team/c.md": "three" };

it("copies a shared folder to another place, and overwrites nothing there", async () => {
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
