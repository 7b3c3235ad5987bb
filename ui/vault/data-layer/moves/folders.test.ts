/*
 * Runs the data layer's folder and file operations against test vaults and checks the disk, the
 * index and whatever else refers to paths: links, drawings, favourites, settings, note types and
 * import routines. A test opens a vault, usually from a map of paths to texts, acts through its
 * data object and reads files or the folder tree back. Where timing matters, the file system's
 * beforeStep hook puts a save or another program's write into the middle of an operation.
 */
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { testRoutine } from "../../../import/routines/test-routine";
import { createNoteTypeRegistry } from "../../../note/types/registry";
import { installNoteTypeRegistry } from "../../../note/types/shared-registry";
import { queryForFolder } from "../../../search/language/folder-query";
import { renameInQuery } from "../../../search/language/rename-in-query";
import { applyFavouritesEdit } from "../../favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../../favourites/replica";
import { createIndexChangeBatch } from "../../index/change-batch";
import { noteText, openTestVault, type TestVault } from "../test-vault";

/**
 * Collects what the running test has opened, so that afterEach can shut it down.
 */
const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  // Mocks go first, so that the shutdown runs with the real methods. splice(0) empties the list as
  // it hands it over, and no vault is shut down again after the next test.
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

/**
 * Gives the paths of all folders but the root, whose path is empty. The walk uses a stack, so the
 * order means nothing until the sort at the end. With fromDisk the tree is built from the file
 * system, which lets a test compare it with the index.
 */
const foldersIn = async ({ data }: TestVault, fromDisk = false) => {
  const names: string[] = [];
  const rest = [await data.listFolderTree({ refreshFromFilesystem: fromDisk })];
  for (let node = rest.pop(); node; node = rest.pop()) {
    if (node.path !== "") names.push(node.path);
    rest.push(...node.children);
  }
  return names.sort();
};

it("creates folders that stay in the tree without a file, and deletes empty ones", async () => {
  const vault = await open({ "Work/Plan.md": noteText("a", "Plan", "") });
  const { data, fs, paths } = vault;
  const events = vi.fn();
  data.onVaultChange(events);
  await data.createFolder("Work/2026/May");
  // Two folders are new, "Work/2026" and "Work/2026/May", but it is one operation and so one
  // event.
  expect(events).toHaveBeenCalledTimes(1);
  expect(events.mock.calls[0]![0]).toMatchObject({ folderStructureChanged: true });
  const all = ["Work", "Work/2026", "Work/2026/May"];
  // Index and disk have to agree, also about the parent that was only created on the way.
  expect([await foldersIn(vault), await foldersIn(vault, true)]).toEqual([all, all]);

  // One hidden file is somebody's work and the other is junk. The count of 1 below shows that only
  // the draft is reported.
  await fs.write("Work/2026/.draft/page.txt", new TextEncoder().encode("hidden, but mine"));
  await fs.write("Work/2026/.DS_Store", new TextEncoder().encode("junk"));
  // "Work" holds a note and is refused outright. "Work/2026" holds nothing but hidden files, so
  // its error carries a code and a count, and withHiddenFiles gets past it.
  await expect(data.deleteFolder("Work")).rejects.toThrow("Folder is not empty");
  await expect(data.deleteFolder("Work/2026")).rejects.toMatchObject({ code: "hidden-files", count: 1 });
  // A refusal must leave everything in place, even the junk that a deletion would take along.
  expect(await fs.stat("Work/2026/.DS_Store")).not.toBeNull();
  await data.deleteFolder("Work/2026", { withHiddenFiles: true });
  expect([await foldersIn(vault), await foldersIn(vault, true)]).toEqual([["Work"], ["Work"]]);
  // Of the two hidden files only the draft is kept as a copy.
  const kept = (await paths()).filter((path) => path.startsWith(".quimbel/trash/"));
  expect(kept).toHaveLength(1);
  expect(await vault.text(kept[0]!)).toBe("hidden, but mine");
});

it.each([
  ["", "Cannot delete vault root"],
  ["Nowhere", "Folder not found"],
  ["Plan.md", "Not a folder"],
])("refuses to delete the folder %j", async (path, message) => {
  const { data } = await open({ "Plan.md": noteText("a", "Plan", "") });
  await expect(data.deleteFolder(path)).rejects.toThrow(message);
});

