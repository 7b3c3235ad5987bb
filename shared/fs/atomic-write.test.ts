/*
 * Runs atomic writes on a storage in memory, ends or fails them on purpose, and looks at the files
 * and journal entries that are left. Most cases go through `killAtEveryStep`, which hands the
 * storage of each ended run to a `judge`; that one repairs it as the next start would and checks
 * that the target holds the old or the new text, whole. The installed journal and the set of
 * active temporary names belong to the module, not to a storage, so they have to be reset between
 * runs and tests.
 */
import { afterEach, describe, expect, it } from "vitest";
import { sha256Hex } from "../json/digest";
import { activeAtomicWriteTemps, atomicWrite, installAtomicWriteJournal, prepareAtomicWrite } from "./atomic-write";
import type { AtomicWriteJournalEntry } from "./atomic-write-types";
import { MemoryVaultFs, type MemoryVaultFsOptions } from "./memory-vault-fs";
import { recoverAtomicWriteJournal } from "./recovery";
import { sweepUnfinishedWrites } from "./sweep";

const bytes = (text: string) => new TextEncoder().encode(text);
let removeJournal: (() => void) | undefined;

// Also covers tests that fail halfway: a journal left installed would go on recording the writes
// of the next test.
afterEach(() => {
  removeJournal?.();
  activeAtomicWriteTemps.clear();
});

/** A journal that outlives the process of `fs` and dies with it. */
function keepJournal(fs: MemoryVaultFs): Map<string, AtomicWriteJournalEntry> {
  const entries = new Map<string, AtomicWriteJournalEntry>();
  removeJournal = installAtomicWriteJournal({
    async record(entry) {
      // The step comes before the map changes. When it throws, the journal still holds what it
      // held before, as with a record that never reached the disk. `clear` keeps the same order.
      await fs.step("record", entry.phase);
      entries.set(entry.tempPath, entry);
    },
    async clear(tempPath) {
      await fs.step("clear", tempPath);
      entries.delete(tempPath);
    },
  });
  return entries;
}

/** Runs `work` again and again, each time ending the process one step later, until it comes through. */
async function killAtEveryStep(
  files: Record<string, string>,
  options: MemoryVaultFsOptions & { journal: boolean },
  work: (fs: MemoryVaultFs) => Promise<unknown>,
  judge: (next: MemoryVaultFs, journal: Map<string, AtomicWriteJournalEntry>, finished: boolean) => Promise<void>,
): Promise<number> {
  // Has no upper bound: the loop ends once the work gets through before the chosen step is
  // reached.
  for (let step = 1; ; step++) {
    const fs = new MemoryVaultFs(files, options);
    const journal = options.journal ? keepJournal(fs) : new Map();
    const killed = fs.stopAt(step).then(() => "killed");
    // Work that was ended need not settle, so the race tells the two outcomes apart.
    const finished = (await Promise.race([killed, work(fs).then(() => "finished")])) === "finished";
    // A new process knows nothing of the old one's writes. If the temporary name stayed in the
    // active set, recovery would take the ended write for one still on its way and leave it alone.
    removeJournal?.();
    activeAtomicWriteTemps.clear();
    await judge(fs.restart({}), journal, finished);
    // The last round stopped nothing. If the work first comes through with the stop at step 8, it
    // took 7 steps.
    if (finished) return step - 1;
  }
}

