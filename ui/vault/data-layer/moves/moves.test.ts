/*
 * Renames and moves notes, folders and other files through a vault's data layer, then checks the
 * paths on disk, the links in other notes and the failures that come back. A test describes its
 * vault as a map from path to content, and `open` remembers the vault so that it is shut down
 * after the test. Steps of the file system are hooked or spied on to make a disk fail, to let
 * another program write in between, or to count reads. Two tests stop the file system at one step
 * after another and open a second vault on what is left.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { baseNameOf, notePath } from "../../index/path-rules";
import { noteText, openTestVault, type TestVault } from "../test-vault";

/**
 * Shared by all tests here, and filled by `open` alone. A vault from `openTestVault` itself is not
 * in it, so nothing shuts that one down unless its test does.
 */
const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  // `splice(0)` empties the list as it hands it over, so no vault is shut down again after a later
  // test. The spies are gone by then, and the shutdown runs on the real methods.
  for (const { data } of opened.splice(0)) await data.shutdown();
});
/**
 * Leaves out whatever starts with `.quimbel` at the root, or the vault's own records would show up
 * in the lists. It doesn't sort, so the expected lists rely on the order of `paths()`, with
 * capitals before small letters.
 */
const files = async ({ paths }: TestVault) => (await paths()).filter((path) => !path.startsWith(".quimbel"));

it("lets every link follow a renamed note, also its own", async () => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", "[[Plan#Goals]] and [[A]]"),
    "Plan.blocks.json": "{}",
    "A.md": noteText("b", "A", "[[Plan#Goals|x]] ![[Plan]] [p](Plan.md) [[Plans]]"),
  });
  await vault.data.rename("a", "Road");
  expect(await files(vault)).toEqual(["A.md", "Road.blocks.json", "Road.md"]);
  // What stands around the name survives: the heading, the words shown, the `!` of an embed.
  // `[[Plans]]` merely begins with the old name and has to stay.
  expect(await vault.text("A.md")).toContain("[[Road#Goals|x]] ![[Road]] [p](Road.md) [[Plans]]");
  expect(await vault.text("Road.md")).toContain("[[Road#Goals]] and [[A]]");
});

it.each([
  ["the blanks of Japanese and French keyboards", "山田\u3000太郎\u00a0!", "山田 太郎 !", "山田 太郎 !.md"],
  ["signs that no file's name can have", "Why 1/2: *so*?", "Why 1/2: *so*?", "Why 1-2- -so--.md"],
  ["a sign that ends a link's target", "Tea | milk", "Tea - milk", "Tea - milk.md"],
])("renames to a title with %s, and back", async (_, title, link, file) => {
  const vault = await open({ "Plan.md": noteText("a", "Plan"), "A.md": noteText("b", "A", "[[Plan]] [p](Plan.md)") });
  const { data } = vault;
  await data.rename("a", title);
  expect(await files(vault)).toEqual(["A.md", file]);
  // Title, link and file name can differ. `Why 1/2: *so*?` keeps its signs in the title and the
  // link, but its file is `Why 1-2- -so--.md`. With `Tea | milk` the link has to give way too, as
  // a bar would end its target. Unusual blanks become plain spaces in all three.
  expect(data.getFile("a")?.title).toBe(title.replace(/\s/g, " "));
  expect(await vault.text("A.md")).toContain(`[[${link}]]`);
  // Goes from one unusual title to another before it goes back. The links written for the first
  // have to be recognised as links to this note, or they would be left behind and never read
  // `[[Plan]]` again.
  await data.rename("a", `${title}!`);
  await data.rename("a", "Plan");
  expect(await vault.text("A.md")).toContain("[[Plan]] [p](Plan.md)");
});

it("lets links that name a file and show its title follow both", async () => {
  // The file is `a-b`, the title `a/b`. Shown words that equal the title change with it, also
  // after the escaped bar `\|`, while `mine` is somebody's own wording and stays.
  const words = "[[a-b|a/b]] [[a-b#Goals\\|a/b]] [[a-b|mine]]";
  const vault = await open({ "a-b.md": noteText("a", "a/b"), "A.md": noteText("b", "A", words) });
  await vault.data.rename("a", "c/d");
  expect(await vault.text("A.md")).toContain("[[c-d|c/d]] [[c-d#Goals\\|c/d]] [[c-d|mine]]");
});

