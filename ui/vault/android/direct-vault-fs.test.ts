/*
 * Tests the vault file system over direct access, with an in-memory disk behind a test plug-in.
 * The contract shared with other vault file systems runs first, followed by cases for interrupted
 * writes, hashes, lost storage, writer grants, batches and odd names. Several cases replace a
 * method of the plug-in after opening, or read its list of calls, so they depend on both objects
 * that `open` returns.
 */
import { describe, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { sweepUnfinishedWrites } from "../../../shared/fs/sweep";
import { describeVaultFs } from "../../../shared/fs/test-contract";
import { sha256Hex } from "../../../shared/json/digest";
import { AndroidDirectVaultFs } from "./direct-vault-fs";
import { createTestDirect, ROOT_ID } from "./test-direct";

const bytes = (text: string) => new TextEncoder().encode(text);

function open(disk: MemoryVaultFs) {
  const direct = createTestDirect(disk);
  return { direct, fs: new AndroidDirectVaultFs(direct, ROOT_ID) };
}

describeVaultFs("a folder of Android's shared storage", async () => open(new MemoryVaultFs()), {
  checksIdentity: false,
  caseFolding: false,
});

describe("a vault in shared storage", () => {
  it("keeps every file whole when it is killed while it writes", async () => {
    const old = { "a.md": "the old text" };
    // Stops the disk at step 1, then 2 and so on, until a write finishes before its stop. The
    // write is thus cut at one step after another, without the test knowing how many there are.
    for (let step = 1, isFinished = false; !isFinished; step++) {
      const disk = new MemoryVaultFs(old);
      // Gives false when the stop is reached; the race below gives true if the write is done
      // first.
      const killed = disk.stopAt(step).then(() => false);
      isFinished = await Promise.race([
        killed,
        open(disk)
          .fs.write("a.md", bytes("new"))
          .then(() => true),
      ]);
      const next = disk.restart();
      const texts = next.texts();
      // A cut write may leave the old text or the new one, but no mixture and no missing file. A
      // finished write must show the new one.
      expect(isFinished ? ["new"] : ["the old text", "new"]).toContain(texts["a.md"]);
      // Runs on what the cut left behind, and must not fail on it. The texts were taken before, so
      // they show the state without its help.
      await sweepUnfinishedWrites(open(next).fs);
    }
  });

  it("refuses content with another hash before it replaces anything", async () => {
    const disk = new MemoryVaultFs({ "a.md": "old" });
    const { fs, direct } = open(disk);
    // The first hash belongs to other content. The second is right but in capitals, which must
    // make no difference.
    const [refused, written] = await Promise.allSettled([
      fs.writeVerified("a.md", bytes("new"), sha256Hex("other")),
      fs.writeVerified("b.md", bytes("b"), sha256Hex("b").toUpperCase()),
    ]);
    expect([refused.status, written.status]).toEqual(["rejected", "fulfilled"]);
    expect(disk.texts()).toEqual({ "a.md": "old", "b.md": "b" });
    // Three characters are no SHA-256, so this is refused for its form and not for a mismatch.
    await expect(fs.writeVerified("a.md", bytes("new"), "abc")).rejects.toThrow("Invalid SHA-256");
    // Here the plug-in claims success but reports the hash of something else; its answer has to be
    // compared too.
    direct.commitVerifiedWrite = async () => ({ sha256: sha256Hex("else"), size: 4, lastModified: 1 });
    await expect(fs.write("a.md", bytes("new"))).rejects.toThrow("Direct verified write hash mismatch for a.md");
  });

  it("asks nothing of a storage that is away, but whether it is back", async () => {
    const { fs, direct } = open(new MemoryVaultFs({ "a.md": "a" }));
    const heard = vi.fn();
    fs.onStorageAvailabilityChange(heard);
    direct.readFile = () => Promise.reject(Object.assign(new Error("gone"), { code: "temporarily-unavailable" }));
    // Both reads fail, yet the listener is called once: it hears of a change, not of each failure.
    for (let turn = 0; turn < 2; turn++) {
      await expect(fs.read("a.md")).rejects.toMatchObject({ name: "VaultStorageUnavailableError" });
    }
    expect(heard).toHaveBeenCalledOnce();
    // Emptied to show that the next `stat` is turned away without reaching the plug-in.
    direct.calls.length = 0;
    await expect(fs.stat("a.md")).rejects.toMatchObject({ name: "VaultStorageUnavailableError" });
    expect(direct.calls).toEqual([]);
    // The probe is what opens the way again. `stat` follows because `readFile` is still the
    // failing replacement.
    expect(await fs.probeStorageAvailability()).toEqual({ kind: "available" });
    expect(await fs.stat("a.md")).toMatchObject({ size: 1 });
  });

  it("carries its right to write and its urgency with every call", async () => {
    const { fs, direct } = open(new MemoryVaultFs({ "a.md": "a" }));
    // Made before the grant is acquired, yet its call carries "grant-1", so the grant has to be
    // read at call time and not when the scope is made.
    const background = fs.createBackgroundIoScope();
    await fs.acquireWriterGrant();
    await background.stat("a.md");
    expect(direct.calls.at(-1)).toEqual([
      "stat",
      { rootId: ROOT_ID, path: "a.md", background: true, writerGrantId: "grant-1" },
    ]);
    // A grant of 129 characters is too long to be accepted, even from the plug-in itself.
    direct.acquireWriterGrant = async () => ({ version: 1, grantId: "x".repeat(129) });
    await expect(fs.acquireWriterGrant()).rejects.toThrow("Invalid native writer grant");
  });

  it("looks at many files in few calls, and lists folder by folder where it must", async () => {
    const names = Array.from({ length: 70 }, (_, index) => `${index}.md`);
    const { fs, direct } = open(new MemoryVaultFs(Object.fromEntries(names.map((name) => [name, "x"]))));
    // The 71 names go out in three calls. "gone.md" gets no entry in the result, which leaves 70.
    expect((await fs.statMany([...names, "gone.md"])).size).toBe(70);
    expect(direct.calls.map(([name]) => name)).toEqual(Array(3).fill("statManyExact"));
    const lists = await fs.listMany(["", ""]);
    const listDirs = vi.fn(() => Promise.reject(Object.assign(new Error("no"), { code: "UNIMPLEMENTED" })));
    direct.listDirs = listDirs;
    // Listing folder by folder must give the same lists as the batch did. The missing method is
    // tried once and not again for the second request.
    expect([await fs.listMany(["", ""]), await fs.listMany(["", ""])]).toEqual([lists, lists]);
    expect(listDirs).toHaveBeenCalledOnce();
  });

  it("shows the other files of a folder in which one has an odd name", async () => {
    const { fs, direct } = open(new MemoryVaultFs());
    const file = { kind: "file", size: 1, lastModified: 1 } as const;
    direct.listDir = async () => ({
      entries: [
        { path: "Cafe\u0301.md", ...file },
        { path: "a.md", ...file },
      ],
    });
    expect(await fs.listMany([""])).toHaveLength(1);
    // Listing puts up with an odd name, but a request for one is refused: a slash at the end, an
    // empty or "." segment, a backslash, a decomposed accent.
    for (const path of ["a/", "a//b", "./a", "a\\b", "Cafe\u0301.md"]) {
      await expect(fs.read(path)).rejects.toMatchObject({ name: "PathIdentityError" });
    }
  });
});
