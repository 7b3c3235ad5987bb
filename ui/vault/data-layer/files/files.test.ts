/*
 * Checks how the data layer handles the files around notes: pictures, plug-in files, blocks,
 * canvases, drawings and view states. Tests open a vault from a map of paths to texts, act through
 * the data layer, and compare its answers with what lies on disk. Calls on fs go past the data
 * layer and play another program or a bad moment. Several tests therefore depend on their order:
 * what is changed on disk stays unknown to the index until it is told.
 */
import { expect, it, vi } from "vitest";
import { createIndexChangeBatch } from "../../index/change-batch";
import { fileKeyOf } from "../../index/path-rules";
import { noteText, openTestVault } from "../test-vault";
import { AssetUrls } from "./asset-urls";

const blob = (text: string, type = "") => new Blob([text], { type });

// A bare name is looked for in all folders, and photo.png has more than one match, so it is
// ambiguous. With a folder, whole path parts have to match: mypics/photo.png doesn't end in the
// folder pics. A path that leads out of the vault is missing.
it.each([
  ["photo.png", { state: "found", path: "2023/photo.png", ambiguous: true }],
  ["pics/photo.png", { state: "found", path: "2024/pics/photo.png", ambiguous: false }],
  ["./a/../2023/photo.png", { state: "found", path: "2023/photo.png", ambiguous: false }],
  ["a %231.png", { state: "found", path: "img/a #1.png", ambiguous: false }],
  ["gone.png", { state: "missing" }],
  ["../photo.png", { state: "missing" }],
  ["page.html", { state: "unknown" }],
])("finds the file that %s names", async (reference, expected) => {
  const names = ["2023/photo.png", "2024/pics/photo.png", "mypics/photo.png", "img/a #1.png", "page.html"];
  const { data } = await openTestVault(Object.fromEntries(names.map((name) => [name, name])));
  expect(data.resolveAssetSync(reference)).toEqual(expected);
  // Unknown is not the same as missing: the synchronous lookup can't tell for page.html, but the
  // asynchronous one does find it.
  const path = "path" in expected ? expected.path : expected.state === "unknown" ? reference : null;
  expect(await data.resolveAssetPath(reference)).toBe(path);
});

// Links start from the folder Notes, so b.png is the one in there and /b.png the one at the root.
// There is no Notes/img, so img/b c.png is found from the root instead. Two steps up from Notes
// lead out of the vault and give null.
it.each([
  ["../img/b%20c.png", "img/b c.png"],
  ["b.png", "Notes/b.png"],
  ["/b.png", "b.png"],
  ["img/b c.png", "img/b c.png"],
  ["../../b.png", null],
  // As Macs write it.
  ["u\u0308.png", "Notes/ü.png"],
])("finds the file that a Markdown link of a note names as %s", async (reference, expected) => {
  const names = ["img/b c.png", "Notes/b.png", "b.png", "Notes/ü.png", "ü.png"];
  const files = Object.fromEntries(names.map((name) => [name, name]));
  // The empty note has no ID of its own and is addressed by its path. Links have to resolve from
  // it just the same.
  const { data } = await openTestVault({ ...files, "Notes/N.md": noteText("n", "N"), "Notes/Bare.md": "" });
  expect(await data.resolveAssetPath(reference, { sourceNoteId: "n" })).toBe(expected);
  expect(await data.resolveAssetPath(reference, { sourceNoteId: "bare:Notes/Bare.md" })).toBe(expected);
});

it("stores an upload, and keeps the file that had its name", async () => {
  const { data, text } = await openTestVault();
  await data.saveAsset("p.png", blob("one"));
  // The upload went to assets/p.png, and its bare name is enough to find it.
  const first = await data.getAssetUrl("p.png");
  expect(first).toMatch(/^blob:/);
  expect(await data.getAssetUrl("p.png")).toBe(first);
  await data.saveAsset("p.png", blob("two"));
  // The same URL was given twice above, but after an overwrite it would still show the old
  // picture, so a new one is due.
  expect(await data.getAssetUrl("assets/p.png")).not.toBe(first);
  expect(await text("assets/p.png")).toBe("two");
  const [copy] = await data.listTrash();
  expect(await text(`.quimbel/trash/sync/${copy?.trashFilename}`)).toBe("one");
  await expect(data.saveAsset("../p.png", blob("x"))).rejects.toThrow("Invalid asset path");
});