it("renames two notes that link to each other at the same time", async () => {
  const vault = await open({
    "One.md": noteText("a", "One", "[[Two]]"),
    "Two.md": noteText("b", "Two", "[[One]]"),
  });
  // Neither change waits for the other, and each has to rewrite a link in the note that the other
  // one renames. If one wrote from text read too early, a new link would be lost.
  await Promise.all([vault.data.rename("a", "Uno"), vault.data.update("b", { title: "Due" })]);
  expect(await vault.text("Uno.md")).toContain("[[Due]]");
  expect(await vault.text("Due.md")).toContain("[[Uno]]");
});

it.each([
  ["keeps links on the note they mean", undefined, "[[Deep/New]]"],
  ["leaves links alone where the person wants that", false, "[[New]]"],
])("%s when another note takes its title", async (_, preserveLinkIntent, expected) => {
  // The first row answers `undefined`, as for a setting nobody has touched, so it also shows that
  // links are preserved by default.
  const settings = { get: (key: string) => (key === "wikilinks.preserveLinkIntent" ? preserveLinkIntent : undefined) };
  const vault = await open(
    {
      "A.md": noteText("a", "A", "[[New]]"),
      "Very/Deep/New.md": noteText("b", "New", ""),
      "Old.md": noteText("c", "Old", ""),
    },
    { settings },
  );
  // From here on a bare `[[New]]` could mean the note at the root. To go on meaning the older one,
  // the link gets as much of the path as tells them apart: `Deep/New`, without `Very`.
  await vault.data.rename("c", "New");
  expect(await vault.text("A.md")).toContain(expected);
});

it("moves a note with its files and its links", async () => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", "![](img/photo.png)"),
    "Plan.canvas.json": "{}",
    "img/photo.png": "png",
    "A.md": noteText("b", "A", "[p](Plan.md) [[Plan]]"),
    "Work/Plan.md": "another program's file",
  });
  // `Work/Plan.md` is taken by a file without an id, so the note becomes `Plan-2`, and its canvas
  // file has to get the same number to stay with it. The picture isn't named after the note and
  // stays; the link to it gets a `../` instead.
  await vault.data.moveFile("a", "Work");
  expect(await files(vault)).toEqual([
    "A.md",
    "Work/Plan-2.canvas.json",
    "Work/Plan-2.md",
    "Work/Plan.md",
    "img/photo.png",
  ]);
  expect(await vault.text("A.md")).toContain("[p](Work/Plan-2.md) [[Work/Plan-2]]");
  expect(await vault.text("Work/Plan-2.md")).toContain("![](../img/photo.png)");
  expect(await vault.text("Work/Plan.md")).toBe("another program's file");
});

it("gives a note another title and folder at once", async () => {
  const vault = await open({
    "In/Plan.md": noteText("a", "Plan", ""),
    "A.md": noteText("b", "A", "[[Plan]] [[In/Plan]]"),
  });
  await vault.data.renameAndMove("a", "Road", "Out");
  expect(await files(vault)).toEqual(["A.md", "Out/Road.md"]);
  // A link keeps its way of naming the note: the bare one stays bare, the one with a folder gets
  // the new folder.
  expect(await vault.text("A.md")).toContain("[[Road]] [[Out/Road]]");
});

it("moves what is selected and tells what stays", async () => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", ""),
    "In/Plan.md": noteText("b", "Plan", ""),
    "photo.png": "mine",
    "Folder/Deep/Note.md": noteText("c", "Note", ""),
    "Target/photo.png": "theirs",
  });
  // Two notes called Plan, a picture whose name is taken in Target, a folder and a note inside it,
  // an id that doesn't exist, and the target itself. `c` travels with `Folder` and must not be
  // pulled out of it, so it ends in `Target/Folder/Deep`.
  const items = ["a", "b", "raw:photo.png", "folder:Folder", "c", "gone", "folder:Target"];
  const onFileMoved = vi.fn();
  const failures = await vault.data.moveFiles(items, "Target", { onFileMoved });
  // The notes and the folder that move as well are not reported. The key of a file without an id
  // contains its path, so whoever holds `raw:photo.png` has to learn the new one.
  expect(onFileMoved).toHaveBeenCalledExactlyOnceWith("raw:photo.png", "Target/photo-2.png");
  expect(failures.map(({ item, reason }) => [item, (reason as Error).message])).toEqual([
    ["folder:Target", "Cannot move a folder into itself"],
    ["gone", "Note not found: gone"],
  ]);
  expect(await files(vault)).toEqual([
    "Target/Folder/Deep/Note.md",
    "Target/Plan-2.md",
    "Target/Plan.md",
    "Target/photo-2.png",
    "Target/photo.png",
  ]);
  expect(await vault.text("Target/photo.png")).toBe("theirs");
});

