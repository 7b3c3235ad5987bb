/*
 * Tests ink notes through the data layer against a file system in memory: creating them,
 * committing edits, keeping and restoring versions, and telling editors about changes. Most tests
 * start from `openWritten`, whose `commit` builds on the first page unless it is given a later
 * one, which makes a stale edit easy to stage. Other programs and crashes are played by writing to
 * the file system directly or by hooking into its steps. Line heights such as 120 serve as marks
 * that tell one page from another.
 */
import { expect, it, vi } from "vitest";
import { planInkStroke } from "../../../ink/settlement/plan-stroke";
import { encodeInkDocument } from "../../../records/ink/ink-document";
import { noteText, type TestVault } from "../test-vault";
import { editedSheet, inkId, inkRequest, openInkVault, readReadyInk } from "./test-ink";

const ID = inkId(1);
/** For what a test waits many times. */
const FAST = { interval: 2 };

it("creates a note with its handwriting, under a free name, and only once", async () => {
  // The stray sidecar blocks the name "Ink" although there is no "Ink.md", so the note has to
  // become "Ink-2.md". The link in Home still has to find it.
  const vault = await openInkVault({ "Ink.ink.json": "somebody's own", "Home.md": noteText("h", "Home", "[[Ink]]") });
  const request = inkRequest({ subdir: "", tags: ["sketch"], body: "Beside it", properties: { mood: "calm" } });
  expect(await vault.data.createInk(request)).toEqual({ status: "created", noteId: ID });
  // The same operation id again: the answer comes from the completed record, and no "Ink-3.md"
  // appears.
  expect(await vault.data.createInk(request)).toMatchObject({ status: "already-created", noteId: ID });
  expect(vault.data.index.getNoteMeta(ID)).toMatchObject({ type: "ink", filename: "Ink-2.md", tags: ["sketch"] });
  expect(await vault.text("Ink-2.md")).toContain("mood: calm\n---\nBeside it");
  expect((await readReadyInk(vault)).sheet).toEqual(request.initialSheet);
  expect(vault.data.index.links.getBacklinkSources(ID)).toContain("h");
  expect((await vault.paths()).filter((path) => path.includes("pending"))).toEqual([]);
  expect(await vault.text("Ink.ink.json")).toBe("somebody's own");
});

it.each([
  [
    "a sheet of another note",
    inkRequest({ initialSheet: inkRequest({ noteId: inkId(2) }).initialSheet }),
    "invalid-input",
  ],
  ["a property that the application writes", inkRequest({ properties: { type: "note" } }), "invalid-input"],
  ["an id that a note has", inkRequest({ noteId: inkId(9) }), "collision"],
])("refuses %s", async (_, request, reason) => {
  const vault = await openInkVault({ "Old.md": noteText(inkId(9), "Old", "") });
  expect(await vault.data.createInk(request)).toEqual({ status: "blocked", reason });
  // A refusal must leave no file behind, not even one of the pair.
  expect((await vault.paths()).filter((path) => !path.startsWith("."))).toEqual(["Old.md"]);
});

it("has both files or none, whenever the application dies as it creates a note", async () => {
  const probe = await openInkVault();
  let steps = 0;
  // This first run only counts the steps of a whole creation. The loop below then dies once at
  // each of them.
  probe.fs.beforeStep = () => {
    steps += 1;
  };
  await probe.data.createInk(inkRequest());
  for (let step = 1; step <= steps; step += 1) {
    const vault = await openInkVault();
    const stopped = vault.fs.stopAt(step);
    // What runs beside it takes steps, too, and not always as many.
    await Promise.race([stopped, vault.data.createInk(inkRequest())]);
    // A new application on what was left on disk. It has to finish or drop the creation without
    // being asked.
    const later = await openInkVault(vault.fs.restart());
    await vi.waitFor(async () => {
      const paths = await later.paths();
      expect(paths.filter((path) => path.includes("ink-creation/pending"))).toEqual([]);
    }, FAST);
    // Read only after the pending folder is empty, since the resume could still be adding files
    // before that.
    const files = (await later.paths()).filter((path) => !path.startsWith("."));
    // Completed records are only of use to the run that made them, so the next one clears them
    // away.
    await vi.waitFor(async () => {
      expect((await later.paths()).filter((path) => path.includes("ink-creation/completed"))).toEqual([]);
    }, FAST);
    // No files is a good outcome for an early death, but one file alone never is. The step is
    // compared with itself just to be named in a failure.
    if (files.length > 0) expect([step, files]).toEqual([step, ["Ink.ink.json", "Ink.md"]]);
    if (files.length > 0) expect((await readReadyInk(later)).sheet).toEqual(inkRequest().initialSheet);
    await later.data.shutdown();
  }
});

async function openWritten() {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest());
  const first = await readReadyInk(vault);
  // `from` is the page that the edit claims to have seen. Leaving it out after another commit
  // makes the edit stale.
  const commit = (lineHeight: number, from = first, mode?: "session") =>
    vault.data.commitInk(
      ID,
      {
        expectedRevision: from.revision,
        expectedLifecycleRevision: from.lifecycleRevision,
        sheet: editedSheet(from.sheet, lineHeight),
      },
      undefined,
      mode,
    );
  return { vault, first, commit };
}

