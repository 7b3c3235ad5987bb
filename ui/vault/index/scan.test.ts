/*
 * Checks how an index gets to know a vault: by a full scan, from a saved index, and by catching up
 * with files that changed since. Each test fills a vault in memory, opens an index on it, changes
 * or blocks the storage, and then compares what the index knows. Many also look at `reads()` and
 * `events()`, because a right answer that took needless reads, or told of changes that weren't
 * any, counts as a failure. Replaced storage methods and `beforeStep` belong to the test's own
 * storage, so nothing carries over to the next one.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MAX_READ_MANY_PATHS } from "../../../shared/fs/types";
import { sha256Hex } from "../../../shared/json/digest";
import { createIndexChangeBatch } from "./change-batch";
import { summarizeNote } from "./note-summary";
import { notePath } from "./path-rules";
import type { ScanProgress, VaultIndex } from "./ports";
import { noteText, openTestIndex, watchTestIndex } from "./test-index";

// Scans warn of unreadable files and of duplicate ids, which several tests bring about on purpose.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

/**
 * One file for each way a path can go: notes with an id, files without one, an image, and two that
 * lie in ignored folders. The blank title in `Headed.md` counts as none, so it is listed under its
 * file name. The capitals in `.MARKDOWN` and `.PNG` check that endings are matched in either case.
 */
const FILES = {
  "Inbox/Road.md": noteText("road", "Road", "To the [[Sea]]. ![](./way.png)"),
  "Sea.md": noteText("sea", "Sea"),
  "Plain.MARKDOWN": "Just text.",
  "Headed.md": "---\ntitle: '  '\nstatus: open\n---\n",
  "img/Map.PNG": "bytes",
  ".hidden/Secret.md": noteText("secret", "Secret"),
  "node_modules/x/readme.md": "x",
};

it("knows every file of a vault after one look at each", async () => {
  // 600,000 characters of body, to have one note far longer than the rest.
  const book = noteText("book", "Book", "Long. ".repeat(100_000));
  const { index, fs, events } = watchTestIndex((await openTestIndex({ ...FILES, "Book.md": book })).fs);
  await fs.mkdir("Empty");
  await index.scanVault(fs);

  expect(index.listNoteMeta().map(notePath).sort()).toEqual(["Book.md", "Inbox/Road.md", "Sea.md"]);
  expect(
    index
      .listBareFiles()
      .map(({ title }) => title)
      .sort(),
  ).toEqual(["Headed", "Plain"]);
  // Asked in small letters, the index answers with the path as the disk spells it.
  expect(index.lookupAssetPath("img/map.png")).toEqual({ state: "found", path: "img/Map.PNG", ambiguous: false });
  expect(index.listFolders().sort()).toEqual(["Empty", "Inbox", "img"]);
  // The scan only stores the links with their notes; they are read before anybody asks for
  // backlinks.
  await index.readLinks();
  expect([...index.links.getBacklinkSources("sea")]).toEqual(["road"]);
  expect(events()).toEqual([]);
});

it("reads long notes in small groups, and catches up with one that changed during the scan", async () => {
  // Both titles have three letters, so the later rewrite of `3.md` keeps its size and only the
  // time gives it away.
  const long = (number: number) => [`${number}.md`, noteText(`n${number}`, "Old", "x".repeat(250_000))];
  const { index, fs, write } = await openTestIndex(Object.fromEntries(Array.from({ length: 20 }, (_, at) => long(at))));
  const groups: number[] = [];
  // The bytes are taken before the write, so the scan gets the old text together with the size and
  // time from the listing. That outdated time is what lets the catch-up notice the file.
  const readMany = async (paths: readonly string[]) => {
    groups.push(paths.length);
    const readings = await Promise.all(paths.map(async (path) => ({ bytes: await fs.read(path) })));
    // Of the same size, and too late for the scan.
    if (paths.includes("3.md")) await write("3.md", noteText("n3", "New", "x".repeat(250_000)));
    return readings;
  };

  await index.scanVault(Object.assign(fs, { readMany }));
  // A group ends once it reaches 2 MiB, or 2,097,152 bytes. Eight notes come to little more than
  // 2,000,000, so a ninth still goes in and ends the group: 20 notes make 9, 9 and 2.
  expect([groups, index.getNoteMeta("n3")?.title]).toEqual([[9, 9, 2], "Old"]);
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("n3")?.title).toBe("New");
});