it("moves nothing more once that is cancelled", async () => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", "[[Note]]"),
    "Note.md": noteText("b", "Note"),
    "p.png": "",
  });
  const stop = new AbortController();
  // Cancels as soon as `p.png` has moved. `a` comes before it in the selection and stays all the
  // same: the notes have not had their turn yet, and both are reported with an `AbortError`.
  const options = { signal: stop.signal, onFileMoved: () => stop.abort() };
  const failures = await vault.data.moveFiles(["a", "raw:p.png", "b"], "Target", options);
  expect(failures.map(({ item, reason }) => [item, (reason as Error).name])).toEqual([
    ["a", "AbortError"],
    ["b", "AbortError"],
  ]);
  expect(await files(vault)).toEqual(["Note.md", "Plan.md", "Target/p.png"]);
});

it.each([
  ["replace" as const, ["Target/Plan.md"]],
  ["keep-both" as const, ["Target/Plan-3.md", "Target/Plan.md"]],
])("settles a clash of names: %s", async (onConflict, expected) => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", "moved"),
    "Plan-2.md": noteText("c", "Plan-2", ""),
    "Target/Plan.md": noteText("b", "Plan", "was there"),
  });
  const clash = { item: "a", filename: "Plan.md", occupantId: "b", withinSelection: false };
  // `a` is asked for twice and gives one clash, and `raw:x`, which doesn't exist, gives none.
  expect(await vault.data.findMoveConflicts(["a", "raw:x", "a"], "Target")).toEqual([clash]);
  expect(await vault.data.moveFiles(["a"], "Target", { onConflict })).toEqual([]);
  expect(await files(vault)).toEqual(["Plan-2.md", ...expected]);
  // To keep both, the note gets its new title before it moves, so the name must be free in both
  // folders. `Plan-2.md` is free in Target but taken at the root, which leaves `Plan-3`.
  const moved = onConflict === "replace" ? "Target/Plan.md" : "Target/Plan-3.md";
  expect(await vault.text(moved)).toContain("moved");
});

it.each([
  ["a note", "a", { "Plan.md": noteText("a", "Plan", "moved"), "Target/Plan.md": "was there" }],
  ["a text", "raw:Plan.md", { "Plan.md": "moved", "Target/Plan.md": noteText("b", "Plan", "was there") }],
  ["a text, for a text", "raw:Plan.md", { "Plan.md": "moved", "Target/Plan.md": "was there" }],
])("settles a clash in which not everything has an id: %s", async (_, item, before) => {
  const replacing = await open(before);
  expect(await replacing.data.findMoveConflicts([item], "Target")).toHaveLength(1);
  expect(await replacing.data.moveFiles([item], "Target", { onConflict: "replace" })).toEqual([]);
  expect(await files(replacing)).toEqual(["Target/Plan.md"]);
  expect(await replacing.text("Target/Plan.md")).toContain("moved");
  // The one entry is the file that was replaced. It stays in the trash because `Plan.md` has left
  // its old place; had the move failed, it would have been brought back.
  expect(await replacing.data.listTrash()).toHaveLength(1);

  // Needs a vault of its own, since the first one has already been changed. A text has no title to
  // change, so it gets `Plan-2.md` from the move itself.
  const keeping = await open(before);
  expect(await keeping.data.moveFiles([item], "Target", { onConflict: "keep-both" })).toEqual([]);
  expect(await files(keeping)).toEqual(["Target/Plan-2.md", "Target/Plan.md"]);
  expect(await keeping.text("Target/Plan.md")).toContain("was there");
});

