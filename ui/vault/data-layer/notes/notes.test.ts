/*
 * Runs note operations against a whole vault on an in-memory file system and checks both the files
 * and the index afterwards. Most tests open a vault from a map of paths to texts, change it
 * through `data`, and read the result back with `text`, `paths` or `versions`. Writing straight to
 * `fs` plays the part of another program, since the data layer isn't told. The `beforeStep` hook
 * cuts into the middle of an operation, to fail a step or to slip in a foreign write. Two tests
 * with a growing step number stop the file system at each point of a rename and open what is left.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createIndexChangeBatch } from "../../index/change-batch";
import { noteText, openTestVault, type TestVault } from "../test-vault";
import { NoteLockedError } from "./note-files";

/**
 * Filled by `open` and emptied after each test, so a test needn't shut down its vaults itself,
 * even when an expectation fails.
 */
const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  // Spies go first, so that shutting down runs on the real file system methods.
  vi.restoreAllMocks();
  // `splice(0)` empties the list while handing over its entries, so no vault is shut down again
  // after the next test.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

it("changes what was asked for and keeps the rest of the file as the person wrote it", async () => {
  // Each oddity here would be lost if the properties were parsed and written anew: CRLF line ends,
  // a comment, quotes that aren't needed, and two spaces at the end of the body.
  const before =
    "---\r\nid: a\r\ntitle: Plan\r\n# my own order\r\nmood: 'good'\r\nstatus: todo\r\n---\r\n\r\nText  \r\n";
  const { data, text, versions } = await open({ "Plan.md": before });
  // The body has an argument of its own. A `content` among the properties must not end up in the
  // frontmatter or replace the text.
  await data.update("a", { status: "done", content: "never a property" });
  const after = (await text("Plan.md"))!;
  expect(after).toMatch(/^---\r\nid: a\r\ntitle: Plan\r\n/);
  for (const kept of ["# my own order\r\nmood: 'good'\r\n", "status: done\r\n", "---\r\n\r\nText  \r\n"]) {
    expect(after).toContain(kept);
  }
  expect(after).not.toContain("never a property");
  expect(await versions("a")).toEqual([before]);
  expect(data.index.getNoteMeta("a")).toMatchObject({ status: "done" });
});

it("keeps one version for a run of edits to properties, and every text of another program", async () => {
  const before = noteText("a", "Plan", "text");
  const { data, fs, versions } = await open({ "Plan.md": before });
  // Nine updates, with `count` from 0 to 8, leave one version: the text before the first of them.
  for (let count = 0; count < 9; count += 1) await data.update("a", { count });
  expect(await versions("a")).toEqual([before]);
  // This text exists nowhere but in the file, so the next update has to keep it although the run
  // of property edits goes on.
  await fs.write("Plan.md", new TextEncoder().encode(noteText("a", "Plan", "from outside")));
  await data.update("a", { count: 9 });
  expect((await versions("a")).join()).toContain("from outside");
});

it("writes nothing when the old text can't be kept first", async () => {
  const { data, fs, text } = await open({ "Plan.md": noteText("a", "Plan", "old") });
  // Only steps in the versions folder fail. Were the note written before its version, the new text
  // would already be in the file when the error comes.
  fs.beforeStep = ({ path }) => {
    if (path.startsWith(".quimbel/versions")) throw new Error("The disk is full.");
  };
  await expect(data.update("a", {}, "new")).rejects.toThrow("The disk is full.");
  expect(await text("Plan.md")).toBe(noteText("a", "Plan", "old"));
});

it("keeps what another program writes into a note while an editor saves it", async () => {
  const { data, fs, versions, text } = await open({ "Plan.md": noteText("a", "Plan", "first") });
  // Same origin and session for each call, as when one editor saves again and again. The first two
  // saves therefore share one version.
  const save = (body: string) => data.update("a", {}, body, "manual", { origin: "editor", sessionId: "s1" });
  await save("typed 1");
  await save("typed 2");
  expect((await versions("a")).length).toBe(1);
  // Once between two saves, once in the middle of one, just after the note was read.
  await fs.write("Plan.md", new TextEncoder().encode(noteText("a", "Plan", "from outside 1")));
  // Lets the hook write a single time. It is cleared before the write, so further steps in the
  // versions folder pass undisturbed and the save can come to an end.
  let interferes = true;
  fs.beforeStep = async ({ path }) => {
    if (!interferes || !path.startsWith(".quimbel/versions")) return;
    interferes = false;
    await fs.write("Plan.md", new TextEncoder().encode(noteText("a", "Plan", "from outside, and longer")));
  };
  await save("typed 3");
  fs.beforeStep = null;
  const kept = (await versions("a")).join("\n");
  // History must hold the start and both foreign texts, while the file itself ends with what was
  // typed last.
  for (const part of ["first", "from outside 1", "from outside, and longer"]) expect(kept).toContain(part);
  expect(await text("Plan.md")).toContain("typed 3");
});

