/*
 * Runs `walkVaultFiles` over a small vault in memory and checks which files come out, which
 * folders are listed and how a walk ends early. `walked` gathers the paths of a whole walk with
 * shared defaults, while tests that step in midway drive the generator themselves. `batched` puts
 * `listMany` in front of the same vault, so that both ways of listing are held to the same
 * results.
 */
import { describe, expect, it } from "vitest";
import { MemoryVaultFs } from "./memory-vault-fs";
import type { IVaultFs, VaultFsEntry } from "./types";
import { type WalkVaultFilesOptions, walkVaultFiles } from "./walk";

/**
 * Four of the six files should come out: `.git` is left out as a folder, so `.git/config` is never
 * reached, and `a/skip.tmp` goes by its ending.
 */
const files = { "b.md": "b", "a/1.md": "1", "a/x/2.md": "2", ".git/config": "", "a/skip.tmp": "", "c/3.md": "3" };
const ignored = (path: string) => path === ".git" || path.endsWith(".tmp");

/** The same vault, but listed in batches. */
function batched(fs: MemoryVaultFs): Pick<IVaultFs, "list" | "listMany"> {
  const collect = async (folder: string) => {
    const entries: VaultFsEntry[] = [];
    for await (const entry of fs.list(folder)) entries.push(entry);
    return entries;
  };
  // `Promise.all` keeps the listings in the order of the folders, as `listMany` promises.
  return { list: fs.list.bind(fs), listMany: (folders) => Promise.all(folders.map(collect)) };
}

async function walked(options: Partial<WalkVaultFilesOptions> & Pick<WalkVaultFilesOptions, "fs">): Promise<string[]> {
  const paths: string[] = [];
  for await (const entry of walkVaultFiles({ roots: [""], ignored, ...options })) paths.push(entry.path);
  return paths;
}

describe("walkVaultFiles", () => {
  it.each([
    ["one by one", (fs: MemoryVaultFs) => fs],
    ["in batches", batched],
  ])("gives the files below its roots, listing folders %s", async (_, open) => {
    const fs = open(new MemoryVaultFs(files));
    // Sorted, since the order across folders isn't checked here. The next line does check it:
    // roots are walked in the order given.
    expect((await walked({ fs })).sort()).toEqual(["a/1.md", "a/x/2.md", "b.md", "c/3.md"]);
    expect(await walked({ fs, roots: ["c", "a/x"] })).toEqual(["c/3.md", "a/x/2.md"]);
  });

  it("never reads an ignored folder", async () => {
    const fs = new MemoryVaultFs(files);
    const listed: string[] = [];
    fs.beforeStep = (step) => void listed.push(step.path);
    await walked({ fs });
    expect(listed.sort()).toEqual(["", "a", "a/x", "c"]);
  });

  it("lets others run while it goes through many files", async () => {
    // Not each pause of the walk is a round of its own in the event loop.
    const many = Object.fromEntries(Array.from({ length: 1280 }, (_, index) => [`${index}.md`, ""]));
    let turns = 0;
    let walking = true;
    const count = () => {
      turns++;
      if (walking) setImmediate(count);
    };
    setImmediate(count);
    await walked({ fs: new MemoryVaultFs(many) });
    walking = false;
    // A pause after every 64 of 1280 entries makes 20 pauses; half as many rounds are enough.
    expect(turns).toBeGreaterThanOrEqual(10);
  });

  it("stops when it is cancelled or its scope is gone", async () => {
    const fs = new MemoryVaultFs(files);
    const controller = new AbortController();
    const seen: string[] = [];
    const walk = async () => {
      for await (const entry of walkVaultFiles({ fs, roots: [""], ignored, signal: controller.signal })) {
        seen.push(entry.path);
        // The walk looks at the signal before its next entry, so the second file is never handed
        // out.
        controller.abort();
      }
    };
    await expect(walk()).rejects.toMatchObject({ name: "AbortError" });
    expect(seen).toHaveLength(1);
    const checkActive = () => {
      throw new Error("another vault is open");
    };
    await expect(walked({ fs, checkActive })).rejects.toThrow("another vault is open");
  });

  it("goes on when a folder vanishes under it, but not without its root", async () => {
    const fs = new MemoryVaultFs(files);
    const walk = walkVaultFiles({ fs, roots: [""], ignored });
    // Gives `b.md`, the only file directly in the root, before any folder below is listed. So `a`
    // is deleted after it was found but before it is read.
    await walk.next();
    await fs.deleteDir("a", { recursive: true });
    const rest: string[] = [];
    for await (const entry of walk) rest.push(entry.path);
    expect(rest).toEqual(["c/3.md"]);
    await expect(walked({ fs, roots: ["a"] })).rejects.toMatchObject({ name: "NotFoundError" });
  });

  it("reads nothing from a storage that is out of reach", async () => {
    const fs = new MemoryVaultFs(files);
    const storageAvailability = () => ({ kind: "recovery-required", since: 1 }) as const;
    // `Object.assign` changes `fs` itself, so `fs.steps` below counts what the walk asked of it.
    const away = Object.assign(fs, { storageAvailability });
    await expect(walked({ fs: away })).rejects.toThrow("Vault storage is recovery-required");
    expect(fs.steps).toBe(0);
  });
});
