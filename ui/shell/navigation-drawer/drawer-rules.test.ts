/*
 * Pins down the rules by which the drawer sorts, names, searches, restores and arranges things,
 * along with those for dragging and for choosing a destination. The rules are called directly with
 * small made-up values, and plain maps stand in for storage and for the data of a drag, so no page
 * is needed. Most cases are examples; the sorting of a folder that changes is tried with generated
 * lists instead. Each test builds its own state, so their order doesn't matter.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { allDestinations, filterDestinations, moreDestinationsHint } from "../../note-actions/places/destinations";
import type { FileCollection } from "../../records/navigation/placements";
import { readVaultDragItems, VAULT_DRAG_TYPE, writeVaultDragPayload } from "../../records/navigation/vault-drag";
import { compareFiles, FolderSorting, normalizeFolderSortConfig } from "./folder-sorting";
import { normalizeNavBadge } from "./nav-badge";
import { applyNavigationLayout, moveNavigationItem, normalizeNavigationLayout } from "./navigation-layout";
import { deriveHabitBadge } from "./navigation-status";
import { type FileItem, withEnding } from "./panel-items";
import { classifyPanelSearch } from "./panel-search";
import { needsTreeRefresh } from "./tree-source";
import { followFolder, viewFromStored, wasPinned } from "./view-state";

/**
 * Holds just the fields that these tests need; the cast hides that the rest is absent.
 */
const file = (name: string, updated?: string) =>
  ({ kind: "asset", key: name, name, path: name, meta: { lastModified: 0, updated } }) as unknown as FileItem;
/**
 * Replaces the whole meta of file, so a note has a creation date or, without the second argument,
 * none.
 */
const note = (name: string, created?: string) => ({ ...file(name), kind: "note", meta: { created } }) as FileItem;

it("sorts files by name as people count, and by date with the undated last", () => {
  const names = (files: FileItem[], field: "name" | "created", direction: "asc" | "desc") =>
    files.sort(compareFiles({ field, direction })).map(({ name }) => name);
  // "plan 2" comes before "Plan 10": digits compare as numbers, and capitals don't count.
  expect(names([file("Plan 10"), file("plan 2"), file("A")], "name", "asc")).toEqual(["A", "plan 2", "Plan 10"]);
  const dated = [note("none"), note("b", "2024-02-01"), note("a", "2024-02-01"), note("new", "2024-03-01")];
  // Turning the direction round reverses the dates only. "a" and "b" share a date and stay in
  // order of name, and "none" is last both ways.
  expect(names(dated, "created", "desc")).toEqual(["new", "a", "b", "none"]);
  expect(names(dated, "created", "asc")).toEqual(["a", "b", "new", "none"]);
});

// Only some dots begin an ending: ".2026" in a date doesn't, so ".pdf" is added, but ".txt"
// replaces the old one. Digits do count for "disk.002", where the file itself ends in them. A bare
// note gets ".md" even after "v1.b".
it.each([
  ["asset", "Bill.pdf", "Bill 2", "Bill 2.pdf"],
  ["asset", "Bill.pdf", "Bill 03.12.2026", "Bill 03.12.2026.pdf"],
  ["asset", "Bill.pdf", "Bill.txt", "Bill.txt"],
  ["asset", "disk.001", "disk.002", "disk.002"],
  ["bare", "Plan.md", "Plan v1.b", "Plan v1.b.md"],
] as const)("keeps the ending of a file (%s, %s) that is called %s", (kind, path, name, whole) => {
  expect(withEnding(name, { kind, path })).toBe(whole);
});

it("keeps a folder sorted whichever files come, go and change", () => {
  // 7 and 30 have no common factor, so each number from 0 to 29 comes up once, in the order 0, 7,
  // 14, 21, 28, 5 and so on. With no two names alike, there is one right order.
  const all = Array.from({ length: 30 }, (_, at) => file(`Plan ${(at * 7) % 30}`));
  fc.assert(
    fc.property(fc.array(fc.oneof(fc.subarray(all), fc.shuffledSubarray(all))), (states) => {
      // One sorter sees all the states in turn, so an order remembered from an earlier list would
      // show up as a wrong result.
      const sorting = new FolderSorting({ getItem: () => null, setItem() {}, removeItem() {} }, "");
      for (const files of states) {
        const folder = { kind: "folder", key: "a", name: "a", path: "a", folders: [], files } as const;
        // Sorting works in place, so the expected order is made from a copy; the generated list
        // must stay as it was handed over.
        expect(sorting.filesOf(folder)).toEqual([...files].sort(compareFiles(sorting.specOf("a"))));
      }
    }),
  );
});