it("takes in what another program adds right after a save", async () => {
  // The index trusts no times in whole seconds.
  let time = Date.parse("2026-05-01T10:00:00.001Z");
  // Each reading of the clock moves it on by 2 ms from an odd start: .003, .005 and so on. The
  // milliseconds stay odd, so a file time never falls on a whole second.
  const fs = new MemoryVaultFs({ "Plan.md": noteText("a", "Plan", "old") }, { now: () => (time += 2) });
  const { data, text } = await open(fs);
  // Bound before the spy is set. The mock would otherwise call itself without end.
  const write = fs.write.bind(fs);
  // The foreign addition lands before the save's own write returns, so the save can't notice it by
  // order alone.
  vi.spyOn(fs, "write").mockImplementation(async (path, bytes) => {
    await write(path, bytes);
    if (path === "Plan.md") await write(path, new TextEncoder().encode(`${await text(path)}added`));
  });
  await data.update("a", {}, "new\n");
  const batch = createIndexChangeBatch();
  // Indexing must not skip the file as one the data layer has just written itself. The batch shows
  // what was read: "new\n" from the save and "added" from outside.
  await data.index.reindexVaultPath(fs, "Plan.md", "modified", batch);
  expect(batch.indexedDocuments.get("a")).toMatchObject({ content: "new\nadded" });
});

it("lets two new notes of one name have a file each, beside what is there", async () => {
  // Both names are taken: Plan by a file without an id, Plan-2 by a lone sidecar. The first free
  // name is thus Plan-3.
  const { data, text } = await open({ "Plan.md": "a file of my own", "Plan-2.blocks.json": "{}" });
  // Both creations are started before either has finished, so they compete for the same free name.
  const ids = await Promise.all(["one", "two"].map((body) => data.create("note", { title: "Plan" }, body, "")));
  const names = ids.map((id) => data.index.getNoteMeta(id)?.filename);
  // Sorted, because it doesn't matter which of the two gets which name.
  expect(names.sort()).toEqual(["Plan-3.md", "Plan-4.md"]);
  expect(await text("Plan.md")).toBe("a file of my own");
  // With `failIfExists` a taken name is an error, and no number is added.
  await expect(data.create("note", { title: "Plan" }, "", "", undefined, { failIfExists: true })).rejects.toThrow(
    "A file or note sidecar already exists at Plan.md",
  );
});

it("moves to the next name when another program is faster", async () => {
  const { data, fs, text } = await open();
  // `stat` passes, so the name still looks free. The foreign file appears just before the first
  // other step on that path, which must then not overwrite it.
  fs.beforeStep = async ({ path, operation }) => {
    if (path !== "Plan.md" || operation === "stat") return;
    // Taken off before the write to the same path, which could otherwise set the hook off again.
    fs.beforeStep = null;
    await fs.write("Plan.md", new TextEncoder().encode("theirs"));
  };
  const id = await data.create("task", { title: "Plan" }, "mine", "");
  expect(await text("Plan.md")).toBe("theirs");
  expect(data.index.getNoteMeta(id)).toMatchObject({ filename: "Plan-2.md", type: "task" });
});

it("refuses a second note of an id", async () => {
  const { data, paths } = await open({ "Plan.md": noteText("a", "Plan") });
  await expect(data.create("note", { id: "a", title: "Other" }, "", "")).rejects.toMatchObject({
    code: "duplicate-note-identity",
  });
  // The refusal has to come before anything is written under the new title.
  expect(await paths()).not.toContain("Other.md");
});

