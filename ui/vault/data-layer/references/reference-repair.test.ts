/*
 * Checks on an in-memory disk that links, embeds, image properties and canvas assets still point
 * at their files after moves, renames, crashes and failing reads or writes. The direct tests save
 * a prepared record, move the picture by hand and then run the repair, while the others go through
 * the vault's own operations. A crash is played by opening a second vault on a restart of the
 * first one's disk, so that only what was written counts. Failures are injected through the disk's
 * step hook. Where links follow after an operation has already resolved, the tests poll for the
 * text instead of reading it once.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { applyFavouritesEdit } from "../../favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../../favourites/replica";
import { createIndexChangeBatch, recordPathRename } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { ReferenceRecoveryRecord } from "../../references/recovery-record";
import { planReferenceRepair } from "../../references/repair-plan";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";

const opened: TestVault[] = [];
/**
 * Vaults opened through this are shut down after the test. One that is meant to be dead has to be
 * opened with openTestVault itself.
 */
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
// Mocks are restored before the vaults shut down. Taking the whole list out with splice leaves it
// empty for the next test, even if a shutdown throws.
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const MOVES = [{ from: "img/b.png", to: "pics/c.png" }];

/**
 * The layout counts as well as the content: two spaces of indentation and a newline at the end.
 * Tests compare the whole text with this, so a repair that wrote the same JSON in another layout
 * would fail them.
 */
const canvas = (path: string) =>
  `${JSON.stringify({ version: 1, nodes: [{ id: "1", type: "asset", props: { target: { kind: "asset", path } } }] }, null, 2)}\n`;

/**
 * Four sources hold five references to img/b.png: two in A.md and one each in Bare.md, C.md and
 * the canvas. Bare.md has no id and has CRLF line ends, and C.md has a comment in its header, so
 * that a repair which rewrites more than the path is noticed. The cover counts as a reference
 * because the property definitions make it an image. Tests below rely on these counts.
 */
const FILES = {
  "A.md": noteText("a", "A", "[p](img/b.png) ![x](img/b.png)"),
  "Bare.md": "# Mine\r\n[p](img/b.png)\r\n",
  "C.md": "---\nid: c\ntitle: C\nmood: good # mine\ncover: img/b.png\n---\nText",
  "Board.md": noteText("board", "Board"),
  "Board.canvas.json": canvas("img/b.png"),
  "img/b.png": "png",
  ".quimbel/property-defs.json": JSON.stringify({ cover: { type: "image" } }),
};

/** Does to a vault what a move does to it, up to the point where references are to follow. */
async function prepare({ data }: TestVault): Promise<ReferenceRecoveryRecord> {
  // The index must be complete before it is asked what the moves affect, or the plans would lack
  // sources.
  const references = data._referenceSources();
  await references.ensurePrepared();
  const record: ReferenceRecoveryRecord = {
    version: 1,
    id: crypto.randomUUID(),
    stage: "prepared",
    moves: MOVES,
    plans: references.index.affectedByMoves(MOVES).map((source) => planReferenceRepair(source, MOVES)),
    completed: [],
    failures: [],
  };
  // The record is on the disk before any file moves. The crash tests depend on this order, as the
  // next start has nothing else to tell it of the move.
  await data._saveReferenceOperation(record);
  return record;
}

/**
 * Moves the file on the disk and in the index by hand, without the vault's own move, which would
 * also repair the references. The index has to learn of the new path before the repair runs.
 */
async function move({ data, fs }: TestVault): Promise<void> {
  const [{ from, to }] = MOVES as [(typeof MOVES)[0]];
  await fs.rename(from, to);
  const batch = createIndexChangeBatch();
  data.index.removeAsset(from);
  data.index.putAsset({ path: to, subdir: "pics", filename: "c.png", lastModified: 1 } as never);
  recordPathRename(batch, from, to);
  data.index.commitIndexChanges(batch);
}