it("leaves what another program puts into a folder while it is deleted", async () => {
  const { data, fs, text } = await open({ "Old/Plan.md": "x" });
  // The note goes directly through the file system, which leaves an empty folder on the disk.
  await fs.delete("Old/Plan.md");
  // The hook waits for the step that removes the folder itself, then takes itself off and writes
  // once. By then any earlier look into the folder has found it empty.
  fs.beforeStep = async ({ operation }) => {
    if (operation !== "deleteDir") return;
    fs.beforeStep = null;
    await fs.write("Old/New.md", new TextEncoder().encode("theirs"));
  };
  await expect(data.deleteFolder("Old")).rejects.toThrow();
  expect(await text("Old/New.md")).toBe("theirs");
});

it("renames a folder with its notes, and takes links along that name it", async () => {
  const vault = await open({
    "Work/Plan.md": noteText("a", "Plan", "[[Work/Plan#Goals]] [[Other]]"),
    "Work/photo.png": "png",
    "Work/Deep/Other.md": noteText("b", "Other", ""),
    "Index.md": noteText("c", "Index", "[[Work/Plan|p]] and [[Plan]] and [[Work/Deep/Other]]"),
    "Far.md": noteText("d", "Far", "[[Plan]]"),
  });
  const { data, text, paths } = vault;
  const events = vi.fn();
  data.onVaultChange(events);
  // The spaces and the slash are part of the test: they have to be gone from the new name.
  await data.renameFolder("Work", " Job/ ");
  expect(events).toHaveBeenCalledTimes(1);
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual([
    "Far.md",
    "Index.md",
    "Job/Deep/Other.md",
    "Job/Plan.md",
    "Job/photo.png",
  ]);
  expect(await foldersIn(vault)).toEqual(["Job", "Job/Deep"]);
  expect(data.index.getNoteMeta("b")).toMatchObject({ subdir: "Job/Deep" });
  expect(data.index.getAssetMeta("Job/photo.png")).not.toBeNull();
  // Links that spell out the folder get its new path, and an alias or a heading stays as it was.
  // "[[Plan]]" names no folder and needs no change.
  expect(await text("Index.md")).toContain("[[Job/Plan|p]] and [[Plan]] and [[Job/Deep/Other]]");
  expect(await text("Job/Plan.md")).toContain("[[Job/Plan#Goals]] [[Other]]");
  // A save by id shows whether the old path is still remembered anywhere: it would then bring
  // "Work/Plan.md" back.
  await data.update("a", {}, "still writable");
  expect(await text("Job/Plan.md")).toContain("still writable");
  expect(await text("Work/Plan.md")).toBeNull();
});

it("keeps drawings with their scenes, wherever those are", async () => {
  // A drawing is a note whose drawingFile property holds the full path of its scene.
  const drawing = (id: string, file: string) =>
    `---\nid: ${id}\ntitle: Drawing ${id}\ntype: drawing\ndrawingFile: ${file}\n---\n`;
  const { data, text } = await open({
    "Work/Sketch.md": drawing("a", "Work/Sketch.excalidraw"),
    "Work/Sketch.excalidraw": "{}",
    "Far.md": drawing("b", "Work/Far.excalidraw"),
    "Work/Far.excalidraw": "{}",
  });
  await data.renameFolder("Work", "Job");
  // "Sketch" lies beside its scene and shares its name, and after the move it has no drawingFile
  // any more. The scene of "Far.md" is in another folder, so there the property stays and follows
  // the scene.
  expect(await text("Job/Sketch.md")).not.toContain("drawingFile");
  expect(await text("Far.md")).toContain("drawingFile: Job/Far.excalidraw");
  // The scene is now renamed on its own, without its folder, and the note has to follow again.
  await data.renameVaultFile("Job/Far.excalidraw", "Near.excalidraw");
  expect(await text("Far.md")).toContain("drawingFile: Job/Near.excalidraw");
});

it("shows a drawing whose scene lies in a folder that another program has renamed", async () => {
  const { fs, data, text } = await openTestVault({
    "Map.md": "---\nid: a\ntype: drawing\ntitle: Map\ndrawingFile: Scenes/map.excalidraw\n---\n",
    "Scenes/map.excalidraw": "{}",
  });
  // This goes past the data layer, which hears only of the two changes below: one file deleted,
  // one created, and nothing that says they are the same.
  await fs.renameDir("Scenes", "Pictures");
  const batch = createIndexChangeBatch();
  const changes = new Map([
    ["Scenes/map.excalidraw", "deleted"],
    ["Pictures/map.excalidraw", "created"],
  ] as const);
  await data.index.reindexObservedChanges(fs, changes, batch);
  data.index.commitIndexChanges(batch);
  // The note is rewritten some time after the commit, with no promise to wait for, hence the poll.
  await expect.poll(() => text("Map.md")).toContain("drawingFile: Pictures/map.excalidraw");
});

