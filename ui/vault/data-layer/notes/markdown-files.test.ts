/*
 * Tests how a vault treats Markdown files that have no id. Such a file goes by "bare:" and its
 * path until a change to its text gives it an id, and its old key leads to the note from then on.
 * The tests work through the data layer of a test vault and play another program by putting files
 * on its disk and calling _catchUpVault. They also follow what was kept under old keys, as
 * favourites and History, and end with who may read which note.
 */
import { expect, it, vi } from "vitest";
import { listNoteChoices } from "../../../plugins/services/vault-choices";
import { applyFavouritesEdit } from "../../favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../../favourites/replica";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { newKeysOf } from "../../index/file-changes";
import { noteText, openTestVault, type TestVault } from "../test-vault";
import { FAVOURITES_PATH } from "../vault-files";

type Data = TestVault["data"];

/**
 * The daily repeat gives the cases for ticks and repeats something to work on.
 */
const TASK =
  '---\ntype: task\ndue: 2026-05-01\nrepeat: {"enabled":true,"frequency":"daily","start":"2026-05-01"}\n---\n';
const KEY = "bare:in/File.md";

// Each row changes the file itself, be it its words, its header or its name, and has to lead to
// the same result: one note, id-1, still in its folder.
it.each<[string, (data: Data) => Promise<unknown>]>([
  ["text", (data) => data.update(KEY, {}, "More")],
  ["a property", (data) => data.update(KEY, { rating: 5 })],
  ["a title", (data) => data.rename(KEY, "Plan")],
  ["a tick", (data) => data.completeTaskOccurrence(KEY, { completedAt: "2026-05-01T12:00:00" })],
  ["a block's id", (data) => data.ensureBlockAnchor(KEY, { lineStart: 0, lineEnd: 0 })],
  ["blocks", (data) => data.putNoteBlocks(KEY, { version: 1, blocks: {} })],
  ["the order of properties", (data) => data.putPropertyOrder(KEY, ["due"])],
])("gives a file of another program an id with its first change: %s", async (_, change) => {
  const { data } = await openTestVault({ "in/File.md": `${TASK}Text\n` });
  await change(data);
  expect(data.getFile(KEY)).toMatchObject({ id: "id-1", type: "task", subdir: "in" });
  // The note takes the place of the file without an id, so the list must not hold both.
  expect(data.listFiles()).toEqual([data.getFile("id-1")]);
  // Whoever still has the old key goes on with it.
  await data.moveFile(KEY, "out");
  // By now the note lies in "out", so the path within KEY leads nowhere. The update can succeed
  // only because the key itself is remembered.
  await data.update(KEY, { again: true });
  expect((await data.get(KEY))?.customProperties).toMatchObject({ again: true });
  await data.shutdown();
});

// The third value is where the file lies afterwards, or null when it is gone. Reading, moving and
// deleting leave the text alone, so the file stays without an id and its key follows its path.
it.each<[string, (data: Data) => Promise<unknown>, string | null]>([
  ["reading it", (data) => data.get(KEY), "in/File.md"],
  ["its blocks", (data) => data.getNoteBlocks(KEY), "in/File.md"],
  ["its history", (data) => data.getVersions(KEY), "in/File.md"],
  ["its repeats", (data) => data.listTaskOccurrences(KEY), "in/File.md"],
  ["a move", (data) => data.moveFile(KEY, "out"), "out/File.md"],
  ["a move of many", (data) => data.moveFiles([KEY, "a"], "out"), "out/File.md"],
  ["a deletion", (data) => data.delete_(KEY), null],
])("leaves it without one where nothing in it changes: %s", async (_, work, path) => {
  const text = `${TASK}Text\n`;
  const vault = await openTestVault({ "in/File.md": text, "A.md": noteText("a", "A") });
  const { data } = vault;
  await work(data);
  const files = data.listFiles().filter(({ id }) => id !== "a");
  expect(files.map(({ id }) => id)).toEqual(path === null ? [] : [`bare:${path}`]);
  // The key from before the move must give the very object that the list holds. After the deletion
  // both sides are null.
  expect(data.getFile(KEY)).toBe(files[0] ?? null);
  if (path !== null) expect(await vault.text(path)).toBe(text);
  await data.shutdown();
});