it("lets every kind of reference follow a moved file, and keeps the rest of each file", async () => {
  const vault = await open(FILES);
  const { data, text } = vault;
  const record = await prepare(vault);
  await move(vault);
  // The spread keeps the very same array of plans, so saving this record again writes its state
  // but not its plans.
  await data._repairReferences({ ...record, stage: "moved" });
  expect(await text("A.md")).toMatch(/\[p\]\(pics\/c\.png\) !\[x\]\(pics\/c\.png\)/);
  // Compared as a whole, so that changed line ends or an added header would fail here.
  expect(await text("Bare.md")).toBe("# Mine\r\n[p](pics/c.png)\r\n");
  expect(await text("C.md")).toContain("cover: pics/c.png");
  expect(await text("Board.canvas.json")).toBe(canvas("pics/c.png"));
  // The text from before the repair is kept as exactly one version of the note.
  expect(await vault.versions("a")).toEqual([FILES["A.md"]]);
  const kept = (await vault.paths()).filter((path) => path.startsWith(".quimbel/sync-trash") || path.includes("trash"));
  expect(kept).toHaveLength(2);
  expect((await data.getFileReferenceRepair())?.stage).toBe("complete");
  // All five references of the fixture are now found at the new path: 2 + 1 + 1 + 1.
  expect((await data.getFileReferences([{ kind: "path", path: "pics/c.png" }])).count).toBe(5);
});

it("changes an open note with what is being typed in it", async () => {
  const vault = await open(FILES);
  const { data, text } = vault;
  // The editor's text differs from that of the file, and it is registered before the plans are
  // made. The repair has to edit what is typed, not what was last saved.
  const editor = typedText("unsaved [p](img/b.png)");
  data.registerFileBackedReferenceSession("a", editor);
  const record = await prepare(vault);
  await move(vault);
  await data._repairReferences({ ...record, stage: "moved" });
  expect(editor.body).toBe("unsaved [p](pics/c.png)");
  // The file has taken over the unsaved text along with the new path.
  expect(await text("A.md")).toContain(editor.body);
});

it("finishes after a crash in the middle of a move, and after a source that couldn't be written", async () => {
  const first = await open(FILES);
  await prepare(first);
  // Only the disk learns of the move, as if the application had ended right after it. The record
  // still says prepared.
  await first.fs.rename("img/b.png", "pics/c.png");
  vi.spyOn(console, "warn").mockImplementation(() => {});

  // The restarted disk gets its failing step before a vault opens on it, so that attempts during
  // the start meet it too.
  const disk = first.fs.restart();
  // From the start on, as the vault goes on with the repair by itself.
  disk.beforeStep = ({ operation, path }) => {
    if (path === "C.md" && operation === "read") throw new Error("The file is in use.");
  };
  const { data, fs, text } = await open(disk);
  // The disk tells that the move was made. The vault may have tried the repair already.
  const stage = expect.stringMatching(/^(?:moved|repair-needed)$/);
  expect(await data.getFileReferenceRepair()).toMatchObject({ stage, moves: MOVES });
  // Just C.md fails. The count of 1 shows that the other sources were not held up by it.
  await expect(data.retryFileReferenceRepair()).rejects.toMatchObject({ code: "repair-incomplete", failureCount: 1 });
  expect(await text("A.md")).toContain("pics/c.png");
  // Somebody locks one of the others meanwhile.
  await data._forgetReferencesOf("a");
  // The plan of the forgotten note is gone from the record while the repair is still unfinished,
  // so the record keeps none of that note's links.
  expect((await data.getFileReferenceRepair())?.plans.map(({ record }) => record.source.noteId)).not.toContain("a");
  // From here on C.md can be read again, and one more try is enough to complete the repair.
  fs.beforeStep = null;
  await data.retryFileReferenceRepair();
  expect(await text("C.md")).toContain("pics/c.png");
  expect((await data.getFileReferenceRepair())?.stage).toBe("complete");
});

// A link by name stays as short as it can. The new name stands alone if nothing else answers to
// it, and gets its folder if another file or a note's title does. The width after the bar has to
// survive in each case.
it.each([
  ["alone", {}, "![[c.png|200]]"],
  ["with its folder where another file has it too", { "other/c.png": "png" }, "![[img/c.png|200]]"],
  ["with its folder where a note is called so", { "Odd.md": noteText("odd", "c.png") }, "![[img/c.png|200]]"],
])("names a renamed picture %s", async (_, others, expected) => {
  const { data, text } = await open({ "A.md": noteText("a", "A", "![[b.png|200]]"), "img/b.png": "png", ...others });
  await data.renameVaultFile("img/b.png", "c.png");
  expect(await text("A.md")).toContain(expected);
});