it("tells how many files there are in all while it reads the first of them", async () => {
  // Six full groups, spread over 50 folders. That is more than the one group in hand and the four
  // read ahead of it.
  const names = Array.from({ length: 6 * MAX_READ_MANY_PATHS }, (_, at) => `${at % 50}/${at}.md`);
  const { index, fs } = watchTestIndex(new MemoryVaultFs(Object.fromEntries(names.map((name) => [name, "Text."]))));
  // The replacements below call these bound originals; through `fs` they would call themselves
  // without end.
  const [list, read] = [fs.list.bind(fs), fs.read.bind(fs)];
  let tellListed = () => {};
  const listed = new Promise<void>((resolve) => (tellListed = resolve));
  fs.list = async function* (folder, options) {
    yield* list(folder, options);
    // The timer fires only after the pending promise steps, so the scan can take in the last
    // entries of the folder before any read goes on.
    if (folder === "49") setTimeout(tellListed);
  };
  // No read ends before folder 49 has been listed. A scan that listed only as far as it had read
  // would hang here.
  fs.read = (path) => listed.then(() => read(path));
  const told: ScanProgress[] = [];
  // With `yieldEvery` at 1 each file is reported, so `told[0]` is from the very first one. The
  // last report comes after the loop, when both numbers are final.
  await index.scanVault(fs, { yieldEvery: 1, onProgress: (progress) => told.push(progress) });
  expect(told[0]!.found).toBeGreaterThan(5 * MAX_READ_MANY_PATHS);
  expect(told.at(-1)).toEqual({ scanned: names.length, found: names.length });
});

it("knows the same of notes that the storage has taken apart, and reads those that it hasn't, or too early", async () => {
  const files = { ...FILES, "Links.md": noteText("links", "Links", "[[Road|x]] [a](Sea.md)", "up: '[[Sea]]'\nn: 7\n") };
  const read = await openTestIndex(files);
  const { index, fs, reads } = watchTestIndex(read.fs.restart());
  // Stands in for a storage that keeps summaries. It has none for `Sea.md`, and the one for
  // `Headed.md` bears the time 1, which doesn't match the listing. Both have to be read one by
  // one, since an answer from `summarizeMany` rules out reading the group together.
  const summarizeMany = async (paths: readonly string[]) => {
    const summaries = paths.map(async (path) => {
      if (path === "Sea.md") return null;
      const [bytes, { size, modifiedAt }] = [new TextEncoder().encode(fs.texts()[path]), (await fs.stat(path))!];
      const isOld = path === "Headed.md";
      return summarizeNote(path, bytes, { size, modifiedAt: isOld ? 1 : modifiedAt, hash: sha256Hex(bytes) });
    });
    // Summaries arrive as plain data, so they have to survive a trip through JSON with nothing
    // lost that the index needs.
    return JSON.parse(JSON.stringify(await Promise.all(summaries)));
  };
  await index.scanVault(Object.assign(fs, { summarizeMany }));
  expect(reads()).toEqual(["Headed.md", "Sea.md"]);
  await Promise.all([index.readLinks(), read.index.readLinks()]);
  const knowledge = (of: VaultIndex) => [
    of.listNoteMeta(),
    of.listBareFiles(),
    of.links.serializeLinkIndex(),
    of.links.serializeFileReferenceSpecs(),
  ];
  // The other index got the same files without `summarizeMany`, so any difference would come from
  // the summaries.
  expect(knowledge(index)).toEqual(knowledge(read.index));
});

it("reads no note when nothing changed since the index was saved", async () => {
  const before = await openTestIndex(FILES);
  await before.index.saveVaultIndex(before.fs, { throwOnError: true });
  const { index, fs, reads, events } = watchTestIndex(before.fs.restart());

  expect(await index.loadVaultIndex(fs)).toMatchObject({ ok: true });
  await index.catchUpVault(fs);

  // The saved index is the only file read: the catch-up compares sizes and times, and all of them
  // still match.
  expect(reads()).toEqual([".quimbel/index.json"]);
  expect(events()).toEqual([]);
  expect(index.listNoteMeta()).toEqual(before.index.listNoteMeta());
  expect(index.listBareFiles()).toEqual(before.index.listBareFiles());
  expect(index.listAssetMeta()).toEqual(before.index.listAssetMeta());
  expect([...index.links.getBacklinkSources("sea")]).toEqual(["road"]);
  expect(index.getFirstBodyImage("road")).toBe("Inbox/way.png");
  // Saving again with nothing new must not touch the storage, so its steps are noted before and
  // compared after.
  const { steps } = fs;
  await index.saveVaultIndex();
  expect(fs.steps).toBe(steps);
});

