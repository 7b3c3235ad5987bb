/*
 * Checks how the watcher shares, ends and restarts the single observation of the plugin, which
 * events it passes on, and how addresses of documents become paths and names. The test plugin
 * holds its listeners in a set, so the tests send changes by calling these directly, and
 * `isObserved` shows whether the observation is running.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { displayNameFromSafUri, locationFromSafUri, mapSafUriToVaultPath } from "./saf-uris";
import { AndroidSafWatcher } from "./saf-watcher";
import { createTestSaf, documentUri, TREE_URI } from "./test-saf";

it("shares one observation, and leaves out what the application did itself", async () => {
  // The first subscriber throws at each event, which the watcher reports as a warning.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const saf = createTestSaf(new MemoryVaultFs());
  let isActive = false;
  const watcher = new AndroidSafWatcher(saf, TREE_URI, { isRecentAppSafActivityForRootMarker: () => isActive });
  const heard: string[] = [];
  const leave = watcher.subscribe("", () => {
    throw new Error("broken");
  });
  const leaveToo = watcher.subscribe("", ({ type, ...event }) =>
    heard.push(`${type} ${"path" in event && event.path}`),
  );
  expect([saf.listeners.size, saf.isObserved]).toEqual([1, true]);
  // Without an address the key is left out altogether, as in a change whose place is not told.
  const tell = (changedUri?: string, selfChange = false) => {
    for (const listener of saf.listeners) listener({ selfChange, ...(changedUri !== undefined && { changedUri }) });
  };
  tell(documentUri("notes/a.md"));
  tell(documentUri("notes/b.md"), true);
  tell();
  // From here on the application counts as active itself. The event without a place is dropped,
  // but the one for `notes/c.md` is still heard, because it names a file.
  isActive = true;
  tell();
  tell(documentUri("notes/c.md"));
  expect(heard).toEqual(["modified notes/a.md", "modified ", "modified notes/c.md"]);
  leave();
  // Leaving a second time must not end the observation for the subscriber that remains.
  leave();
  expect(saf.isObserved).toBe(true);
  leaveToo();
  await watcher.dispose();
  await expect.poll(() => [saf.listeners.size, saf.isObserved]).toEqual([0, false]);
});

it("hears of changes also when somebody subscribes right after the last one has left", async () => {
  const saf = createTestSaf(new MemoryVaultFs());
  const watcher = new AndroidSafWatcher(saf, TREE_URI, { isRecentAppSafActivityForRootMarker: () => false });
  // Subscribes and leaves at once, so the end of this observation is still going on when the next
  // one is asked for.
  watcher.subscribe("", () => {})();
  const heard = vi.fn();
  const leave = watcher.subscribe("", heard);
  // Lets the pending end and the start that waits for it run through before the state is looked
  // at.
  await new Promise((resolve) => setTimeout(resolve));
  expect([saf.listeners.size, saf.isObserved]).toEqual([1, true]);
  for (const listener of saf.listeners) listener({ changedUri: documentUri("notes/a.md") });
  expect(heard).toHaveBeenCalledWith({ type: "modified", path: "notes/a.md" });
  leave();
  await watcher.dispose();
  expect([saf.listeners.size, saf.isObserved]).toEqual([0, false]);
});

// An empty path stands for the folder as a whole. It is the answer for an address outside the
// folder, for a name with a null character and for a document that can't be placed.
it.each([
  [TREE_URI, documentUri("notes/a b.md"), "notes/a b.md"],
  [TREE_URI, documentUri(""), ""],
  [TREE_URI, documentUri("").replace("Notes", "Other%2Fa.md"), ""],
  [TREE_URI, documentUri("a\0.md"), ""],
  ["content://other/root", "content://other/root/a/b.md", "a/b.md"],
  ["content://other/root", "content://other/root/document/7", ""],
  ["content://other/root", "content://else", ""],
])("finds below %s what %s names", (tree, changed, path) => {
  expect(mapSafUriToVaultPath(tree, changed)).toBe(path);
});

const PROVIDER = "content://com.android.externalstorage.documents/tree/";
// `%3A` is a colon and `%2F` a slash, so the first address ends in `primary:Documents/Notes` and
// gives the name `Notes`. The last one is cut off within an escape and can't be decoded, which
// leaves the general name.
it.each([
  [`${PROVIDER}primary%3ADocuments%2FNotes`, "Notes", "Internal storage/Documents/Notes"],
  [`${PROVIDER}1A2B-3C4D%3A`, "1A2B-3C4D:", "Storage 1A2B-3C4D"],
  ["content://cloud/tree/abc%2FWork", "Work", null],
  [`${PROVIDER}%E0%A4%A`, "Connected vault", null],
])("names the folder %s", (uri, name, location) => {
  expect(displayNameFromSafUri(uri)).toBe(name);
  expect(locationFromSafUri(uri)).toBe(location);
});