// At first b.png means img/b.png, although zoo/b.png has the same name. A link is only lengthened
// when the bare name would find the other file. With a/c.png renamed to a/b.png, for instance, the
// name would lead there, so the links become img/b.png. When the picture moves to early/b.png, the
// name still finds it and the text stays as it is.
it.each<[string, (data: TestVault["data"]) => Promise<unknown>, string]>([
  ["another one of that name comes before it", (data) => data.moveVaultFile("zoo/b.png", ""), "img/b.png"],
  ["another one gets that name", (data) => data.renameVaultFile("a/c.png", "b.png"), "img/b.png"],
  ["its folder moves behind that of another", (data) => data.renameFolder("img", "zz"), "zz/b.png"],
  ["the name still finds it", (data) => data.moveVaultFile("img/b.png", "early"), "b.png"],
  ["only the note moves", (data) => data.moveFile("a", "zoo"), "b.png"],
])("keeps links by name on their picture when %s", async (_, change, expected) => {
  // The same picture is named in four ways: as a property, an embed by name, a link with a label
  // and a Markdown image. All of them have to agree after each change.
  const { data, fs } = await open({
    "Notes/A.md": "---\nid: a\ntitle: A\ncover: b.png\n---\n![[b.png]] [[b.png|see]] ![](b.png)",
    "img/b.png": "1",
    "zoo/b.png": "2",
    "a/c.png": "3",
    ".quimbel/property-defs.json": JSON.stringify({ cover: { type: "image" } }),
  });
  await change(data);
  // The path comes from the index, since in one of the cases the note itself has moved.
  const text = fs.texts()[notePath(data.index.getNoteMeta("a")!)];
  expect(text).toContain(`cover: ${expected}\n`);
  expect(text).toContain(`![[${expected}]] [[${expected}|see]] ![](${expected})`);
});

it("keeps pictures that links name from the root, where others of their names come beside the notes", async () => {
  const files = { "img/a.png": "1", "b.png": "2", "Home/img/a.png": "3", "Home/c.png": "4" };
  const { data, text } = await open({
    ...files,
    "A.md": noteText("a", "A", "![](img/a.png)"),
    "Home/B.md": noteText("b", "B", "![](b.png)"),
  });
  await data.moveFile("a", "Home");
  await data.renameVaultFile("Home/c.png", "b.png");
  expect(await text("Home/A.md")).toContain("![](../img/a.png)");
  expect(await text("Home/B.md")).toContain("![](/b.png)");
});

// With referencesBeforeMove at 0 the move doesn't wait for the references, so the links may follow
// after the call has resolved. Both ways have to end with the same text.
it.each([
  ["at once", {}],
  ["later", { referencesBeforeMove: 0 }],
])("lets links follow files %s whose names hold signs of links, or were stored in another way", async (_, deps) => {
  // The names hold #, ^ and %, which mean something in links or in encoded paths. The last link
  // spells its letter as e with a combining accent, percent-encoded, and must still find its file.
  const links = ["![[i/5% #1.png]]", "[[5% #1.png|x]]", "![](<i/5% #1.png>)", "![[i/a^b.pdf]]", "![](i/e%CC%81.png)"];
  const files = { "i/5% #1.png": "a", "i/a^b.pdf": "b", "i/é.png": "c" };
  const note = noteText("n", "Note", links.join("\n"), 'see: "[[i/a^b.pdf]]"\n');
  const { data, text } = await open({ ...files, "Note.md": note }, deps);
  await data.renameFolder("i", "j");
  await expect.poll(() => text("Note.md")).toContain('see: "[[j/a^b.pdf]]"');
  // The second link goes by name alone, so a new folder leaves it unchanged, while those with a
  // path go from i to j.
  expect(await text("Note.md")).toContain("![[j/5% #1.png]]\n[[5% #1.png|x]]\n![](<j/5% #1.png>)\n![[j/a^b.pdf]]");
  await data.renameVaultFile("j/5% #1.png", "p.png");
  await data.renameVaultFile("j/a^b.pdf", "q.pdf");
  // Shows that the accented link was matched to its file, since it is expected to end as j/r.png.
  await data.renameVaultFile("j/é.png", "r.png");
  await expect
    .poll(() => text("Note.md"))
    .toContain("![[j/p.png]]\n[[p.png|x]]\n![](<j/p.png>)\n![[j/q.pdf]]\n![](j/r.png)");
  expect(await text("Note.md")).toContain('see: "[[j/q.pdf]]"');
});

