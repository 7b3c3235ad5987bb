/*
 * Checks the views that are built on the index: folder trees, the refresh of one folder, note
 * lists that follow changes, and moves of files. Each test opens an index over a small vault,
 * changes the storage or the index, and compares the view with the events and reads that were
 * recorded.
 */
import { expect, it } from "vitest";
import { isHiddenVaultPath } from "../../../shared/fs/paths";
import { createIndexChangeBatch } from "./change-batch";
import { buildFolderTree, buildFolderTreeFromIndex, refreshFolderListing } from "./folder-tree";
import type { FolderTreeNode, NoteListRow } from "./listings";
import { subscribeNoteList } from "./note-list";
import { applyPathChangeToIndex } from "./path-changes";
import { notePath } from "./path-rules";
import { noteText, openTestIndex } from "./test-index";

/**
 * The folder "ab" begins like "a" without lying in it, which a plain comparison of prefixes would
 * get wrong. Two files have no id and stay bare, and the tag is written in both letter cases.
 */
const FILES = {
  "a/One.md": noteText("one", "One", "See [[b/Two]].", "tags: [Work]\n"),
  "a/b/Two.md": noteText("two", "Two", "", "type: task\n"),
  "ab/Three.md": "---\ntags: [work]\n---\n",
  "a/Pic.png": "x",
  ".quimbel/state.json": "{}",
  "Hidden.md": "---\nprivate: true\ntags: [work]\n---\n",
};

/**
 * Folders come before files at each level, and one space of indent stands for one level.
 */
function linesOf(node: FolderTreeNode, depth = 0): string[] {
  const indent = " ".repeat(depth);
  return [
    ...node.children.flatMap((child) => [`${indent}${child.name}/`, ...linesOf(child, depth + 1)]),
    ...node.files.map(({ name }) => indent + name),
  ];
}

it("shows the folders of the vault, with all files from the disk or with its notes from the index", async () => {
  const { fs, index } = await openTestIndex(FILES);
  const onDisk = await buildFolderTree(index, fs, isHiddenVaultPath);
  expect(linesOf(onDisk)).toEqual(["a/", " b/", "  Two.md", " One.md", " Pic.png", "ab/", " Three.md", "Hidden.md"]);
  expect(linesOf(buildFolderTreeFromIndex(index))).toEqual(linesOf(onDisk).filter((line) => line !== " Pic.png"));

  // The listing of a/b fails, yet its only file, Two.md, is known to the index and must still be
  // shown.
  fs.beforeStep = ({ path }) => {
    if (path === "a/b") throw new Error("No entry.");
  };
  expect(linesOf(await buildFolderTree(index, fs, isHiddenVaultPath))).toEqual(linesOf(onDisk));
});

it("takes in what it sees in a folder, once", async () => {
  const { fs, index, events, write } = await openTestIndex(FILES);
  await write("a/One.md", noteText("one", "First"));
  await write("a/b/Two.md", noteText("two", "Second"));
  // Two.md changed as well, but it lies one folder deeper and isn't looked at, so its old title
  // remains below.
  expect(await refreshFolderListing(index, fs, "/a//")).toMatchObject({ exists: true, changedPaths: ["a/One.md"] });
  expect((await refreshFolderListing(index, fs, "a")).changedPaths).toEqual([]);
  expect(events()).toHaveLength(1);
  expect(index.getNoteMeta("two")?.title).toBe("Two");

  await fs.deleteDir("a", { recursive: true });
  expect(await refreshFolderListing(index, fs, "a")).toMatchObject({ exists: false });
  // The vanished folder takes the note in a/b with it.
  expect(index.listNoteMeta()).toEqual([]);
  // A path that names a file is no folder, and asking for it must not cost that file its record.
  expect(await refreshFolderListing(index, fs, "Hidden.md")).toMatchObject({ exists: false, changedPaths: [] });
  expect(index.getBareFile("Hidden.md")).not.toBeNull();
});

it.each([
  ["a tag", { tags: ["Work"] }, ["one", "bare:Hidden.md", "bare:ab/Three.md"]],
  ["a folder", { paths: ["a"] }, ["one", "two"]],
  ["a type", { types: ["task"] }, ["two"]],
  ["nothing", {}, ["one", "two", "bare:Hidden.md", "bare:ab/Three.md"]],
])("lists notes by %s and follows them", async (_, filter, expected) => {
  const { fs, index, write } = await openTestIndex(FILES);
  const lists: (readonly NoteListRow[])[] = [];
  const end = subscribeNoteList(index, filter, (rows) => lists.push(rows));
  expect(lists[0]?.map(({ id }) => id)).toEqual(expected);

  await write("a/b/Two.md", noteText("two", "Second", "", "type: task\n"));
  await index.catchUpVault(fs);
  // One list comes at once and one after the change, even where the filter leaves Two.md out.
  expect(lists).toHaveLength(2);
  if (expected.includes("two")) expect(lists[1]?.find(({ id }) => id === "two")?.title).toBe("Second");
  // toBe compares identity: the row of an untouched note is the same object in both lists.
  expect(lists[1]?.find(({ id }) => id === "one")).toBe(lists[0]?.find(({ id }) => id === "one"));
  end();
  await fs.delete("a/b/Two.md");
  await index.catchUpVault(fs);
  expect(lists).toHaveLength(2);
});

it("moves every kind of file with its folder, without reading it again", async () => {
  const { fs, index, events, reads } = await openTestIndex(FILES);
  const files = { "a/One.md": "one", "a/b/Two.md": "two", "a/Pic.png": undefined, "ab/Three.md": undefined };
  const batch = createIndexChangeBatch("moves");
  // The index hears of each move before the disk does. The image and the bare file have no note id
  // to pass.
  for (const [oldPath, noteId] of Object.entries(files)) {
    const newPath = `New/${oldPath}`;
    applyPathChangeToIndex(index, batch, { oldPath, newPath, noteId });
    await fs.rename(oldPath, newPath);
  }
  index.commitIndexChanges(batch);
  expect(notePath(index.getNoteMeta("one")!)).toBe("New/a/One.md");
  // One commit gives one event, and its changes name just the two notes.
  expect(events()).toMatchObject([
    {
      changes: [
        { id: "one", origin: "moves" },
        { id: "two", bodyChanged: false },
      ],
    },
  ]);
  expect([...index.links.getBacklinkSources("two")]).toEqual(["one"]);

  await index.catchUpVault(fs);
  // The records moved with what was known of their files, so the catch-up finds nothing new to
  // read.
  expect(reads()).toEqual([]);
  expect(events().flatMap(({ paths: changed }) => changed)).toEqual([]);
});

it("doesn't move the note that is shown when another file with its id moves", async () => {
  const { index } = await openTestIndex({ "Two.md": noteText("two", "Two"), "a/b/Copy.md": noteText("two", "Copy") });
  const batch = createIndexChangeBatch();
  // The id fits the shown note, but the old path is that of the copy, so the shown record must
  // stay where it is.
  applyPathChangeToIndex(index, batch, { oldPath: "a/b/Copy.md", newPath: "Copy.md", noteId: "two" });
  expect(notePath(index.getNoteMeta("two")!)).toBe("Two.md");
});
