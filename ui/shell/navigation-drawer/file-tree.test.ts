// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { getGlobalSyncHandle } from "../../sync/sync-handle";
import type { AssetMeta } from "../../vault/index/records";
import { UnreadableEntries } from "../../vault/index/unreadable-entries";
import { FileTree } from "./file-tree";
import { movableInto, moveInto } from "./moves";
import { type PanelActionPorts, PanelActions } from "./panel-actions";
import type { FolderItem, PanelItem } from "./panel-items";
import { TestPanelVault } from "./test-panel-vault";

/**
 * Both are made anew before each test, and the helpers below read them when called, so a test can
 * open the tree again or replace the vault's notes and still use them.
 */
let vault: TestPanelVault;
let tree: FileTree;

const shown = () => [...tree.element.querySelectorAll(".fp-row")].map((row) => row.textContent);
/**
 * Takes the first row with that text. With two rows of one name, such as “Plan” in the root and in
 * an open folder, it gives the upper one.
 */
const rowOf = (name: string) => [...tree.element.querySelectorAll(".fp-row")].find((row) => row.textContent === name)!;
/**
 * File keys carry a prefix, as in “meta:Plan”, while folders are looked up by their bare path, so
 * “a” falls through to the folder.
 */
const item = (key: string): PanelItem => tree.tree!.file(key) ?? tree.tree!.folder(key)!;
/**
 * Moves the fake clock by 200 ms and lets promises run in between, so that a delayed reading and
 * what follows from it are done before the next check.
 */
const settle = () => vi.advanceTimersByTimeAsync(200);

beforeEach(async () => {
  // The fake clock has to be in place before the tree is made and opened, or timers set by then
  // would run on real time and settle() wouldn't reach them.
  vi.useFakeTimers();
  localStorage.clear();
  vault = new TestPanelVault(["Plan.md", "a/Plan.md", "a/b/Deep.md", "b/Plan.md"]);
  tree = new FileTree({ canOpen: () => true, search: () => null, onRendered() {} });
  // Only an element within the document can have the focus, and many tests look at
  // document.activeElement.
  document.body.replaceChildren(tree.element);
  tree.open(vault.port, "vault");
  await settle();
});

afterEach(() => {
  // Closes the tree while the clock is still fake, before real timers come back.
  tree.open(null);
  vi.useRealTimers();
});

it("follows the vault with one reading for a burst of changes, and keeps open what is open", async () => {
  tree.toggle(tree.tree!.folder("a")!);
  expect(shown()).toEqual(["a", "b", "Plan", "b", "Plan"]);
  // Taken before the burst, so that the check after it compares with the old value.
  const { listings } = vault;
  // Nothing is awaited between the ten additions, so they all reach the tree before its clock
  // moves on.
  for (let i = 0; i < 10; i++) vault.add(`a/Note ${i}.md`);
  await settle();
  expect(shown().slice(0, 5)).toEqual(["a", "b", "Note 0", "Note 1", "Note 2"]);
  expect(vault.listings, "Notes alone need no look at the folders").toBe(listings);

  // No note lies in “c”, so its row can come only from the list of folders, which the tree is told
  // to read again.
  vault.folders = ["c"];
  vault.tell({ folderStructureChanged: true });
  await settle();
  expect(shown()).toContain("c");
});

it("says who else writes in a note now", () => {
  // The id comes from the marker's parent, which proves that the marker sits in the right note's
  // row and not just somewhere in the tree.
  const markers = () =>
    [...tree.element.querySelectorAll<HTMLElement>(".fp-edit-presence-marker")].map((marker) => [
      marker.textContent,
      marker.title,
      marker.parentElement!.dataset.noteId,
    ]);
  expect(markers()).toEqual([]);
  // No settle() follows, so the markers have to change at once. With one editor the marker shows
  // the name, with two it shows their number and leaves the names to the title.
  vault.setEditors({ Plan: ["Ada"] });
  expect(markers()).toEqual([["Ada", "Ada is editing", "Plan"]]);
  vault.setEditors({ Plan: ["Ada", "Bo"] });
  expect(markers()).toEqual([["2", "Ada, Bo are editing", "Plan"]]);
  vault.setEditors({});
  expect(markers()).toEqual([]);
});