it("takes in what changed while nobody watched, and reads only that", async () => {
  const { index, fs, reads, events, write } = await openTestIndex({ ...FILES, "Old.md": noteText("old", "Old") });
  await write("Sea.md", noteText("sea", "Ocean"));
  await write("New/Hill.md", noteText("hill", "Hill"));
  await fs.rename("Inbox/Road.md", "Way.md");
  await fs.delete("Old.md");
  await fs.delete("img/Map.PNG");

  await index.catchUpVault(fs);

  // `Way.md` is read because its path is new. Its id then shows it to be the old `road`, which is
  // why the event below says "updated" and not "deleted" and "created".
  expect(reads()).toEqual(["New/Hill.md", "Sea.md", "Way.md"]);
  const [event, ...others] = events();
  expect(others).toEqual([]);
  expect(event?.changes.map(({ kind, id }) => `${kind} ${id}`).sort()).toEqual([
    "created hill",
    "deleted old",
    "updated road",
    "updated sea",
  ]);
  expect(index.lookupNoteIdByTitle("Ocean")).toBe("sea");
  expect(index.links.getOutgoingLinks("old")).toEqual([]);
  expect(index.getAssetMeta("img/Map.PNG")).toBeNull();
});

it("finds a note that another program has changed, but for its time", async () => {
  // Both storages have a clock that stands still at 1001, so the files agree in time. Only the
  // size tells them apart, as "Ocean" is longer than "Sea".
  const filesOf = (files: Record<string, string>) => new MemoryVaultFs(files, { now: () => 1001 });
  const { index, fs } = watchTestIndex(filesOf(FILES));
  await index.scanVault(fs);
  const changed = watchTestIndex(filesOf({ ...FILES, "Sea.md": noteText("sea", "Ocean") }));
  await index.catchUpVault(changed.fs);
  expect([index.getNoteMeta("sea")?.title, changed.reads()]).toEqual(["Ocean", ["Sea.md"]]);
});

it("keeps what it knows of notes and folders that can't be read, and tries again", async () => {
  const { index, fs, write } = await openTestIndex({ ...FILES, "Box/In.md": noteText("in", "In") });
  await write("Sea.md", noteText("sea", "Ocean"));
  // `Box` fails at every step, `Sea.md` only when read. Files in a folder that can't be listed
  // must not pass for deleted, and a failed read must leave the old entry in place.
  fs.beforeStep = ({ operation, path }) => {
    if (path === "Box" || (path === "Sea.md" && operation === "read")) throw new Error("Not now.");
  };
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("in")).not.toBeNull();
  expect(index.getNoteMeta("sea")?.title).toBe("Sea");

  fs.beforeStep = null;
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("sea")?.title).toBe("Ocean");
});

it("scans on past a note that can't be read, and finds it the next time", async () => {
  const { fs, index } = watchTestIndex((await openTestIndex(FILES)).fs);
  fs.beforeStep = ({ operation, path }) => {
    if (path === "Sea.md" && operation === "read") throw new Error("Not now.");
  };
  await index.scanVault(fs);
  expect(index.listNoteMeta().map(({ id }) => id)).toEqual(["road"]);

  fs.beforeStep = null;
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("sea")).not.toBeNull();
  // The link in `Road.md` was stored while `sea` was unknown, and still leads there once the note
  // turns up.
  expect([...index.links.getBacklinkSources("sea")]).toEqual(["road"]);
});

it("asks for a file that a listing leaves out before it takes it for deleted", async () => {
  const { index, fs, events } = await openTestIndex(FILES);
  const list = fs.list.bind(fs);
  // The file stays on the disk and only the listing is wrong, as may happen when files move while
  // a folder is being read.
  fs.list = async function* (folder, options) {
    for await (const entry of list(folder, options)) if (entry.path !== "Sea.md") yield entry;
  };
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("sea")).not.toBeNull();
  expect(events()).toEqual([]);
});

