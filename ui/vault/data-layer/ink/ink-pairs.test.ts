/*
 * Runs moves, deletions and restorations of an ink note through the data layer on an in-memory
 * vault, and compares the paths, the index and the sheet that can be read afterwards. Failures
 * come from a beforeStep hook that throws. Crashes come from stopping the file system at a step
 * and opening a second vault on what restart gives back. The table of changes at the end repeats
 * this for steps all along each change, and checkTogether holds the rule for it: the files share
 * one name, or all are in the trash.
 */
import { expect, it, vi } from "vitest";
import type { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createEmptyInkSheet, encodeInkDocument } from "../../../records/ink/ink-document";
import { inkSheetId } from "../../../records/ink/note-paths";
import { noteText, type TestVault } from "../test-vault";
import { editedSheet, inkId, inkRequest, openInkVault, readReadyInk } from "./test-ink";

const ID = inkId(1);
/** For what a test waits many times. */
const FAST = { interval: 2 };

/**
 * Home.md links to the note, so that tests can see links follow it. Writing blocks gives the note
 * its third file, an attachment beside the handwriting.
 */
async function openPair(files: Record<string, string> = {}) {
  const vault = await openInkVault({ "Home.md": noteText("h", "Home", "See [[Ink]]"), ...files });
  await vault.data.createInk(inkRequest());
  await vault.data.putNoteBlocks(ID, { blocks: {} });
  return vault;
}

/**
 * Leaves out dot folders, and with them the trash and the pending records, so an empty list means
 * that the note is gone from the visible vault.
 */
const filesOf = async (vault: Pick<TestVault, "paths">) =>
  (await vault.paths()).filter((path) => !path.startsWith(".") && path !== "Home.md");
/**
 * In the order in which the paths are listed: blocks, ink, note. checkTogether relies on the ink
 * file being the second.
 */
const PAIR = ["Ink.blocks.json", "Ink.ink.json", "Ink.md"];

it("renames and moves a note with its handwriting, and what links to it follows", async () => {
  // A lone ink file is enough to make the name Sketch taken. All three files go to Sketch-2
  // together, while the title stays Sketch, and the link follows the title and not the filename.
  const vault = await openPair({ "Sketch.ink.json": "somebody's own" });
  const { data } = vault;
  const { sheet, lifecycleRevision } = await readReadyInk(vault);
  await data.rename(ID, "Sketch");
  expect(await filesOf(vault)).toEqual(["Sketch-2.blocks.json", "Sketch-2.ink.json", "Sketch-2.md", "Sketch.ink.json"]);
  expect(await vault.text("Home.md")).toContain("[[Sketch]]");
  expect(await vault.text("Sketch-2.md")).toContain("title: Sketch");
  await data.moveFile(ID, "Pages");
  expect(await filesOf(vault)).toContain("Pages/Sketch-2.ink.json");
  expect(data.index.getNoteMeta(ID)).toMatchObject({ title: "Sketch", subdir: "Pages", filename: "Sketch-2.md" });
  const moved = await readReadyInk(vault);
  expect(moved.sheet).toEqual(sheet);
  // The sheet is the same after the moves, but the lifecycle revision is not. A commit states the
  // revision it expects, so one prepared before the move can be told from one made after it.
  expect(moved.lifecycleRevision).not.toBe(lifecycleRevision);
  expect((await vault.paths()).filter((path) => path.includes("pending"))).toEqual([]);
});

it("deletes a note with its handwriting, and brings both back", async () => {
  const vault = await openPair();
  const { sheet } = await readReadyInk(vault);
  const flush = vi.fn(async () => {});
  // An editor that follows the note has to be flushed by the deletion, and just once.
  vault.data.captureInkEditor(ID).followEditor(flush);
  await vault.data.delete_(ID);
  expect(flush).toHaveBeenCalledOnce();
  expect(await filesOf(vault)).toEqual([]);
  const [entry] = await vault.data.listTrash();
  expect(entry).toMatchObject({ kind: "note-trash", type: "ink", title: "Ink", originalPath: "Ink.md", id: ID });
  expect(await vault.data.restoreTrashEntry(entry!)).toBe("Ink.md");
  expect(await filesOf(vault)).toEqual(PAIR);
  expect((await readReadyInk(vault)).sheet).toEqual(sheet);
  expect(await vault.data.listTrash()).toEqual([]);
  // A second deletion shows that the first bundle left nothing behind: the list holds one entry,
  // not two.
  await vault.data.delete_(ID);
  expect(await vault.data.listTrash()).toHaveLength(1);
});

