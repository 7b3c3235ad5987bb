/*
 * Fills a manifest held in memory with taken paths and checks which numbered name the search for a
 * free one settles on.
 */
import { expect, it } from "vitest";
import { newManifestEntry } from "../safety/manifest-entry";
import { StoredManifest } from "../safety/manifest-store";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { freePathBeside } from "./free-path";

// In the last row, "a-2" is no file, but "A-2/b.md" folds to a path under "a-2/", so the count
// goes on to 3.
it.each([
  ["Plan.md", ["Plan.md"], "Plan-2.md"],
  ["Plan.ink.json", ["Plan.ink.json", "PLAN-2.ink.json"], "Plan-3.ink.json"],
  // The folder is there in another spelling, too.
  ["f/a.md", ["f/a.md", "F/d.txt", "F/a-2.md"], "f/a-3.md"],
  ["a", ["a", "A-2/b.md"], "a-3"],
])("finds a name beside %s that no storage takes for another's", async (path, taken, expected) => {
  const manifest = new StoredManifest(new MemorySyncStateStore(), "v");
  await manifest.write({ files: new Map(taken.map((other) => [other, { ...newManifestEntry(other), path: other }])) });
  expect(freePathBeside(manifest, path)).toBe(expected);
});
