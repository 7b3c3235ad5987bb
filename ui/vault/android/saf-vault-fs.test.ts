/*
 * Runs the shared file system contract against `AndroidSafVaultFs` twice, with and without
 * verified writes, then adds cases for killed writes, failing steps, renames, stale addresses and
 * lost access. The plugin double works on a `MemoryVaultFs` that the test holds too, so a case can
 * stop or fail single steps, change files behind the adapter's back, or open what is left with a
 * second adapter. The write journal and the set of active temps are module state, which is why the
 * last group resets them after every case.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { activeAtomicWriteTemps, installAtomicWriteJournal } from "../../../shared/fs/atomic-write";
import type { AtomicWriteJournalEntry } from "../../../shared/fs/atomic-write-types";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { recoverAtomicWriteJournal } from "../../../shared/fs/recovery";
import { describeVaultFs } from "../../../shared/fs/test-contract";
import { AndroidSafVaultFs } from "./saf-vault-fs";
import { createTestSaf, documentUri, TREE_URI, unimplemented } from "./test-saf";
import { addVerifiedWrites } from "./test-saf-writes";

const bytes = (text: string) => new TextEncoder().encode(text);

function open(disk: MemoryVaultFs) {
  const saf = createTestSaf(disk);
  return { saf, fs: new AndroidSafVaultFs(saf, TREE_URI) };
}

describeVaultFs("a folder granted on Android", async () => open(new MemoryVaultFs()), {
  checksIdentity: false,
  caseFolding: false,
});

describeVaultFs(
  "a folder granted on Android, whose shell checks what it writes",
  async () => {
    const disk = new MemoryVaultFs();
    // The verified writes get the same disk as the plugin they extend; with two disks, a commit
    // would look for its temp file where nobody had put it.
    return { fs: new AndroidSafVaultFs(addVerifiedWrites(createTestSaf(disk), disk), TREE_URI) };
  },
  { checksIdentity: false, caseFolding: false },
);

describe("a vault in a granted folder", () => {
  // Kept outside the cases so that a journal is also removed when an expectation throws halfway;
  // cases without a journal leave it undefined.
  let removeJournal: (() => void) | undefined;
  afterEach(() => {
    removeJournal?.();
    activeAtomicWriteTemps.clear();
  });

  /** A journal that ends with the process of `disk`, and what it held by then. */
  function keepJournal(disk: MemoryVaultFs) {
    // Lives outside the disk, so the entries are still there for recovery after `disk.restart()`.
    const entries = new Map<string, AtomicWriteJournalEntry>();
    removeJournal = installAtomicWriteJournal({
      async record(entry) {
        // The step comes before the map changes, so a stop or failure here leaves the entry
        // unrecorded; in `clear` it leaves the entry in place.
        await disk.step("record", entry.phase);
        entries.set(entry.tempPath, entry);
      },
      async clear(tempPath) {
        await disk.step("clear", tempPath);
        entries.delete(tempPath);
      },
    });
    return entries;
  }

  const OLD = { "a.md": "the old text", "b.md": "b" };
  // The shorter text matters because "the" is the start of "the old text": overwriting without
  // cutting the file would leave the old ending behind.
  const changes: readonly (readonly [string, (fs: AndroidSafVaultFs) => Promise<void>, Record<string, string>])[] = [
    [
      "a longer text",
      (fs) => fs.write("a.md", bytes("the new and longer text")),
      { "a.md": "the new and longer text" },
    ],
    ["a shorter text", (fs) => fs.write("a.md", bytes("the")), { "a.md": "the" }],
    ["a new file", (fs) => fs.writeNew("c.md", bytes("a first text")), { "c.md": "a first text" }],
  ];

  it.each(changes)("keeps every file whole when it is killed while it writes %s", async (_, change, changed) => {
    // Stops the write at step 1, then 2, and so on, with a new disk each round, until a round
    // finishes before its stop is reached.
    for (let step = 1, isFinished = false; !isFinished; step++) {
      const disk = new MemoryVaultFs(OLD);
      const journal = keepJournal(disk);
      const killed = disk.stopAt(step).then(() => false);
      isFinished = await Promise.race([killed, change(open(disk).fs).then(() => true)]);
      // Both are memory that a killed process would lose, so they go before recovery runs on the
      // restarted disk.
      removeJournal?.();
      activeAtomicWriteTemps.clear();
      const next = disk.restart();
      expect((await recoverAtomicWriteJournal(open(next).fs, journal)).failed).toBe(0);
      // A finished write must show the new text; a killed one may show either state, but nothing
      // between. The whole disk is compared, so a temp file that recovery left behind fails too.
      expect(isFinished ? [{ ...OLD, ...changed }] : [OLD, { ...OLD, ...changed }]).toContainEqual(next.texts());
    }
  });

  it.each(changes)("keeps the old files when a step fails while it writes %s", async (_, change, changed) => {
    // Each round reports how many steps it took, clean-up after the failure included, so the bound
    // follows the longest path reached instead of a fixed number.
    for (let step = 1, steps = 1; step <= steps; step++) {
      const disk = new MemoryVaultFs(OLD);
      disk.failAt(step);
      const outcome = await change(open(disk).fs).then(
        () => "written",
        () => "refused",
      );
      steps = disk.steps;
      // Nothing recovers the disk here, so leftover temps are allowed and only the other files
      // count.
      const visible = Object.entries(disk.texts()).filter(([path]) => !path.includes(".tmp-"));
      expect(Object.fromEntries(visible)).toEqual(outcome === "written" ? { ...OLD, ...changed } : OLD);
    }
  });

  it("finishes a copy after a restart that broke off when the storage went away", async () => {
    const disk = new MemoryVaultFs(OLD);
    const journal = keepJournal(disk);
    let copied = 0;
    disk.beforeStep = ({ operation, path }) => {
      if (operation === "rawWrite" && path === "a.md") copied += 1;
      // The count stays at three after the throw, so later steps of other kinds fail as well, as
      // they would with the card gone.
      if (copied === 3) throw new Error("The card was taken out.");
    };
    await expect(open(disk).fs.write("a.md", bytes("the new and longer text"))).rejects.toThrow("taken out");
    // Only 11 of the 23 bytes arrived and the old text is gone, so recovery has to get the rest
    // from elsewhere.
    expect(disk.texts()["a.md"]).toBe("the new and");
    const next = disk.restart();
    await recoverAtomicWriteJournal(open(next).fs, journal);
    expect(next.texts()).toEqual({ ...OLD, "a.md": "the new and longer text" });
  });

  it("moves a file onto itself or fails to move it without losing it", async () => {
    const disk = new MemoryVaultFs(OLD);
    const { fs, saf } = open(disk);
    await fs.rename("a.md", "a.md");
    // Plays a provider that picks another name than the one asked for. The rename must then fail
    // and give the file its old name back.
    saf.nameOf = (name) => (name === "c.md" ? "c (1).md" : name);
    await expect(fs.rename("a.md", "c.md")).rejects.toMatchObject({
      name: "PathIdentityError",
      actualName: "c (1).md",
    });
    expect(disk.texts()).toEqual(OLD);
  });

  it("finds a document that another program put in the place of a known one", async () => {
    const disk = new MemoryVaultFs({ "notes/a.md": "first" });
    const { fs, saf } = open(disk);
    await fs.read("notes/a.md");
    const read = saf.readFile.bind(saf);
    // Fails once only, so the read passes if the adapter looks the document up again and retries.
    saf.readFile = vi.fn(read).mockRejectedValueOnce(new Error("Document not found"));
    expect(await fs.read("notes/a.md")).toEqual(await disk.read("notes/a.md"));
    // Removes the folder without the adapter knowing; the next write must create it anew and not
    // rely on what it learned while reading.
    await disk.deleteDir("notes", { recursive: true });
    await fs.write("notes/b.md", bytes("second"));
    expect(disk.texts()).toEqual({ "notes/b.md": "second" });
  });

  it("renames folders in place and takes another name back", async () => {
    const disk = new MemoryVaultFs({ "notes/sub/a.md": "a" });
    const { fs, saf } = open(disk);
    await fs.read("notes/sub/a.md");
    const canMove = (to: string) => fs.supportsNativeDirectoryMove("notes", to);
    // A native move only changes the last part of the path, so "texts" will do, but "other/notes"
    // has another parent.
    expect([canMove("texts"), canMove("other/notes")]).toEqual([true, false]);
    await fs.renameDir("notes", "texts");
    expect(await fs.stat("notes/sub/a.md")).toBeNull();
    expect(await fs.read("texts/sub/a.md")).toHaveLength(1);
    await expect(fs.renameDir("texts/sub", "sub")).rejects.toThrow("SAF directory rename cannot move across folders");
    saf.nameOf = (name) => (name === "notes" ? "notes (1)" : name);
    await expect(fs.renameDir("texts", "notes")).rejects.toMatchObject({ name: "PathIdentityError" });
    expect(disk.texts()).toEqual({ "texts/sub/a.md": "a" });
  });

  it("changes the letter case of names, also where that doesn't count", async () => {
    const files = { "notes/plan.md": "first" };
    const disk = new MemoryVaultFs(files, { caseFolding: true });
    const { fs, saf } = open(disk);
    await fs.rename("notes/plan.md", "notes/Plan.md");
    await fs.renameDir("notes", "Notes");
    expect(disk.texts()).toEqual({ "Notes/Plan.md": "first" });
    saf.nameOf = (name) => (name === "notes" ? "notes (1)" : name);
    await expect(fs.renameDir("Notes", "notes")).rejects.toMatchObject({ name: "PathIdentityError" });
    expect(disk.texts()).toEqual({ "Notes/Plan.md": "first" });
    // Without case folding these are two separate files, so a change of letter case can collide
    // with a real one.
    const both = open(new MemoryVaultFs({ "plan.md": "first", "Plan.md": "second" })).fs;
    await expect(both.rename("plan.md", "Plan.md", { isNew: true })).rejects.toMatchObject({
      name: "AlreadyExistsError",
    });
  });

  it("looks for documents where they are now, also where they keep their address when they move", async () => {
    const disk = new MemoryVaultFs({ "notes/a.md": "first" });
    const { fs, saf } = open(disk);
    const list = saf.listDir.bind(saf);
    const before = documentUri("notes/a.md");
    // Like a provider whose addresses are numbers.
    saf.listDir = async (place) => {
      const { entries } = await list(place);
      return { entries: entries.map((entry) => (entry.name === "b.md" ? { ...entry, uri: before } : entry)) };
    };
    // Answers for whatever address it is asked about, so only the names in the listing can show
    // that `a.md` is gone.
    saf.stat = async () => ({ entry: { isDirectory: false, size: 5, lastModified: 1 } });
    expect(await fs.stat("notes/a.md")).not.toBeNull();
    await disk.rename("notes/a.md", "notes/b.md");
    for await (const { path } of fs.walk()) expect(path).not.toBe("notes/a.md");
    expect(await fs.stat("notes/a.md")).toBeNull();
  });

  it("does without what the shell says it can't do", async () => {
    const { fs, saf } = open(new MemoryVaultFs({ "a.md": "a" }));
    Object.assign(saf, {
      ensureHealthSentinel: unimplemented,
      probeTreeHealth: unimplemented,
      readFileBounded: unimplemented,
    });
    expect(await fs.initializeStorageHealth()).toEqual({ kind: "available" });
    // The file is exactly as long as the limit, which must still be allowed when the bounded read
    // falls back.
    expect(await fs.readBounded("a.md", 1)).toHaveLength(1);
  });

  it("says when the person took the folder back, or the storage is away for now", async () => {
    const { fs, saf } = open(new MemoryVaultFs({ "a.md": "a" }));
    const heard: string[] = [];
    fs.onStorageAvailabilityChange(({ kind }) => heard.push(kind));
    await expect(fs.read("gone.md")).rejects.toMatchObject({ name: "NotFoundError" });
    expect(fs.storageAvailability().kind).toBe("available");
    saf.resolvePath = () => Promise.reject(new Error("PERMISSION denied"));
    await expect(fs.read("a.md")).rejects.toThrow("PERMISSION");
    // Exactly one event: the missing file before it must not count as a change of availability.
    expect(heard).toEqual(["permission-lost"]);
    saf.probeTreeHealth = async () => ({ state: "temporarily-unavailable" });
    const first = await fs.probeStorageAvailability();
    // Swapped between the two probes to show that a lost state isn't final: a later probe can make
    // the storage available again.
    saf.probeTreeHealth = async () => ({ state: "available" });
    expect([first.kind, (await fs.probeStorageAvailability()).kind]).toEqual(["temporarily-unavailable", "available"]);
  });
});
