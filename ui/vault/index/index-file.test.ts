/*
 * Checks how the index file is loaded, repaired, saved and caught up, by way of a real index over
 * a test storage. The loading tests write a text to the index path, open a second index on the
 * same storage and compare what that one knows. Whether a load found something to repair shows in
 * the next save, which writes only a changed index. The saving tests count calls of the storage's
 * write, with a faked clock in place of real waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { INDEX_VERSION } from "./index-file";
import type { VaultIndex } from "./ports";
import { noteText, openTestIndex, watchTestIndex } from "./test-index";

// Loads of unusable files and failed saves warn on purpose here. The void matters: Vitest would
// take a returned spy, being a function, for a cleanup and call it.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const INDEX = ".quimbel/index.json";

/** Loads an index whose file holds these members. */
async function load(
  members: object,
): Promise<{ index: VaultIndex; answer: unknown; isWrittenAgain(): Promise<boolean> }> {
  const { fs, write } = await openTestIndex({});
  // The members come after the version, so a test can replace it with its own.
  const text = JSON.stringify({ version: INDEX_VERSION, ...members });
  await write(INDEX, text);
  const { index } = watchTestIndex(fs);
  const answer = await index.loadVaultIndex(fs);
  return {
    index,
    answer,
    async isWrittenAgain() {
      // A load leaves the index dirty only after a repair, and a clean one isn't written. If it is
      // written, the text differs at least by its new lastCleanShutdown.
      await index.saveVaultIndex();
      return fs.texts()[INDEX] !== text;
    },
  };
}

const RECORD = { type: "note", title: "A", subdir: "", filename: "A.md", lastModified: 5 };

it.each([
  ["an unknown type becomes a property", { type: "recipes" }, { type: "note", custom: { type: "recipes" } }],
  ["a type that is known by now", { custom: { type: "task", a: 1 } }, { type: "task", custom: { a: 1 } }],
  ["a time that can't be read", { start: "soon" }, { start: undefined, custom: { start: "soon" } }],
  ["a time that can be read by now", { custom: { end: "2026-01-01" } }, { end: "2026-01-01", custom: undefined }],
  ["a summary with a wrong value", { mealPlanning: { servings: -1 } }, { mealPlanning: undefined }],
  ["an intact event that isn't managed", { calendarManagedBodyValid: true }, { calendarManagedBodyValid: undefined }],
  ["habit fields of another type", { habitLifecycle: "active" }, { habitLifecycle: undefined }],
])("brings stored records in line with the rules of now: %s", async (_, stored, expected) => {
  // The key of the entry decides on the id, so "wrong" must give way to "a" in each case.
  const { index, isWrittenAgain } = await load({ notes: { a: { id: "wrong", ...RECORD, ...stored } } });
  // toEqual treats a member that is undefined like an absent one, so undefined in a row means that
  // the member must be gone.
  expect(index.getNoteMeta("a")).toEqual({ id: "a", ...RECORD, ...expected });
  expect(await isWrittenAgain()).toBe(true);
});