it("shows one of two files with the same id, and the other once the first is gone", async () => {
  const { index, fs, events, reads } = await openTestIndex({
    "Copies/Sea copy.md": noteText("sea", "Sea copy", "[[Road]]"),
    ...FILES,
  });
  expect(index.getNoteMeta("sea")?.title).toBe("Sea");
  expect(index.listDuplicateNoteIds()).toMatchObject([
    {
      id: "sea",
      candidates: [
        { path: "Sea.md", indexed: true },
        { path: "Copies/Sea copy.md", indexed: false },
      ],
    },
  ]);
  // The file that isn't shown keeps its fingerprint too. Without it, every catch-up would take the
  // copy for new and read it again.
  await index.catchUpVault(fs);
  expect(reads()).toEqual([]);

  await fs.delete("Sea.md");
  const batch = createIndexChangeBatch();
  await index.reindexVaultPath(fs, "Sea.md", "deleted", batch);
  index.commitIndexChanges(batch);
  expect(index.getNoteMeta("sea")?.title).toBe("Sea copy");
  expect(index.listDuplicateNoteIds()).toEqual([]);
  // Only the copy links to Road, so this shows that its links came in along with its title.
  expect([...index.links.getBacklinkSources("road")]).toEqual(["sea"]);
  expect(events()).toHaveLength(1);
  expect(Object.keys(fs.texts())).toContain("Copies/Sea copy.md");
});

it("shows the note that others have, and not what lies beside their folder, whichever was there first", async () => {
  const { index, fs } = await openTestIndex({ "Team (not shared)/Sea.md": noteText("sea", "Sea", "my own words") });
  // Puts one more file with the same id into the vault and returns the path that the index now
  // shows. It counts on a duplicate being listed, so another file with that id must already be
  // there.
  const come = async (path: string) => {
    fs.put(path, noteText("sea", "Sea", "for all"));
    const batch = createIndexChangeBatch();
    await index.reindexVaultPath(fs, path, "modified", batch);
    index.commitIndexChanges(batch);
    return index.listDuplicateNoteIds()[0]!.candidates.find(({ indexed }) => indexed)!.path;
  };
  expect(await come("Elsewhere/Sea.md")).toBe("Team (not shared)/Sea.md");
  expect(await come("Team/Sea.md")).toBe("Team/Sea.md");
});

it.each([
  ["a renamed folder", "Inbox", "Post", { renamed: { from: "Inbox", to: "Post" } } as const, "Post/Road.md"],
  [
    "a renamed note",
    "Inbox/Road.md",
    "Way.md",
    { renamed: { from: "Inbox/Road.md", to: "Way.md" } } as const,
    "Way.md",
  ],
])("follows %s as the same note", async (_, from, to, change, expected) => {
  const { index, fs, events } = await openTestIndex(FILES);
  await (from.endsWith(".md") ? fs.rename(from, to) : fs.renameDir(from, to));
  const batch = createIndexChangeBatch();
  await index.reindexVaultPath(fs, to, change, batch);
  index.commitIndexChanges(batch);
  expect(notePath(index.getNoteMeta("road")!)).toBe(expected);
  expect(events()[0]?.changes).toMatchObject([{ kind: "updated", id: "road" }]);
  // Renaming the folder takes `Inbox` away. Moving its only note out leaves it behind, empty but
  // still listed.
  expect(index.listFolders().includes("Inbox")).toBe(to !== "Post");
});

it("takes over bytes that a sync scan read, and deletes only after a whole scan", async () => {
  const { index, fs, reads } = await openTestIndex(FILES);
  const bytes = new TextEncoder().encode(noteText("sea", "Ocean"));
  const { modifiedAt } = (await fs.stat("Sea.md"))!;
  // The bytes say "Ocean" while the file on the disk still says "Sea", so the title tells which of
  // the two was used.
  const seen = { path: "Sea.md", size: bytes.length, modifiedAt, bytes };
  await fs.delete("Inbox/Road.md");

  await index.applyScanObservations(fs, [seen], undefined, { complete: false });
  expect(index.getNoteMeta("sea")?.title).toBe("Ocean");
  expect(index.getNoteMeta("road")).not.toBeNull();
  // Without the option the scan counts as whole, and `road` goes. `Plain.MARKDOWN` wasn't observed
  // either but still exists on the disk, so it stays.
  await index.applyScanObservations(fs, [seen]);
  expect(index.getNoteMeta("road")).toBeNull();
  expect(index.getBareFile("Plain.MARKDOWN")).not.toBeNull();
  expect(reads()).not.toContain("Sea.md");
});

