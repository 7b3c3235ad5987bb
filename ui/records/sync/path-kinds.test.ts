/*
 * Checks two decisions that are made from a path alone, without a disk: whether a file leaves this
 * device, and how two versions of it are merged.
 */
import { expect, it } from "vitest";
import { isSynced, syncedFileKind } from "./path-kinds";

it("sends a vault's files and settings, and keeps what belongs to this device or this copy", () => {
  const sent = [
    "Plan.md",
    "a/Photo.PNG",
    "a/Plan.canvas.json",
    "a:b.md",
    "Plan.sync-conflict.md",
    ".quimbel/favourites.json",
    ".quimbel/plugins/x/plugin.json",
    ".quimbel/share-keys.json",
  ];
  // The "State", "ſtate" and "Sync-Binding.json" spellings are here for `foldCase`: "ſ" becomes
  // "S" in upper case and then "s", so "ſtate" meets "state" among the local names.
  const kept = [
    "",
    ".quimbel",
    ".quimbel/index.json",
    ".quimbel/state/lock.json",
    ".quimbel/State/lock.json",
    ".quimbel/ſtate/lock.json",
    ".quimbel/Sync-Binding.json",
    ".quimbel/versions/a/1.md",
    ".quimbel/trash/sync/a.md",
    ".QUIMBEL/favourites.json",
    ".git/config",
    "a/node_modules/b.js",
    ".Plan.md.tmp-abcdefghijkl",
    ".quimbel/.favourites.json.tmp-abcdefghijkl-d",
    "Plan.md.crswap",
  ];
  // Comparing the wrongly sorted paths with an empty list makes a failure name them.
  expect(sent.filter((path) => !isSynced(path))).toEqual([]);
  expect(kept.filter(isSynced)).toEqual([]);
});

// Several paths fit more than one row of the table, so these cases also hold its order: a
// plug-in's settings.json is "opaque" before it could be "json".
it.each([
  [".quimbel/favourites.json", "favourites"],
  [".quimbel/tasks-view.json", "tasks-view"],
  [".quimbel/plugins/x/settings.json", "opaque"],
  [".quimbel/plugins/x/README.md", "opaque"],
  [".quimbel/property-audit/n1.json", "property-audit"],
  [".quimbel/link-bindings.json", "link-bindings"],
  [".quimbel/tag-registry.json", "json"],
  ["a/Plan.links.json", "link-bindings"],
  ["a/Plan.CANVAS.json", "canvas"],
  ["a/Plan.ink.json", "ink"],
  ["a/Plan.blocks.json", "json"],
  ["a/Sketch.excalidraw", "drawing"],
  ["a/Plan.sync-conflict.md", "conflict-report"],
  ["a/Plan.markdown", "note"],
  ["a/package.json", "text"],
  ["a/Photo.png", "opaque"],
  ["a/README", "opaque"],
])("merges %s as %s", (path, kind) => {
  expect(syncedFileKind(path)).toBe(kind);
});