it("keeps the sorting of folders that move, and nothing that isn't a folder", () => {
  const stored = new Map<string, string>();
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const byDate = { field: "updated", direction: "desc" } as const;
  const sorting = new FolderSorting(store, "v");
  sorting.setSpec("a/b", byDate);
  sorting.folderMoved("a", "c/a");
  // A second instance on the same store shows that the move was written down, not just kept in
  // memory.
  expect(new FolderSorting(store, "v").specOf("c/a/b")).toEqual(byDate);
  expect(sorting.hasOwnSpec("a/b")).toBe(false);
  // The root and a path that leads outside are dropped, "a//b" is tidied to "a/b", and an unknown
  // field falls back to name, ascending.
  const folders = { "": byDate, "../out": byDate, "a//b": byDate, ok: { field: "size" } };
  expect(normalizeFolderSortConfig({ folders }).folders).toEqual({
    "a/b": byDate,
    ok: { field: "name", direction: "asc" },
  });
});

// When it isn't known what changed, the tree is read again. An empty list of keys is different
// from a missing one: there it is the created file that asks for the refresh.
it.each([
  ["a new note", { changes: [{ kind: "created" }] }, true],
  ["a title", { changes: [{ kind: "updated", changedKeys: ["title"] }] }, true],
  ["a note that became private", { changes: [{ kind: "updated", changedKeys: ["private", "updated"] }] }, true],
  ["a saved text", { changes: [{ kind: "updated", changedKeys: ["updated"] }] }, false],
  ["a change that doesn't say what", { changes: [{ kind: "updated" }] }, true],
  ["a file without an id", { changes: [{ kind: "updated", changedKeys: [] }], files: [{ kind: "created" }] }, true],
  ["nothing of the index", { changes: [], indexChanged: false }, false],
] as const)("reads the tree again after %s", (_, event, expected) => {
  // The row is spread last, so it can override the defaults, as the final case does with
  // indexChanged.
  expect(needsTreeRefresh({ indexChanged: true, files: [], ...event } as never)).toBe(expected);
});

// One filter or sort makes the whole text a query, even behind a plain word; quotes alone don't.
it.each([
  ["plain words", "two words", "names"],
  ["a phrase", '"two words"', "names"],
  ["a type", "type:task", "query"],
  ["a sort", "plan sort:title", "query"],
  ["an open quote of a formula", 'where:"1 +', "invalid"],
])("knows whether %s only names things", (_, text, kind) => {
  expect(classifyPanelSearch(text).kind).toBe(kind);
});

it("restores the tree of older sessions", () => {
  const view = viewFromStored({ zoomedFolderPath: "a/b", expandedFolderPaths: ["y", 7] });
  // The 7 is ignored. The root and the folders down to the zoomed one are opened as well, though
  // only "y" was stored.
  expect([view.zoomedFolderPath, [...view.expandedFolders].sort()]).toEqual(["a/b", ["", "a", "a/b", "y"]]);
  // A bare string is taken as the zoomed path.
  expect(viewFromStored("x").zoomedFolderPath).toBe("x");
  const focused = { kind: "folder", path: "a" };
  // A stored pinned value decides when there is one; the version 2 state has none, and with a
  // focused folder it counts as pinned.
  expect([wasPinned({ version: 3, pinned: false, focused }), wasPinned({ version: 2, focused })]).toEqual([
    false,
    true,
  ]);
  followFolder(view, "a", "c/a");
  expect([view.zoomedFolderPath, view.expandedFolders.has("c/a/b")]).toEqual(["c/a/b", true]);
  // Null means that the folder is gone: the zoom ends, and everything below "c" is forgotten,
  // including the "c/a/b" that was just moved there.
  followFolder(view, "c", null);
  expect([view.zoomedFolderPath, [...view.expandedFolders]]).toEqual([null, ["", "y"]]);
});

it("drags names with commas and blanks whole, and no text from elsewhere", () => {
  const data = new Map<string, string>();
  const transfer = {
    types: [],
    getData: (type: string) => data.get(type) ?? "",
    setData: (type: string, value: string) => void data.set(type, value),
  };
  const items = [{ kind: "file", path: " a,b.pdf" } as const, { kind: "note", id: "n" } as const];
  // The note with a blank id is left out, both of what is written and of what is returned. The
  // blank before "a,b.pdf" belongs to the name and stays.
  expect(writeVaultDragPayload(transfer, [...items, { kind: "note", id: " " }])).toEqual(items);
  expect(readVaultDragItems(transfer)).toEqual(items);
  // Without the entry of the vault's own type, whatever else the drag carries must not be read as
  // items.
  data.delete(VAULT_DRAG_TYPE);
  expect(readVaultDragItems(transfer)).toEqual([]);
});