it("leaves what lies outside the given folders alone, and drops what isn't admitted any more", async () => {
  const { index, fs, reads } = await openTestIndex({ ...FILES, "Inbox/Private.md": noteText("private", "Private") });
  await fs.delete("Sea.md");
  const batch = createIndexChangeBatch();
  // With no folders given nothing is looked at, though `Sea.md` is gone and the predicate admits
  // nothing.
  await index.managedCatchUpScan(fs, batch, [], () => false);
  expect(batch.paths.size).toBe(0);
  await index.managedCatchUpScan(fs, batch, ["Inbox"], (path) => path !== "Inbox/Private.md");
  // The file is still on the disk; "deleted" here means that it leaves the index.
  expect([...batch.paths]).toEqual([["Inbox/Private.md", "deleted"]]);
  expect(index.getNoteMeta("sea")).not.toBeNull();
  expect(reads()).toEqual([]);
});

it("stops as soon as the work is of no use any more", async () => {
  const { index, fs, write } = await openTestIndex(FILES);
  await write("Sea.md", noteText("sea", "Ocean"));
  const batch = createIndexChangeBatch();
  let checks = 0;
  const check = () => {
    checks += 1;
    // The third check throws, after the work has begun but before the new title is taken in.
    if (checks > 2) throw new DOMException("Gone.", "AbortError");
  };
  await expect(index.catchUpScan(fs, batch, check)).rejects.toThrow("Gone.");
  expect(index.getNoteMeta("sea")?.title).toBe("Sea");
});

it("doesn't take the application's own writes for somebody else's, nor wait for them", async () => {
  const { index, fs, write, reads, events } = await openTestIndex(FILES);
  // Does what the end of an own write does: it enters the note, its fingerprint and the time of
  // writing, so that the next catch-up finds nothing new.
  const finish = async (id: string, path: string, title: string) => {
    const { size, modifiedAt } = (await fs.stat(path))!;
    index.upsertNoteMeta({ id, type: "note", title, subdir: "", filename: path, lastModified: modifiedAt });
    index.setSourceFingerprint(path, { size, modifiedAt });
    index.recordNoteWriteTime(id, modifiedAt);
  };
  index.markNoteWriteStarted("sea");
  index.markNoteWriteStarted("new");
  await write("Sea.md", noteText("sea", "Ocean"));
  await write("New.md", noteText("new", "New"));
  await index.catchUpVault(fs);
  expect(index.getNoteMeta("new")).toBeNull();
  await finish("sea", "Sea.md", "Ocean");
  await finish("new", "New.md", "New");
  await index.catchUpVault(fs);
  expect(events()).toEqual([]);
  // `Sea.md` is known by its path and passed over unread. The id in `New.md` only shows once it is
  // read, so that one read is needed to see that its write is under way.
  expect(reads()).toEqual(["New.md"]);

  // Another program was faster than the end of the write.
  index.markNoteWriteStarted("sea");
  await write("Sea.md", noteText("sea", "Lake"));
  await index.catchUpVault(fs);
  index.markNoteWriteFailed("sea");
  // The file is looked at again only after the failed write is reported, and that call isn't
  // awaited, so the test waits for the title.
  await vi.waitFor(() => expect(index.getNoteMeta("sea")?.title).toBe("Lake"));
});

it("tells which files and folders can't be read, and why, until they can be or are gone", async () => {
  const { index, fs, events } = watchTestIndex((await openTestIndex({ ...FILES, "Box/In.md": "In" })).fs.restart());
  const closed = new Set(["Box", "Sea.md", "Inbox/Road.md"]);
  fs.beforeStep = ({ operation, path }) => {
    const isReading = operation === "read" || operation === "list";
    // The message holds a path of the machine, but the reason expected below is a plain sentence
    // without it.
    if (isReading && closed.has(path)) throw Object.assign(new Error("EACCES: open '/home/x'"), { code: "EACCES" });
  };
  const listed = () => index.listUnreadable().map(({ path, kind, reason }) => `${kind} ${path}: ${reason}`);
  const all = ["Box", "Inbox/Road.md", "Sea.md"].map((path) => {
    return `${path === "Box" ? "dir" : "file"} ${path}: The system doesn't allow it.`;
  });
  await index.scanVault(fs);
  expect(listed().sort()).toEqual(all);
  await index.catchUpVault(fs);
  // What was unreadable before and still is makes no event.
  expect([listed().sort(), events()]).toEqual([all, []]);

  closed.delete("Sea.md");
  closed.delete("Box");
  // A file that is gone leaves the list of unreadable ones too, though nobody ever managed to read
  // it.
  await fs.delete("Inbox/Road.md");
  await index.catchUpVault(fs);
  expect(listed()).toEqual([]);
  expect(events()).toMatchObject([{ assetIndexChanged: true }]);
  expect(index.listNoteMeta().map(({ id }) => id)).toEqual(["sea"]);
});