it("lets a link lead to a bookmark in handwriting", async () => {
  const vault = await openInkVault();
  const { initialSheet } = inkRequest();
  // A bookmark refers to strokes by their ids, so the sheet needs a real stroke first.
  const writing = planInkStroke({
    ...{ sheet: initialSheet, channels: "xypt", styleId: "pen", intent: "write", sessionId: "s", gestureId: "g" },
    ...{ ordinal: 0, state: null, samples: [{ x: 1, y: 1, pressure: 0.5, timeMs: 0 }] },
  });
  const mark = { id: "mark", name: "Ending", orderKey: "V", strokeIds: Object.keys(writing.sheet.strokes) };
  await vault.data.createInk(inkRequest({ initialSheet: { ...writing.sheet, bookmarks: { mark } } }));
  const found = await vault.data.resolveWikilinkTarget({ target: "Ink", block: "mark" });
  expect(found).toEqual({ kind: "inkBookmark", noteId: ID, bookmarkId: "mark", name: "Ending" });
});

it("writes an edit only over the handwriting that it began with, and keeps what it replaces", async () => {
  const { vault, first, commit } = await openWritten();
  // The same height makes the same sheet: nothing is written, and so no version is kept either.
  expect(await commit(first.sheet.page.lineHeight)).toMatchObject({ status: "unchanged" });
  expect(await vault.versions(ID)).toEqual([]);
  expect(await commit(120)).toMatchObject({ status: "committed" });
  expect(await vault.versions(ID)).toEqual([new TextDecoder().decode(first.bytes)]);
  // Still built on the first page, while the vault has 120 by now. The answer brings the current
  // page along, so the caller can start from it.
  const stale = await commit(130);
  expect(stale).toMatchObject({ status: "stale", current: { sheet: { page: { lineHeight: 120 } } } });
  // A revision in capitals isn't an older one but a malformed one, and so it is refused as input
  // rather than called stale.
  const upperCase = { ...first, revision: first.revision.toUpperCase() };
  expect(await commit(130, upperCase)).toEqual({ status: "invalid-input" });
});

it("never writes over another program's handwriting, however late that comes", async () => {
  const { vault, first, commit } = await openWritten();
  const theirs = encodeInkDocument(editedSheet(first.sheet, 170));
  // Waits until the commit writes its temporary file, which is after it has compared revisions.
  // The other program's page slips in just then, once, as the hook removes itself first.
  vault.fs.beforeStep = ({ path }) => {
    if (!path.startsWith(".Ink.ink.json.tmp")) return;
    vault.fs.beforeStep = null;
    vault.fs.put("Ink.ink.json", theirs);
  };
  expect(await commit(120)).toMatchObject({ status: "stale", current: { sheet: { page: { lineHeight: 170 } } } });
  expect(await vault.text("Ink.ink.json")).toBe(new TextDecoder().decode(theirs));
});

it("keeps strokes in History that another program has replaced by an older page", async () => {
  const { vault, first } = await openWritten();
  const { revision: expectedRevision, lifecycleRevision: expectedLifecycleRevision, bytes } = first;
  const { sheet } = planInkStroke({
    sheet: first.sheet,
    samples: [10, 20, 30].map((x) => ({ x: 100 + x, y: 50 + x, pressure: 0.5, timeMs: x })),
    channels: "xypt",
    styleId: "pen",
    intent: "write",
    sessionId: "session",
    gestureId: "gesture",
    ordinal: 0,
    state: null,
  });
  await vault.data.commitInk(ID, { expectedRevision, expectedLifecycleRevision, sheet });
  // The other program puts back the page from before the stroke. The read that follows has to
  // notice this and keep the page with the stroke as a version.
  vault.fs.put("Ink.ink.json", bytes);
  expect((await readReadyInk(vault)).sheet).toEqual(first.sheet);
  expect(await vault.versions(ID)).toContain(new TextDecoder().decode(encodeInkDocument(sheet)));
});

it.each([
  ["damaged", (vault: TestVault) => vault.fs.put("Ink.ink.json", "{")],
  ["gone", (vault: TestVault) => vault.fs.delete("Ink.ink.json")],
])("brings any version back when the handwriting is %s, also the last that was on the page", async (_, lose) => {
  const { vault, first, commit } = await openWritten();
  await commit(120);
  const last = await readReadyInk(vault);
  // A file of the same size and the same time counts as the same.
  await new Promise((resolve) => setTimeout(resolve, 5));
  await lose(vault);
  await vault.data.readInk(ID);
  // The second read meets the same loss and must not keep the page twice: one version is the first
  // page, replaced by the commit, and the other the last page, kept when it was lost.
  await vault.data.readInk(ID);
  const versions = await vault.data.getVersions(ID);
  expect(versions).toHaveLength(2);
  for (const { revision, sheet } of [first, last]) {
    // A version's source is "ink-" and the revision without its "sha256:" in front, which ties it
    // to a page read earlier.
    const version = versions.find(({ source }) => source === `ink-${revision.replace("sha256:", "")}`);
    await vault.data.restoreVersion(ID, version!.filename);
    expect((await readReadyInk(vault)).sheet).toEqual(sheet);
  }
});