it("tells notes of one title in one folder by their files' names", async () => {
  const told = () =>
    [...tree.element.querySelectorAll(".fp-file")].map((row) => [
      row.textContent,
      row.getAttribute("aria-label"),
      row.getAttribute("aria-description"),
    ]);
  vault.add("Plan-2.md");
  // Takes “-2” out of the title only, which leaves two notes titled “Plan” in the root with
  // different file names.
  vault.notes = vault.notes.map((note) => ({ ...note, title: note.title.replace("-2", "") }));
  vault.tell();
  await settle();
  // Both folders are closed, so just the two root notes are listed. The second gets the rest of
  // its file name, “-2”, behind its title.
  expect(told()).toEqual([
    ["Plan", "Open Note: Plan", null],
    ["Plan-2", "Open Note: Plan -2", "Its file is called “Plan-2.md”"],
  ]);
  // One of them gets another title.
  vault.notes = vault.notes.map((note) => ({ ...note, title: note.id === "Plan" ? "Map" : note.title }));
  vault.tell();
  await settle();
  // With “Map” and “Plan” the titles differ again, so the addition and the description both go.
  expect(told()).toEqual([
    ["Map", "Open Note: Map", null],
    ["Plan", "Open Note: Plan", null],
  ]);
});

it("marks the folders that others have, too, if the vault syncs", async () => {
  const marked = () => ["a", "b"].map((name) => rowOf(name).getAttribute("aria-description"));
  // Sharing alone marks nothing as long as the sync handle names no synced folder for this vault.
  vault.setShared(["b"]);
  await settle();
  expect(marked()).toEqual([null, null]);
  // Registered before the spy is set, so the global handle is restored even if a check below
  // fails.
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(getGlobalSyncHandle(), "syncedFolder").mockReturnValue({ vaultId: "v1", localStateId: "here" });
  // Opened again once the handle answers with a synced folder. Under fake timers, vi.waitFor moves
  // the clock itself between its tries.
  tree.open(vault.port, "vault");
  await vi.waitFor(() => expect(marked()).toEqual([null, "Shared with others"]));
  const deleteFolder = vi.fn();
  // The cast allows ports with just the two members that are needed here. The call must end with a
  // message and without reaching deleteFolder.
  const actions = new PanelActions({ tree, vault: () => ({ deleteFolder }) } as unknown as PanelActionPorts);
  await actions.deleteFolder({ path: "b" } as FolderItem);
  expect(deleteFolder).not.toHaveBeenCalled();
  expect(document.body.textContent).toContain("“b” is shared.");
  vault.setShared([]);
  await vi.waitFor(() => expect(marked()).toEqual([null, null]));
});

it("shows greyed, and with the reason, what can't be read, and no longer once it can be", async () => {
  const told = (name: string) => [
    rowOf(name).classList.contains("fp-unreadable"),
    rowOf(name).getAttribute("aria-description"),
  ];
  const entries = new UnreadableEntries();
  entries.add("b", "dir", new Error("Closed."));
  // “Secret.md” is not among the vault's notes, so its row comes from the unreadable entries alone
  // and shows the full file name. “b” has a row already and is only marked.
  entries.add("Secret.md", "file", new Error("No."));
  vault.unreadable = entries.list();
  vault.tell({ assetIndexChanged: true });
  await settle();
  expect(shown()).toEqual(["a", "b", "Plan", "Secret.md"]);
  expect([told("b"), told("Secret.md")]).toEqual([
    [true, "It can't be read. Closed."],
    [true, "It can't be read. No."],
  ]);
  vault.unreadable = [];
  vault.tell({ assetIndexChanged: true });
  await settle();
  expect([shown(), told("b")]).toEqual([
    ["a", "b", "Plan"],
    [false, null],
  ]);
});

it("keeps a folder open that another program, or the assistant, has renamed", async () => {
  tree.toggle(tree.tree!.folder("a")!);
  // Only a leading “a” is replaced: “a/b” becomes “c/b”, while “b” and the root's empty path stay.
  // The ids don't change.
  vault.notes = vault.notes.map((note) => ({ ...note, subdir: note.subdir.replace(/^a/, "c") }));
  const operation = { id: "1", moves: [{ from: "a", to: "c" }], deleted: [], restored: [], options: {} };
  // The followers hear of the move before the vault tells of its change, so “c” can take over the
  // open state of “a” before the next reading looks for it.
  for (const follower of vault.followers) await follower.apply(operation, {});
  vault.tell();
  await settle();
  // “c” is open and shows its own “b” and “Plan”. Had it been taken for a new folder, it would be
  // closed and the list two rows shorter.
  expect(shown()).toEqual(["b", "c", "b", "Plan", "Plan"]);
});

