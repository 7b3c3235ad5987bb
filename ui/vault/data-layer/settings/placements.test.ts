/*
 * Exercises navigation placements and saved searches through the data layer, on a test vault that
 * is opened anew for each case. The first group covers links, Collections, tops and ranks, above
 * all how they follow folders. Renames there come either through the data layer or straight
 * through the file system, in which case _catchUpVault has to notice them. The second group covers
 * revisions of saved searches, members that a later version wrote, and conversion to a note. Where
 * placements may follow only after the catch-up has returned, the checks poll with vi.waitFor.
 */
import { describe, expect, it, vi } from "vitest";
import type { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import type { SavedViewError } from "../../../records/search/saved-views";
import { noteText, openTestVault } from "../test-vault";

const ROOT = { kind: "folder", path: "" } as const;
const WORK = { kind: "folder", path: "Work" } as const;
const PLAN = { kind: "note", id: "a" } as const;
const PICTURE = { kind: "file", path: "Work/p.png" } as const;

/**
 * Work/In/b.md carries no id, unlike Plan.md, whose id is "a"; Work and Work/In come into being
 * through the files in them.
 */
const open = () => openTestVault({ "Plan.md": noteText("a", "Plan"), "Work/p.png": "png", "Work/In/b.md": "b" });

describe("places in the navigation", () => {
  it("links files once, and never into their own folder", async () => {
    const { data } = await open();
    const reading = await data.createFileCollection(" Reading ", ROOT);
    expect(reading.name).toBe("Reading");
    const inside = { kind: "collection", id: reading.id } as const;
    const links = await data.addFileLinks([PLAN, PLAN, PICTURE], inside);
    // The second PLAN finds the link that the first one made within the same call, so it is
    // "existing" and not a second record.
    expect(links.map(({ status }) => status)).toEqual(["created", "existing", "created"]);
    // The picture itself lies in Work, so a link there would show it twice. No link is made and no
    // id is given.
    expect(await data.addFileLinks([PICTURE], WORK)).toMatchObject([{ status: "redundant", linkId: null }]);

    const [second] = await data.addFileLinks([PLAN], WORK);
    const before = await data.getFilePlacements();
    // Both links lead to PLAN, one from the Collection and one from Work. The first could move to
    // Work/In alone, but the second then finds it there and the call fails.
    const both = [links[0]!.linkId!, second!.linkId!];
    await expect(data.moveFileLinks(both, { kind: "folder", path: "Work/In" })).rejects.toThrow("already linked there");
    // The step that had already succeeded must not be kept: the move is done for both links or for
    // none.
    expect(await data.getFilePlacements()).toEqual(before);
    await data.deleteFileCollection(reading.id);
    // The links inside the Collection go with it, while the one to the same note in Work stays.
    expect((await data.getFilePlacements()).links).toMatchObject([{ parent: WORK, target: PLAN }]);
  });

  it("lets no Collection have a folder's name, lie in itself or hide internal files", async () => {
    const { data } = await open();
    await expect(data.createFileCollection("later", ROOT)).resolves.toBeDefined();
    await expect(data.createFileCollection("LATER", ROOT)).rejects.toThrow("A Collection already exists");
    // The rule holds in both directions: a new folder may not take a Collection's name, and, as
    // below, a Collection may not take a folder's.
    await expect(data.createFolder("laTer")).rejects.toThrow("A Collection already exists");
    await expect(data.createFileCollection("work", ROOT)).rejects.toThrow("A folder already exists");
    // The same name would be free in the root; the clash is with Work/In, because names are
    // compared within one parent.
    await expect(data.createFileCollection("In", WORK)).rejects.toThrow("A folder already exists");
    const outer = await data.createFileCollection("A", ROOT);
    const inner = await data.createFileCollection("B", { kind: "collection", id: outer.id });
    // The destination lies one level inside the moved Collection, so its parents have to be
    // followed to find this out.
    await expect(data.moveFileCollection(outer.id, { kind: "collection", id: inner.id })).rejects.toThrow(
      "into itself",
    );
    const internal = { kind: "file", path: ".quimbel/index.json" } as const;
    // The refusal rests on the path and comes before the file is looked up, so it does not matter
    // whether this file exists.
    await expect(data.setFilesAtTop([internal], true)).rejects.toThrow("Cannot link internal vault files");
  });

  it("follows a folder that another program renames", async () => {
    const { data, fs } = await open();
    await data.addFileLinks([PLAN], WORK);
    await data.setFilesAtTop([PICTURE], true);
    // Goes to the file system directly, so the data layer hears nothing of the rename until
    // _catchUpVault.
    await fs.renameDir("Work", "Job");
    await fs.write(".git/HEAD", new Uint8Array());
    await data._catchUpVault();
    await vi.waitFor(async () => {
      const { links, tops } = await data.getFilePlacements();
      expect(links.map(({ parent }) => parent)).toEqual([{ kind: "folder", path: "Job" }]);
      expect(tops[0]?.target).toEqual({ kind: "file", path: "Job/p.png" });
    });
  });

  // In each case the old name exists again by the time of the catch-up: as an empty folder, with a
  // note that has the id of a moved one but longer text, or with a picture of the same name but
  // other content. An existing Home alone must therefore not be taken as proof that the folder
  // stayed.
  it.each([
    ["is made anew at once", (fs: MemoryVaultFs) => fs.mkdir("Home")],
    [
      "comes back with a file that was open",
      async (fs: MemoryVaultFs) => fs.put("Home/x.md", noteText("x", "x", "more")),
    ],
    ["comes back with a picture", async (fs: MemoryVaultFs) => fs.put("Home/p.png", "new")],
  ])("follows a folder that another program renames, also if its old name %s", async (_, takeName) => {
    const { data, fs } = await open();
    await data.createFolder("Home");
    for (const name of ["x", "y", "In/z"]) fs.put(`Home/${name}.md`, noteText(name, name));
    for (const name of ["p", "q"]) fs.put(`Home/${name}.png`, name);
    // The index has to know the folder's files under Home first, or there would be nothing to
    // compare with after the rename.
    await data._catchUpVault();
    await data.addFileLinks([PLAN], { kind: "folder", path: "Home" });
    await fs.renameDir("Home", "House");
    // Runs before the catch-up, so that the rename and the reuse of the name are seen together.
    await takeName(fs);
    await data._catchUpVault();
    const parent = async () => (await data.getFilePlacements()).links.map((link) => link.parent);
    await vi.waitFor(async () => expect(await parent()).toEqual([{ kind: "folder", path: "House" }]));
  });

  it("follows a folder that another program moves into a new one", async () => {
    const { data, fs } = await open();
    fs.put("Home/In/x.md", noteText("x", "x"));
    await data._catchUpVault();
    await data.addFileLinks([PLAN], { kind: "folder", path: "Home/In" });
    await fs.mkdir("House");
    // Only the inner folder moves. Home stays behind and House is new, so the link's parent
    // changes in its first part alone.
    await fs.renameDir("Home/In", "House/In");
    await data._catchUpVault();
    const parent = async () => (await data.getFilePlacements()).links.map((link) => link.parent);
    await vi.waitFor(async () => expect(await parent()).toEqual([{ kind: "folder", path: "House/In" }]));
  });

  it("stays with a folder out of which another program takes all files", async () => {
    const { data, fs } = await open();
    await data.createFolder("Empty");
    await data.createFolder("Home");
    for (const name of ["x", "y"]) fs.put(`Home/${name}.md`, noteText(name, name));
    await data._catchUpVault();
    await data.addFileLinks([PLAN], { kind: "folder", path: "Home" });
    // The files go to a new folder, back again, and then to one that existed before. Home itself
    // is never renamed, so the link has to stay there after each round.
    for (const [from, to] of [
      ["Home", "New"],
      ["New", "Home"],
      ["Home", "Empty"],
    ] as const) {
      for (const name of ["x", "y"]) await fs.rename(`${from}/${name}.md`, `${to}/${name}.md`);
      await data._catchUpVault();
      // A wrong change might come only after the catch-up has returned. That nothing happens can't
      // be polled for, so the test waits a little and then looks.
      await new Promise((resolve) => setTimeout(resolve, 20));
      expect((await data.getFilePlacements()).links).toMatchObject([{ parent: { kind: "folder", path: "Home" } }]);
    }
  });

  it("follows a folder that another program moves, also if half of it is only known a moment later", async () => {
    const { data, fs } = await open();
    await data.createFolder("Home");
    for (const name of ["x", "y"]) fs.put(`Home/${name}.md`, noteText(name, name));
    await data._catchUpVault();
    await data.addFileLinks([PLAN], { kind: "folder", path: "Home" });
    await fs.renameDir("Home", "Work/Home");
    // It is still being written, and nobody looks at it yet.
    await fs.delete("Work/Home/y.md");
    // This pass sees x.md at its new place but y.md at neither, so the move is only half visible.
    await data._catchUpVault();
    // The note returns with the same id but longer text, so equal content can't be what connects
    // it with the old file.
    fs.put("Work/Home/y.md", noteText("y", "y", "more"));
    await data._catchUpVault();
    await vi.waitFor(async () => {
      const { links } = await data.getFilePlacements();
      expect(links.map(({ parent }) => parent)).toEqual([{ kind: "folder", path: "Work/Home" }]);
    });
  });

  it("follows files, folders and files that become notes", async () => {
    const { data } = await open();
    await data.addFileLinks([PLAN, { kind: "file", path: "Work/In/b.md" }], WORK);
    await data.setFilesAtTop([PICTURE], true);
    await data.setFileRanks([{ target: PICTURE, rank: "m" }]);
    // Gives the file an id after it was linked by path, so the stored target has to change from a
    // file to a note.
    const id = await data.ensureId("bare:Work/In/b.md");
    await data.renameFolder("Work", "Job");
    const { links, tops, ranks } = await data.getFilePlacements();
    // Both links must have the same parent now; as JSON strings in a set they fall together into
    // one entry.
    expect(new Set(links.map(({ parent }) => JSON.stringify(parent)))).toEqual(
      new Set([JSON.stringify({ kind: "folder", path: "Job" })]),
    );
    expect(links.map(({ target }) => target)).toContainEqual({ kind: "note", id });
    // The top and the rank name the picture by its path, so for them the target has to be
    // rewritten by the folder rename.
    expect([tops[0]?.target, ranks[0]?.target]).toEqual(Array(2).fill({ kind: "file", path: "Job/p.png" }));
  });

  it("moves folders although the document is broken, and leaves the document as it is", async () => {
    const path = ".quimbel/file-placements.json";
    // A lone brace is no valid JSON, so the document can't be parsed.
    const { data, text } = await openTestVault({ "Work/a.md": "a", [path]: "{" });
    await data.renameFolder("Work", "Job");
    expect([await text("Job/a.md"), await text(path)]).toEqual(["a", "{"]);
    // A direct edit must fail where following a rename passes over the problem, since it would
    // otherwise have to replace a document that it could not read.
    await expect(data.createFileCollection("A", ROOT)).rejects.toThrow("can't be read");
  });
});

describe("saved searches", () => {
  const CONFIG = { query: "type:task" };

  it("refuses a change that was made from an older state, and tells the present one", async () => {
    const { data } = await open();
    const view = await data.createSavedView({ name: "Reading", parent: WORK, config: CONFIG });
    const renamed = await data.updateSavedView(view.id, view.revision, { name: "Books" });
    // Still carries the revision from before "Books", so it is stale; the error brings the present
    // view along, for the caller to go on from.
    const stale = data.updateSavedView(view.id, view.revision, { name: "Late" });
    await expect(stale).rejects.toMatchObject({
      code: "saved-view-stale",
      current: renamed,
    } satisfies Partial<SavedViewError>);
    const copy = await data.duplicateSavedView(view.id, renamed.revision);
    expect(copy).toMatchObject({ name: "Books copy", parent: WORK });
    await data.renameFolder("Work", "Job");
    // The copy has its own record with the same parent, so both have to follow the folder.
    expect((await data.listSavedViews()).map(({ parent }) => parent)).toEqual(
      Array(2).fill({ kind: "folder", path: "Job" }),
    );
  });

  it("keeps what a later version wrote through a rename and an edit", async () => {
    const { data, text } = await openTestVault({});
    const view = await data.createSavedView({ name: "Reading", parent: { kind: "folder", path: "" }, config: CONFIG });
    const path = ".quimbel/saved-views.json";
    const document = JSON.parse((await text(path))!);
    const foreign = { any: [{ property: "due" }] };
    // Unknown members are put in at several depths: the document, the record, its config, a filter
    // preset and a single view.
    document.__schema = 2;
    document[view.id].shared = true;
    Object.assign(document[view.id].config, {
      density: "calm",
      filterPresets: [{ id: "p", name: "Soon", query: "", filters: [foreign], colour: "red" }],
    });
    Object.assign(document[view.id].config.views[0], { filter: [foreign], mood: "quiet" });
    await data.fs.write(path, new TextEncoder().encode(JSON.stringify(document)));

    const read = await data.getSavedView(view.id);
    // A filter of an unknown form is read as none, though it is still stored.
    expect(read?.config.views[0]?.filter).toEqual([]);
    const renamed = await data.updateSavedView(view.id, read!.revision, { name: "Books" });
    // Built from the config as it was read, with the filter empty. The edit changes the sort
    // alone, so the stored filter must survive although the caller never saw it.
    const views = renamed.config.views.map((each) => ({ ...each, sort: [{ key: "title", dir: "asc" }] }));
    await data.updateSavedView(view.id, renamed.revision, { config: { ...renamed.config, views } });

    const stored = JSON.parse((await text(path))!);
    expect(stored).toMatchObject({ __schema: 2, [view.id]: { name: "Books", shared: true } });
    expect(stored[view.id].config).toMatchObject({
      density: "calm",
      filterPresets: [{ id: "p", name: "Soon", filters: [foreign], colour: "red" }],
      views: [{ filter: [foreign], mood: "quiet", sort: [{ key: "title", dir: "asc" }] }],
    });
    // A higher number on the record itself makes it unreadable, whereas the higher __schema above
    // did not. Asking for another id still works and gives null.
    stored[view.id].version = 2;
    await data.fs.write(path, new TextEncoder().encode(JSON.stringify(stored)));
    await expect(data.getSavedView(view.id)).rejects.toThrow("a newer version");
    expect(await data.getSavedView("gone")).toBeNull();
  });

  it("becomes a note with the same search, and comes back from the trash", async () => {
    const { data, text } = await open();
    const view = await data.createSavedView({ name: "Tasks", parent: WORK, config: CONFIG });
    const note = await data.convertSavedViewToFile(view.id, view.revision);
    expect(note.path).toBe("Work/Tasks.md");
    expect(await text(note.path)).toContain("```quimbel-search");
    expect(JSON.stringify(await data.getNoteBlocks(note.id))).toContain("type:task");
    expect(await data.listSavedViews()).toEqual([]);
    // Converting puts the search into the trash. The restored one equals the original as a whole,
    // its id and revision included.
    const [entry] = await data.listTrash();
    await data.restoreTrashEntry(entry!);
    expect(await data.listSavedViews()).toEqual([view]);
    expect(await data.listTrash()).toEqual([]);
  });

  it("becomes a note while its folder is renamed", async () => {
    const { data } = await open();
    const view = await data.createSavedView({ name: "Tasks", parent: WORK, config: CONFIG });
    // Both calls start before either is awaited. Whichever gets its turn first, the note has to
    // end up in Job.
    const [note] = await Promise.all([
      data.convertSavedViewToFile(view.id, view.revision),
      data.renameFolder("Work", "Job"),
    ]);
    expect(data.index.getNoteMeta(note.id)).toMatchObject({ subdir: "Job", filename: "Tasks.md" });
  });
});