it("adopts a file of another program without changing what it says", async () => {
  // Starts with a byte order mark and has a title, a date and a comment of its own, but no `id`.
  const theirs = "\ufeff---\ntitle: A title of its own\ncreated: 2011-02-03\ntags: [x, y] # mine\n---\n\nText ^ref\n";
  const { data, text, versions } = await open({ "in/Meeting.md": theirs, "in/Bare.md": "# Just text\r\n" });
  const id = await data._adoptBareFile("in/Meeting.md", "in", "Meeting.md");
  const after = (await text("in/Meeting.md"))!;
  // The mark and the opening fence are cut off, and every line after them must be found unchanged
  // in the adopted file.
  for (const line of theirs.replace("\ufeff---\n", "").split("\n")) expect(after).toContain(line);
  expect(after).toContain(`id: ${id}\n`);
  // The version is the text before adoption without the byte order mark, which is one character
  // long, hence `slice(1)`.
  expect(await versions(id)).toEqual([theirs.slice(1)]);
  expect(data.index.getNoteMeta(id)).toMatchObject({ title: "A title of its own", created: "2011-02-03" });
  // An ordinary update has to work on the adopted file and leave its title alone.
  await data.update(id, { status: "done" });
  expect(data.index.getNoteMeta(id)).toMatchObject({ id, title: "A title of its own", status: "done" });
  expect(data.index.listBareFiles().map((file) => file.filename)).toEqual(["Bare.md"]);

  const bare = await data._adoptBareFile("in/Bare.md", "in", "Bare.md");
  // Without a title in the text, the file name gives it: Bare.md becomes Bare. The new block takes
  // the CRLF line ends of the text below it. The `s` flag lets the dots run across lines.
  expect(await text("in/Bare.md")).toMatch(/^---\r\n.*title: Bare\r\n.*---\r\n# Just text\r\n$/s);
  expect((await data.get(bare))?.title).toBe("Bare");
});

it("adopts a file once, however many open it", async () => {
  const { data, paths, versions } = await open({ "Bare.md": "Text" });
  // Started together, both calls find a file without an id. They must agree on one id, or the
  // second would overwrite the first.
  const [one, two] = await Promise.all([data.ensureId("bare:Bare.md"), data.ensureId("bare:Bare.md")]);
  expect(two).toBe(one);
  // The old key still leads to the note after its file has been adopted.
  expect(await data.ensureId("bare:Bare.md")).toBe(one);
  expect(await versions(one)).toEqual(["---\ntitle: Bare\n---\nText"]);
  expect((await paths()).filter((path) => path.endsWith(".md"))).toHaveLength(2);
});

it("writes a file that is no UTF-8 text only once it may be one, and keeps what it was", async () => {
  // 0xe9 is é in Latin-1. In UTF-8 it opens a longer sequence, so as the last byte it makes the
  // file invalid.
  const latin1 = new Uint8Array([...new TextEncoder().encode(noteText("a", "Plan", "caf")), 0xe9]);
  const { data, fs, text, paths } = await open({ "Plan.md": noteText("a", "Plan") });
  await fs.write("Plan.md", latin1);
  // Decoding with replacement signs and writing that back would destroy the byte for good, so the
  // update refuses and the file stays byte for byte the same.
  await expect(data.update("a", { status: "done" })).rejects.toThrow("no UTF-8 text");
  expect(await fs.read("Plan.md")).toEqual(latin1);
  await data.saveAsUtf8("Plan.md");
  await data.update("a", { status: "done" });
  expect(await text("Plan.md")).toMatch(/status: done[\s\S]*café$/);
  const kept = (await paths()).filter((path) => path.includes("/trash/") && path.includes("Plan"));
  // Compared as bytes, not as text: the copy in the trash has to be the file as it was before the
  // conversion.
  expect(await Promise.all(kept.map((path) => fs.read(path)))).toEqual([latin1]);
});

it("leaves a file alone that holds another note by now", async () => {
  const { data, fs, text } = await open({ "Plan.md": noteText("a", "Plan", "A") });
  const other = noteText("b", "Plan", "B");
  // The index still has note a at this path, so only a look at the id in the file can tell that
  // the update would hit note b.
  await fs.write("Plan.md", new TextEncoder().encode(other));
  await expect(data.update("a", {}, "typed")).rejects.toThrow("Another note is in this file now");
  expect(await text("Plan.md")).toBe(other);
});

it("calls an update off when its condition fails on what the file holds in the end", async () => {
  const { data, fs, text } = await open({ "Plan.md": noteText("a", "Plan", "free") });
  // By the time a version is being kept, the note has been read as "free". The foreign text comes
  // after that, so one check of the condition at the start wouldn't be enough.
  fs.beforeStep = async ({ path }) => {
    if (!path.startsWith(".quimbel/versions")) return;
    fs.beforeStep = null;
    await fs.write("Plan.md", new TextEncoder().encode(noteText("a", "Plan", "taken")));
  };
  const precondition = (_meta: unknown, _fields: unknown, body: string) => {
    if (body !== "free") throw new Error("Not free any more.");
  };
  await expect(data.update("a", {}, "mine", "manual", undefined, { precondition })).rejects.toThrow("Not free");
  expect(await text("Plan.md")).toBe(noteText("a", "Plan", "taken"));
});

it("gives the file the name of a new title, with all that belongs to it", async () => {
  const { data, text, paths, versions } = await open({
    "n/Plan.md": noteText("a", "Plan", "Text"),
    "n/Plan.blocks.json": "{}",
    "n/Road.md": noteText("b", "Road"),
  });
  // Note b already has Road.md, so the file becomes Road-2.md and its sidecar takes the same
  // number. The title inside stays Road, without a number.
  await data.update("a", { title: "Road" });
  expect((await paths()).filter((path) => path.startsWith("n/"))).toEqual([
    "n/Road-2.blocks.json",
    "n/Road-2.md",
    "n/Road.md",
  ]);
  expect(await text("n/Road-2.md")).toContain("title: Road\n");
  expect(await versions("a")).toHaveLength(1);
  expect(data.index.getNoteMetaByPath("n/Road-2.md")?.id).toBe("a");
});

// The first column goes into the test name. The second is what another program adds to the old
// file after the restart, or nothing.
it.each([
  ["", ""],
  [", also with what another program then writes into the old file", "Theirs"],
])("leaves a note once when the application dies while it gets another name%s", async (_, theirs) => {
  const disk = { "Plan.md": noteText("a", "Plan", "Text"), "Road.md": noteText("b", "Road") };
  // Has no upper bound: each round stops the rename one step later, until it finishes before the
  // stop and `isDone` ends the loop.
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(disk);
    // Never shut down: it is dead.
    const { data } = await openTestVault(fs);
    const renamed = data.update("a", { title: "Way" });
    // A stopped rename may never settle, so the race with `stopAt` is what lets the round go on.
    const isDone = await Promise.race([renamed.then(() => true), fs.stopAt(step).then(() => false)]);
    const files = fs.restart();
    const old = files.texts()["Plan.md"];
    // Applies only while the old file is still there. With this addition it differs from a new
    // file already written, so cleaning up must not drop it as a mere duplicate.
    if (theirs && old) files.put("Plan.md", `${old}\n${theirs}`);
    const later = await open(files);
    const notes = later.data.listAllMeta().map((meta) => `${meta.id} ${meta.filename}`);
    expect(notes.sort(), `killed before step ${step}`).toEqual([
      expect.stringMatching(/^a (Plan|Way)\.md$/),
      "b Road.md",
    ]);
    // Paths with a leading dot are left out, since kept versions hold the same id.
    const found = Object.entries(files.texts()).filter(([path, text]) => !path.startsWith(".") && /id: a$/m.test(text));
    // If the old file had survived, the one remaining file must contain the foreign text.
    // Otherwise the empty string matches any content.
    const expected = [[expect.any(String), expect.stringContaining(old ? theirs : "")]];
    expect(found, `killed before step ${step}`).toEqual(expected);
    if (isDone) break;
  }
});