// A note shows its file name only if that differs from the title and a namesake lies in the same
// folder.
it("says in lists which of two notes of one title and folder is which", async () => {
  const { data } = await openTestVault({
    "in/Plan.md": noteText("a", "Plan"),
    "in/Plan-2.md": noteText("b", "Plan"),
    "in/Road-2.md": noteText("c", "Road"),
    "Road.md": noteText("d", "Road"),
  });
  const places = () => ["a", "b", "c", "none"].map((id) => data.shownPlaceOf(id, "in"));
  // "a" is named like its title, "c" has its namesake in another folder, and "none" doesn't exist,
  // so these show the folder alone. Only "b" needs its file name.
  expect(places()).toEqual(["in", "in/Plan-2.md", "in", "in"]);
  expect(data.shownPlaceOf("b", "")).toBe("Plan-2.md");
  await data.rename("a", "Map");
  // With "a" renamed to "Map", "b" is the only "Plan" left in the folder, though its file is still
  // Plan-2.md.
  expect(places()).toEqual(["in", "in", "in", "in"]);
  await data.shutdown();
});

it("tells of files without an id beside the notes, and when one gets an id, whoever gave it", async () => {
  const { data, fs } = await openTestVault();
  const heard: unknown[] = [];
  data.onVaultChange(({ changes, files }: VaultIndexChangeEvent) => {
    heard.push(...changes.map(({ kind, id }) => `note ${kind} ${id}`));
    // Changes that lead from one key to another are written with both, such as "moved bare:A.md
    // bare:in/A.md".
    heard.push(...files.map((change) => `${change.kind} ${"from" in change ? `${change.from} ` : ""}${change.id}`));
  });
  // Emptying the list with splice makes each expectation see just the events since the one before.
  const write = async (path: string, text: string) => {
    fs.put(path, text);
    await data._catchUpVault();
    return heard.splice(0);
  };
  expect(await write("A.md", "One")).toEqual(["created bare:A.md"]);
  expect(await write("A.md", "Two #tag")).toEqual(["updated bare:A.md"]);
  await data.moveFile("bare:A.md", "in");
  expect(heard.splice(0)).toEqual(["moved bare:A.md bare:in/A.md"]);
  await data.update("bare:in/A.md", { rating: 5 });
  // The id comes first and the wanted change after it, hence an update that follows the adoption.
  expect(heard.splice(0)).toEqual(["note created id-1", "adopted bare:in/A.md id-1", "note updated id-1"]);
  expect(await write("B.md", "One")).toEqual(["created bare:B.md"]);
  // Here the id arrives with the text from outside, so no separate update is told.
  expect(await write("B.md", noteText("b", "B"))).toEqual(["note created b", "adopted bare:B.md b"]);
  // The first key of A.md holds through a move and an adoption, one after the other.
  expect([data.getFile("bare:A.md")?.id, data.getFile("bare:B.md")?.id]).toEqual(["id-1", "b"]);
  expect(await write("C.md", "One")).toEqual(["created bare:C.md"]);
  await fs.delete("C.md");
  await data._catchUpVault();
  expect(heard).toEqual(["deleted bare:C.md"]);
  await data.shutdown();
});