it("takes over what is sound in a stored index, and writes it again only when something was not", async () => {
  const hash = "a".repeat(64);
  const sound = { notes: { a: { id: "a", ...RECORD } }, assets: {}, assetIndexVersion: 1, lastCleanShutdown: 7 };
  const whole = await load({ ...sound, sourceFingerprints: { "A.md": { size: 1, modifiedAt: 5, hash } } });
  expect(whole.answer).toEqual({ ok: true, lastCleanShutdown: 7 });
  expect(whole.index.getSourceFingerprint("A.md")).toEqual({ size: 1, modifiedAt: 5, hash });
  expect(await whole.isWrittenAgain()).toBe(false);

  // Named twice below, and the third candidate has another id, so no two files are left that share
  // the id "a".
  const candidate = { id: "a", path: "A.md", title: "A", indexed: true };
  // Each table mixes usable entries with others: "C.md" holds a record whose filename is A.md,
  // "12" can be read as a number while "never" can't, and the revision of 129 characters is one
  // over the limit.
  const { index, isWrittenAgain } = await load({
    notes: { a: { id: "a", ...RECORD }, b: { ...RECORD, filename: "B.txt" }, c: "no record" },
    bare: { "B.md": { ...RECORD, filename: "B.md" }, "C.md": RECORD, "D.txt": { ...RECORD, filename: "D.txt" } },
    assets: { "a.PNG": { lastModified: "12" }, "b.png": { lastModified: "never" }, "c.md": { lastModified: 1 } },
    sourceFingerprints: { "A.md": { size: -1, modifiedAt: 5 }, "B.md": { size: 1, modifiedAt: 5, hash: "short" } },
    searchRevisions: { a: "r", b: "r", c: "x".repeat(129) },
    folders: ["x", 7],
    links: { a: ["A", { raw: 5 }] },
    duplicateNoteIds: [{ id: "a", candidates: [candidate, candidate, { ...candidate, id: "b", path: "B.md" }] }, 5],
  });
  expect(index.listIndexedPaths()).toEqual(["A.md", "B.md", "a.PNG"]);
  expect(index.getAssetMeta("a.PNG")).toMatchObject({ extension: "png", lastModified: 12 });
  expect([index.getSourceFingerprint("A.md"), index.getSourceFingerprint("B.md")]).toEqual([null, null]);
  // The revision of "b" is sound in itself, but its note was refused for the name B.txt, and
  // revisions are only taken for notes that were entered before them.
  expect([index.getSearchRevision("a"), index.getSearchRevision("b")]).toEqual(["r", null]);
  expect(index.listFolders()).toEqual(["x"]);
  expect(index.listDuplicateNoteIds()).toEqual([]);
  expect(index.isAssetIndexComplete()).toBe(false);
  expect(await isWrittenAgain()).toBe(true);
});

it("asks for a scan when there is no index to use, but not when it only can't be read now", async () => {
  expect((await load({ version: INDEX_VERSION - 1, notes: { a: RECORD } })).answer).toBeNull();
  const { fs, index, write } = await openTestIndex({ "A.md": noteText("a", "A") });
  // Valid up to where it breaks off, as after a write that was cut short.
  await write(INDEX, `{"version":${INDEX_VERSION},"notes":{`);
  expect(await index.loadVaultIndex(fs)).toBeNull();
  expect(index.listNoteMeta()).toEqual([]);
  await index.scanVault(fs);
  // The file is still there for stat, so the failed read counts as a failure and not as a missing
  // index.
  fs.beforeStep = ({ path, operation }) => {
    if (path === INDEX && operation === "read") throw new Error("In use.");
  };
  await expect(index.loadVaultIndex(fs)).rejects.toThrow("In use.");
  // The read fails before the tables are cleared, so the scanned note must survive.
  expect(index.listNoteMeta()).toHaveLength(1);
});

it("reads again what a damaged index says of notes and their links", async () => {
  // C.md has no id of its own and so appears among the link sources as "bare:C.md".
  const before = await openTestIndex({
    "A.md": noteText("a", "A"),
    "B\u2028.md": noteText("b", "B", "[[A]]"),
    "C.md": "[[A]]",
  });
  await before.index.saveVaultIndex(before.fs, { throwOnError: true });
  const text = before.fs.texts()[INDEX]!;
  /** Starts with another text of the index. */
  const start = async (stored: string) => {
    await before.write(INDEX, stored);
    const { index, fs, reads } = watchTestIndex(before.fs.restart());
    const answer = await index.loadVaultIndex(fs);
    // Drops the reads of the load, so that the answer tells only what the catch-up read.
    reads();
    await index.catchUpVault(fs);
    return { answer, read: reads(), linking: [...index.links.getBacklinkSources("a")].sort() };
  };
  const linking = ["b", "bare:C.md"];
  expect(await start(text)).toMatchObject({ answer: { ok: true }, read: [], linking });
  // Takes the closing bracket from the stored links of both linking files. Links are kept as text
  // at first, so the load still succeeds and only these two files are read again.
  const unlinked = text.replaceAll('{"links":["A"]', '{"links":["A"');
  expect(await start(unlinked)).toMatchObject({ answer: { ok: true }, read: ["B\u2028.md", "C.md"], linking });
  // Here a note's own record is broken. Records are parsed during the load, which therefore gives
  // up the whole index.
  expect((await start(text.replace('"title":"B"', '"title":B'))).answer).toBeNull();
});