describe("a kill at any moment", () => {
  const old = { "note.md": "the old text" };
  it.each([
    ["replaces a note", old, "the new and longer text"],
    ["shortens a note", old, "the old"],
    ["creates a note", {}, "the first text"],
    ["creates a hidden file", { "b.md": "b" }, "the first text"],
  ])("leaves every file whole when a write %s", async (_, files: Record<string, string>, content) => {
    const path = "b.md" in files ? "folder/.hidden" : "note.md";
    const whole = (text: string) => ({ ...files, [path]: text });
    // Without a journal the map stays empty and the sweep alone has to clear up. With one, each
    // record and clear is a further step at which the process can end.
    for (const journal of [false, true]) {
      const steps = await killAtEveryStep(
        files,
        { journal },
        (fs) => fs.write(path, bytes(content)),
        async (next, entries, finished) => {
          // Checked before any repair: a write that reported success must not depend on recovery.
          if (finished) expect(next.texts()).toEqual(whole(content));
          await recoverAtomicWriteJournal(next, entries);
          await sweepUnfinishedWrites(next);
          // Compares all files, so a leftover temporary file or a damaged neighbour fails as well
          // as a half-written target.
          expect([files, whole(content)]).toContainEqual(next.texts());
          expect(entries.size).toBe(0);
        },
      );
      // Guards the test itself: if the work hardly touched the storage, there would be too few
      // kills to prove anything.
      expect(steps).toBeGreaterThan(3);
    }
  });

  it.each([true, false])(
    "finishes the copy where a storage renames by copying (and tells sizes: %s)",
    async (sizes) => {
      const content = "the new and longer text";
      await killAtEveryStep(
        old,
        { journal: true, renameCopies: true },
        (fs) => fs.write("note.md", bytes(content)),
        async (next, entries) => {
          const stat = next.stat.bind(next);
          // A missing file still gives a falsy answer. One that exists claims size 0 and time 0,
          // so recovery can't tell a half-made copy by its size.
          if (!sizes) next.stat = async (path) => (await stat(path)) && { kind: "file", size: 0, modifiedAt: 0 };
          // No sweep follows here, so recovery by itself has to finish or undo the copy and remove
          // the temporary file.
          expect((await recoverAtomicWriteJournal(next, entries)).failed).toBe(0);
          expect([old, { "note.md": content }]).toContainEqual(next.texts());
        },
      );
    },
  );

  it("publishes staged content once it was committed, and proves it", async () => {
    const content = bytes("staged");
    const recoveryAuthority = { version: 1, itemReceiptId: "item", sourceEntryId: "source" } as const;
    const options = { expectedSha256: sha256Hex(content), expectedByteLength: content.length, recoveryAuthority };
    let committing = false;
    await killAtEveryStep(
      old,
      { journal: true },
      async (fs) => {
        committing = false;
        const stage = (temp: string) => fs.rawWrite(temp, content);
        const write = await prepareAtomicWrite(fs, stage, (temp, path) => fs.rename(temp, path), "note.md", options);
        // Adds a moment at which everything is staged but nothing committed. A kill here must
        // leave the old text.
        await fs.step("staged", "");
        // Set before the call, because a kill inside `commit` may go either way. Only kills before
        // this line rule out the new text.
        committing = true;
        await write.commit();
      },
      async (next, entries, finished) => {
        const { publishProofs, failed } = await recoverAtomicWriteJournal(next, entries);
        await sweepUnfinishedWrites(next);
        expect(failed).toBe(0);
        const published = next.texts()["note.md"] === "staged";
        expect(next.texts()).toEqual(published ? { "note.md": "staged" } : old);
        if (finished) expect(published).toBe(true);
        if (!committing) expect(published).toBe(false);
        // A proof is given exactly when the target holds the new text; "staged" has 6 bytes.
        expect(publishProofs.map((proof) => [proof.path, proof.byteLength])).toEqual(published ? [["note.md", 6]] : []);
        // The work never calls `finalize`, so the entry of a published write outlives recovery,
        // and the caller can still store its own record first.
        expect([...entries.values()].map((entry) => entry.phase)).toEqual(published ? ["published"] : []);
      },
    );
  });
});

describe("a failing storage", () => {
  it("keeps the old text, clears the temporary file and reports the first failure", async () => {
    for (const operation of ["rawWrite", "rename"]) {
      const fs = new MemoryVaultFs({ "note.md": "old" });
      const journal = keepJournal(fs);
      // Records fail in both rounds too, yet the rejection has to name the failed write or rename,
      // not the journal.
      fs.beforeStep = (step) => {
        if (step.operation === operation) throw new Error(`${operation} failed`);
        if (step.operation === "record") throw new Error("no room for the record");
      };
      await expect(fs.write("note.md", bytes("new"))).rejects.toThrow(`${operation} failed`);
      expect(fs.texts()).toEqual({ "note.md": "old" });
      // Neither size can be negative, so a sum of 0 means that both are empty.
      expect(journal.size + activeAtomicWriteTemps.size).toBe(0);
      removeJournal?.();
    }
  });

  it("stages nothing that it could not recover", async () => {
    const fs = new MemoryVaultFs();
    keepJournal(fs);
    // `keepJournal` passes the phase where a path usually stands, so this fails the record made
    // after staging. An ordinary write can do without its records, but a prepared one has to be
    // refused and its temporary file removed.
    fs.beforeStep = ({ operation, path }) => {
      if (operation === "record" && path === "temp-written") throw new Error("no room for the record");
    };
    const stage = (temp: string) => fs.rawWrite(temp, bytes("staged"));
    await expect(prepareAtomicWrite(fs, stage, fs.rename.bind(fs), "a.md")).rejects.toThrow("no room for the record");
    expect(fs.texts()).toEqual({});
  });
});