it.each([
  ["others have taken the name", "Plan-2.md", { "Plan.md": noteText("b", "Plan") }],
  ["only its letter case changes", "plan.md", {}],
])("keeps the only file of a renamed note when the application dies and %s", async (_, path, others) => {
  // The title goes from Way to Plan. In the first case Plan.md belongs to note b, in the second
  // the wanted name differs from plan.md by one letter's case.
  const disk = { [path]: noteText("a", "Way", "Text"), ...others };
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs(disk, { caseFolding: true });
    const { data } = await openTestVault(fs);
    const renamed = data.update("a", { title: "Plan" });
    const isDone = await Promise.race([renamed.then(() => true), fs.stopAt(step).then(() => false)]);
    const files = fs.restart();
    // Taken before both are replaced below, and then called with `files` as `this`.
    const { stat, read } = files;
    // Some systems find a file by any letter case.
    const spelled = (asked: string) =>
      Object.keys(files.texts()).find((other) => other.toLowerCase() === asked.toLowerCase()) ?? asked;
    // Asking for plan.md now finds Plan.md. Recovery that takes this for a second file might
    // delete the only one.
    files.stat = (asked) => stat.call(files, spelled(asked));
    files.read = (asked) => read.call(files, spelled(asked));
    await open(files);
    // Leaves the application's own folder and the other note out of the count, so exactly one file
    // with the text has to remain.
    const left = Object.entries(files.texts()).filter(([name]) => !name.startsWith(".") && !(name in others));
    expect(left, `killed before step ${step}`).toEqual([[expect.any(String), expect.stringContaining("Text")]]);
    if (isDone) break;
  }
});