// Nothing is called after the second vault opens, so only its start can have finished the repair.
it("goes on by itself with a repair in which the application ended", async () => {
  const first = await open(FILES);
  await prepare(first);
  await first.fs.rename("img/b.png", "pics/c.png");
  const { text } = await open(first.fs.restart());
  await vi.waitFor(async () => {
    expect(await text("Board.canvas.json")).toBe(canvas("pics/c.png"));
    expect(await text("A.md")).toContain("[p](pics/c.png) ![x](pics/c.png)");
  });
});

// There is room for one record of a repair. A new move that replaced an unfinished one would lose
// the links still to be changed, so the old repair has to run first. Z.md shows both: the note has
// its new name, and its picture links follow the earlier move.
it("finishes an interrupted repair before the next move takes its place", async () => {
  const first = await open({ ...FILES, "D.md": noteText("d", "D", "[a](A.md)") });
  await prepare(first);
  await first.fs.rename("img/b.png", "pics/c.png");
  const { data, text } = await open(first.fs.restart());
  await data.rename("a", "Z");
  expect(await text("D.md")).toContain("[a](Z.md)");
  expect(await text("Z.md")).toContain("[p](pics/c.png) ![x](pics/c.png)");
  expect(await text("Board.canvas.json")).toBe(canvas("pics/c.png"));
});

it.each([
  ["waits for them", {}],
  ["goes ahead of them", { referencesBeforeMove: 0 }],
])("misses no reference in a move right after a start, when the move %s", async (_, deps) => {
  // The first vault is opened and shut down so that its references are stored. The twenty notes
  // are written while no vault is open, so the stored references know nothing of them.
  const first = await open(FILES);
  await first.data.shutdown();
  const disk = first.fs.restart();
  const write = (id: string, body: string) => disk.write(`${id}.md`, new TextEncoder().encode(noteText(id, id, body)));
  for (let at = 0; at < 20; at += 1) await write(`n${at}`, "Written elsewhere: ![](img/b.png)");
  // The scan takes its time to find these, and they are analysed before the stored references are read.
  disk.beforeStep = ({ path }) => {
    // Slows one new note and the stored references by 30 ms each, so that the rename starts while
    // both are still on their way.
    const isSlow = path === "n0.md" || path.endsWith("file-references-v1/0.json");
    if (isSlow) return new Promise((resolve) => setTimeout(resolve, 30));
  };
  const { data, text, paths } = await open(disk, { deferSourceReconciliation: true, ...deps });
  await data.renameVaultFile("img/b.png", "c.png");
  // A file in this folder means that an operation isn't finished. Only once none is left can the
  // texts be judged.
  const isLeft = async () => (await paths()).some((path) => path.includes("state/file-operations/"));
  await expect.poll(isLeft).toBe(false);
  // One source that was written elsewhere, one without an id and one canvas: the first can only
  // come from the scan, while the other two were there when the references were stored.
  expect(await text("n0.md")).toContain("![](img/c.png)");
  expect(await text("Bare.md")).toContain("[p](img/c.png)");
  expect(await text("Board.canvas.json")).toBe(canvas("img/c.png"));
});

it("lets references follow later when the disk fails right after a move", async () => {
  const { data, fs, text } = await open(FILES);
  await data._referenceSources().ensurePrepared();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Counts how often the state of the record is put in its place. The first time is before the
  // move, and the second, which fails, comes after it. The files of plans have another ending and
  // aren't counted.
  let saves = 0;
  fs.beforeStep = ({ operation, path }) => {
    if (operation !== "rename" || !path.includes("operation-v1.json.tmp")) return;
    saves += 1;
    if (saves === 2) throw new Error("The disk is full.");
  };
  // The rename itself resolves, as the file has moved by then. Only its links are behind.
  await data.renameVaultFile("img/b.png", "c.png");
  expect(await text("A.md")).toContain("img/b.png");
  fs.beforeStep = null;
  // The next move finds the unfinished record and repairs it first, so the renamed note has the
  // picture's new path as well.
  await data.rename("a", "Z");
  expect(await text("Z.md")).toContain("[p](img/c.png) ![x](img/c.png)");
});