it("follows a note that gets another id, but none that has made room for a new one", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": noteText("a", "Plan") });
  const keys: unknown[] = [];
  data.onVaultChange((event: VaultIndexChangeEvent) => keys.push(...newKeysOf(event)));
  // Puts or deletes files in one go, then gives the pairs of old and new keys that were told, and
  // the id to which "a" leads now.
  const put = async (files: Record<string, string | null>) => {
    for (const [path, text] of Object.entries(files)) text === null ? await fs.delete(path) : fs.put(path, text);
    await data._catchUpVault();
    return [keys.splice(0), data.getFile("a")?.id];
  };
  expect(await put({ "Plan.md": noteText("b", "Plan") })).toEqual([[["a", "b"]], "b"]);
  expect(await put({ "Plan.md": noteText("a", "Plan") })).toEqual([[["b", "a"]], "a"]);
  const created = (id: string, title: string) => noteText(id, title, "", "created: 2020-01-02T03:04:05.678Z\n");
  // The id stays the same, so there is nothing to follow, although the header gained a line.
  expect(await put({ "Plan.md": created("a", "Plan") })).toEqual([[], "a"]);
  // Both id and title differ, but the created line is that of "a", which is enough to follow it.
  expect(await put({ "Plan.md": created("d", "Way") })).toEqual([[["a", "d"]], "d"]);
  expect(await put({ "Plan.md": noteText("a", "Plan") })).toEqual([[], "a"]);
  // "a" still exists in another folder, so "c" in its old place is a new note and no successor.
  expect(await put({ "Plan.md": noteText("c", "Plan"), "old/Plan.md": noteText("a", "Plan") })).toEqual([[], "a"]);
  expect(await put({ "old/Plan.md": null })).toEqual([[], undefined]);
  // Sync deletes it first. A new note of its name is another one.
  await put({ "Way.md": created("a", "Way") });
  expect(await put({ "Way.md": null })).toEqual([[], undefined]);
  expect(await put({ "Way.md": noteText("e", "Way") })).toEqual([[], undefined]);
  expect(await put({ "Way.md": null })).toEqual([[], undefined]);
  await put({ "Way.md": created("a", "Way") });
  await put({ "Way.md": null });
  // The deletion came in an earlier round, yet "f" carries the created line of "a" and is taken
  // for the same note. "e" above shared only the name.
  expect(await put({ "Way.md": created("f", "Way") })).toEqual([[["a", "f"]], "f"]);
  await data.shutdown();
});

it("keeps the words that a file didn't take in its History when it gets an id", async () => {
  const { data } = await openTestVault({ "Plan.md": "One" });
  await data.keepUnsavedText("bare:Plan.md", "One and two", {});
  const kept = async () =>
    (await data.getVersions("bare:Plan.md")).find(({ source }) => source === "unsaved")!.filename;
  const version = await kept();
  await data.update("bare:Plan.md", { rating: 1 });
  // The version keeps its file name when it passes from the old key to the new id, so a name noted
  // earlier can still be restored.
  expect(await kept()).toBe(version);
  await data.restoreVersion("bare:Plan.md", version);
  expect(await data.readText("bare:Plan.md")).toBe("One and two");
  await data.shutdown();
});

it("lists notes together with files that have no id, as they are now", async () => {
  const { data, fs } = await openTestVault({ "One.md": noteText("one", "One"), "Two.md": "Text" });
  const idsOf = (type: string) => data.listFilesOfType(type).map(({ id }) => id);
  // A file without a type in its header is listed as a note.
  expect([data.listFiles().length, idsOf("note"), idsOf("task")]).toEqual([2, ["one", "bare:Two.md"], []]);
  // The same array, not just an equal one: as long as nothing changes, the joined list isn't built
  // again.
  expect(data.listFiles()).toBe(data.listFiles());
  fs.put("Two.md", "---\ntype: task\n---\n");
  await fs.delete("One.md");
  await data._catchUpVault();
  expect([data.listFiles().length, idsOf("note"), idsOf("task")]).toEqual([1, [], ["bare:Two.md"]]);
  await data.shutdown();
});