it("creates a note in the folder that is there, or says why it can't", async () => {
  const { data, fs, paths } = await open(new MemoryVaultFs({ "Inbox/A.md": "x" }, { caseFolding: true }));
  await data.create("note", { title: "B" });
  expect(await paths()).toContain("Inbox/B.md");
  await fs.mkdir("Other");
  // Letter case doesn't count on this file system, so "other" would land in Other while the index
  // knew it under another spelling.
  await expect(data.create("note", { title: "C" }, "", "other")).rejects.toMatchObject({ name: "PathIdentityError" });
});

it("goes on after a note was written whose time can't be told", async () => {
  const { data, fs, text } = await open({ "Plan.md": noteText("a", "Plan", "old") });
  let written = false;
  fs.beforeStep = ({ operation, path }) => {
    // The new file is written, but from then on every `stat` fails, so its time and size can't be
    // learned.
    if (path === "Road.md" && operation === "writeNew") written = true;
    else if (written && operation === "stat") throw new Error("The storage failed.");
  };
  // Whether the rename fails or succeeds is left open. What counts is that the vault can still be
  // used afterwards.
  await data.update("a", { title: "Road" }).catch(() => {});
  fs.beforeStep = null;
  await data.update("a", {}, "new");
  await data._catchUpVault();
  expect(data.listAllMeta()).toHaveLength(1);
  // The note may lie under either name, but there is one note and it has the later text.
  expect((await text("Road.md")) ?? (await text("Plan.md"))).toContain("new");
});

it("renames a note where only letter case changes, on systems that ignore it", async () => {
  const { data, text, paths } = await open(
    new MemoryVaultFs({ "plan.md": noteText("a", "plan", "Text") }, { caseFolding: true }),
  );
  await data.update("a", { title: "Plan" });
  // The listing shows the true spelling, whereas reading by path might find the file under either
  // one.
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual(["Plan.md"]);
  expect(await text("Plan.md")).toContain("Text");
});

it("moves a deleted note with its files into the trash, and brings them back when that fails halfway", async () => {
  const files = { "Plan.md": noteText("a", "Plan", "Text"), "Plan.blocks.json": "{}", "Plan.links.json": "[]" };
  const { data, fs, text, paths } = await open(files);
  // Fails when the note itself is to be removed, at which point some of its files may already have
  // been moved.
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "delete" && path === "Plan.md") throw new Error("The file is in use.");
  };
  await expect(data.delete_("a")).rejects.toThrow("The file is in use.");
  fs.beforeStep = null;
  // After the failure all three files are back in place with their old content, so the second
  // attempt starts from a whole note.
  for (const [path, content] of Object.entries(files)) expect(await text(path)).toBe(content);

  await data.delete_("a", "me");
  // In the trash each file has the note's id in front, which keeps note and sidecars recognizable
  // as one set.
  expect((await paths()).filter((path) => !/^\.quimbel\/(?:versions|state)/.test(path))).toEqual([
    ".quimbel/trash/a__Plan.blocks.json",
    ".quimbel/trash/a__Plan.links.json",
    ".quimbel/trash/a__Plan.md",
  ]);
  expect(data.resolveNoteStatus("a").status).toBe("missing");
});

it("doesn't open the text of a locked note as a plain one", async () => {
  const { data } = await open({ "Secret.md": "---\nid: a\ntitle: Secret\nlocked: 1\nlockedKey: k\n---\nAAAA" });
  // The body is ciphertext here. Handed out as text, it could be shown or saved as if someone had
  // typed it.
  await expect(data.get("a")).rejects.toBeInstanceOf(NoteLockedError);
});