it("keeps a name that is being typed while the vault changes around it", async () => {
  const commit = vi.fn();
  expect(tree.editName("meta:Plan", "File name", commit)).toBe(true);
  const input = document.activeElement as HTMLInputElement;
  input.value = "Half a na";
  vault.add("Another.md");
  await settle();
  expect(shown()).toContain("Another");
  // It must be the very same element. A new input with the same text would have lost the cursor
  // and the focus.
  expect(document.activeElement).toBe(input);
  expect(commit).not.toHaveBeenCalled();

  input.value = "Half a name";
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  // Leaving the field after Enter must not hand the name over a second time, hence exactly one
  // call below.
  input.dispatchEvent(new FocusEvent("blur"));
  expect(commit.mock.calls).toEqual([["Half a name", false]]);
});

it.each([
  ["gives a new folder the focus", false],
  ["leaves the focus in a name that was begun while a new folder was made", true],
])("%s", async (_, goesOn) => {
  // Adds the folder without telling the tree, so the row has to come from what newFolder does
  // after creating it.
  const createFolder = async (path: string) => void vault.folders.push(path);
  new PanelActions({ tree, vault: () => ({ ...vault.port, createFolder }) } as unknown as PanelActionPorts).newFolder(
    "",
  );
  const input = document.activeElement as HTMLInputElement;
  input.value = "Seeds";
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  // Begins the other name right after Enter, before the creation has had a chance to finish.
  if (goesOn) tree.editName("meta:Plan", "File name", () => {});
  const next = document.activeElement;
  await settle();
  expect(shown()).toContain("Seeds");
  expect(document.activeElement).toBe(goesOn ? next : rowOf("Seeds"));
});

it("shows a folder that was made here, though a shared vault doesn't list empty ones", async () => {
  const folders = new Set(["c"]);
  // Answers for one folder at a time from the set, while the vault's own list of folders never
  // names “c” or “d”. The row depends on this answer.
  vault.port.refreshFolderChildren = async (path = "") => {
    return { node: { name: path, path, children: [], files: [] }, exists: folders.has(path), changedPaths: [] };
  };
  await tree.showMade("c");
  expect(shown()).toEqual(["a", "b", "c", "Plan"]);
  // The map leads from the old path to the new one. “c” stays in the set, yet only “d” may be
  // shown afterwards.
  await tree.showAhead({ folders: new Map([["c", "d"]]) }, async () => void folders.add("d"));
  expect(shown()).toEqual(["a", "b", "d", "Plan"]);
  // Once the folder no longer exists, a refresh has to drop the row that was kept for it.
  folders.clear();
  await tree.refresh();
  expect(shown()).toEqual(["a", "b", "Plan"]);
});

it("keeps the focus on a folder whose new name gives it another place", async () => {
  tree.focusRow("folder:a");
  // The checks run inside the work itself, so they prove that the row has moved behind “b”, with
  // the focus, before the renaming is done.
  await tree.showAhead({ folders: new Map([["a", "c"]]) }, async () => {
    expect(shown()).toEqual(["b", "c", "Plan"]);
    expect(document.activeElement).toBe(rowOf("c"));
  });
});

it("keeps the focus on a file that isn't a note as it gets another name", async () => {
  const file = (path: string): AssetMeta => ({ path, filename: path, subdir: "", extension: "txt", lastModified: 1 });
  // This name has a colon of its own, so its key “raw:y: z.txt” holds two, and the name must come
  // through whole.
  vault.port.listAssets = async () => [file("b.txt"), file("y: z.txt")];
  vault.tell({ assetIndexChanged: true });
  await settle();
  tree.focusRow("raw:y: z.txt");
  await tree.showAhead({ names: new Map([["raw:y: z.txt", "a.txt"]]) }, async () => {
    // From here on the vault lists the new name, so the reading after the work agrees with what
    // was shown ahead.
    vault.port.listAssets = async () => [file("a.txt"), file("b.txt")];
  });
  expect(shown()).toEqual(["a", "b", "a.txt", "b.txt", "Plan"]);
  expect(document.activeElement).toBe(rowOf("a.txt"));
});

it("doesn't try a refused name again when somebody leaves it", () => {
  const commit = vi.fn();
  // The last argument is the name that was refused. Leaving the field with it unchanged must put
  // the row back and commit nothing.
  tree.editName("meta:Plan", "File name", commit, "a/b");
  document.activeElement!.dispatchEvent(new FocusEvent("blur"));
  expect([commit.mock.calls, shown()]).toEqual([[], ["a", "b", "Plan"]]);
});

it("drops a half-typed name with the file it was for", async () => {
  const commit = vi.fn();
  tree.editName("meta:Plan", "File name", commit);
  (document.activeElement as HTMLInputElement).value = "Half a na";
  // Takes away “Plan.md”, the first note, whose row holds the input. Its removal must not count as
  // leaving the field and commit the half-typed name.
  vault.notes = vault.notes.slice(1);
  vault.tell();
  await settle();
  expect(shown()).toEqual(["a", "b"]);
  expect(commit).not.toHaveBeenCalled();
});

