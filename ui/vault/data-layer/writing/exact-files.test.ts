/*
 * Reads from a storage in memory: a file of exactly the permitted size comes back, a missing one
 * gives null, and one byte too many is a collision.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { readFileExactly } from "./exact-files";

const check = () => {};

it("reads a file whole or not at all", async () => {
  const fs = new MemoryVaultFs({ "a/b.json": "four" });
  expect((await readFileExactly(fs, "a/b.json", 4, check))?.length).toBe(4);
  expect(await readFileExactly(fs, "a/c.json", 4, check)).toBeNull();
  await expect(readFileExactly(fs, "a/b.json", 3, check)).rejects.toMatchObject({ code: "collision" });
});
