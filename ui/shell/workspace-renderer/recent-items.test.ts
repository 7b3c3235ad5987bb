/*
 * Checks the recent list against a store held in memory: its order and its notices, its life
 * across a restart, how it follows moved files, and what it saves from damaged data.
 */
import { expect, it, vi } from "vitest";
import type { PageId } from "../../records/workspace/core-pages";
import { RecentItems } from "./recent-items";

function recentItems(stored: Record<string, string> = {}) {
  const store = new Map(Object.entries(stored));
  // Each visit gets a later time than the one before. The list is sorted by these times when read
  // back, so equal ones would not prove the order.
  let time = 0;
  const recent = new RecentItems({
    store: {
      getItem: (key) => store.get(key) ?? null,
      setItem: (key, value) => void store.set(key, value),
      removeItem: (key) => void store.delete(key),
    },
    vaultKey: () => "home",
    now: () => ++time,
  });
  const open = (pageId: PageId, params: object) => recent.recordRecentOpen({ pageId, params: { ...params } });
  const paths = () => recent.loadRecentItems().map(({ params }) => Object.values(params)[0]);
  return { store, recent, open, paths };
}

it("remembers each item once, the latest first, also after a restart", () => {
  const { store, recent, open, paths } = recentItems();
  const heard = vi.fn();
  recent.subscribeRecentItems(heard);
  open("notes", { noteId: "a", lineNumber: 3 });
  open("pdf", { path: "papers/x.pdf" });
  open("notes", { noteId: "a", lineNumber: 90 });
  // A search shows no single item, and notes without a `noteId` name none. Both are turned down
  // before the save, so only three of the five calls are heard.
  expect(open("search", { searchQuery: "x" })).toBeNull();
  expect(open("notes", {})).toBeNull();
  expect(paths()).toEqual(["a", "papers/x.pdf"]);
  expect(recent.loadRecentItems()[1]).toMatchObject({ subdir: "papers", filename: "x.pdf" });
  expect(heard).toHaveBeenCalledTimes(3);
  // A second list over a copy of the stored strings acts as the restart.
  expect(recentItems(Object.fromEntries(store)).paths()).toEqual(["a", "papers/x.pdf"]);
});

it("follows moved files and folders, and nothing that only begins alike", () => {
  const { recent, open, paths } = recentItems();
  for (const path of ["ab/y.pdf", "a/x/y.pdf", "b.pdf"]) open("pdf", { pdfPath: path });
  recent.rewriteRecentItemPaths([
    { from: "a", to: "z" },
    { from: "b.pdf", to: "z/x/y.pdf" },
  ]);
  // Both moves end at the same path, so `b.pdf` and `a/x/y.pdf` become one entry. `ab/y.pdf`
  // begins with the letter "a" but does not lie in that folder.
  expect(paths()).toEqual(["z/x/y.pdf", "ab/y.pdf"]);
  expect(recent.loadRecentItems()[0]).toMatchObject({ subdir: "z/x", filename: "y.pdf" });
});

it("reads what can be read of a damaged list", () => {
  const items = [5, { pageId: "notes" }, { pageId: "notes", params: { noteId: "old" }, openedAt: "now" }];
  const good = { pageId: "notes", params: { noteId: "new" }, openedAt: 4 };
  // The number and the entry without params are dropped. The one with an unreadable time stays,
  // but sorts behind the visit at 4.
  expect(recentItems({ "quimbel:recent:home": JSON.stringify([...items, good]) }).paths()).toEqual(["new", "old"]);
  expect(recentItems({ "quimbel:recent:home": "{" }).paths()).toEqual([]);
});