it("finds rows far out of view, and tells their place in their folder", async () => {
  for (let i = 0; i < 300; i++) vault.add(`a/Note ${i}.md`);
  await settle();
  tree.toggle(tree.tree!.folder("a")!);
  const keys = Array.from({ length: 20 }, (_, i) => `meta:a/Note ${280 + i}`);
  // “a” is row 0 and its folder “b” row 1, so “Note 280” is row 282. The names are ordered by
  // number, not letter by letter.
  expect(keys.map((key) => tree.rows.indexOf(key))).toEqual(keys.map((_, i) => 282 + i));
  // In “a” the folder “b” comes first, so “Note 299” is at 301. With “Plan” behind it, there are 1
  // + 300 + 1 = 302 siblings.
  expect(tree.rows.at(301)).toMatchObject({ key: "meta:a/Note 299", level: 2, position: 301, siblings: 302 });
  expect(tree.rows.at(304)).toMatchObject({ key: "meta:Plan", level: 1, position: 3, siblings: 3 });
  // “Deep” lies in a closed folder and has no row. at(-1) gives undefined, unlike an array's at(),
  // so a failed indexOf can be passed straight on.
  expect([tree.rows.indexOf("meta:a/b/Deep"), tree.rows.at(-1)]).toEqual([-1, undefined]);
});

it("selects the files of one folder, and all that is shown when asked again", () => {
  tree.toggle(tree.tree!.folder("a")!);
  tree.toggle(tree.tree!.folder("a/b")!);
  const selectedFrom = (key: string) => {
    tree.selectAll(tree.rows.at(tree.rows.indexOf(key))!);
    return [...tree.view.selectedFiles].sort();
  };
  // An open folder stands for the files directly in it. A file, or a closed folder such as “b”
  // below, stands for the files beside it.
  expect(selectedFrom("folder:a/b")).toEqual(["meta:a/b/Deep"]);
  expect(selectedFrom("meta:a/Plan")).toEqual(["meta:a/Plan"]);
  // The second call for the same row widens the selection to each file shown. “b/Plan” stays out
  // because “b” is closed.
  expect(selectedFrom("meta:a/Plan")).toEqual(["meta:Plan", "meta:a/Plan", "meta:a/b/Deep"]);
  expect(selectedFrom("folder:b")).toEqual(["meta:Plan"]);
});

it("selects only what can be seen", () => {
  tree.toggle(tree.tree!.folder("a")!);
  tree.select(["meta:Plan", "meta:a/Plan", "meta:a/b/Deep", "folder:a"]);
  // The folder and the hidden “Deep” drop out, and the rest comes in the order of the rows, not in
  // the order given.
  expect(tree.selectedItems().map(({ key }) => key)).toEqual(["meta:a/Plan", "meta:Plan"]);
  tree.toggle(tree.tree!.folder("a")!);
  expect(tree.selectedItems().map(({ key }) => key)).toEqual(["meta:Plan"]);
});

it("begins a selection at the note that was clicked and is still shown, also once that has an id", async () => {
  const click = (key: string, modifiers = {}) => {
    const row = tree.rows.at(tree.rows.indexOf(key))!;
    // Asks whether the property is there, not for its value.
    if ("shift" in modifiers) tree.selectTo(row);
    else tree.toggleSelected(row, { withAnchor: true });
    return tree.selectedItems().map((selected) => selected.key);
  };
  const open = (key: string) => {
    tree.setAnchor(key);
    tree.setCurrent(key);
  };
  const [plan] = vault.notes;
  // The key of a note without an id is its “bare:” id as it stands. With an id it becomes
  // “meta:Theirs”, and the anchor has to follow.
  const theirs = { ...plan!, id: "bare:Theirs.md", title: "Theirs", filename: "Theirs.md" };
  vault.notes = [plan!, theirs];
  vault.tell();
  await settle();
  open(theirs.id);
  vault.notes = [plan!, { ...theirs, id: "Theirs" }];
  vault.tell();
  // Set before the reading, when no row has this key yet.
  tree.setCurrent("meta:Theirs");
  await settle();
  expect(click("meta:Plan", { shift: true })).toEqual(["meta:Plan", "meta:Theirs"]);

  tree.clearSelection();
  open("meta:Theirs");
  // With no current note, the anchor set a moment ago must not count, so the click selects “Plan”
  // alone.
  tree.setCurrent(null);
  expect(click("meta:Plan")).toEqual(["meta:Plan"]);
  // As a menu leaves it.
  tree.setCurrent("meta:Theirs");
  expect(tree.selectedItems()).toEqual([]);
});