it("makes a note private again with the handwriting that it had while it was", async () => {
  const { vault, commit } = await openWritten();
  const { data } = vault;
  await data.update(ID, { private: true });
  await commit(120, await readReadyInk(vault));
  const hidden = await readReadyInk(vault);
  // Replaces the private page with 140 while the note is still private, so that 120 goes into the
  // history as a private version.
  await commit(140, hidden);
  await data.update(ID, { private: undefined });
  const version = (await data.getVersions(ID)).find(({ source }) =>
    hidden.revision.endsWith(source.slice("ink-".length)),
  );
  // The note is public now, but the version remembers that it wasn't. Restoring it must bring the
  // flag back with the page, or private handwriting would come to light.
  expect([data.getFile(ID)?.private, await data.wasPrivate(ID, version!.filename)]).toEqual([undefined, true]);
  await data.restoreVersion(ID, version!.filename);
  expect(data.getFile(ID)?.private).toBe(true);
  expect((await readReadyInk(vault)).sheet).toEqual(hidden.sheet);
});

it("keeps what another program deletes right behind its save", async () => {
  const { vault, commit } = await openWritten();
  vault.fs.beforeStep = async ({ operation, path }) => {
    // Strikes at the first look at the file once the new page is in it, so the deletion falls
    // between the save and whatever the commit does next.
    const isSaved = vault.fs.texts()["Ink.ink.json"]?.includes('"lineHeight":120');
    if (operation !== "stat" || path !== "Ink.ink.json" || !isSaved) return;
    vault.fs.beforeStep = null;
    await vault.fs.delete(path);
  };
  await commit(120);
  expect(await vault.data.readInk(ID)).toMatchObject({ status: "missing" });
  // The page is gone from the vault but was on disk for a moment, and so it has to be found in the
  // history.
  expect(await vault.versions(ID)).toContainEqual(expect.stringContaining('"lineHeight":120'));
});

it("starts a page anew whose file is gone, and only then", async () => {
  const { vault, commit } = await openWritten();
  await commit(120);
  // As long as the handwriting is there, starting anew would throw it away, so it must be refused.
  await expect(vault.data.startEmptyInk(ID)).rejects.toThrow("handwriting again");
  await vault.fs.delete("Ink.ink.json");
  await vault.data.startEmptyInk(ID);
  expect((await readReadyInk(vault)).sheet.page.lineHeight).not.toBe(120);
});

it("keeps one version for the commits of a session that follow each other", async () => {
  const { vault, first, commit } = await openWritten();
  let last = first;
  for (const lineHeight of [110, 120, 130]) {
    const result = await commit(lineHeight, last, "session");
    if (result.status !== "committed") throw new Error(result.status);
    // Each commit goes on from the snapshot of the one before. From the first page, the second
    // commit would already be stale.
    last = result.snapshot;
  }
  // Three commits would leave three versions on their own. In a session only one is kept.
  expect(await vault.versions(ID)).toHaveLength(1);
});

it("leaves handwriting that it can't read, and lets one window write at a time", async () => {
  const { vault, commit } = await openWritten();
  vault.fs.put("Ink.ink.json", "{");
  expect(await vault.data.readInk(ID)).toEqual({ status: "corrupt" });
  expect(await commit(120)).toEqual({ status: "not-ready", current: { status: "corrupt" } });
  // Neither reading nor the refused commit may touch bytes that can't be understood.
  expect(await vault.text("Ink.ink.json")).toBe("{");
  // The first vault became the writer when it created its note and is still open on the same
  // files.
  const second = await openInkVault(vault.fs);
  expect(await second.data.createInk(inkRequest({ noteId: inkId(2) }))).toEqual({
    status: "blocked",
    reason: "writer-unavailable",
  });
});

it("tells an editor what happens to its note", async () => {
  const { vault, commit } = await openWritten();
  const heard: string[] = [];
  const leave = vault.data.captureInkEditor(ID).watch(({ kind }) => heard.push(kind));
  // A listener hears the present state at once, without waiting for a change.
  expect(heard).toEqual(["change"]);
  await commit(120);
  expect(heard).toEqual(["change", "change"]);
  // The entry is taken out before the notice goes round, so that the watcher finds no note when it
  // looks.
  vault.data.index.removeNoteMeta(ID);
  vault.data.index.notifyVaultFileChanged("Ink.md", "deleted");
  expect(heard.at(-1)).toBe("deleted");
  leave();
  vault.data.index.notifyVaultFileChanged("Ink.md", "deleted");
  // Two changes and one deletion. The notice after `leave` adds nothing.
  expect(heard).toHaveLength(3);
});