it("lets a save that comes during a folder's move end up in the new folder", async () => {
  const { data, fs, text } = await open({ "Work/Plan.md": noteText("a", "Plan", "old") });
  let save: Promise<void> | null = null;
  // The save is started here but not awaited. The move holds the note's turn at this point, so a
  // hook that waited for the save could keep both from going on.
  fs.beforeStep = ({ operation }) => {
    if (operation === "renameDir") save = data.update("a", {}, "typed meanwhile");
  };
  await data.renameFolder("Work", "Job");
  await save;
  expect(await text("Job/Plan.md")).toContain("typed meanwhile");
  // A save to the old path would have made this folder again.
  expect(await fs.stat("Work")).toBeNull();
});

it.each([
  ["a name that is taken", "Work", "Home", "A file or folder already exists with that name"],
  ["a path for a name", "Work", "a/b", "Invalid folder name"],
  ["the root", "", "x", "Cannot rename vault root"],
])("refuses to rename a folder: %s", async (_, folder, name, message) => {
  // "Home" holds only an image and no note, and its name is taken all the same.
  const { data } = await open({ "Work/Plan.md": noteText("a", "Plan", ""), "Home/x.png": "" });
  await expect(data.renameFolder(folder, name)).rejects.toThrow(message);
});

it("changes the letter case of a folder's name, also where that doesn't count", async () => {
  const files = { "work/Plan.md": noteText("a", "Plan", "text") };
  // With caseFolding "work" and "Work" are the same entry, so the check for a taken name comes
  // upon the folder that is being renamed.
  const { data, text, paths } = await open(new MemoryVaultFs(files, { caseFolding: true }));
  await data.renameFolder("work", "Work");
  expect(await text("Work/Plan.md")).toContain("text");
  // Reading a file may succeed under either spelling here, so only the listed paths prove that the
  // letter case has changed.
  expect((await paths()).filter((path) => /plan/i.test(path))).toContain("Work/Plan.md");
  await data.update("a", {}, "new");
  expect(await text("Work/Plan.md")).toContain("new");
});

it("moves a folder into one that isn't there yet", async () => {
  const vault = await open({ "Work/Plan.md": noteText("a", "Plan", "text") });
  // Neither "Archive" nor "Archive/2026" exists yet. Both have to be created, and the tree below
  // has to know them.
  await vault.data.moveFolder("Work", "Archive/2026");
  expect(await vault.text("Archive/2026/Work/Plan.md")).toContain("text");
  expect(await foldersIn(vault)).toEqual(["Archive", "Archive/2026", "Archive/2026/Work"]);
  // The target lies below the folder that is to move.
  await expect(vault.data.moveFolder("Archive", "Archive/2026")).rejects.toThrow("Cannot move a folder into itself");
});

it("gives a favourite the new name of its note or file, unless somebody has named it", async () => {
  const empty = emptyFavouritesDocument();
  const { revision, groups } = parseFavourites(empty);
  // "Plan" is the note's own title and "list.csv" the file's own name, so these two follow a
  // rename. "My list" differs from the title "List", which marks it as somebody's choice, and it
  // stays.
  const items = [
    { id: "a", displayName: "Plan" },
    { id: "b", displayName: "My list" },
    { id: "asset:list.csv", kind: "asset", path: "list.csv", displayName: "list.csv" },
  ] as const;
  // The edit is based on the revision of the empty document, the one it is applied to.
  const favourites = applyFavouritesEdit(empty, { baseRevision: revision, next: { version: 2, groups, items } });
  const { data } = await open({
    ".quimbel/favourites.json": new TextDecoder().decode(favourites),
    "Plan.md": noteText("a", "Plan", ""),
    "List.md": noteText("b", "List", ""),
    "list.csv": "1\n",
  });
  await data.rename("a", "Road");
  await data.rename("b", "All");
  await data.renameVaultFile("list.csv", "all.csv");
  const names = (await data.getFavourites()).items.map(({ displayName }) => displayName);
  // The plain sort puts capitals before small letters, so "all.csv" comes last.
  expect(names.sort()).toEqual(["My list", "Road", "all.csv"]);
});