it("says so when links can't follow on a full disk, and lets them at the next start, whatever was tried meanwhile", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const onLinksDelayed = vi.fn();
  const first = await open({ ...FILES, "D.md": noteText("d", "D", "[a](A.md)") }, { onLinksDelayed });
  await first.data._referenceSources().ensurePrepared();
  first.fs.beforeStep = ({ operation }) => {
    // The disk counts as full from the moment the picture has its new name, so the move succeeds
    // and what is written after it fails.
    if (first.fs.texts()["img/c.png"] && /write/i.test(operation)) throw new Error("The disk is full.");
  };
  await first.data.renameVaultFile("img/b.png", "c.png");
  // The calls are flattened by two levels, from the list of calls through their arguments to the
  // paths.
  expect(onLinksDelayed.mock.calls.flat(2)).toContain("A.md");
  // With links still behind and no room to write, another move is refused instead of taking the
  // place of the unfinished record.
  await expect(first.data.rename("a", "Z")).rejects.toThrow("full");
  first.fs.beforeStep = null;
  const { text } = await open(first.fs.restart());
  await expect.poll(() => text("A.md")).toContain("[p](img/c.png) ![x](img/c.png)");
  await expect.poll(() => text("Board.canvas.json")).toBe(canvas("img/c.png"));
});

// Each round starts from the same files and stops the disk one step later than the last. The loop
// needs no upper bound: it ends with the round in which the rename is over before its step is
// reached, and that round is checked as well.
it("mends every link after a folder's rename, wherever the application died in it", async () => {
  const files = {
    "Work/Plan.md": noteText("plan", "Plan", "[back](../A.md) ![x](b.png)"),
    "Work/b.png": "png",
    "A.md": noteText("a", "A", "[p](Work/Plan.md)"),
  };
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(files);
    // Never shut down: it is dead.
    const { data } = await openTestVault(fs);
    await data._referenceSources().ensurePrepared();
    const renamed = data.renameFolder("Work", "Job");
    // Whichever comes first decides: true if the rename has ended, false if the disk has stopped.
    const isDone = await Promise.race([renamed.then(() => true), fs.stopAt(step).then(() => false)]);
    const later = await open(fs.restart());
    await later.data.retryFileReferenceRepair();
    // Either folder is right, depending on how far the rename had come. What counts is that the
    // link in A.md agrees with where the note really is and that the picture is beside it.
    const folder = (await later.text("Job/Plan.md")) === null ? "Work" : "Job";
    const state = [
      await later.text("A.md"),
      await later.text(`${folder}/Plan.md`),
      await later.text(`${folder}/b.png`),
    ];
    expect(state, `killed before step ${step}`).toEqual([
      expect.stringContaining(`[p](${folder}/Plan.md)`),
      expect.stringContaining("[back](../A.md) ![x](b.png)"),
      "png",
    ]);
    if (isDone) break;
  }
});

it("knows where a note went that was renamed and deleted, wherever the application died in it", async () => {
  const files = { "Plan.md": noteText("plan", "Plan"), "A.md": noteText("a", "A", "[p](Plan.md)") };
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(files);
    const { data } = await openTestVault(fs);
    // Both are started without waiting for the first. Settling them together keeps a rejection of
    // either from ending the test.
    const both = Promise.allSettled([data.rename("plan", "Road"), data.delete_("plan")]);
    const isDone = await Promise.race([both.then(() => true), fs.stopAt(step).then(() => false)]);
    const later = await open(fs.restart());
    await later.data.retryFileReferenceRepair();
    // No record at all counts as complete, since then nothing is left to repair.
    const { stage } = (await later.data.getFileReferenceRepair()) ?? { stage: "complete" };
    expect(stage, `killed before step ${step}`).toBe("complete");
    if (isDone) break;
  }
});

it("leaves a repair for review when nobody knows where the files are", async () => {
  const vault = await open(FILES);
  const record = await prepare(vault);
  // The picture is now at neither path, so the disk can't tell whether the move was made. As plans
  // refer to it, the record must stay prepared.
  await vault.fs.delete("img/b.png");
  const { data, text } = await open(vault.fs.restart());
  expect((await data.getFileReferenceRepair())?.stage).toBe("prepared");
  await expect(data.retryFileReferenceRepair()).rejects.toThrow("needs review");
  // A dismissal has to name the record that was looked at, so that one which has come since isn't
  // thrown away unseen.
  await expect(data.dismissFileReferenceRepair("another")).rejects.toThrow("Reference repair changed");
  await data.dismissFileReferenceRepair(record.id);
  expect(await data.getFileReferenceRepair()).toBeNull();
  // A dismissed record is put aside under another name and not lost.
  expect(await text(`${data._referenceOperationPath}.reviewed`)).toContain(record.id);
});