it.each([
  ["a note", ["meta:Plan"], "a", ["Plan.md"]],
  ["a note that is there already", ["meta:a/Plan"], "a", []],
  ["a folder into itself", ["a"], "a/b", []],
  ["a folder with a note in it", ["a", "meta:a/b/Deep"], "b", ["a"]],
])("moves %s", (_, keys, folder, expected) => {
  expect(movableInto(tree, keys.map(item), folder).map(({ path }) => path)).toEqual(expected);
});

it("shows a moved note in its new folder at once, and puts it back when the move fails", async () => {
  tree.toggle(tree.tree!.folder("b")!);
  let fail = (_: Error) => {};
  // The move stays pending until the test calls fail, which gets its real function only once
  // moveFiles has been called.
  vault.port.moveFiles = () => new Promise((_, reject) => (fail = reject));
  const done = moveInto(tree, vault.port, [item("meta:a/Plan")], "b");
  // Advancing by nothing still lets the pending promises run, which takes moveInto as far as its
  // call of moveFiles.
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toEqual(["a", "b", "Plan", "Plan", "Plan"]);
  // Another reading in the meantime doesn't know better yet.
  vault.add("Later.md");
  await settle();
  // The vault still lists the note in “a”, but the new reading must not undo what is shown ahead.
  expect(shown()).toEqual(["a", "b", "Plan", "Plan", "Later", "Plan"]);
  fail(new Error("The disk is full"));
  await done;
  // The moved note is back in the closed “a”, while “Later”, which came in the meantime, stays.
  expect(shown()).toEqual(["a", "b", "Plan", "Later", "Plan"]);
  expect(document.body.textContent).toContain("Not everything could be moved: The disk is full");
});

it("takes what was moved by mistake back to where each thing was", async () => {
  const moved = vi.spyOn(vault.port, "moveFiles");
  const done = moveInto(tree, vault.port, [item("meta:Plan"), item("meta:a/b/Deep"), item("a")], "b");
  await vi.advanceTimersByTimeAsync(0);
  await done;
  expect(document.body.textContent).toContain("Moved 2 items to “b”.");
  [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === "Undo")!.click();
  await settle();
  // The first call was the move itself. One call takes both back, since both came from the root:
  // the note by its id, the folder by its new path. “Deep” needs no mention, as it lies within
  // “a”.
  expect(moved.mock.calls.slice(1)).toEqual([[["Plan", "folder:b/a"], "", expect.anything()]]);
});

it("moves nothing when a taken name calls the move off", async () => {
  const clash = { item: "a/Plan", filename: "Plan.md", occupantId: "b/Plan", withinSelection: false };
  vault.port.findMoveConflicts = async () => [clash];
  const moved = vi.spyOn(vault.port, "moveFiles");
  const answer = async (button: string) => {
    const done = moveInto(tree, vault.port, [item("meta:a/Plan")], "b");
    await vi.advanceTimersByTimeAsync(0);
    expect(document.querySelector("h2")?.textContent).toBe("“Plan” already exists");
    expect(document.activeElement?.textContent, "A hasty Enter replaces nothing").toBe("Keep both");
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === button)!.click();
    await done;
  };
  await answer("Cancel");
  expect(moved).not.toHaveBeenCalled();
  await answer("Keep both");
  // A single call in all, so the cancelled round added none.
  expect(moved.mock.calls).toEqual([[["a/Plan"], "b", expect.objectContaining({ onConflict: "keep-both" })]]);
});

it("gives the focus of a row that went away to its neighbour", async () => {
  tree.focusRow("meta:Plan");
  vault.notes = vault.notes.slice(1);
  vault.tell();
  await settle();
  // “Plan” was the last row, so the focus goes up to the one before it.
  expect(document.activeElement).toBe(rowOf("b"));
});

it("gives the focus to the row behind a selection that went away", async () => {
  for (const name of ["R1", "R2", "R3", "R4"]) vault.add(`${name}.md`);
  await settle();
  tree.view.selectedFiles = new Set(["meta:R1", "meta:R2"]);
  tree.focusRow("meta:R2");
  vault.notes = vault.notes.filter(({ id }) => id !== "R1" && id !== "R2");
  vault.tell();
  await settle();
  // Both selected rows are gone, and the focus goes down to “R3”, not up to “Plan”.
  expect(document.activeElement).toBe(rowOf("R3"));
});