it("offers every folder but the application's own, and Collections wherever they are", () => {
  const folder = (path: string, ...children: object[]) => ({ name: path, path, children, files: [] }) as never;
  const root = folder("", folder("Projects", folder("Projects/2024")), folder(".quimbel", folder(".quimbel/x")));
  // Makes a collection that lies in another one, which need not exist.
  const held = (id: string, by: string): FileCollection => ({
    kind: "collection",
    id,
    name: id,
    parent: { kind: "collection", id: by },
  });
  // "one" and "two" hold each other, so following the parents must end by itself: the label stops
  // once the first name comes round again. The parent of "lost" doesn't exist, which makes it
  // "Unplaced".
  const all = allDestinations(root, [held("one", "two"), held("two", "one"), held("lost", "gone")]);
  const labels = ["Projects", "Vault root", "Projects/2024", "one / two / one", "two / one / two", "Unplaced / lost"];
  expect(all.map(({ label }) => label).sort()).toEqual(labels.sort());
  const found = (query: string) => filterDestinations(all, query, []).map(({ label }) => label);
  // The words may come in another order than in the path, and may be just the start of a name.
  expect(found("2024 proj")).toEqual(["Projects/2024"]);
  expect(found("Projects/"), "the folder itself, before those in it").toEqual(["Projects", "Projects/2024"]);
  for (const shown of ["Projects › 2024", "Projects/2024/"]) expect(found(shown)).toEqual(["Projects/2024"]);
  expect(found("Unplaced / lost")).toEqual(["Unplaced / lost"]);
  // A blank query lists the root and then the given keys; "folder:gone" matches no destination and
  // is skipped.
  expect(filterDestinations(all, " ", ["folder:gone", "folder:Projects"]).map(({ key }) => key)).toEqual([
    "folder:",
    "folder:Projects",
  ]);
  const many = allDestinations(folder("", ...Array.from({ length: 200 }, (_, at) => folder(`Client ${at}`))));
  // There is a hint exactly when more match than are listed. The root and 200 clients are too
  // many, and so is "client", but "client 19" narrows them down enough.
  const isCut = (query: string) =>
    moreDestinationsHint(many.length, filterDestinations(many, query, []).length, query) !== "";
  expect(["", "client", "client 19"].map(isCut), "more than are listed").toEqual([true, true, false]);
  const unsorted = allDestinations(folder("", folder("Zoo"), folder("Archive")));
  const accented = allDestinations(folder("", folder("Études"), folder("Ideas")));
  expect(filterDestinations(accented, "etudes", []).map(({ label }) => label)).toEqual(["Études"]);
  expect(filterDestinations(unsorted, "", []).map(({ label }) => label)).toEqual(["Vault root", "Archive", "Zoo"]);
});

it("arranges icons, and keeps the place of those that aren't there now", () => {
  const ids = ["a", "b", "c"];
  // The second "c", the number and the state "odd" are all discarded, so "c" is shown as usual.
  // "a" isn't in the order and follows those that are.
  const stored = normalizeNavigationLayout({ order: ["gone", "c", "c", 1], states: { b: "more", c: "odd" } });
  expect(applyNavigationLayout(ids, stored)).toEqual({ shown: ["c", "a"], more: ["b"], hidden: [] });
  const moved = moveNavigationItem(ids, stored, "a", "more", "b");
  // "a" lands right before "b". "gone" has no icon now but keeps an entry, so that it has a place
  // if it returns.
  expect(moved).toEqual({ order: ["c", "a", "b", "gone"], states: { a: "more", b: "more" } });
  // An id that isn't there gives back the very same object, not an equal copy.
  expect(moveNavigationItem(ids, stored, "unknown", "more")).toBe(stored);
});

// Zero and fractions give no badge at all. A label of its own is trimmed and replaces the default
// one.
it.each([
  [{ count: 0 }, null],
  [{ count: 2.5 }, null],
  [{ count: 2 }, "2 due today"],
  [{ count: 2, label: " 2 late " }, "2 late"],
])("labels a badge %j", (badge, label) => {
  expect(normalizeNavBadge(badge)?.label ?? null).toBe(label);
});

it("names the habits that are still to do today", () => {
  const day = "2024-05-10";
  const habit = (title: string, records: object[] = []) => ({
    id: title,
    type: "habit",
    title,
    habitSchedule: { kind: "daily", start: "2024-05-01" },
    habitRecent: { from: "2024-05-01", to: day, records },
  });
  const skipped = habit("Walk", [{ date: day, status: "skipped" }]);
  const habits = [habit("Stretch"), skipped, habit("Read")] as never;
  // Months count from 0, so 4 is May. Noon in local time falls on the same day as the records in
  // any time zone. The skipped "Walk" is no longer to do, and the names come back sorted.
  expect(deriveHabitBadge(habits, +new Date(2024, 4, 10, 12))).toMatchObject({ count: 2, items: ["Read", "Stretch"] });
});