it("gives room to new pictures once old ones are seen nowhere", async () => {
  const { data } = await openTestVault({ "a.png": "four", "b.png": "four", "c.png": "four" });
  // Each file has four bytes and the limit is nine. Two of them fit with eight, and the third
  // would make twelve, so one has to go.
  const urls = new AssetUrls(data, 9);
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  const [a, b] = [await urls.get("a.png"), await urls.get("b.png")];
  // The page still shows a, so b is the one that can be given up.
  vi.stubGlobal("document", { images: [{ src: a }] });
  // Time moves on by 100 seconds, so that both pictures are old when c needs room.
  now.mockReturnValue(100_000);
  const c = await urls.get("c.png");
  expect([await urls.get("a.png"), await urls.get("c.png")]).toEqual([a, c]);
  // This comes last because asking for b again loads it anew, which needs room itself and could
  // push out what the line above checks.
  expect(await urls.get("b.png")).not.toBe(b);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it("takes pictures only for the values of a property", async () => {
  const { data, text } = await openTestVault();
  await expect(data.saveBooleanPropertyImage(blob("", "image/png"))).rejects.toThrow("between 1 and");
  await expect(data.saveBooleanPropertyImage(blob("x", "image/svg+xml"))).rejects.toThrow("must be PNG");
  const path = await data.saveBooleanPropertyImage(blob("x", "image/png"));
  expect(await data.getBooleanPropertyImageUrl(path)).toMatch(/^blob:/);
  await data.deleteBooleanPropertyImage(path);
  // The second call finds no file and still has to succeed.
  await data.deleteBooleanPropertyImage(path);
  expect(await text(path)).toBeNull();
  await expect(data.deleteBooleanPropertyImage("Plan.md")).rejects.toThrow("Invalid Boolean property image path.");
});

it("reads no more than it was asked for, and nothing that changes meanwhile", async () => {
  const { data, fs } = await openTestVault({ "a.txt": "four" });
  // The limit is inclusive: four bytes pass with 4 and fail with 3. A limit of 0 is refused as a
  // limit, and doesn't mean that nothing may be read.
  expect((await data.readFile("a.txt", { maxBytes: 4 })).length).toBe(4);
  await expect(data.readFile("a.txt", { maxBytes: 3 })).rejects.toMatchObject({ code: "size-limit" });
  await expect(data.readFile("a.txt", { maxBytes: 0 })).rejects.toThrow("The file byte limit is invalid.");
  await expect(data.readFile("../a.txt")).rejects.toMatchObject({ code: "invalid-path" });
  await expect(data.readIndexedPluginAsset("a.txt", { maxBytes: 3 })).rejects.toMatchObject({ code: "size-limit" });
  // Another program's write is put between the read and its return. The new text has five bytes,
  // well below the limit of 9, so the error can come from nothing but the change.
  const read = fs.readBounded.bind(fs);
  fs.readBounded = async (...args) => {
    const bytes = await read(...args);
    await fs.write("a.txt", new TextEncoder().encode("five!"));
    return bytes;
  };
  await expect(data.readFile("a.txt", { maxBytes: 9 })).rejects.toMatchObject({ code: "unavailable" });
});

it("lists files for plug-ins anew when one comes or goes, and not when one is written", async () => {
  const { data } = await openTestVault({ "b.txt": "1", "a/c.pdf": "2", "N.md": "", ".quimbel/x.json": "{}" });
  const list = async () => (await data.listIndexedPluginAssets()).map(({ path }) => path);
  // The note and the file in the hidden folder are left out.
  expect(await list()).toEqual(["a/c.pdf", "b.txt"]);
  const generation = data.getIndexedPluginAssetGeneration();
  const heard = vi.fn();
  const stop = data.onIndexedPluginAssetChange("b.txt", heard);
  await data.writeFile("b.txt", new TextEncoder().encode("more"));
  await data.create("note", { title: "M" }, "", "");
  // Writing b.txt tells its listener once but leaves the generation as it was, and so does a new
  // note, since neither changes which files are listed.
  expect([data.getIndexedPluginAssetGeneration(), heard.mock.calls.length]).toEqual([generation, 1]);
  await data.deleteVaultFile("b.txt");
  stop();
  await data.saveAsset("a/d.txt", blob("4"));
  // The second call is for the deletion. Nothing is counted for a/d.txt, which is another path and
  // comes after the listener has stopped.
  expect([data.getIndexedPluginAssetGeneration() > generation, heard.mock.calls.length]).toEqual([true, 2]);
  expect(await list()).toEqual(["a/c.pdf", "a/d.txt"]);
});

it("changes a plug-in's block only if it is what the plug-in has read", async () => {
  const { data } = await openTestVault({ "Plan.md": noteText("a", "Plan") });
  const block = { id: "b", type: "x:y", props: { version: 1, config: { n: 1 } } };
  await data.putNoteBlocks("a", { version: 1, blocks: { b: block } });
  const edit = (n: number, expected: number) =>
    data.updatePluginBlockConfig("a", { blockId: "b", type: "x:y", expectedConfig: { n: expected }, config: { n } });
  // Both edits expect n to be 1. The first makes it 2, so the second no longer finds what it has
  // read and changes nothing.
  expect(await Promise.all([edit(2, 1), edit(3, 1)])).toEqual([{ status: "updated" }, { status: "stale" }]);
  expect(await data.getNoteBlocks("a")).toMatchObject({ blocks: { b: { props: { version: 1, config: { n: 2 } } } } });
  await expect(data.putSidecar("a", ".ink.json", "ink", {})).rejects.toThrow("conditional ink persistence");
});

it("finds a note's blocks at every moment of a rename", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": noteText("a", "Plan"), "Plan.blocks.json": '{"blocks":1}' });
  const reads: Promise<unknown>[] = [];
  let isReading = false;
  // The hook starts a read before a step of the file system. That read can take a step of its own
  // at once, which would call the hook again without end, so the flag holds it off while the read
  // is being started.
  fs.beforeStep = () => {
    if (isReading) return;
    isReading = true;
    reads.push(data.getNoteBlocks("a"));
    isReading = false;
  };
  await data.rename("a", "Road");
  fs.beforeStep = null;
  // A set leaves one entry if all reads agree. A read that found no blocks halfway through the
  // rename would add a second one.
  expect(new Set((await Promise.all(reads)).map((blocks) => JSON.stringify(blocks)))).toEqual(
    new Set(['{"blocks":1}']),
  );
});

it("lists drawings and canvases among the files until a note stands for them", async () => {
  // Plan.canvas.json is not listed, because Plan.md lies beside it. The canvas with a colon in its
  // name has to get a note of exactly that name, by which the two find each other.
  const { data, fs } = await openTestVault({
    "Art/Board: 1.canvas.json": '{"nodes":[]}',
    "Art/Sketch.excalidraw": "{}",
    "Plan.canvas.json": "{}",
    "Plan.md": noteText("a", "Plan"),
  });
  const listed = async () => (await data.listAssets()).map(({ path }) => path);
  expect(await listed()).toEqual(["Art/Board: 1.canvas.json", "Art/Sketch.excalidraw"]);
  const id = await data.openBoardFile("Art/Board: 1.canvas.json");
  expect(data.index.getNoteMeta(id)).toMatchObject({ type: "canvas", filename: "Board: 1.md" });
  expect(await data.getCanvas(id)).toEqual({ nodes: [] });
  // The index isn't told of this, so the file drops out of the list by the look at the disk.
  await fs.delete("Art/Sketch.excalidraw");
  expect(await listed()).toEqual([]);
});

it("tells that a scene is no file of its own any more once the copied note beside it is shown", async () => {
  // Both notes carry the ID a, so the second is held back as a hidden copy. Until it is shown, it
  // can't stand for the scene beside it, and that scene counts as unclaimed.
  const drawing = noteText("a", "Sketch", "", "type: drawing\n");
  const scenes = { "Sketch.excalidraw": "{}", "Sketch copy.excalidraw": "{}" };
  const { data } = await openTestVault({ "Sketch.md": drawing, "Sketch copy.md": drawing, ...scenes });
  expect(await data.listUnclaimedBoardFiles()).toHaveLength(1);
  const told: boolean[] = [];
  data.onVaultChange(({ assetIndexChanged }) => void told.push(assetIndexChanged));
  // With an ID of its own the copy becomes a note like any other. Its scene then leaves the list,
  // and listeners have to hear that the list has changed.
  await data.ensureId(fileKeyOf(data.listHiddenCopies()[0]!.path));
  expect(told).toContain(true);
  expect(await data.listUnclaimedBoardFiles()).toEqual([]);
});

it("gives a scene file a note, and leaves it where it is", async () => {
  // Art/Sketch.md is taken by a plain text, so the drawing's note needs another file name. It can
  // find the scene just by naming it, as nothing is moved.
  const { data } = await openTestVault({ "Art/Sketch.excalidraw": '{"elements":[1]}', "Art/Sketch.md": "taken" });
  const unclaimed = async () => (await data.listUnclaimedBoardFiles()).map(({ path }) => path);
  expect(await unclaimed()).toEqual(["Art/Sketch.excalidraw"]);
  const id = await data.openBoardFile("Art/Sketch.excalidraw");
  // Opening it again gives the note that is there and doesn't make a second one.
  expect(await data.openBoardFile("Art/Sketch.excalidraw")).toBe(id);
  expect(await unclaimed()).toEqual([]);
  expect(data.index.getNoteMeta(id)).toMatchObject({ title: "Sketch", subdir: "Art", type: "drawing" });
  expect((await data.getDrawing(id)).elements).toEqual([1]);
  await expect(data.ingestExcalidraw("Art/Sketch.md")).rejects.toThrow("Only .excalidraw files");
});

// The columns are the case, the file, the ID of the canvas it is put on, and whether its new note
// has to be private.
it.each([
  ["others didn't have, as a private note leaves it", "Team/Old.canvas.json", undefined, true],
  ["others have", "Team/Known.excalidraw", undefined, false],
  ["nobody shares", "Own/Sketch.excalidraw", undefined, false],
  ["is put on a private canvas", "Own/Sketch.excalidraw", "hidden", true],
  ["others didn't have, and is put on a canvas that they don't see", "Team/Old.excalidraw", "own", true],
  ["is put on a canvas that others see", "Team/Old.excalidraw", "seen", false],
  ["a note shows that others see", "Team/Shown.excalidraw", undefined, false],
  ["others have named in a note", "Team/Wished.excalidraw", undefined, true],
])("makes a note for a drawing or canvas that %s", async (_, path, canvas, isPrivate) => {
  const tell = vi.fn();
  const { data, fs } = await openTestVault(
    {
      ...{ "Team/Old.canvas.json": "{}", "Team/Old.excalidraw": "{}", "Team/Known.excalidraw": "{}" },
      ...{ "Team/Shown.excalidraw": "{}", "Team/Wished.excalidraw": "{}" },
      "Team/Trip.md": noteText("trip", "Trip", "![[Shown.excalidraw]]"),
      "Own/Sketch.excalidraw": "{}",
      "Team/Hidden.md": noteText("hidden", "Hidden", "", "type: canvas\nprivate: true\n"),
      "Team/Seen.md": noteText("seen", "Seen", "", "type: canvas\n"),
      "Own/Board.md": noteText("own", "Board", "", "type: canvas\n"),
    },
    { listSharedFolders: async () => ["Team"], onKeptPrivate: tell },
  );
  data.setFileMarks({
    sharedFolders: ["Team"],
    // The mark is how the vault knows that others have this one file. For the rest of Team it has
    // no such sign.
    markOf: async (file) => (file === "Team/Known.excalidraw" ? "shared" : undefined),
    keepSecret: async () => {},
  });
  // Bob's note comes in as a member's text and names Wished.excalidraw. That alone mustn't publish
  // the file, unlike Shown.excalidraw, which the vault's own note Trip shows.
  const theirs = new TextEncoder().encode(noteText("bob", "Bob", "![[Wished.excalidraw]]"));
  await data.heedMembersText("Team/Bob.md", theirs);
  await fs.write("Team/Bob.md", theirs);
  await data.applySyncedPathChanges([{ kind: "upsert", path: "Team/Bob.md", bytes: theirs }]);
  const { frontmatter } = (await data.get(await data.openBoardFile(path, canvas)))!;
  expect(frontmatter["private"] === true).toBe(isPrivate);
  // People are told if a note is private merely because others haven't seen the file. On the
  // hidden canvas the privacy comes from the canvas itself, so there is nothing to tell.
  expect(tell).toHaveBeenCalledTimes(isPrivate && canvas !== "hidden" ? 1 : 0);
});

// The note is New/Sketch.md. Old/Sketch.excalidraw doesn't exist, the JSON file is no scene, and
// First.excalidraw belongs to First.md, so these three fall back to the scene beside the note.
// Far.excalidraw exists and has no note of its own, so it is kept.
it.each([
  ["another folder, by another program", "Old/Sketch.excalidraw", "New/Sketch.excalidraw"],
  ["a file that is no scene", ".quimbel/property-defs.json", "New/Sketch.excalidraw"],
  ["the scene of another drawing", "First.excalidraw", "New/Sketch.excalidraw"],
  ["a scene elsewhere", "Far.excalidraw", "Far.excalidraw"],
])("finds the scene of a drawing whose note names %s", async (_, drawingFile, expected) => {
  const drawing = (id: string, more = "") => noteText(id, "Sketch", "", `type: drawing\n${more}`);
  const { data, text } = await openTestVault({
    "New/Sketch.md": drawing("a", `drawingFile: ${drawingFile}\n`),
    "New/Sketch.excalidraw": '{"elements":["own"]}',
    "First.md": drawing("b"),
    "First.excalidraw": '{"elements":["first"]}',
    "Far.excalidraw": "{}",
    ".quimbel/property-defs.json": "{}",
  });
  expect(await data.resolveDrawingPath("a")).toBe(expected);
  await data.saveDrawingScene("a", { elements: ["drawn"] });
  expect(await text(expected)).toContain("drawn");
  // Whatever the note names, the other drawing's scene must come out untouched.
  expect(await text("First.excalidraw")).toBe('{"elements":["first"]}');
});

it("begins the copy of a drawing as its first one, and draws on a file of its own", async () => {
  const { data, text } = await openTestVault({
    "Sketch.md": noteText("a", "Sketch", "", "type: drawing\ndrawingFile: Sketch.excalidraw\n"),
    "Sketch.excalidraw": '{"elements":["first"]}',
    "Copy.md": noteText("b", "Copy", "", "type: drawing\ndrawingFile: Sketch.excalidraw\n"),
  });
  // Copy.excalidraw doesn't exist yet, so the scene is read from the file that the copied note
  // still names.
  expect((await data.getDrawing("b")).elements).toEqual(["first"]);
  await data.saveDrawingScene("b", { elements: ["drawn"] });
  expect((await data.getDrawing("b")).elements).toEqual(["drawn"]);
  // Deleting the copy mustn't take along the scene that it names but doesn't own.
  await data.delete_("b");
  expect(await text("Sketch.excalidraw")).toBe('{"elements":["first"]}');
});

it("writes a canvas beside its note that another program has renamed a moment ago", async () => {
  const { data, fs, text } = await openTestVault({
    "Board.md": noteText("a", "Board", "", "type: canvas\n"),
    "Board.canvas.json": '{"nodes":[]}',
  });
  // Both files move on disk while the index still has the note at Board.md.
  for (const ending of ["md", "canvas.json"]) await fs.rename(`Board.${ending}`, `Moved.${ending}`);
  // This isn't awaited, so that the news of the rename arrives while the save is under way. It can
  // be awaited once the index has been told.
  const saving = data.saveCanvas("a", () => ({ nodes: ["drawn"] }));
  const batch = createIndexChangeBatch();
  await data.index.reindexVaultPath(fs, "Moved.md", "created", batch);
  await data.index.reindexVaultPath(fs, "Board.md", "deleted", batch);
  await data.index.commitAndSaveIndexChanges(batch);
  await saving;
  // Null shows that the save has left no canvas behind under the old name.
  expect([await text("Board.canvas.json"), await text("Moved.canvas.json")]).toEqual([
    null,
    expect.stringContaining("drawn"),
  ]);
});

it("lets two views of a note keep their states", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": noteText("a", "Plan") });
  // A state that can't be parsed has to count as empty and mustn't block the updates.
  await fs.write(".quimbel/view-state/a.json", new TextEncoder().encode("{ broken"));
  // Both start at the same time. If they read the same old state, the later write would drop the
  // other's key.
  await Promise.all(["x", "y"].map((key) => data.updateViewState("a", (state) => ({ ...state, [key]: 1 }))));
  expect(await data.getViewState("a")).toEqual({ x: 1, y: 1 });
  await expect(data.updateViewState("a", async () => ({}))).rejects.toThrow("must be synchronous");
});