it("moves 500 notes with one event, one save of the index and one pass over the links", async () => {
  const notes = Array.from({ length: 500 }, (_, number) => `N${number}`);
  const vault = await open({
    ...Object.fromEntries(notes.map((name) => [`In/${name}.md`, noteText(name, name, "[[Index]]")])),
    "Index.md": noteText("index", "Index", notes.map((name) => `[[In/${name}]]`).join("\n")),
  });
  const { data, fs } = vault;
  const events = vi.fn();
  data.onVaultChange(events);
  const saves = vi.spyOn(data.index, "commitAndSaveIndexChanges");
  // The link sources have to be ready before the hook is set, or the reads that prepare them would
  // be counted as reads of the move.
  await data._referenceSources().ensurePrepared();
  const read = new Set<string>();
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read" && path.endsWith(".md")) read.add(path);
  };
  expect(await data.moveFiles(notes, "Out")).toEqual([]);
  fs.beforeStep = null;
  expect(events).toHaveBeenCalledTimes(1);
  expect(saves).toHaveBeenCalledTimes(1);
  // Of 501 notes just one is opened. `[[Index]]` in the moved notes still holds from the new
  // folder, while `Index.md` names all 500 by their path.
  expect([...read]).toEqual(["Index.md"]);
  expect(await vault.text("Index.md")).toContain("[[Out/N499]]");
});

it("reads and writes each note that links to a renamed one once", async () => {
  const paths = Array.from({ length: 40 }, (_, number) => `N${number}.md`);
  const { data, fs } = await open({
    ...Object.fromEntries(paths.map((path) => [path, noteText(path, path, "[[Plan]] [[Plan|again]]")])),
    "Plan.md": noteText("plan", "Plan", ""),
  });
  await data._referenceSources().ensurePrepared();
  const reads = vi.spyOn(fs, "read");
  const writes = vi.spyOn(fs, "write");
  await data.rename("plan", "Road");
  // Gathers the different counts over all 40 notes. A set with nothing but 1 means that no note
  // was left out and none was handled twice, although each has two links to Plan.
  const counts = ({ mock }: typeof reads | typeof writes) =>
    new Set(paths.map((path) => mock.calls.filter(([each]) => each === path).length));
  expect([counts(reads), counts(writes)]).toEqual([new Set([1]), new Set([1])]);
});

it("keeps what another program writes between the reading of a link and its rewriting", async () => {
  const vault = await open({ "Plan.md": noteText("a", "Plan", ""), "A.md": noteText("b", "A", "[[Plan]] one") });
  const { data, fs } = vault;
  await data._referenceSources().ensurePrepared();
  const before = await fs.stat("A.md");
  // Taken from `fs` before the spy replaces it, and bound because it is called on its own. For
  // `A.md` the spy gives the old answer, so the change has to be noticed by the content.
  const stat = fs.stat.bind(fs);
  // Neither size nor time tells of the change.
  vi.spyOn(fs, "stat").mockImplementation(async (path) => (path === "A.md" ? before : stat(path)));
  const keep = data._snapshotNoteForSession;
  // The other program writes once. A second try after the change is noticed then finds text that
  // holds still.
  let isWritten = false;
  vi.spyOn(data, "_snapshotNoteForSession").mockImplementation(async (...args) => {
    if (args[0] === "b" && !isWritten) {
      isWritten = true;
      await fs.write("A.md", new TextEncoder().encode(noteText("b", "A", "[[Plan]] two")));
    }
    return keep(...args);
  });
  await data.rename("a", "Road");
  // Both changes are there. Had the rewriting used the text it read first, the note would end in
  // `one`.
  expect(await vault.text("A.md")).toContain("[[Road]] two");
});

it("renames and moves files that are no notes", async () => {
  const vault = await open({ "photo.png": "png", "A.md": noteText("a", "A", "![](photo.png)"), "b.png": "" });
  const { data } = vault;
  // Gives back the path the file really got. `b.png` exists, so it is `b-2.png`, and the next move
  // has to start from that.
  expect(await data.renameVaultFile("photo.png", "b.png")).toBe("b-2.png");
  expect(await data.moveVaultFile("b-2.png", "img")).toBe("img/b-2.png");
  expect(await vault.text("A.md")).toContain("![](img/b-2.png)");
  await expect(data.renameVaultFile("img/b-2.png", "x/y.png")).rejects.toThrow("Invalid file name");
  await expect(data.moveVaultFile(".quimbel/index.json", "")).rejects.toThrow("Cannot move internal vault files");
});

