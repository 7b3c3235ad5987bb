/*
 * Checks where placed items turn up among the rows of the tree, and what a drop does. The first
 * test builds one small vault with duplicates, lost parents and a missing file, then compares the
 * row keys with and without a search. The second is a table of drops, each with its expected kind.
 */
import { expect, it } from "vitest";
import type { FileLink, PlacementParent, PlacementTarget } from "../../records/navigation/placements";
import type { VaultDragItem } from "../../records/navigation/vault-drag";
import { decideDropKind } from "./drop-rules";
import { FolderSorting } from "./folder-sorting";
import { PlacedItems } from "./placed-items";
import { computeSearchScope, namesMatcher } from "./search-scope";
import { TestPanelVault } from "./test-panel-vault";
import { treeRows } from "./tree-rows";
import { VaultTree } from "./vault-tree";
import { createViewState } from "./view-state";

const folder = (path: string): PlacementParent => ({ kind: "folder", path });
const inside = (id: string): PlacementParent => ({ kind: "collection", id });
const collection = (id: string, parent: PlacementParent) => ({ kind: "collection", id, name: id, parent }) as const;
const link = (id: string, parent: PlacementParent, noteId: string): FileLink => {
  return { kind: "link", id, parent, target: { kind: "note", id: noteId } };
};

it("shows shortcuts and Collections where they are, once, and apart what has lost its place", () => {
  const { notes } = new TestPanelVault(["Plan.md", "a/Deep.md", "a/Zoo.md"]);
  const tree = new VaultTree({ folders: [], notes, assets: [], unreadable: [] });
  // "Lost" names a folder that doesn't exist, and "One" and "Two" form a circle, so all three
  // belong in the unplaced group.
  const collections = [
    collection("Reading", folder("")),
    collection("Lost", folder("gone")),
    // Two devices put each into the other.
    collection("One", inside("Two")),
    collection("Two", inside("One")),
  ];
  // Link 2 repeats link 1 and goes, since the lower id wins whatever the order here. Link 3 goes
  // because its file already lies in that folder. Link 4 stays although its file is missing.
  const links = [
    link("2", inside("Reading"), "a/Deep"),
    link("1", inside("Reading"), "a/Deep"),
    link("3", folder("a"), "a/Deep"),
    link("4", folder(""), "nowhere"),
    link("5", folder(""), "a/Deep"),
  ];
  // By name "Zoo" would come after "Deep"; being kept at the top puts it first.
  const target: PlacementTarget = { kind: "note", id: "a/Zoo" };
  const placed = new PlacedItems(tree, { collections, links, tops: [{ kind: "top", id: "t", target }] }, []);
  const view = createViewState();
  for (const id of ["Reading", "One", "Two"]) view.expandedCollections.add(id);
  view.expandedFolders.add("a");
  const sorting = new FolderSorting({ getItem: () => null, setItem() {}, removeItem() {} }, "");
  const shown = (search?: string) => {
    const rows = treeRows({
      root: tree.root,
      view,
      sorting,
      placed,
      search: search ? computeSearchScope(tree.root, namesMatcher([search]), placed) : null,
    });
    // The outermost level is 1, so its rows get no indent and each deeper level one space.
    return Array.from({ length: rows.length }, (_, at) => `${" ".repeat(rows.at(at)!.level - 1)}${rows.at(at)!.key}`);
  };
  // Link 4 comes last because it sorts by its substitute name, "Shortcut to an unavailable file",
  // which follows "Plan".
  expect(shown()).toEqual([
    "folder:a",
    " meta:a/Zoo",
    " meta:a/Deep",
    "collection:Reading",
    " link:1",
    "unplaced",
    " collection:Lost",
    " collection:One",
    " collection:Two",
    "link:5",
    "meta:Plan",
    "link:4",
  ]);
  // The folder and "Reading" don't match themselves; they stay because something inside them does.
  expect(shown("deep")).toEqual(["folder:a", " meta:a/Deep", "collection:Reading", " link:1", "link:5"]);
});

const note: VaultDragItem = { kind: "note", id: "n" };
const shortcut: VaultDragItem = { kind: "link", id: "l" };
const dir: VaultDragItem = { kind: "folder", path: "d" };
const view: VaultDragItem = { kind: "saved-view", id: "s" };
const held: VaultDragItem = { kind: "collection", id: "c" };

// Alt turns a move into a link for the note, but not for a Collection or Saved Views.
it.each([
  ["a note on a folder", [note], folder("a"), false, "move"],
  ["a note on a folder, with Alt", [note], folder("a"), true, "link"],
  ["a note on a Collection", [note], inside("c"), false, "link"],
  ["a folder on a Collection", [dir, note], inside("c"), false, "none"],
  ["a shortcut on a Collection", [shortcut], inside("c"), false, "move"],
  ["a Collection with Alt", [held], folder("a"), true, "move"],
  ["Saved Views with Alt", [view, view], inside("c"), true, "move"],
  ["a Saved View with a note", [view, note], folder("a"), false, "none"],
  ["something unreadable on a Collection", [], inside("c"), false, "link"],
] as const)("drops %s", (_, items, destination, copy, expected) => {
  expect(decideDropKind(items, destination, copy)).toBe(expected);
});
