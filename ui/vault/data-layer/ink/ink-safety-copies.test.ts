/*
 * Takes a handwritten note through the trash and back, once after sync deleted its files and once
 * after sync replaced its page. Both tests begin with the same created note, restore the single
 * entry that results, and end by expecting an empty trash.
 */
import { expect, it } from "vitest";
import { encodeInkDocument } from "../../../records/ink/ink-document";
import { editedSheet, inkId, inkRequest, openInkVault, readReadyInk } from "./test-ink";

const ID = inkId(1);

async function openPage() {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest({ title: "Sketch", body: "Beside it" }));
  return vault;
}

it("brings back a handwritten note that another device deleted, with its page", async () => {
  const vault = await openPage();
  const { data, fs, text } = vault;
  const [note, page] = [await text("Sketch.md"), await text("Sketch.ink.json")];
  // Each file is handed over before it is deleted, because its bytes can't be read afterwards. The
  // two calls must still end up as one entry, which the empty `others` checks below.
  for (const path of ["Sketch.ink.json", "Sketch.md"]) {
    await data.trashSyncDeletedPath(path);
    await fs.delete(path);
  }
  await data.discoverExternalChanges();
  const [entry, ...others] = await data.listTrash();
  expect([entry?.title, others]).toEqual(["Sketch", []]);
  expect(await data.restoreTrashEntry(entry!)).toBe("Sketch.md");
  expect([await text("Sketch.md"), await text("Sketch.ink.json")]).toEqual([note, page]);
  expect((await readReadyInk(vault)).sheet.id).toBe(ID);
  expect(await data.listTrash()).toEqual([]);
});

it("puts back an earlier page of a note, and keeps the one that it had", async () => {
  const vault = await openPage();
  const { data } = vault;
  const { sheet } = await readReadyInk(vault);
  // The edited sheet is only encoded here and never written to the vault, so a line height of 170
  // after the restore can only come from the trash entry.
  const bytes = encodeInkDocument(editedSheet(sheet, 170));
  const replaced = { source: "sync-remote", reason: "", retention: "safety-trash" } as const;
  await data.preserveSyncPreimage({ ...replaced, path: "Sketch.ink.json", bytes });
  const [entry] = await data.listTrash();
  expect(entry).toMatchObject({ title: "Sketch", cause: "replaced" });
  expect(await data.whatRestoreReplaces(entry!)).toEqual({ path: "Sketch.ink.json", isWrittenSince: false });
  expect(await data.restoreTrashEntry(entry!)).toBe("Sketch.md");
  expect((await readReadyInk(vault)).sheet.page.lineHeight).toBe(170);
  expect((await data.getVersions(ID)).length).toBeGreaterThan(0);
  expect(await data.listTrash()).toEqual([]);
});