it("saves after some minutes where changes never pause", async () => {
  // The longest wait is measured with performance.now, so that clock must move along with the
  // timers.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  const { fs, index } = await openTestIndex({ "A.md": noteText("a", "A") });
  const write = vi.spyOn(fs, "write");
  // A change each second keeps pushing the quiet time of 2 s ahead. At second 299 only 1 s of the
  // 5 minutes is left, so the save starts at 300 s; the next wait would last until 600 s, past the
  // end of the loop.
  for (let second = 0; second < 400; second++) {
    index.patchNoteMeta("a", { status: `${second}` });
    index.scheduleIndexSave();
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect(write).toHaveBeenCalledTimes(1);
});

it("saves once for a burst of changes, again for what changes meanwhile, and once more after a failure", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { fs, index } = await openTestIndex({ "A.md": noteText("a", "A") });
  const write = vi.spyOn(fs, "write");
  for (let time = 0; time < 5; time++) {
    index.patchNoteMeta("a", { status: `${time}` });
    index.scheduleIndexSave();
    vi.advanceTimersByTime(500);
  }
  // The last of five calls came at 2,000 ms and the clock stands at 2,500, so the save isn't due
  // before 4,000.
  expect(write).not.toHaveBeenCalled();
  // This write stores nothing and changes the note while it runs, which leaves the index dirty for
  // the saves below.
  write.mockImplementationOnce(async () => index.patchNoteMeta("a", { status: "meanwhile" }));
  await vi.advanceTimersByTimeAsync(2_000);
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(1));
  write.mockClear();
  // The second call joins the write of the first. The change after it marks the index dirty again,
  // so both go on to one more shared write: two in all, not three or four.
  const both = [index.saveVaultIndex(), index.saveVaultIndex()];
  index.patchNoteMeta("a", { status: "last" });
  await Promise.all(both);
  expect(write).toHaveBeenCalledTimes(2);
  expect(fs.texts()[INDEX]).toContain('"last"');

  index.patchNoteMeta("a", { status: "kept" });
  write.mockRejectedValueOnce(new Error("Full."));
  await expect(index.saveVaultIndex(fs, { throwOnError: true })).rejects.toThrow("Full.");
  // Nothing changed since the failure. This save writes only because the failed one set the dirty
  // mark again.
  await index.saveVaultIndex();
  expect(fs.texts()[INDEX]).toContain('"kept"');
});

it("reads what the files were only when the vault is shown, but tells of each file that somebody asks about before", async () => {
  // The quotes in the first name are escaped in the stored text, so a lookup there has to match
  // the escaped form.
  const names = ['A "1".md', "B.md", "C.md", "D.md"];
  const before = await openTestIndex(Object.fromEntries(names.map((name, at) => [name, noteText(`${at}`, name)])));
  await before.index.saveVaultIndex(before.fs, { throwOnError: true });
  const known = names.map((name) => before.index.getSourceFingerprint(name));
  const start = async () => {
    const watched = watchTestIndex(before.fs.restart());
    await watched.index.loadVaultIndex(watched.fs);
    return watched;
  };
  const { index, fs } = await start();
  // One file gets a new fingerprint and another loses its note while the stored ones are still
  // unread. The save reads them all, and must not bring back the old values of these two.
  index.setSourceFingerprint("B.md", { size: 7, modifiedAt: 7 });
  index.removeNoteMeta("2");
  const expected = [known[0], { size: 7, modifiedAt: 7 }, null, known[3]];
  expect(names.map((name) => index.getSourceFingerprint(name))).toEqual(expected);
  await index.saveVaultIndex(fs, { throwOnError: true });
  expect(names.map((name) => index.getSourceFingerprint(name))).toEqual(expected);

  // What is damaged there is read again, and so is a file that another program has given its old time back.
  const text = before.fs.texts()[INDEX]!;
  // Only the entry of D.md loses a quote, so the rest of the index stays usable.
  await before.write(INDEX, text.replace('"D.md":{"size"', '"D.md":{size'));
  const again = await start();
  again.reads();
  await again.index.catchUpVault(again.fs);
  expect(again.reads()).toContain("D.md");
  expect(again.index.getSourceFingerprint("D.md")).toEqual(known[3]);
});