it("deletes a file with a copy, and takes it out of the favourites", async () => {
  const empty = emptyFavouritesDocument();
  const { revision, groups } = parseFavourites(empty);
  // "other.png" is a favourite without a file in the vault. It has to stay, which shows that only
  // the deleted file's entry is taken out.
  const items = ["photo.png", "other.png"].map((path) => ({ id: path, kind: "asset", path }) as const);
  const favourites = applyFavouritesEdit(empty, { baseRevision: revision, next: { version: 2, groups, items } });
  const { data, text, paths } = await open({
    "photo.png": "a picture",
    ".quimbel/favourites.json": new TextDecoder().decode(favourites),
  });
  await data.deleteVaultFile("photo.png");
  const left = parseFavourites(new TextEncoder().encode((await text(".quimbel/favourites.json"))!));
  expect(left.items.map(({ id }) => id)).toEqual(["other.png"]);
  expect(await text("photo.png")).toBeNull();
  expect(data.index.getAssetMeta("photo.png")).toBeNull();
  // The copy has a name of its own in the trash, so it is found by its folder and known by its
  // text.
  const [copy] = (await paths()).filter((path) => path.startsWith(".quimbel/trash/"));
  expect(await text(copy!)).toBe("a picture");
  // Three refusals, each with its own message: a file that is already gone, one of the vault's
  // internal files, and a path that leads out of the vault.
  await expect(data.deleteVaultFile("photo.png")).rejects.toThrow("File not found");
  await expect(data.deleteVaultFile(".quimbel/favourites.json")).rejects.toThrow("Cannot delete internal vault files");
  await expect(data.deleteVaultFile("../photo.png")).rejects.toThrow("Invalid file path");
});

it("keeps what another program writes into a hidden file while its folder is deleted", async () => {
  const { data, fs, text } = await open({ "site/.git/index": "old" });
  // The new text arrives just before the deletion of this one file. Deleting it now would lose a
  // text of which no copy was made, so the operation has to fail.
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "delete" && path === "site/.git/index") fs.put(path, "newer");
  };
  await expect(data.deleteFolder("site", { withHiddenFiles: true })).rejects.toThrow("changed");
  expect(await text("site/.git/index")).toBe("newer");
});

it("refuses places in which nobody would see a file again, whoever asks", async () => {
  const { data, paths } = await open({ "Work/Plan.md": noteText("a", "Plan", ""), "Work/x.png": "" });
  // Internal files are left out of the comparison, as they may change without a user's file being
  // touched.
  const own = async () => (await paths()).filter((path) => !path.startsWith(".quimbel/"));
  const before = await own();
  // Each way to a new path gets a place that is hidden or ignored: create, rename and move, for
  // folders, notes and other files.
  const attempts = [
    () => data.createFolder("Work/.Old"),
    () => data.renameFolder("Work", ".Work"),
    () => data.moveFolder("Work", ".git"),
    () => data.moveFile("a", ".Old"),
    () => data.create("note", { title: "New" }, "", "Work/node_modules"),
    () => data.renameVaultFile("Work/x.png", ".x.png"),
  ];
  // The async wrapper turns an error that is thrown at once into a rejection, so one expectation
  // fits both kinds.
  for (const attempt of attempts) await expect((async () => attempt())()).rejects.toThrow(/can't be used/);
  // moveFiles may reject or return a list; either way there has to be exactly one entry for the
  // one note.
  expect((await data.moveFiles(["a"], ".Old").catch(() => ["refused"])).length).toBe(1);
  expect(await own()).toEqual(before);
});

it("makes no folder that other systems refuse, and goes on using those that are there", async () => {
  // The colon in "Q: a" would be refused in a new name, but this folder is already there.
  const { data, paths } = await open({ "Q: a/Plan.md": noteText("a", "Plan", "") });
  for (const name of ["Why?", "a.", "con"]) {
    await expect(data.createFolder(`Q: a/${name}`)).rejects.toThrow(/other systems/i);
    await expect(data.renameFolder("Q: a", name)).rejects.toThrow(/other systems/i);
  }
  await data.createFolder("Q: a/b");
  // A new note isn't refused for its folder's name: "Why?" is created as "Why-", while the
  // existing "Q: a" keeps its colon.
  await data.create("note", { title: "New" }, "", "Q: a/Why?");
  expect(await paths()).toContain("Q: a/Why-/New.md");
});

it("has new notes go to the folder that was renamed, wherever it was chosen", async () => {
  // One of these folders lies in the renamed "In" and the other doesn't, so only the first may
  // change.
  const settings = new Map<string, unknown>([
    ["general.inboxFolder", "In/Box"],
    ["mealPlanning.recipeFolder", "Food"],
  ]);
  const types = { book: { label: "Book", properties: [], folder: "In/Books" } };
  // The folders for new notes come from three places here: the settings, the vault's own type
  // definitions, and the built-in folder of the journal type, which nothing in this vault sets.
  const { data } = await open(
    { "In/Box/a.md": "", "In/Books/b.md": "", "journal/c.md": "", ".quimbel/note-types.json": JSON.stringify(types) },
    { settings: { get: (key) => settings.get(key), set: (key, value) => settings.set(key, value) } },
  );
  await data.renameFolder("In", "Out");
  await data.renameFolder("journal", "Diary");
  expect([...settings.values()]).toEqual(["Out/Box", "Food"]);
  const { definitions, builtinOverrides } = await data.getNoteTypeDefs();
  expect(definitions["book"]?.folder).toBe("Out/Books");
  // The journal's folder was a default until now, so its new name has to be stored as an override.
  expect(builtinOverrides).toEqual({ journal: { folder: "Diary" } });

  const registry = createNoteTypeRegistry({
    data,
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => ({}) },
    markPropertyDefinitionsChanged: () => 0,
  });
  // Installing gives back the function that undoes it. The registry is shared, so without this it
  // would reach into later tests.
  onTestFinished(installNoteTypeRegistry(registry));
  await registry.ensureLoaded();
  const folders = ["book", "journal", "task", "recipe", "note"].map((type) => data.getSubdirForType(type));
  // "task" keeps its default folder, "recipe" the one from the settings, and a plain note goes to
  // the renamed inbox.
  expect(folders).toEqual(["Out/Books", "Diary", "tasks", "Food", "Out/Box"]);
});