it("tells of a copy that another program made of a note, and makes it a note of its own", async () => {
  // The same text, id included, lies at two paths. One is the note, the other is listed as a
  // hidden copy.
  const plan = noteText("plan", "Plan", "words");
  const files = { "Plan.md": plan, "old/Plan copy.md": plan, "A.md": noteText("a", "A", "[[Plan]]") };
  const { data, text } = await open(files);
  expect(data.listHiddenCopies()).toMatchObject([{ path: "old/Plan copy.md" }]);
  const id = await data.ensureId("bare:old/Plan copy.md");
  expect(data.listHiddenCopies()).toEqual([]);
  // The copy gets a new id and keeps its title and words. `[^]` matches line ends too.
  expect(await text("old/Plan copy.md")).toMatch(new RegExp(`id: ${id}\ntitle: Plan\n[^]*words$`));
  expect(await text("Plan.md")).toBe(plan);
  // The copy has the title Plan as well, yet the link in A.md must follow the note that was
  // renamed.
  await data.rename("plan", "Road");
  expect(await text("A.md")).toContain("[[Road]]");
  await data.moveFile("plan", "old");
});

it("makes a copy a note of its own also where its note lay before", async () => {
  const { data, fs, text } = await open({ "Plan.md": "words\n" });
  const plan = await data.ensureId("bare:Plan.md");
  await data.moveFile(plan, "old");
  // Puts the note's present text, with its id, back at the path it has just left.
  await fs.write("Plan.md", new TextEncoder().encode((await text("old/Plan.md"))!));
  // Reports the file as a synced change, so the index learns of it without a watcher.
  await data.applySyncedPathChanges([{ kind: "upsert", path: "Plan.md" }]);
  expect(data.listHiddenCopies()).toMatchObject([{ path: "Plan.md" }]);
  const copy = await data.ensureId("bare:Plan.md");
  expect(copy).not.toBe(plan);
  expect(await text("Plan.md")).toContain(`id: ${copy}`);
  expect(data.listHiddenCopies()).toEqual([]);
});

it("keeps the kind of each value that comes as text, and tells what stood there", async () => {
  const { data, text } = await openTestVault({
    "A.md": "---\nSize: 4\nPrice: 2\nSeen: yes\nOpen: false\nIn: [a, b]\nCode: 7\nDay: 2026-05-17T09:30\n---\n",
  });
  // Each text is read by the kind of value that stood there. Price was a number, so "1.234,5"
  // becomes 1234.5, and In was a list, so "c" becomes a list of one. "007" stays text, as 7 would
  // lose its zeros. New has no earlier value to go by and stays text too.
  const wanted = { Size: "5", Price: "1.234,5", Open: "true", In: "c", Code: "007", New: "1", Day: "" };
  const replaced = await data.setValues("bare:A.md", () => wanted, { source: "board" });
  // The old values come back in their own kinds, with undefined for a property that wasn't there.
  expect(replaced).toEqual({
    Size: 4,
    Price: 2,
    Open: false,
    In: ["a", "b"],
    Code: 7,
    New: undefined,
    Day: "2026-05-17T09:30",
  });
  const { frontmatter } = (await data.get("bare:A.md"))!;
  expect(frontmatter).toMatchObject({ Size: 5, Price: 1234.5, Open: true, In: ["c"], Code: "007", New: "1" });
  expect(await text("A.md")).toContain("Seen: yes");
  expect(await text("A.md"), "an emptied date leaves the note").not.toContain("Day");
  // Some computers write an accent as a sign of its own. The name keeps its form.
  await data.setValues("bare:A.md", () => ({ ["größe".normalize("NFD")]: 1 }), { source: "board" });
  // Asked for in the composed form, the property is found under its decomposed name. The 2
  // replaces the 1 there, and the spelling in the file stays.
  await data.setValues("bare:A.md", () => ({ größe: 2 }), { source: "board" });
  expect(await text("A.md")).toContain(`${"größe".normalize("NFD")}: 2\n`);
  // The title isn't open to this way of writing, so the call rejects.
  await expect(data.setValues("bare:A.md", () => ({ title: "B" }), { source: "board" })).rejects.toThrow();
  await data.shutdown();
});
