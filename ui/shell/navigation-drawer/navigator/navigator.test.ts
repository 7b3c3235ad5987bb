/*
 * Tests that the texts from ranksBetween stay unique and sorted wherever they are inserted, and
 * that a Navigator reads back what an earlier one stored for the same vault. Each navigator is
 * built anew over one Map-backed store, so whatever the later ones know has gone through that
 * store.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import type { DeviceStore } from "../../../vault/startup/device-keys";
import { SharedLayout } from "./layouts";
import { ranksBetween } from "./ranks";
import { Navigator } from "./state";

function createStore(): DeviceStore {
  const kept = new Map<string, string>();
  return {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  } as DeviceStore;
}

it("always finds ranks between two others", () => {
  const places = fc.array(fc.tuple(fc.nat(), fc.integer({ min: 1, max: 5 })), { maxLength: 40 });
  fc.assert(
    fc.property(places, (moves) => {
      const ranks: string[] = [];
      for (const [place, count] of moves) {
        const at = place % (ranks.length + 1);
        // At the front no rank comes before, so the lower bound is the empty text; at the end none
        // follows, so the upper one is null.
        ranks.splice(at, 0, ...ranksBetween(ranks[at - 1] ?? "", ranks[at] ?? null, count));
      }
      // The Set drops repeated ranks, so a duplicate fails here just as a misplaced rank does.
      expect(ranks).toEqual([...new Set(ranks)].sort());
    }),
  );
});

it("keeps the layouts of folders through new names, and apart from those of other vaults", () => {
  const store = createStore();
  const open = (vault: string) => {
    const navigator = new Navigator(store, new SharedLayout(store));
    navigator.openVault(vault);
    return navigator;
  };
  const navigator = open("one");
  const board = { activeView: "b", views: [{ id: "b", name: "B", type: "board", options: { later: 1 } }] };
  navigator.setFolderView("Work/Plans", board);
  // “Workshop” begins with “Work” but doesn't lie in it, so the renaming below must leave it
  // alone.
  navigator.setFolderView("Workshop", board);
  navigator.setFolder("Work/Plans");
  navigator.renameFolderViews("Work", "Job");
  expect(navigator.state.folder).toBe("Job/Plans");
  const again = open("one");
  expect(Object.keys(again.state.folderViews).sort()).toEqual(["Job/Plans", "Workshop"]);
  expect(again.layoutFor("Job/Plans")).toMatchObject({ views: [{ type: "board", options: { later: 1 } }] });
  expect(again.layoutFor("Work/Plans")).toMatchObject({ views: [{ type: "list" }] });
  expect(open("two").state.folderViews).toEqual({});
});