// The package in the folder other claims the ID shelf. It is listed as a candidate by its folder,
// but removing it is refused because the two don't match.
it("removes the package of a plug-in, and nothing that only looks like one", async () => {
  const { data, paths } = await openTestVault({
    ".quimbel/plugins/shelf/manifest.json": '{"id":"shelf"}',
    ".quimbel/plugins/shelf/main.js": "1",
    ".quimbel/plugins/shelf/plugin.live.json": "of another device",
    ".quimbel/plugins/other/manifest.json": '{"id":"shelf"}',
  });
  expect(await data.listPersonalPluginCandidates(9)).toEqual({ candidates: ["other", "shelf"], overflow: false });
  // The package has more files than the one entry asked for, so the list is cut and says so.
  const listed = await data.listPersonalPluginPackage("shelf", { maxEntries: 1, maxBytes: 100 });
  expect([listed.entries.length, listed.overflow]).toEqual([1, true]);
  await expect(data.removePersonalPluginPackage("other")).rejects.toThrow("does not match its directory");
  await expect(data.removePersonalPluginPackage("..")).rejects.toThrow("canonical plugin ID");
  await data.removePersonalPluginPackage("shelf");
  expect(await paths()).not.toContain(".quimbel/plugins/shelf/main.js");
  // The file of another device stays, although it lies in the folder of the removed package.
  expect(await paths()).toContain(".quimbel/plugins/shelf/plugin.live.json");
  expect(await paths()).toContain(".quimbel/plugins/other/manifest.json");
});