it("lets import routines go on with the notes of a renamed folder", async () => {
  const files = { "Work/Customers/a.md": "---\ncustomer: 1\n---\n", "Work/list.csv": "x" };
  const { data } = await open(files, {
    loadSearchNames: async () => ({ renameInQuery, isBuiltinColumn: () => false }),
  });
  await data.registerPropertyDefs({ customer: { type: "text" }, amount: { type: "number" } });
  // The new routine gets its own id, so the template's id, version and revision are left out.
  const { id: _, version: __, revision: ___, ...input } = testRoutine();
  // The old folder is named in three places: the source file, the query, and the folder for new
  // notes. All of them have to follow.
  const { id } = await data.createImportRoutine({
    ...input,
    source: { ...input.source, assetPath: "Work/list.csv", filePerRun: false },
    query: { query: `type:note ${queryForFolder("Work/Customers")}` },
    create: { ...input.create, folder: "Work/Customers/New" },
  });
  // The new name has a space in it, so the query can't just have its text replaced. The expected
  // one is built with queryForFolder too.
  await data.renameFolder("Work", "My work");
  const routine = () => data.getImportRoutine(id);
  // It is polled because the routine may be updated only after renameFolder has resolved.
  await expect.poll(routine, { interval: 1 }).toMatchObject({
    source: { assetPath: "My work/list.csv" },
    query: { query: `type:note ${queryForFolder("My work/Customers")}` },
    create: { folder: "My work/Customers/New" },
  });
});

it("moves a folder in a storage that can only move files, and its links follow", async () => {
  const vault = await open({
    "Work/Plan.md": noteText("a", "Plan", "[[Work/Deep/Other]]"),
    "Work/Deep/Other.md": noteText("b", "Other", ""),
    "Past/Old.md": noteText("c", "Old", ""),
  });
  // This sends moveFolderTo down its other way, where moveFolderByFiles does the work instead of
  // renameDir.
  vi.spyOn(vault.fs, "supportsNativeDirectoryMove").mockReturnValue(false);
  await vault.data.moveFolder("Work/Deep", "Past");
  expect(await vault.text("Work/Plan.md")).toContain("[[Past/Deep/Other]]");
  // Read from the disk, as moving file by file could leave an empty "Work/Deep" behind that the
  // index wouldn't show.
  expect(await foldersIn(vault, true)).toEqual(["Past", "Past/Deep", "Work"]);
});