describe("a prepared write", () => {
  const prepare = (fs: MemoryVaultFs) =>
    prepareAtomicWrite(fs, (temp) => fs.rawWrite(temp, bytes("new")), fs.rename.bind(fs), "a.md");

  it("is committed once", async () => {
    const fs = new MemoryVaultFs();
    const write = await prepare(fs);
    await expect(write.finalize()).rejects.toThrow("Prepared atomic write cannot be finalized while staged");
    await write.commit();
    await expect(write.commit()).rejects.toThrow("Prepared atomic write is committed");
    // After a commit, giving up changes nothing: the new text stays and `finalize` still works.
    await write.abort();
    await write.finalize();
    expect(fs.texts()).toEqual({ "a.md": "new" });
    expect(activeAtomicWriteTemps.size).toBe(0);
  });

  it("can be given up", async () => {
    const fs = new MemoryVaultFs({ "a.md": "old" });
    const write = await prepare(fs);
    await write.abort();
    await expect(write.commit()).rejects.toThrow("Prepared atomic write is aborted");
    expect(fs.texts()).toEqual({ "a.md": "old" });
  });

  it.each([
    [{ expectedSha256: "abc" }, "expected hash must be SHA-256"],
    [{ expectedByteLength: -1 }, "expected byte length is invalid"],
    [
      { recoveryAuthority: { version: 1, itemReceiptId: "a", sourceEntryId: "b" } as const },
      "recovery authority is invalid",
    ],
  ])("refuses %j before it writes", async (options, message) => {
    const fs = new MemoryVaultFs();
    const prepared = prepareAtomicWrite(fs, async () => {}, fs.rename.bind(fs), "a.md", options);
    await expect(prepared).rejects.toThrow(`Prepared atomic write ${message}`);
    // Counts the steps of the storage: bad options are refused before the first one.
    expect(fs.steps).toBe(0);
  });
});

describe("journal recovery", () => {
  // A journal with one entry, by default that of a process that ended while renaming.
  const entry = (fields: Partial<AtomicWriteJournalEntry>) => {
    const tempPath = ".a.md.tmp-1";
    return new Map([[tempPath, { path: "a.md", tempPath, phase: "renaming", updatedAt: 0, ...fields } as const]]);
  };

  it("leaves content alone that isn't what was staged", async () => {
    const expected = { recoveryIntent: "publish", expectedSha256: sha256Hex("expected") } as const;
    const recoveryAuthority = { version: 1, itemReceiptId: "item", sourceEntryId: "source" } as const;
    // In the first storage the staged file has the wrong content; in the second it is gone and the
    // target doesn't match the hash either. Both count as failed, and the entry stays.
    const foreignTemp = new MemoryVaultFs({ ".a.md.tmp-1": "foreign" });
    const foreignTarget = new MemoryVaultFs({ "a.md": "foreign" });
    for (const fs of [foreignTemp, foreignTarget]) {
      const before = fs.texts();
      const entries = entry({ ...expected, recoveryAuthority });
      expect(await recoverAtomicWriteJournal(fs, entries)).toMatchObject({ recovered: 0, failed: 1 });
      expect(entries.size).toBe(1);
      expect(fs.texts()).toEqual(before);
    }
  });

  it("leaves a write alone that is on its way", async () => {
    const fs = new MemoryVaultFs();
    const journal = keepJournal(fs);
    const write = await prepareAtomicWrite(fs, (temp) => fs.rawWrite(temp, bytes("new")), fs.rename.bind(fs), "a.md");
    // Nothing ended here, so the temporary name is still active. Recovery counts the entry neither
    // way, and the commit below still finds its file.
    expect(await recoverAtomicWriteJournal(fs, journal)).toMatchObject({ recovered: 0, failed: 0 });
    await write.commit();
    expect(fs.texts()).toEqual({ "a.md": "new" });
  });

  it("never undoes what was written after the crash", async () => {
    // The target's "one" is also how the temporary text begins, so by content alone it looks like
    // a copy cut short. But it was written an hour after the entry and has to stay.
    const fs = new MemoryVaultFs({ ".a.md.tmp-1": "one two three" });
    await fs.write("a.md", bytes("one"));
    await recoverAtomicWriteJournal(fs, entry({ updatedAt: Date.now() - 3_600_000 }));
    expect(fs.texts()).toEqual({ "a.md": "one" });
  });
});

it("hands the raw write a temporary name beside the target", async () => {
  const fs = new MemoryVaultFs({ "a/b.md": "old" });
  const seen: string[] = [];
  const rawWrite = async (temp: string, data: Uint8Array) => {
    seen.push(temp);
    expect(activeAtomicWriteTemps.has(temp)).toBe(true);
    expect(await sweepUnfinishedWrites(fs)).toBe(0);
    await fs.rawWrite(temp, data);
  };
  await atomicWrite(fs, rawWrite, "a/b.md", bytes("new"));
  await atomicWrite(fs, rawWrite, "a/b.md", bytes("newer"));
  expect(seen.every((temp) => temp.startsWith("a/.b.md.tmp-"))).toBe(true);
  // Two writes of the same target get different names, so neither can overwrite what the other has
  // staged.
  expect(new Set(seen).size).toBe(2);
});