it("brings back the same note also while it is still being deleted", async () => {
  const { data } = await openPair();
  const deleted = data.delete_(ID);
  // The deletion is not awaited here. The owner record is written before any file moves, so the
  // entry can be listed while the note is still in the vault, and the restoration has to wait for
  // the note's turn.
  const entry = await vi.waitFor(async () => {
    const [first] = await data.listTrash();
    expect(first).toBeDefined();
    return first!;
  }, FAST);
  await Promise.all([deleted, data.restoreTrashEntry(entry)]);
  expect(data.index.getNoteMetaByPath("Ink.md")?.id).toBe(ID);
});

it("brings a deleted note back under a free name where others have taken its own", async () => {
  const vault = await openPair();
  const { sheet } = await readReadyInk(vault);
  await vault.data.delete_(ID);
  // Ink is taken by a note and Ink-2 only by an ink file. Both rule the name out, so the note
  // comes back as Ink-3, and the files of others stay as they were.
  vault.fs.put("Ink.md", new TextEncoder().encode("Ada's\n"));
  vault.fs.put("Ink-2.ink.json", new TextEncoder().encode("{}"));
  const [entry] = await vault.data.listTrash();
  expect(await vault.data.restoreTrashEntry(entry!)).toBe("Ink-3.md");
  expect((await readReadyInk(vault)).sheet).toEqual(sheet);
  expect([await vault.text("Ink.md"), await vault.text("Ink-2.ink.json")]).toEqual(["Ada's\n", "{}"]);
});

it("brings a deleted note back as another one while a copy has its id", async () => {
  const first = await openPair();
  const { sheet } = await readReadyInk(first);
  // Makes a second note with the same id, as another program would by copying both files. The
  // restart lets a new index meet the two.
  for (const file of [".md", ".ink.json"]) first.fs.put(`Copy${file}`, (await first.text(`Ink${file}`))!);
  const vault = await openInkVault(first.fs.restart());
  const { data } = vault;
  await data.delete_(ID);
  // With the original deleted, discovery gives the id to the copy. The restoration then has to
  // find another id for the note from the trash.
  await data.discoverExternalChanges();
  expect(data.index.getNoteMeta(ID)?.filename).toBe("Copy.md");
  const [entry] = await data.listTrash();
  expect(await data.restoreTrashEntry(entry!)).toBe("Ink.md");
  const restored = data.index.getNoteMetaByPath("Ink.md")!;
  expect(restored).toMatchObject({ title: "Ink", type: "ink" });
  // The sheet carries the id of its note, so the restored one must have the new id. Of its
  // paragraphs only the number is compared.
  const page = (await readReadyInk(vault, restored.id)).sheet;
  expect([page.id, Object.values(page.paragraphs).length]).toEqual([
    restored.id,
    Object.values(sheet.paragraphs).length,
  ]);
  // The note that took over the id keeps its own sheet, and the bundle is gone from the trash,
  // down to its folder.
  expect((await readReadyInk(vault)).sheet).toEqual(sheet);
  expect(await vault.text("Ink.blocks.json")).not.toBeNull();
  expect(await data.listTrash()).toEqual([]);
  expect((await vault.paths()).filter((path) => path.startsWith(".quimbel/trash"))).toEqual([]);
});

it("finds handwriting that lies elsewhere, also after its folder has moved", async () => {
  const { data, fs, text } = await openPair({
    "Day.md": "---\nid: d\ntitle: Day\ntype: ink\ninkFile: Pages/Old.ink.json\n---\n",
  });
  // The ink lies in another folder than the note and is found only through inkFile. Renaming that
  // folder has to change the path in the note's text, and renaming the note must not lose it
  // afterwards.
  const sheet = createEmptyInkSheet({ id: "d", paragraphId: "p", styleId: "pen" });
  await fs.write("Pages/Old.ink.json", encodeInkDocument(sheet));
  expect((await data.readInk("d")).status).toBe("ready");
  await data.renameFolder("Pages", "Sheets");
  expect(await text("Day.md")).toContain("inkFile: Sheets/Old.ink.json");
  await data.rename("d", "Night");
  expect((await data.readInk("d")).status).toBe("ready");
});

