/*
 * Checks how deleted and replaced files get into the vault's trash, how they are listed there and
 * how they come back. Apart from the checks of trash names, a test opens its own vault, removes or
 * overwrites files through the data layer or directly on `fs`, takes entries from `listTrash` and
 * hands them to `restoreTrashEntry`, then compares the files and the index. A change made directly
 * on `fs` has to be announced, mostly with `discoverExternalChanges`, before the trash is read.
 * Failures and crashes are staged through `fs.beforeStep`, which runs ahead of a file operation
 * and can make it fail by throwing.
 */
import { describe, expect, it, vi } from "vitest";
import type { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { sweepUnfinishedWrites } from "../../../../shared/fs/sweep";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";
import { formatNoteTrashName, parseNoteTrashName } from "./trash-names";

/**
 * The id is "abc", the title "Plan" and the body "Buy milk"; the tests below look for these values
 * after a restore.
 */
const PLAN = noteText("abc", "Plan", "Buy milk");

describe("names in the trash", () => {
  // Each of these characters takes three bytes in UTF-8, so a folder or file name of 60 is about
  // 180 bytes, but percent-encoded it grows to 540 characters. Joined into one encoded name the
  // path would pass the 255 bytes that common file systems allow, which is why the expected form
  // is a folder `abc.entry` with the path kept as real folders below it.
  const long = `${"学".repeat(60)}/${"習".repeat(60)}.md`;

  // The first "__" divides the id from the path, so an id must not contain one unescaped. In
  // `a__b_` the first underscore of the pair and the one at the end become `%5F`; otherwise the
  // split would come too early or shift by one character. Slashes are encoded in both parts, so an
  // id such as `../../x` can't lead out of the trash folder.
  it.each([
    ["abc", "Projects/Plan.md", "abc__Projects%2FPlan.md"],
    ["abc", "Plan.md", "abc__Plan.md"],
    ["abc", "To do.md", "abc__To%20do.md"],
    ["a__b_", "x/y.md", "a%5F_b%5F__x%2Fy.md"],
    ["../../x", "x/y.md", "..%2F..%2Fx__x%2Fy.md"],
    ["abc", long, `abc.entry/${long}`],
  ])("names note %s at %s, and reads that back", (id, path, name) => {
    expect(formatNoteTrashName(id, path)).toBe(name);
    const parsed = parseNoteTrashName(name);
    // The path may be reported as `originalPath` or, where that is missing, as `filename`; either
    // has to equal the path that went in.
    expect([parsed?.id, parsed?.originalPath ?? parsed?.filename]).toEqual([id, path]);
  });

  // "50%" is no valid percent-encoding, so the name is taken as it stands instead of failing. An
  // empty id, an empty name or a missing "__" gives null.
  it.each([
    ["abc__50%", { id: "abc", filename: "50%" }],
    ["__a.md", null],
    ["abc__", null],
    ["abc.md", null],
  ])("reads %s", (name, expected) => expect(parseNoteTrashName(name)).toEqual(expected));
});

it("shows the copy that a sync program has put beside a note, once the note is deleted", async () => {
  const note = "---\nid: a\ntitle: Plan\n---\nHere";
  const { data, paths } = await openTestVault({
    "Plan.md": note,
    "Plan.sync-conflict-10.md": note.replace("Here", "Later"),
    "Plan.sync-conflict-9.md": note.replace("Here", "Elsewhere"),
  });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // All three files carry the id "a", and a single one of them stands for the note in the index.
  expect(data.listAllMeta().map(({ filename }) => filename)).toEqual(["Plan.md"]);
  await data.delete_("a");
  // Comparing the names as plain text would put "10" before "9", so this also pins down which of
  // the two copies takes over: the one with the lower number.
  expect(data.listAllMeta().map(({ filename }) => filename)).toEqual(["Plan.sync-conflict-9.md"]);
  expect((await data.get("a"))?.content).toBe("Elsewhere");
  expect(await paths()).toContain("Plan.sync-conflict-9.md");
  await data.shutdown();
});

it("deletes notes and files on a full disk, and brings them back", async () => {
  const files = {
    "Projects/Plan.md": PLAN,
    "Projects/Plan.blocks.json": '{"blocks":{}}',
    "Projects/Plan.pdf": "%PDF",
    "Top.md": noteText("t", "Top", "[[Plan]] ![](Projects/Plan.pdf)"),
  };
  const { data, fs, text, paths } = await openTestVault(files);
  // The pattern matches every operation with "write" in its name, such as `writeNew`, so deleting
  // has to get by with operations that need no new room, such as moving.
  fs.beforeStep = ({ operation }) => {
    if (/write/i.test(operation)) throw Object.assign(new Error("No room"), { code: "ENOSPC" });
  };
  await data.delete_("abc");
  await data.deleteVaultFile("Projects/Plan.pdf");
  // The trash lies under a folder whose name starts with a dot, so this filter leaves just what a
  // person sees in the vault.
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual(["Top.md"]);
  fs.beforeStep = null;
  const note = (await data.listTrash()).find(({ id }) => id === "abc");
  // The time of deletion has to be known even though no write could record it, and it must not be
  // mistaken for a time from before the deletion.
  expect(note!.deletedAt).toBeGreaterThan((await fs.stat("Top.md"))!.modifiedAt);
  // Entries come back in the order of the list, so the note, its blocks and the PDF must not
  // depend on one another's order.
  for (const entry of await data.listTrash()) await data.restoreTrashEntry(entry);
  for (const [path, content] of Object.entries(files)) expect(await text(path)).toBe(content);
  await data.shutdown();
});

it("brings a note back with its blocks, to where it was", async () => {
  const files = {
    "Projects/Plan.md": PLAN,
    "Projects/Plan.blocks.json": '{"blocks":{}}',
    "Top.md": noteText("t", "Top"),
  };
  const { data, text, paths } = await openTestVault(files);
  await data.delete_("abc");
  await data.delete_("t");
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual([]);

  // The title is known just while the note is in the trash: an id that was never there gives null,
  // and so do both notes once they are back.
  const titles = () => Promise.all(["abc", "t", "other"].map((id) => data.titleOfDeleted(id)));
  expect(await titles()).toEqual(["Plan", "Top", null]);
  const entries = await data.listTrash();
  // The newest deletion comes first: "t" was deleted after "abc". The blocks have no entry of
  // their own, since they belong to the entry of their note.
  expect(entries.map(({ kind, title, originalPath }) => [kind, title, originalPath])).toEqual([
    ["note-trash", "Top", "Top.md"],
    ["note-trash", "Plan", "Projects/Plan.md"],
  ]);
  for (const entry of entries) await data.restoreTrashEntry(entry);
  expect(await text("Projects/Plan.md")).toBe(PLAN);
  expect(await text("Projects/Plan.blocks.json")).toBe('{"blocks":{}}');
  expect(data.index.getNoteMeta("t")?.subdir).toBe("");
  expect(await titles()).toEqual([null, null, null]);
  expect(await data.listTrash()).toEqual([]);
});

it.each<[string, (vault: TestVault) => Promise<unknown>]>([
  ["here", ({ data }) => data.renameFolder("Work", "Job")],
  [
    "by another program",
    async ({ data, fs }) => {
      await fs.renameDir("Work", "Job");
      await data._catchUpVault();
    },
  ],
])(
  "brings files back into their folder after that was renamed %s, where links to them lead by now",
  async (_, rename) => {
    // `d.md` and `In/c.md` stay behind when the other files are deleted, so both folders still
    // exist and there is something to rename.
    const vault = await openTestVault({
      "Work/Plan.md": PLAN,
      "Work/Plan.blocks.json": "{}",
      "Work/In/b.png": "png",
      "Work/In/c.md": "c",
      "Work/d.md": "d",
      "A.md": noteText("a", "A", "[p](Work/Plan.md) ![](Work/In/b.png)"),
    });
    const { data, text, paths } = vault;
    await data._referenceSources().ensurePrepared();
    await data.delete_("abc");
    await data.deleteVaultFile("Work/In/b.png");
    await rename(vault);
    // Sorted, because the order of the list isn't the point here.
    const places = async () => (await data.listTrash()).map(({ originalPath }) => originalPath).sort();
    // Polled, as the entries may follow the folder only after the rename has returned. The deleted
    // files now belong under "Job", and the links in `A.md` are rewritten although their targets
    // are still in the trash.
    await expect.poll(places).toEqual(["Job/In/b.png", "Job/Plan.md"]);
    await expect.poll(() => text("A.md")).toContain("[p](Job/Plan.md) ![](Job/In/b.png)");
    for (const entry of await data.listTrash()) await data.restoreTrashEntry(entry);
    expect(await paths()).toEqual(expect.arrayContaining(["Job/In/b.png", "Job/Plan.md", "Job/Plan.blocks.json"]));
    await data.shutdown();
  },
);

it("finishes deleting or restoring a note in which the application ended, with the files beside it", async () => {
  const files = { "Plan.md": PLAN, "Plan.blocks.json": '{"blocks":{}}', "Other.md": noteText("o", "Other") };
  // Files of a pending operation are let through the filter as well, so the exact lists expected
  // below also prove that no record of an unfinished operation is left behind.
  const own = async ({ paths }: TestVault) => (await paths()).filter((path) => /Plan|file-operations/.test(path));
  /** The disk as it was before the given step. */
  const crash = async ({ fs }: TestVault, operation: string, path: string, work: Promise<unknown>) => {
    let disk: MemoryVaultFs | undefined;
    // The hook takes its copy at the first matching step and ignores later ones. It doesn't stop
    // the work, which runs to its end in the old vault; what matters is the copied disk, which is
    // then opened as after a restart.
    fs.beforeStep = (step) => {
      if (step.operation === operation && step.path === path) disk ??= fs.restart();
    };
    await work;
    return openTestVault(disk!);
  };
  const first = await openTestVault(files);
  // At this step the note's own file is still in its place. Opening the copied disk has to carry
  // the deletion through, blocks included, rather than bring the note back.
  const second = await crash(first, "delete", "Plan.md", first.data.delete_("abc"));
  // The operation is finished in the background after opening, so the result is waited for.
  await vi.waitFor(async () => {
    expect(await own(second)).toEqual([".quimbel/trash/abc__Plan.blocks.json", ".quimbel/trash/abc__Plan.md"]);
  });
  expect(second.data.index.getNoteMeta("abc")).toBeNull();

  const [entry] = await second.data.listTrash();
  // Here the restore breaks off just before the blocks are written, and the next start has to
  // finish it and empty the trash.
  const third = await crash(second, "writeNew", "Plan.blocks.json", second.data.restoreTrashEntry(entry!));
  await vi.waitFor(async () => expect(await own(third)).toEqual(["Plan.blocks.json", "Plan.md"]));
  expect(await third.text("Plan.md")).toBe(PLAN);
});

it.each([
  ["another note has its name", noteText("other", "Plan", "New"), "abc"],
  ["a copy has its name and its id", noteText("abc", "Plan", "New"), "new id"],
])("brings a note back beside what is in its place: %s", async (_, there, id) => {
  const { data, fs, text } = await openTestVault({ "Plan.md": PLAN, "Plan.blocks.json": '{"blocks":{}}' });
  await data.delete_("abc");
  // Written past the data layer, so the next line has to make it known; otherwise the restore
  // would meet a file that the index knows nothing of.
  await fs.write("Plan.md", new TextEncoder().encode(there));
  await data.discoverExternalChanges();
  const entry = (await data.listTrash()).find(({ kind }) => kind === "note-trash");
  // The name is taken, so the note gets "-2", and its blocks must take the same suffix to stay
  // beside it.
  expect(await data.restoreTrashEntry(entry!)).toBe("Plan-2.md");
  expect([await text("Plan.md"), await text("Plan-2.blocks.json")]).toEqual([there, '{"blocks":{}}']);
  const restored = data.index.getNoteMetaByPath("Plan-2.md")!;
  // A new id can't be foretold, so any id but "abc" counts as "new id". The old id is kept when
  // the file in its place has another one, and given up when that file already uses it.
  expect(restored.id === "abc" ? "abc" : "new id").toBe(id);
  expect((await data.get(restored.id))?.content).toBe("Buy milk");
  expect(await data.listTrash()).toEqual([]);
});

it("lists a note once whose id no folder can have, and gives it back with that id", async () => {
  const { data, fs } = await openTestVault({
    "Plan.md": noteText("a:b/c?", "Plan"),
    "Road.md": noteText("d/e", "Road"),
  });
  // The update leaves an older text in the History. `Road.md` is then deleted on the disk without
  // passing through the trash, so the History is where its entry must come from, while the other
  // note comes from the trash.
  await data.update("d/e", {}, "changed");
  await data.delete_("a:b/c?");
  await fs.delete("Road.md");
  await data.discoverExternalChanges();
  const entries = await data.listTrash();
  expect(entries.map(({ id }) => id).sort()).toEqual(["a:b/c?", "d/e"]);
  for (const entry of entries) await data.restoreTrashEntry(entry);
  expect(
    data
      .listAllMeta()
      .map(({ id }) => id)
      .sort(),
  ).toEqual(["a:b/c?", "d/e"]);
});

it("leads links to a note again that comes back beside another of its name, but for those written since", async () => {
  const { data, text } = await openTestVault({
    "Cats.md": noteText("cats", "Cats"),
    "Ideas/Cats.md": noteText("idea", "Cats"),
    "Old.md": noteText("old", "Old", "[[Cats]]"),
    "Both.md": noteText("both", "Both", "[[Cats]]"),
  });
  await data.delete_("cats");
  // The links typed next must have a later time than the one recorded for the note, or they
  // couldn't be told from those written before the deletion.
  await vi.waitUntil(() => Date.now() > (data.index.getNoteMeta("both")?.lastModified ?? 0));
  // While "cats" is in the trash, `[[Cats]]` leads to `Ideas/Cats.md`. The first link is older
  // than the deletion and goes back to "cats" on the restore; the second was added since and has
  // to stay with the idea, so it is spelled out as `[[Ideas/Cats|the idea]]`.
  await data.update("both", {}, "[[Cats]] [[Cats|the idea]]");
  await data.create("note", { title: "New" }, "[[Cats]]", "");
  await data.restoreTrashEntry((await data.listTrash())[0]!);
  expect(await text("Old.md")).toContain("\n[[Cats]]");
  expect(await text("Both.md")).toContain("\n[[Cats]] [[Ideas/Cats|the idea]]");
  expect(await text("New.md")).toContain("\n[[Ideas/Cats]]");
  const linked = ["old", "both"].flatMap((id) => data.index.links.getOutgoingLinks(id).map(({ targetId }) => targetId));
  expect(linked).toEqual(["cats", "cats", "idea"]);
});

it("never gives a note the blocks that it had when it was deleted before", async () => {
  const { data, fs, paths } = await openTestVault({ "Plan.md": PLAN, "Plan.blocks.json": '{"old":1}' });
  await data.delete_("abc");
  // Another program puts the note back, without its blocks.
  await fs.write("Plan.md", new TextEncoder().encode(PLAN));
  await data.discoverExternalChanges();
  // Two deletions of one id are in the trash now, and the blocks belong to the first. Matching
  // them by id alone would give the second one blocks that it didn't have.
  await data.delete_("abc");
  const entries = await data.listTrash();
  await data.restoreTrashEntry(entries.find(({ kind }) => kind === "note-trash")!);
  expect(await paths()).not.toContain("Plan.blocks.json");
  // The older blocks aren't lost: they get an entry of their own.
  const blocks = entries.find(({ kind }) => kind === "sync-trash");
  expect(blocks?.originalPath).toBe("Plan.blocks.json");
});

it("brings a drawing back beside its note, and never over another scene", async () => {
  const { data, fs, text } = await openTestVault();
  const id = await data.createDrawing({ title: "Sketch", subdir: "", scene: { elements: [{ id: "a" }] } });
  await data.delete_(id);
  // The name of the scene file is taken while the drawing is in the trash. The restore must leave
  // that file alone and put its own scene elsewhere, where `getDrawing` still finds it by the
  // note's id.
  await fs.write("Sketch.excalidraw", new TextEncoder().encode("{}"));
  const [entry] = await data.listTrash();
  expect(entry).toMatchObject({ hasDrawing: true, type: "drawing" });
  await data.restoreTrashEntry(entry!);
  expect(await text("Sketch.excalidraw")).toBe("{}");
  expect((await data.getDrawing(id)).elements).toEqual([{ id: "a" }]);
});

it("brings back a note that another program deleted, from its History", async () => {
  const { data, fs, text } = await openTestVault({ "Plan.md": PLAN });
  await data.update("abc", {}, "Buy bread");
  await data.putNoteBlocks("abc", { blocks: {} });
  await data.putNoteBlocks("abc", { blocks: { a: 1 } });
  for (const path of ["Plan.md", "Plan.blocks.json"]) await fs.delete(path);
  await data.discoverExternalChanges();
  const [entry] = await data.listTrash();
  expect(entry).toMatchObject({ kind: "orphan-version", id: "abc", title: "Plan" });
  // The History holds the text that the update replaced, so "Buy milk" comes back and not the "Buy
  // bread" that was in the file when it was deleted.
  expect(await text(await data.restoreTrashEntry(entry!))).toContain("Buy milk");
});

it("knows the name of a note that was only given an id before another program deleted it", async () => {
  const { data, fs } = await openTestVault({ "Home/Shopping.md": "milk" });
  // The file has no id in it and goes by its path with "bare:" until this call gives it one.
  await data.ensureId("bare:Home/Shopping.md");
  await data.shutdown();
  await fs.deleteDir("Home", { recursive: true });
  // A second vault on the same disk has nothing in memory from the first, so the title and the
  // path must come from what was stored.
  const later = (await openTestVault(fs)).data;
  const [entry] = await later.listTrash();
  expect(entry).toMatchObject({ kind: "orphan-version", title: "Shopping" });
  expect(await later.restoreTrashEntry(entry!)).toBe("Home/Shopping.md");
});

it("lists a file once that sync or a person deleted, and none that is still there", async () => {
  const { data, fs, text } = await openTestVault({
    "Work/Plan.md": PLAN,
    "Work/Own.md": "---\nid: own\n---\nOf another program",
    "Work/Linking.md": "---\nid: linking\n---\n[[Road]]",
    "Road.md": noteText("r", "Road"),
    "Bare.md": "Words",
  });
  // Text is kept for a note whose file still exists, so it must not show up as something deleted.
  await data.keepUnsavedText("bare:Bare.md", "Words that its file didn't take", {});
  await data.update("abc", {}, "Buy bread");
  // The note now has both a History and a copy in the trash, yet it may be listed just once.
  await data.trashSyncDeletedPath("Work/Plan.md");
  await fs.delete("Work/Plan.md");
  await data.discoverExternalChanges();
  await data.deleteVaultFile("Work/Own.md");
  await data.rename("r", "Street");
  const replaced = { path: "Work/Linking.md", source: "sync-remote", reason: "", retention: "history-only" } as const;
  await data.preserveSyncPreimage({ ...replaced, bytes: await fs.read("Work/Linking.md") });
  const listed = async () => (await data.listTrash()).map(({ originalPath, cause }) => [originalPath, cause]);
  const linking = ["Work/Linking.md", "replaced"];
  // Deleted files come first, the newest ahead, and replaced texts after them. `Linking.md` is
  // there twice: once from the link that the rename rewrote and once from the copy kept
  // explicitly.
  expect(await listed()).toEqual([["Work/Own.md", "deleted"], ["Work/Plan.md", undefined], linking, linking]);
  for (const entry of (await data.listTrash()).slice(0, 2)) await data.restoreTrashEntry(entry);
  expect(await text("Work/Plan.md")).toContain("Buy bread");
  expect(await listed()).toEqual([linking, linking]);

  await data.trashSyncDeletedPath("Work/Plan.md");
  await fs.delete("Work/Plan.md");
  await data.discoverExternalChanges();
  // This version is newer than the copy that sync put into the trash, so the entry from the
  // History has to stand for the note; restoring the copy would lose the last words typed.
  await data.keepNoteVersion("abc", noteText("abc", "Plan", "Typed after that"), "unsaved");
  expect((await data.listTrash())[0]).toMatchObject({ kind: "orphan-version", id: "abc" });
  await data.shutdown();
});

it("brings back a note that another device deleted with its canvas, as one thing", async () => {
  const { data, fs, text } = await openTestVault({ "Board.md": noteText("b", "My board"), "Board.canvas.json": "{}" });
  // The canvas goes first and the note after it, as two separate deletions, and they still have to
  // be joined into one entry.
  for (const path of ["Board.canvas.json", "Board.md"]) {
    await data.trashSyncDeletedPath(path);
    await fs.delete(path);
  }
  await data.discoverExternalChanges();
  const [board, ...others] = await data.listTrash();
  expect([board?.title, others]).toEqual(["My board", []]);
  expect(await data.restoreTrashEntry(board!)).toBe("Board.md");
  expect([await text("Board.canvas.json"), await data.listTrash()]).toEqual(["{}", []]);
});

it("never restores a copy over the file that is there", async () => {
  const { data, text } = await openTestVault({ "a.txt": "one" });
  const copy = { path: "a.txt", source: "sync-delete", reason: "", retention: "safety-trash" } as const;
  await data.preserveSyncPreimage({ ...copy, bytes: new TextEncoder().encode("old") });
  const [entry] = await data.listTrash();
  // An entry whose path doesn't match its copy is refused, so a caller can't choose the target by
  // changing the entry.
  await expect(data.restoreTrashEntry({ ...entry!, originalPath: "b.txt" })).rejects.toThrow("identity");
  expect(await data.restoreTrashEntry(entry!)).toBe("a-2.txt");
  expect([await text("a.txt"), await text("a-2.txt")]).toEqual(["one", "old"]);
  expect(await data.listTrash()).toEqual([]);
});

it.each(["still open", "closed by then"])(
  "brings a note back with what was typed on in it after another device had deleted it: %s",
  async (state) => {
    const { data, fs, text } = await openTestVault({ "Plan.md": PLAN });
    const copy = { path: "Plan.md", source: "sync-delete", reason: "", retention: "safety-trash" } as const;
    await data.preserveSyncPreimage({ ...copy, bytes: new TextEncoder().encode(PLAN) });
    await fs.delete("Plan.md");
    await data.applySyncedPathChanges([{ kind: "delete", path: "Plan.md" }]);
    // The copy in the trash says "milk" and the words typed afterwards say "milk and bread". The
    // entry is still that of the copy, but the restore has to use the later text.
    const typed = PLAN.replace("milk", "milk and bread");
    await data.keepUnsavedText("abc", typed, {});
    if (state === "closed by then") await data.keepNoteVersion("abc", typed, "external-change");
    const entry = (await data.listTrash()).find(({ kind }) => kind === "sync-trash");
    expect(await text(await data.restoreTrashEntry(entry!))).toContain("Buy milk and bread");
  },
);

it("tells texts apart that are replaced at the same moment, unless one change has replaced them", async () => {
  // The clock stands still at 5000, so two copies kept independently would get the same time.
  const { data } = await openTestVault({}, { now: () => 5000 });
  const copy = { bytes: new Uint8Array(1), source: "sync-remote", reason: "", retention: "safety-trash" } as const;
  // Without `keptAt` the copies are moved apart, to 5000 and 5001. A time that is passed in is
  // taken as given, so the two that share 9000 remain together as parts of one change.
  const keep = (path: string, keptAt?: number) =>
    data.preserveSyncPreimage({ ...copy, path, ...(keptAt && { keptAt }) });
  await Promise.all([keep("A.md"), keep("B.md"), keep("C.md", 9000), keep("D.md", 9000)]);
  const times = (await data.listTrash()).map(({ deletedAt }) => deletedAt);
  expect(times).toEqual([9000, 9000, 5001, 5000]);
  await data.shutdown();
});

it("puts the text from before a rewritten link back into its file, and keeps the one that it replaces", async () => {
  const { data, text, paths } = await openTestVault({ "Bare.md": "[[Plan]]", "Plan.md": PLAN });
  await data.rename("abc", "Road");
  expect(await text("Bare.md")).toBe("[[Road]]");
  // Where the old link led nowhere, it would follow at once.
  await data.create("note", { title: "Plan" }, "", "Work");
  const copy = (await data.listTrash()).find(({ originalPath }) => originalPath === "Bare.md")!;
  // The file still holds exactly what the rename wrote, so the old text may go back into it
  // instead of beside it as "-2".
  expect(await data.restoreTrashEntry(copy)).toBe("Bare.md");
  expect(await text("Bare.md")).toBe("[[Plan]]");
  expect((await paths()).filter((path) => path.startsWith("Bare"))).toEqual(["Bare.md"]);
  // The text that was pushed out is now the newest entry, so the restore can itself be undone.
  const [kept] = await data.listTrash();
  expect(await text(`.quimbel/trash/sync/${kept?.trashFilename}`)).toBe("[[Road]]");
});

it("never turns back a file in which somebody has written since its older text was kept", async () => {
  const files = { "A.md": "[[Plan]]", "B.md": "[[Plan]] [p](Plan.md)", "Plan.md": PLAN };
  const { data, fs, text } = await openTestVault(files, { referencesBeforeMove: 0 });
  await data.rename("abc", "Road");
  await expect.poll(() => text("B.md")).toBe("[[Road]] [p](Road.md)");
  // Looked up anew at each call, because the list changes while links are still being rewritten.
  const copyOf = async (path: string) => (await data.listTrash()).find(({ originalPath }) => originalPath === path)!;
  // One that the rename has written twice still holds what the rename wrote.
  await expect
    .poll(async () => data.whatRestoreReplaces(await copyOf("B.md")))
    .toEqual({ path: "B.md", isWrittenSince: false });
  // With words of somebody else in the file, putting the old text back would destroy them, so the
  // copy has to go beside it as `A-2.md`.
  await fs.write("A.md", new TextEncoder().encode("[[Road]] and more"));
  await data.create("note", { title: "Plan" }, "", "Work");
  const copy = await copyOf("A.md");
  expect(await data.whatRestoreReplaces(copy)).toEqual({ path: "A.md", isWrittenSince: true });
  expect(await data.restoreTrashEntry(copy)).toBe("A-2.md");
  expect([await text("A.md"), await text("A-2.md")]).toEqual(["[[Road]] and more", "[[Plan]]"]);
});

it.each([undefined, 0])("keeps the texts from before one rename under one time", async (referencesBeforeMove) => {
  const files = { "A.md": "[[Plan]] [p](Plan.md)", "B.md": "[[Plan]]", "C.md": "[p](Plan.md)", "Plan.md": PLAN };
  const { data, text } = await openTestVault(files, { referencesBeforeMove });
  await data.rename("abc", "Road");
  await expect.poll(() => text("C.md")).toBe("[p](Road.md)");
  await expect.poll(() => text("A.md")).toBe("[[Road]] [p](Road.md)");
  const kept = await data.listTrash();
  expect(kept.map(({ originalPath }) => originalPath).sort()).toEqual(["A.md", "B.md", "C.md"]);
  // A set of one time means that the three copies can be recognised as one change.
  expect(new Set(kept.map(({ deletedAt }) => deletedAt)).size).toBe(1);
  const first = kept.find(({ originalPath }) => originalPath === "A.md")!;
  // `A.md` has two kinds of link that may be rewritten in separate writes. The copy must hold the
  // text from before the first of them, not the state in between.
  expect(await text(`.quimbel/trash/sync/${first.trashFilename}`)).toBe(files["A.md"]);
});

it("takes a film into the trash and back that no window can hold", async () => {
  const { data, fs, text } = await openTestVault({ "film.mp4": "film" });
  // Bound before the spy is set, so that the replacement calls the real method and not itself.
  const stat = fs.stat.bind(fs);
  vi.spyOn(fs, "stat").mockImplementation(async (path) => {
    // The check on the ending also covers the file's name inside the trash, so it looks like 3 GB
    // there too.
    const found = await stat(path);
    return found && path.endsWith("film.mp4") ? { ...found, size: 3e9 } : found;
  });
  // Any read fails from here on, so both deleting and restoring have to move the file without
  // loading it. The mock is lifted before `text` reads the result.
  const read = vi.spyOn(fs, "read").mockRejectedValue(new RangeError("Array buffer allocation failed"));
  await data.deleteVaultFile("film.mp4");
  expect(await fs.stat("film.mp4")).toBeNull();
  const [entry] = await data.listTrash();
  expect(await data.restoreTrashEntry(entry!)).toBe("film.mp4");
  read.mockRestore();
  expect([await text("film.mp4"), await data.listTrash()]).toEqual(["film", []]);
});

it("lists what a person deleted before what was replaced, and keeps it until it is wanted", async () => {
  const { data, text } = await openTestVault({ "a.txt": "one" });
  await data.deleteVaultFile("a.txt");
  await data.saveAsset("uploads/b.txt", new Blob(["x"]));
  // The second save replaces the first, which puts the older content into the trash as "replaced".
  // It is the newer entry, but the deleted file still comes first.
  await data.saveAsset("uploads/b.txt", new Blob(["y"]));
  const entries = await data.listTrash();
  expect(entries.map(({ originalPath, cause }) => [originalPath, cause])).toEqual([
    ["a.txt", "deleted"],
    ["uploads/b.txt", "replaced"],
  ]);
  // The purge runs on three separate days, all of them past the 30 days that a safety copy is
  // kept. The replaced copy goes; the file that a person deleted stays.
  for (const days of [40, 41, 42]) await data.purgeExpiredSafetyTrash(data.now() + days * 86_400_000);
  const [left, ...others] = await data.listTrash();
  expect([left?.originalPath, others]).toEqual(["a.txt", []]);
  await data.restoreTrashEntry(left!);
  expect(await text("a.txt")).toBe("one");
});

it("clears safety copies after 30 days, not a moment earlier", async () => {
  const { data, paths } = await openTestVault({
    ".quimbel/versions/days-of-use.json": "[30, 31, 32]",
    ".quimbel/trash/sync/1000__a.txt": "a",
    ".quimbel/trash/sync/1001__a.txt": "a",
    ".quimbel/trash/duplicates/1000.entry/x/b.txt": "b",
    ".quimbel/trash/sync/notes.txt": "of somebody else",
  });
  // The number at the front of a name is the time in milliseconds. At 1000 plus 30 days the copies
  // from 1000 are exactly old enough, while the one from 1001 is a millisecond short. `notes.txt`
  // has no such time in its name and isn't touched.
  expect(await data.purgeExpiredSafetyTrash(1000 + 30 * 86_400_000)).toEqual({ sync: 1, duplicates: 1 });
  const left = (await paths()).filter((path) => path.startsWith(".quimbel/trash"));
  expect(left).toEqual([".quimbel/trash/sync/1001__a.txt", ".quimbel/trash/sync/notes.txt"]);
});

it("loses no text, wherever the application dies while a note comes back", async () => {
  // Each round opens a fresh vault and lets one more file operation succeed than the round before:
  // none in round 0, one in round 1. In this way the restore is cut off at every step in turn.
  for (let step = 0; ; step += 1) {
    const vault = await openTestVault({ "Plan.md": PLAN, "Plan.blocks.json": "{}" });
    await vault.data.delete_("abc");
    const [entry] = await vault.data.listTrash();
    let left = step;
    // Once the allowance is used up, every later operation fails too, as it would after the
    // application has died, so no clean-up can hide a gap.
    vault.fs.beforeStep = () => {
      left -= 1;
      if (left < 0) throw new Error("died");
    };
    // A restore counts as complete only if it succeeded and no operation was refused. One that
    // swallowed a failure leaves `left` below zero, and the loop goes on.
    const isBack = await vault.data.restoreTrashEntry(entry!).then(
      () => left >= 0,
      () => false,
    );
    // Without this, reading the disk for the checks would fail as well.
    vault.fs.beforeStep = null;
    const texts = await Promise.all((await vault.paths()).map(vault.text));
    // The text may be there twice, in the trash and in its place, but never nowhere.
    expect(texts.filter((text) => text === PLAN).length).toBeGreaterThan(0);
    expect(texts).toContain("{}");
    if (isBack) return;
  }
});

it("puts a note into the trash with the words that were typed a moment ago", async () => {
  const { data, text } = await openTestVault({ "Plan.md": noteText("a", "Plan", "Milk") });
  // The session stands for an open editor whose words haven't reached the file, which still says
  // "Milk". Deleting has to fetch them first.
  data.registerFileBackedReferenceSession("a", typedText("Milk, and bread"));
  await data.delete_("a");
  const [entry] = await data.listTrash();
  expect(await text(await data.restoreTrashEntry(entry!))).toContain("Milk, and bread");
});

it("brings back no note that was renamed or deleted since a write of it was interrupted", async () => {
  const left = (name: string) => `.${name}.md.tmp-0123456789ab`;
  const { data, fs, paths, versions } = await openTestVault({
    "Plan.md": noteText("a", "Plan", "old"),
    "Road.md": noteText("b", "Road", "old"),
    [left("Plan")]: noteText("a", "Plan", "newer"),
    [left("Road")]: noteText("b", "Road", "newer"),
    [left("New")]: noteText("c", "New", "just made"),
  });
  await data.rename("a", "Aim");
  await data.delete_("b");
  // The leftovers of "a" and "b" mustn't become `Plan.md` and `Road.md` again, since those notes
  // have been renamed and deleted; their newer text goes into the History instead. Nothing else
  // holds the note "c", so its leftover becomes `New.md`.
  await sweepUnfinishedWrites(fs, "", { isKeptElsewhere: (path) => data.keepLeftover(path) });
  expect((await paths()).filter((path) => !path.startsWith(".quimbel/"))).toEqual(["Aim.md", "New.md"]);
  for (const id of ["a", "b"]) expect((await versions(id)).join()).toContain("newer");
});
