/*
 * Checks how versions of notes are written, cleared and copied, against a storage in memory and a
 * clock that stands still unless a test moves it. Every test starts with an empty storage and its
 * own history. Helpers write through that history or put files straight into the storage, and most
 * checks read back which texts are left. Clearing depends on more than age: on the days of use
 * that the storage has on record, and on how many versions a note has. That is why some tests
 * prepare both before they expect a deletion.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { contentRevision } from "../../../shared/json/digest";
import { DAYS_OF_USE_FILE } from "./retention-clock";
import { archiveConflictReport } from "./safety-trash";
import { createVerifiedCopy } from "./verified-copy";
import { VersionHistory } from "./version-history";
import { countExpiredVersions, listHistoryVersions, pruneAllHistoryVersions, pruneHistoryVersions } from "./versions";

/**
 * Months count from zero, so this is 5 March 2024, 14:07:09.123 UTC, the time that the names of
 * new versions carry below.
 */
const START = Date.UTC(2024, 2, 5, 14, 7, 9, 123);
const DAY = 86_400_000;
const bytes = (text: string) => new TextEncoder().encode(text);

let fs: MemoryVaultFs;
let history: VersionHistory;

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  fs = new MemoryVaultFs();
  history = new VersionHistory(fs);
});
afterEach(() => {
  history.dispose();
  vi.useRealTimers();
});

const keep = (text: string, source = "update") => history.writeHistorySnapshot("n42", text, source);
/**
 * Leaves out the record of days and the "newer" fillers, so that a test sees just the texts it is
 * about.
 */
const keptTexts = () =>
  Object.entries(fs.texts()).flatMap(([path, text]) => (path === DAYS_OF_USE_FILE || text === "newer" ? [] : [text]));
/** The clock has told this time for some days. */
const useForDays = () =>
  fs.write(DAYS_OF_USE_FILE, bytes(JSON.stringify([0, 1, 2].map((day) => Math.floor(START / DAY) + day))));
/**
 * Three versions from 1 to 3 March fill the places of the last ones, which clearing spares
 * whatever their age. Without them an expired version would stay.
 */
const addNewerVersions = async (note: string) => {
  for (const day of [1, 2, 3])
    await fs.write(`.quimbel/versions/${note}/2024-03-0${day}T00-00-00.000Z__n.md`, bytes("newer"));
};

describe("snapshots", () => {
  it("keeps every text that is in no other version, however quickly they follow each other", async () => {
    // All three come in the same millisecond with the same source, so their names have to differ
    // or one would overwrite another.
    await Promise.all([keep("one"), keep("two"), keep("three")]);
    await keep("two", "restore");
    await keep("four", "restore");
    expect(keptTexts().sort()).toEqual(["four", "one", "three", "two"]);
    expect(fs.texts()).toHaveProperty([".quimbel/versions/n42/2024-03-05T14-07-09.123Z__update.md"]);
  });

  it("writes no version for a new time of change alone", async () => {
    await keep("---\nid: a\nupdated: 1\n---\ntext");
    await keep("---\nid: a\nupdated: 2\n---\ntext");
    expect(keptTexts()).toHaveLength(1);
  });

  it("doesn't count on a version that is gone or soon will be", async () => {
    await keep("text");
    await fs.deleteDir(".quimbel/versions", { recursive: true });
    await keep("text");
    expect(keptTexts()).toEqual(["text"]);
    // The first version still lies there after 89 days, yet the same text is written again, as the
    // old copy is too near its end to be relied on.
    vi.setSystemTime(START + 89 * DAY);
    await keep("text");
    expect(keptTexts()).toEqual(["text", "text"]);
  });

  it("tells a failed write, and writes next time", async () => {
    fs.failAt(1);
    await expect(keep("text")).rejects.toThrow("storage failed");
    // The failed text must not be remembered as kept, or this call would skip it as a repetition.
    await keep("text");
    expect(keptTexts()).toEqual(["text"]);
  });

  it("keeps the first text of a session, and lets nobody go on before it is safe", async () => {
    const inSession = (text: string) =>
      history.snapshotOncePerSession("n42", text, "edit", "s1", { filenameTag: "edit--s1" });
    // One failure rejects both calls: the second waits for the write of the first instead of
    // passing while nothing is stored yet.
    fs.failAt(1);
    const both = [inSession("one"), inSession("two")];
    expect((await Promise.allSettled(both)).map((result) => result.status)).toEqual(["rejected", "rejected"]);
    await Promise.all([inSession("three"), inSession("four")]);
    expect(keptTexts()).toEqual(["three"]);
    expect((await listHistoryVersions(fs, "n42"))[0]?.parsed).toMatchObject({ source: "edit", sessionId: "s1" });
    // Once the session has ended, the same id starts afresh, and its next text is kept too.
    history.endHistorySession("s1");
    await inSession("five");
    expect(keptTexts()).toHaveLength(2);
  });

  it("lets a storage check what it writes", async () => {
    // The size fits the four bytes of "text", so it is the digest that gives the mismatch away.
    const written = { size: 4, modifiedAt: 0, sha256: "0".repeat(64) };
    Object.assign(fs, { writeVerified: async () => written });
    await expect(keep("text")).rejects.toThrow("Verified History snapshot hash mismatch for .quimbel/versions/n42/");
    Object.assign(fs, { copyVerified: async () => written });
    await expect(history.writeHistorySnapshot("n42", "text", "a", { sourcePath: "a.md" })).rejects.toThrow("copy hash");
  });

  it("keeps ink documents under the digest of their bytes", async () => {
    // The name of the file takes the revision without its first seven characters. Time and digest
    // are the same in both calls, so one file results.
    const revision = contentRevision("{}");
    await history.preserveInkHistory("n42", bytes("{}"), revision, START);
    await history.preserveInkHistory("n42", bytes("{}"), revision, START);
    expect(Object.keys(fs.texts())).toEqual([
      `.quimbel/versions/n42/2024-03-05T14-07-09.123Z__ink-${revision.slice(7)}.md`,
    ]);
    await expect(history.preserveInkHistory("n42", bytes("[]"), revision, START)).rejects.toThrow("Invalid ink");
  });
});