it("finishes other work when the record of one operation is damaged, and says that one is left", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { fs } = await openPair();
  // Two leftovers with different ends. An intent that can't be parsed stays and is reported. A
  // folder that has a text but no intent was never begun, so it is cleared without a word.
  const damaged = `.quimbel/state/ink-pairs/pending/${inkId(1)}/intent.json`;
  fs.put(damaged, "{");
  fs.put(`.quimbel/state/ink-pairs/pending/${inkId(2)}/wrapperAfter.bytes`, "never begun");
  const onInkWorkUnfinished = vi.fn();
  const later = await openInkVault(fs.restart(), { onInkWorkUnfinished });
  await vi.waitFor(async () => {
    expect((await later.paths()).filter((path) => path.includes("ink-pairs"))).toEqual([damaged]);
    expect(onInkWorkUnfinished).toHaveBeenCalledOnce();
  }, FAST);
});

it("names the notes whose files are still on their way", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const first = await openPair();
  // The note is written last, so at this step its other files are already at the new name. The
  // hook takes itself away and returns a promise that never settles, which leaves the rename
  // hanging there as in a crash.
  const stopped = new Promise<void>((resolve) => {
    first.fs.beforeStep = ({ operation, path }) => {
      if (operation !== "writeNew" || path !== "Sketch.md") return;
      first.fs.beforeStep = null;
      resolve();
      return new Promise(() => {});
    };
  });
  void first.data.rename(ID, "Sketch");
  await stopped;
  const fs = first.fs.restart();
  // Every step on a path of the new name fails, so the files can't be carried back either. The
  // record stays, and the note is named by the path it still has.
  fs.beforeStep = ({ path }) => {
    if (path.startsWith("Sketch")) throw new Error("The disk is full.");
  };
  const onInkWorkUnfinished = vi.fn();
  await openInkVault(fs, { onInkWorkUnfinished });
  await vi.waitFor(() => expect(onInkWorkUnfinished).toHaveBeenCalledWith(["Ink.md"]), FAST);
});

it("leaves a note where it was when it can't be moved", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const vault = await openPair();
  // Fails at the last file, after the others were moved, so the change has to carry those back.
  vault.fs.beforeStep = ({ operation, path }) => {
    if (operation === "writeNew" && path === "Sketch.md") throw new Error("The disk is full.");
  };
  await expect(vault.data.rename(ID, "Sketch")).rejects.toThrow("The disk is full.");
  expect(await filesOf(vault)).toEqual(PAIR);
  expect((await readReadyInk(vault)).status).toBe("ready");
  vault.fs.beforeStep = null;
  // The same rename works once the disk does, so the failed attempt left no file or pending mark
  // in its way.
  await vault.data.rename(ID, "Sketch");
  expect(await filesOf(vault)).toHaveLength(3);
});

// These ids hold a colon, slashes, a step to the parent folder or 300 characters. Used unchanged
// in a path they would fail or end up elsewhere.
it.each(["zk:202401", "a/b", "../x", "n".repeat(300)])(
  "writes, moves and deletes a note with the id %s",
  async (id) => {
    const sheet = createEmptyInkSheet({ id: inkSheetId(id), paragraphId: "p", styleId: "pen" });
    const vault = await openInkVault({ "Old.md": `---\nid: ${id}\ntitle: Old\ntype: ink\n---\n` });
    vault.fs.put("Old.ink.json", encodeInkDocument(sheet));
    const { revision: expectedRevision, lifecycleRevision: expectedLifecycleRevision } = await readReadyInk(vault, id);
    // The line height of 120 marks the edit, so that the sheet read after the rename, deletion and
    // restoration can be told from the first one.
    const edit = { expectedRevision, expectedLifecycleRevision, sheet: editedSheet(sheet, 120) };
    expect(await vault.data.commitInk(id, edit)).toMatchObject({ status: "committed" });
    await vault.data.rename(id, "New");
    await vault.data.delete_(id);
    expect(await vault.data.restoreTrashEntry((await vault.data.listTrash())[0]!)).toBe("New.md");
    expect((await readReadyInk(vault, id)).sheet.page.lineHeight).toBe(120);
    expect((await vault.data.getVersions(id)).some(({ artifact }) => artifact === "ink")).toBe(true);
  },
);

