/*
 * Checks what the listeners of createPaneData hear when files of a test vault vanish or change.
 * The files are changed beneath the vault, which then learns of it by reindexing, synced changes
 * or a search for outside changes. Deletions made here or told by sync are expected at once,
 * others only after a wait in which the note may turn up elsewhere.
 */
import { expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { createIndexChangeBatch } from "../../vault/index/change-batch";
import { createPaneData } from "./vault-pane-data";

it("tells when the file of an open note is gone, also of one without an id, and who deleted it", async () => {
  const files = { "A.md": noteText("a", "A", "text"), "B.md": "b", "C.md": "c", "D.md": noteText("d", "D", "text") };
  const { data, fs } = await openTestVault(files);
  const keyOf = (path: string) => data.listFiles().find(({ filename }) => filename === path)!.id;
  const told: string[] = [];
  for (const path of Object.keys(files)) {
    createPaneData(data).onNoteDeleted!(keyOf(path), ({ internal }) => told.push(`${path} ${internal}`));
  }
  await data.delete_(keyOf("C.md"));
  const look = async (path: string) => {
    const batch = createIndexChangeBatch();
    await data.index.reindexVaultPath(fs, path, "modified", batch);
    data.index.commitIndexChanges(batch);
  };
  // This one only gets another name, and the watcher tells of both one after the other.
  await fs.rename("D.md", "E.md");
  // The old path is looked at first, so for a moment the note seems deleted, until E.md brings the
  // same id back.
  await look("D.md");
  await look("E.md");
  for (const path of ["A.md", "B.md"]) {
    await fs.delete(path);
    await look(path);
  }
  // The wait outlasts the delay before outside deletions are told. A wrong report on D.md would
  // come ahead of A.md's, as its delay began earlier.
  await vi.waitFor(() => expect(told).toEqual(["C.md true", "A.md false", "B.md false"]), { timeout: 30_000 });
});

it("tells a note that its owner no longer shares from one that somebody has deleted, also once it was back", async () => {
  const { data, fs } = await openTestVault({ "A.md": noteText("a", "A", "text") });
  const told: unknown[] = [];
  createPaneData(data).onNoteDeleted!("a", ({ isUnshared }) => told.push(isUnshared));
  for (const isUnshared of [true, false]) {
    await fs.delete("A.md");
    await data.applySyncedPathChanges([{ kind: "delete", path: "A.md", ...(isUnshared && { isUnshared }) }]);
    // The note must be back before the next round, or there would be nothing to delete a second
    // time.
    fs.put("A.md", noteText("a", "A", "text"));
    await data.applySyncedPathChanges([{ kind: "upsert", path: "A.md" }]);
  }
  expect(told).toEqual([true, false]);
});

it("tells that others may get something else of a note once another one shows a picture, too", async () => {
  const { data, fs } = await openTestVault({ "A.md": noteText("a", "A", "text"), "sea.png": "sea" });
  const heard = vi.fn();
  const stop = createPaneData(data).onAudienceChange!(heard);
  fs.put("A.md", noteText("a", "A", "![](sea.png)"));
  await data.discoverExternalChanges();
  await expect.poll(() => heard.mock.calls.length).toBe(1);
  stop();
});