it("lets favourites follow files that get an id", async () => {
  const empty = emptyFavouritesDocument();
  const favourite = (path: string) => ({ id: `asset:${path}`, kind: "asset", path, displayName: path }) as const;
  const next = { version: 2, groups: [], items: ["A.md", "B.md", "x.png"].map(favourite) } as const;
  const edit = { baseRevision: new TextDecoder().decode(empty), next };
  const { data, fs } = await openTestVault({ "A.md": "One", "B.md": "Two", "x.png": "" });
  fs.put(FAVOURITES_PATH, applyFavouritesEdit(empty, edit));
  // Both files get their ids at the same time, and both favourites stand in one document. Neither
  // rewrite may undo the other.
  await Promise.all([data.update("bare:A.md", { rating: 1 }), data.update("bare:B.md", { rating: 1 })]);
  // The image is no note and stays an asset, while the others change kind and id but keep their
  // display names.
  expect(parseFavourites(await fs.read(FAVOURITES_PATH)).items).toMatchObject([
    { id: data.getFile("bare:A.md")!.id, kind: "file", displayName: "A.md" },
    { id: data.getFile("bare:B.md")!.id, kind: "file", displayName: "B.md" },
    { id: "asset:x.png", kind: "asset" },
  ]);
  await data.shutdown();
});

it("opens files of a disk that takes nothing, and says so only when they are to change", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { data, fs } = await openTestVault({ "A.md": "One" });
  // Lets reading through and fails each step that would write, rename or make a folder.
  fs.beforeStep = ({ operation }) => {
    if (/write|rename|mkdir/i.test(operation)) throw new Error("Read-only file system");
  };
  expect(await data.openFile("bare:A.md")).toBe("bare:A.md");
  expect(await data.getForEditor("bare:A.md")).toMatchObject({ id: "bare:A.md", title: "A", content: "One" });
  await expect(data.update("bare:A.md", {}, "Two")).rejects.toThrow("Read-only");
  fs.beforeStep = null;
  await data.update("bare:A.md", {}, "Two");
  expect((await data.get("bare:A.md"))?.content).toBe("Two");
  // With no file to fall back on, the error of openFile has to reach the caller.
  await expect(data.openFile("bare:gone.md")).rejects.toThrow();
  await data.shutdown();
  vi.restoreAllMocks();
});

it("believes no id that is another file's key", async () => {
  // B.md claims the key of A.md as its id. If that were believed, the update meant for A.md could
  // land in B.md.
  const { data, text } = await openTestVault({ "A.md": "One", "B.md": noteText("bare:A.md", "B", "Two") });
  await data.update("bare:A.md", {}, "Three");
  expect(await text("A.md")).toContain("Three");
  await data.update("bare:B.md", { rating: 1 });
  // A.md took id-1, so B.md gets id-2 in place of the id it claimed. The flags let ^ and $ match
  // at each line and the dot run across lines down to the text.
  expect(await text("B.md")).toMatch(/^id: id-2$.*Two/ms);
  await data.shutdown();
});

// The name of a case is also the id of its note. In "doubled" two files share one id, which shuts
// out the outside reader alone.
it.each([
  ["plain", "", ["owner", "assistant", "outside"]],
  ["private", "private: true\n", ["owner"]],
  ["locked", "locked: 1\nlockedKey: k\n", ["owner"]],
  ["doubled", "", ["owner", "assistant"]],
])("shows a %s note only to whom it may", async (id, header, expected) => {
  const file = `---\nid: ${id}\ntitle: A\n${header}---\nWords`;
  const { data } = await openTestVault({ "A.md": file, ...(id === "doubled" && { "B.md": file }) });
  const readers = ["owner", "assistant", "outside"] as const;
  expect(readers.filter((reader) => data.mayRead(data.getFile(id)!, reader))).toEqual(expected);
  // What plugins get, one note by its id or a list of choices, has to agree with the answer for
  // "outside".
  expect(data.readablePluginNoteMeta(id) !== null).toBe(expected.includes("outside"));
  expect((await listNoteChoices(data)).length).toBe(expected.includes("outside") ? 1 : 0);
  await data.shutdown();
});