it("leaves everything where it is when a note can't be moved", async () => {
  const vault = await open({ "Plan.md": noteText("a", "Plan", "text"), "A.md": noteText("b", "A", "[[Plan]]") });
  const { data, fs } = vault;
  // Anything but a look at `Road.md` fails, so the new file can't come into being. The rename has
  // to reject and leave both the note and the link to it as they were.
  fs.beforeStep = ({ operation, path }) => {
    if (path === "Road.md" && operation !== "stat") throw new Error("The disk is full.");
  };
  await expect(data.rename("a", "Road")).rejects.toThrow("The disk is full.");
  fs.beforeStep = null;
  expect(await files(vault)).toEqual(["A.md", "Plan.md"]);
  expect(await vault.text("A.md")).toContain("[[Plan]]");
  await expect(data.rename("a", "Plan [two")).rejects.toThrow("Other notes link to this one");
});

it.each([
  ["renamed", (data: TestVault["data"]) => data.rename("a", "Road")],
  ["moved", (data: TestVault["data"]) => data.moveFile("a", "Work")],
])("never parts a note from its blocks when the application dies while it is %s", async (_, change) => {
  const disk = { "Plan.md": noteText("a", "Plan", "Text"), "Plan.blocks.json": "blocks" };
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(disk);
    // Never shut down: it is dead.
    const { data } = await openTestVault(fs);
    // `true` means the change was finished before the file system came to this step. So the loop
    // needs no number of steps: it goes one further each round until nothing is left to interrupt.
    const isDone = await Promise.race([change(data).then(() => true), fs.stopAt(step).then(() => false)]);
    const later = await open(fs.restart());
    // `.blocks.json` sorts before `.md`, so the blocks come first. Anything in `others` would be a
    // copy or a remnant at the old or new place.
    const [blocks, note, ...others] = await files(later);
    expect(others, `killed before step ${step}`).toEqual([]);
    expect(blocks, `killed before step ${step}`).toBe(note!.replace(".md", ".blocks.json"));
    // Comes after the checks, so that the round in which the change finishes is checked too.
    if (isDone) break;
  }
});

it.each([
  ["a note is renamed", (data: TestVault["data"]) => data.rename("a", "Road"), /\[\[(Plan|Road)\|x\]\]/],
  ["its folder is renamed", (data: TestVault["data"]) => data.renameFolder("Work", "Job"), /\[\[Plan\|x\]\]/],
])("lets links follow at the next start when the application dies while %s", async (_, change, byTitle) => {
  const disk = {
    "Work/Plan.md": noteText("a", "Plan", "[[Work/Plan]]"),
    "A.md": noteText("b", "A", "[[Plan|x]] [[Work/Plan]]"),
    "B.md": noteText("c", "B", "[[Work/Plan]]"),
  };
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(disk);
    const { data } = await openTestVault(fs);
    await data.index.saveVaultIndex();
    const isDone = await Promise.race([change(data).then(() => true), fs.stopAt(step).then(() => false)]);
    const slowFs = fs.restart();
    // Timers of others come first while one part of the vault still begins.
    slowFs.beforeStep = ({ path }) => {
      if (path.endsWith("file-operations")) return new Promise((resolve) => setTimeout(resolve, 3));
    };
    // Reconciling is put off until the test asks for it, after the records of unfinished
    // operations are gone. The start has to finish the work from those records first.
    const later = await open(slowFs, { deferSourceReconciliation: true });
    const isLeft = async () => (await later.paths()).some((path) => path.includes("state/file-operations/"));
    await expect.poll(isLeft, { interval: 1, message: `killed before step ${step}` }).toBe(false);
    await later.data.reconcileStartupSources();
    const targets = () =>
      ["a", "b", "c"].flatMap((id) => later.data.index.links.getOutgoingLinks(id).map(({ targetId }) => targetId));
    // The three notes have four links together, one, two and one, and all of them have to lead to
    // `a`.
    await expect.poll(targets, { interval: 1, message: `killed before step ${step}` }).toEqual(["a", "a", "a", "a"]);
    // Depending on the step, the note is at its old or its new place after the restart, and either
    // will do. The link in `B.md` has to name the place where it is.
    const place = () => baseNameOf(notePath(later.data.index.getNoteMeta("a")!));
    const isCurrent = async () => (await later.text("B.md"))!.includes(`[[${place()}]]`);
    await expect.poll(isCurrent, { interval: 1, message: `killed before step ${step}` }).toBe(true);
    expect(await later.text("A.md")).toMatch(byTitle);
    if (isDone) break;
  }
});