it("moves and deletes a note whose handwriting is missing or can't be read", async () => {
  const vault = await openPair({ "Bare.md": "---\nid: zk:1\ntitle: Bare\ntype: ink\n---\n" });
  // Moving takes the ink file as bytes, so one that can't be parsed is carried unchanged. Bare.md
  // has no ink file at all, and each step has to pass over the gap.
  vault.fs.put("Ink.ink.json", "{");
  await vault.data.rename(ID, "Sketch");
  expect(await vault.text("Sketch.ink.json")).toBe("{");
  await vault.data.rename("zk:1", "Plain");
  await vault.data.delete_("zk:1");
  const [entry] = await vault.data.listTrash();
  expect(await vault.data.restoreTrashEntry(entry!)).toBe("Plain.md");
});

/**
 * The name is used in the test title and also picks the preparation: a restoration needs a note
 * that was deleted before.
 */
const CHANGES: readonly [string, (vault: TestVault) => Promise<unknown>][] = [
  ["renames", ({ data }) => data.rename(ID, "Sketch")],
  ["moves", ({ data }) => data.moveFile(ID, "Pages")],
  ["deletes", ({ data }) => data.delete_(ID)],
  ["restores", async ({ data }) => data.restoreTrashEntry((await data.listTrash())[0]!)],
];

it.each(CHANGES)(
  "keeps the files of a note together whenever the application dies as it %s it",
  async (name, change) => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const prepare = async () => {
      const vault = await openPair();
      if (name === "restores") await vault.data.delete_(ID);
      return vault;
    };
    // A first run without a crash only counts the steps. With 10 steps, the loop then stops new
    // vaults at steps 1, 4, 7 and 10.
    const probe = await prepare();
    let steps = 0;
    probe.fs.beforeStep = () => {
      steps += 1;
    };
    await change(probe);
    // Every write takes three steps, of which one is met.
    for (let step = 1; step <= steps; step += 3) {
      const vault = await prepare();
      const stopped = vault.fs.stopAt(step);
      // What runs beside it takes steps, too, and not always as many.
      await Promise.race([stopped, change(vault).catch(() => {})]);
      await checkTogether(vault.fs.restart(), `${name}, step ${step} of ${steps}`);
    }
  },
);

/**
 * Opens the vault that a crash left and waits until recovery is done. Then either nothing is left
 * outside the trash, and restoring must give all three files, or the files share one name. The
 * label sits in the compared arrays so that a failure shows its step.
 */
async function checkTogether(fs: MemoryVaultFs, when: string): Promise<void> {
  const vault = await openInkVault(fs);
  await vi.waitFor(async () => {
    expect((await vault.paths()).filter((path) => path.includes("ink-pairs/pending"))).toEqual([]);
    // What names the note follows after that.
    expect((await vault.paths()).filter((path) => path.includes("file-operations"))).toEqual([]);
  }, FAST);
  const files = await filesOf(vault);
  const meta = vault.data.index.getNoteMeta(ID);
  if (files.length === 0) {
    expect([when, await vault.data.listTrash()]).toMatchObject([when, [{ id: ID, type: "ink" }]]);
    await vault.data.restoreTrashEntry((await vault.data.listTrash())[0]!);
    expect([when, await filesOf(vault)]).toEqual([when, PAIR]);
  } else {
    // The second path is the ink file: Sketch.ink.json gives the stem Sketch, from which the other
    // two names follow.
    const stem = files[1]!.slice(0, -".ink.json".length);
    expect([when, files]).toEqual([when, [`${stem}.blocks.json`, `${stem}.ink.json`, `${stem}.md`]]);
    expect([when, (await vault.data.readInk(ID)).status]).toEqual([when, "ready"]);
    // Recovery may end at the old or the new title. Either way the link in Home.md has to name the
    // one that the index has.
    expect([when, await vault.text("Home.md")]).toEqual([when, expect.stringContaining(`[[${meta!.title}]]`)]);
  }
  await vault.data.shutdown();
}