it("lets favourites and saved sessions follow, and writes nothing when none moved", async () => {
  const item = { id: "f", kind: "asset", path: "img/b.png" } as const;
  // The path sits deep inside a saved session, in the parameters of a tab, so replacing the path
  // of the favourite alone wouldn't reach it.
  const tab = { kind: "leaf", pageId: "pdf", params: { pdfPath: "img/b.png" } };
  const session = { id: "s", kind: "session", workspace: { root: { children: [tab] }, floats: [] } } as const;
  const empty = emptyFavouritesDocument();
  const next = { version: 2, groups: [], items: [item, session] } as const;
  const favourites = applyFavouritesEdit(empty, { baseRevision: parseFavourites(empty).revision, next });
  const { data, fs, text } = await open(FILES);
  await fs.write(".quimbel/favourites.json", favourites);
  const heard = vi.fn();
  data.onFilePathMoves(heard);
  await data._rewriteReferenceNavigation([{ from: "elsewhere", to: "there" }]);
  // A move that concerns no favourite leaves the file equal byte for byte.
  expect(await fs.read(".quimbel/favourites.json")).toEqual(favourites);
  await data._rewriteReferenceNavigation(MOVES);
  const { items } = parseFavourites(new TextEncoder().encode((await text(".quimbel/favourites.json"))!));
  expect(items[0]?.path).toBe("pics/c.png");
  expect(JSON.stringify(items[1])).toContain('"pdfPath":"pics/c.png"');
  // The listener is told of both lists of moves, as listeners are called whether or not a
  // favourite changed. The last call is the one with the real move.
  expect(heard).toHaveBeenLastCalledWith(MOVES);
});

it("tells what would break if files were deleted", async () => {
  const { data } = await open(FILES);
  const image = { kind: "path", path: "img/b.png" } as const;
  const all = await data.previewFileDeletion([image]);
  // Five references in four sources, as A.md holds two of them.
  expect(all).toMatchObject({ count: 5, sourceCount: 4, rows: [], deletedOwnerPaths: ["img/b.png"] });
  // What is deleted along with it doesn't count, nor does a file that is named twice.
  const note = { kind: "note", id: "board" } as const;
  // The canvas goes with its note, so its reference drops out: 5 - 1 = 4. Board.md is named by id
  // and by path but is listed once.
  const both = await data.previewFileDeletion([image, note, { kind: "path", path: "Board.md" }]);
  expect(both).toMatchObject({ count: 4, deletedOwnerPaths: ["img/b.png", "Board.md"] });
  expect(both.selectionKey).not.toBe(all.selectionKey);
  // A file without an id goes by its key, also after it has got one.
  const bare = { kind: "note", id: "bare:Bare.md" } as const;
  // Asked before and after the file gets an id, under the same old key. Its own reference is left
  // out both times, which gives 4 again.
  const before = await data.previewFileDeletion([image, bare]);
  await data.ensureId(bare.id);
  const after = await data.previewFileDeletion([image, bare]);
  for (const preview of [before, after])
    expect(preview).toMatchObject({ count: 4, deletedOwnerPaths: ["img/b.png", "Bare.md"] });
  await expect(data.previewFileDeletion([{ kind: "path", path: "none" }])).rejects.toThrow("no longer exists");
});

// In the second case the move doesn't wait for references, so the canvas has to be found and noted
// as a failure afterwards.
it.each([
  ["known", undefined],
  ["still to be found", 0],
])("lets a canvas follow that can't be read while a picture moves and references are %s", async (_, atMost) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const deps = atMost === undefined ? {} : { referencesBeforeMove: atMost };
  const { data, fs } = await open(FILES, deps);
  fs.beforeStep = ({ operation, path }) => {
    if (operation.startsWith("read") && path === "Board.canvas.json") throw new Error("The file is in use.");
  };
  await data.renameVaultFile("img/b.png", "c.png");
  // The failed source is kept by its path in the record. That is what lets a later start take it
  // up again.
  await expect.poll(async () => (await data.getFileReferenceRepair())?.failures).toEqual(["Board.canvas.json"]);
  await data.shutdown();

  const next = await open(fs.restart(), deps);
  await next.data.retryFileReferenceRepair();
  expect(await next.text("Board.canvas.json")).toBe(canvas("img/c.png"));
});