it("moves files without waiting for what refers to them, which follows in the order of the moves", async () => {
  const vault = await open(
    {
      "Plan.md": noteText("a", "Plan", "![](img/photo.png) [b](Work/B.md)"),
      "Work/B.md": noteText("b", "B", "[p](../Plan.md) ![[photo.png]] [c](C.md)"),
      "Work/C.md": noteText("c", "C", ""),
      "C.md": noteText("d", "C", "[p](Plan.md)"),
      "img/photo.png": "png",
    },
    { referencesBeforeMove: 0 },
  );
  const { data } = vault;
  await data.moveFile("a", "Work");
  await data.rename("a", "Road");
  await data.renameVaultFile("img/photo.png", "picture.png");
  // There are two notes called C. The one in Work gets the new name, so `[c](C.md)` in `Work/B.md`
  // changes, and the `C.md` at the root keeps its file.
  await data.rename("c", "D");
  await expect
    .poll(async () => (await vault.paths()).some((path) => path.includes("state/file-operations/")))
    .toBe(false);
  // Takes several changes in their order. The picture is first `../img/photo.png`, seen from Work,
  // and then `../img/picture.png`; the link to B loses its folder because both notes now lie in
  // Work.
  expect(await vault.text("Work/Road.md")).toContain("![](../img/picture.png) [b](B.md)");
  expect(await vault.text("Work/B.md")).toContain("[p](Road.md) ![[picture.png]] [c](D.md)");
  expect(await vault.text("C.md")).toContain("[p](Work/Road.md)");
});

it("brings the blocks and the handwriting of a note along that another program has renamed alone", async () => {
  const blocks = JSON.stringify({ version: 1, blocks: { s1: { id: "s1", type: "search-widget", props: {} } } });
  const file = noteText("a", "Plan", "Words");
  const { data, fs, text } = await openTestVault({
    "Plan.md": file,
    "Plan.blocks.json": blocks,
    "Plan.ink.json": "strokes",
    "Other.blocks.json": "{}",
  });
  await fs.delete("Plan.md");
  // The same text with the same id at another path: the id is what shows that this is the old
  // note. `Other.blocks.json` has no note that moved, and stays.
  await fs.write("In/Road.md", new TextEncoder().encode(file));
  await data._catchUpVault();
  await vi.waitFor(async () => expect(await text("In/Road.blocks.json")).toBe(blocks));
  expect(await data.getNoteBlocks("a")).toMatchObject({ blocks: { s1: { id: "s1" } } });
  expect([await text("Plan.blocks.json"), await text("Other.blocks.json")]).toEqual([null, "{}"]);
  expect([await text("Plan.ink.json"), await text("In/Road.ink.json")]).toEqual([null, "strokes"]);
  await data.shutdown();
});

it("leaves a note where it is when a newer copy of it is found at the new place", async () => {
  const plan = (updated: string, words: string) => `---\nid: a\ntitle: Plan\nupdated: ${updated}\n---\n${words}`;
  const { fs, data, text } = await openTestVault({ "Plan.md": plan("2026-01-01", "old words") });
  // Another computer has just put it there.
  fs.put("Out/Plan.md", plan("2027-01-01", "new words"));
  await expect(data.moveFile("a", "Out")).rejects.toMatchObject({ name: "NewerSameIdNoteError" });
  // Neither copy may be touched: the newer one is not overwritten, and the older one is not
  // removed.
  expect([await text("Plan.md"), await text("Out/Plan.md")]).toEqual([
    plan("2026-01-01", "old words"),
    plan("2027-01-01", "new words"),
  ]);
});

it("brings the files beside a note after it when one of many moves was held up by another program", async () => {
  const files = { "A.md": noteText("a", "A"), "A.blocks.json": "{}", "B.md": noteText("b", "B") };
  const { fs, data, paths } = await openTestVault(files);
  // Holds up the first rename of `A.blocks.json` and then the first delete after it, once each.
  // With the list empty, `held[0]` is `undefined` and nothing more fails, so a later try gets
  // through.
  const held = ["rename", "delete"];
  fs.beforeStep = ({ operation, path }) => {
    if (path !== "A.blocks.json" || operation !== held[0]) return;
    held.shift();
    throw new Error("EBUSY");
  };
  // `a` is reported although its note and blocks both end up in Out, and `B.md` moves regardless.
  expect(await data.moveFiles(["a", "b"], "Out")).toMatchObject([{ item: "a" }]);
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual([
    "Out/A.blocks.json",
    "Out/A.md",
    "Out/B.md",
  ]);
});