describe("clearing", () => {
  it("deletes what is older than the retention and nothing else, some time after a write", async () => {
    await fs.write(".quimbel/versions/n42/2024-01-01T00-00-00.000Z__old.md", bytes("old"));
    await fs.write(".quimbel/versions/n42/Plan 2__draft.md", bytes("mine"));
    // Thirty days before START is 4 February, 14:07:09.123. This version is one millisecond older
    // and expires; the next lies exactly on the limit and stays.
    await fs.write(".quimbel/versions/gone/2024-02-04T14-07-09.122Z__a.md", bytes("past"));
    await fs.write(".quimbel/versions/gone/2024-02-04T14-07-09.123Z__a.md", bytes("just not"));
    await useForDays();
    for (const note of ["n42", "gone"]) await addNewerVersions(note);
    await history.writeHistorySnapshot("n42", "new", "update", { retentionDays: 30 });
    expect(keptTexts()).toHaveLength(5);
    // The write clears its own note alone: "old" goes, while "past" stays under the other note
    // until all are pruned. "mine" has no time in its name and is left alone.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(keptTexts().sort()).toEqual(["just not", "mine", "new", "past"]);
    // The clock has moved on by a minute, by which "just not" would be too old as well, so the
    // time is given.
    expect(await countExpiredVersions(fs, { retentionDays: 30, now: START })).toBe(1);
    expect(await pruneAllHistoryVersions(fs, { retentionDays: 30, now: START })).toBe(1);
    expect(await pruneAllHistoryVersions(new MemoryVaultFs(), {})).toBe(0);
  });

  it("deletes nothing because a clock runs ahead for a day or two, and never the last versions", async () => {
    const names = ["01", "02", "03", "04"].map((day) => `.quimbel/versions/n42/2024-02-${day}T00-00-00.000Z__a.md`);
    for (const name of names) await fs.write(name, bytes(name));
    const left = () => keptTexts().length;
    // With 60 days of retention nothing is old on day 0. On days 400 and 401 all four are, but
    // only the third such day, 402, deletes, and then just the oldest, as three have to remain.
    const later = (days: number) => pruneHistoryVersions(fs, "n42", { retentionDays: 60, now: START + days * DAY });
    await later(0);
    await later(400);
    await later(401);
    expect(left()).toBe(4);
    await later(402);
    expect(keptTexts().sort()).toEqual(names.slice(1));
  });

  it("leaves a note its last texts, however often a file beside it has changed since", async () => {
    await useForDays();
    const write = (name: string) => fs.write(`.quimbel/versions/n42/${name}.md`, bytes(name));
    await write("2023-01-01T00-00-00.000Z__update");
    // Versions of the canvas are counted apart from those of the text. Of these four one goes,
    // while the older text stays as the last of its own kind.
    for (const day of ["01", "02", "03", "04"]) await write(`2023-02-${day}T00-00-00.000Z__canvas-canvas`);
    expect(await pruneHistoryVersions(fs, "n42", { retentionDays: 30, now: START })).toBe(1);
    expect(keptTexts()).toContain("2023-01-01T00-00-00.000Z__update");
  });

  it("ends with the vault, whatever is still written while it closes", async () => {
    await fs.write(".quimbel/versions/n42/2024-01-01T00-00-00.000Z__old.md", bytes("old"));
    await history.writeHistorySnapshot("n42", "one", "update", { retentionDays: 30 });
    history.dispose();
    await history.writeHistorySnapshot("n42", "two", "update", { retentionDays: 30 });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(keptTexts().sort()).toEqual(["old", "one", "two"]);
  });
});

describe("checked copies", () => {
  it("are written once, and never replace another file under their name", async () => {
    const copy = (path: string) => createVerifiedCopy(fs, path, bytes("x"), contentRevision("x"));
    expect(await copy("a")).toEqual({ kind: "created" });
    expect(await copy("a")).toEqual({ kind: "already_verified" });
    await fs.write("a", bytes("y"));
    // Trying again can't help while another file holds the name, unlike after the failed write
    // below.
    expect(await copy("a")).toMatchObject({ code: "collision", retryable: false });
    expect(fs.texts()).toEqual({ a: "y" });
    fs.failAt(2);
    expect(await copy("new")).toMatchObject({ code: "write-failed", retryable: true });
  });

  it("keeps a retired conflict report once", async () => {
    const report = { reportPath: "a.sync-conflict.md", conflictId: "c1", createdAtMs: START, bytes: bytes("report") };
    expect(await archiveConflictReport(fs, report)).toEqual({ kind: "created" });
    expect(await archiveConflictReport(fs, report)).toEqual({ kind: "already-present" });
    // A path with a leading slash isn't relative to the vault. The refusal comes back as a result
    // and isn't thrown.
    expect(await archiveConflictReport(fs, { ...report, reportPath: "/a" })).toMatchObject({ code: "invalid-input" });
  });
});
