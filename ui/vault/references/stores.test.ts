/*
 * Tests ReferenceCacheFiles and referenceShard on a vault in memory. cacheOf wraps a MemoryVaultFs
 * in a write callback that notes each file name and then really writes, so a test can check both
 * which files were touched and what loads back.
 */
import { describe, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { ReferenceCacheFiles, referenceShard } from "./cache-files";
import type { ReferenceSourceRecord } from "./records";

/**
 * The revision has the 64 hexadecimal digits that readReferenceRecords asks for. Without a size,
 * both file fields are left out, not set to undefined.
 */
function recordOf(path: string, sourceSize?: number): ReferenceSourceRecord {
  const source = { path, ownerPath: path, title: path, format: "markdown" } as const;
  const file = sourceSize === undefined ? {} : { sourceSize, sourceModifiedAt: 7 };
  return { source, revision: "a".repeat(64), references: [], specifications: [], unsupported: false, ...file };
}

/**
 * Walks to the end, so an error in the middle of loading rejects this promise.
 */
async function pathsOf(records: AsyncIterable<ReferenceSourceRecord>): Promise<string[]> {
  const paths: string[] = [];
  for await (const { source } of records) paths.push(source.path);
  return paths;
}

describe("reference records as files of the vault", () => {
  const FOLDER = ".quimbel/state/file-references-v1";

  function cacheOf(fs: MemoryVaultFs) {
    const written: string[] = [];
    const write = async (path: string, bytes: Uint8Array) => {
      // Cuts off the folder and its slash, which leaves "47.json".
      written.push(path.slice(FOLDER.length + 1));
      await fs.write(path, bytes);
    };
    return { cache: new ReferenceCacheFiles({ fs, write, epoch: () => 1 }), written };
  }

  // The numbers are fixed on purpose: if a path moved to another shard, records already saved
  // would be looked for in the wrong file.
  it.each([
    ["notes/a.md", 101],
    ["a.md", 47],
    ["Projects/Plan.md", 70],
    ["Inbox/Café.md", 56],
    ["abc", 11],
  ])("puts %s where every version looks for it", (path, shard) => {
    expect(referenceShard(path)).toBe(shard);
  });

  it("rewrites only what changed, and gives everything back", async () => {
    const fs = new MemoryVaultFs();
    const { cache, written } = cacheOf(fs);
    await cache.save([recordOf("notes/a.md"), recordOf("a.md")], []);
    // Deleting a.md rewrites shard 47 alone. That is why 47.json is listed twice below and
    // 101.json, which holds notes/a.md, once.
    await cache.save([], ["a.md"]);
    // The files of one save are written side by side.
    expect(written.sort()).toEqual(["101.json", "47.json", "47.json"]);
    expect(await pathsOf(cache.loadRecords())).toEqual(["notes/a.md"]);
    await cache.saveProgress(["b.md"]);
    expect(await cache.loadProgress()).toEqual({ pending: ["b.md"] });
  });

  it("looks for all its files at once, for the first rename of a start waits for that", async () => {
    const fs = new MemoryVaultFs();
    const look = vi.spyOn(fs, "statMany");
    await pathsOf(cacheOf(fs).cache.loadRecords());
    expect(look).toHaveBeenCalledOnce();
  });

  it("tells of a damaged file, and replaces it with the next save", async () => {
    // Two kinds of damage: the first file isn't JSON, the second parses but is refused for its
    // content. a.md belongs to shard 47, so saving it replaces the torn file.
    const fs = new MemoryVaultFs({
      [`${FOLDER}/47.json`]: "{ torn",
      [`${FOLDER}/progress.json`]: '{"version":2,"pending":[]}',
    });
    const { cache } = cacheOf(fs);
    await expect(pathsOf(cache.loadRecords())).rejects.toThrow();
    await expect(cache.loadProgress()).rejects.toThrow("Invalid reference progress");
    await cache.save([recordOf("a.md")], []);
    expect(await pathsOf(cache.loadRecords())).toEqual(["a.md"]);
  });
});
